// One package of the shop in full: what is in it and what it costs.
#pragma once

#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

class PackageBuyPopup : public engine::Component {
public:
    // Buys the package and says how it went.
    using PurchaseHandler = engine::Handler<int /*package*/, const Shop::OnBuyResult&>;

    engine::Ref<UILabelEx> ItemName, ExplainText;
    engine::Ref<UITextureLoader> ItemImage;
    engine::Ref<engine::SceneObject> LoadingUI;
    engine::Ref<engine::SceneObject> firstBuyExplainRoot, firstBuyPackageMark;  // for who hasn't paid yet
    engine::Ref<engine::Label> firstBuyExplainText, priceText;
    engine::Ref<engine::Sprite> priceIcon;
    std::vector<engine::Ref<engine::Label>> packageItemList;  // a line for each item
    HAS_FIELDS(PackageBuyPopup)

    void ShowItemPopUp(int shopItemID, PurchaseHandler purchase);
    void HidePopup() { Owner().SetActive(false); }
    void StopWaiting() { LoadingUI->SetActive(false); }
    void OnClickBtn_Buy();

private:
    void SetPopup(const Shop::Row& row, const QivData::PackageInfoTable::Info& package);
    void OnBuyDone(int result);

    int currentPackage = -1;
    PurchaseHandler purchaseFunc;
};
