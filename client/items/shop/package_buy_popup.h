// The popup that shows a package of the shop with its contents and price, and a button to buy it.
#pragma once

#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

class PackageBuyPopup : public engine::Component {
public:
    // Receives the id of the package to buy, and the callback to which it has to pass the result.
    using PurchaseHandler = engine::Handler<int /*package*/, const Shop::OnBuyResult&>;

    engine::Ref<UILabelEx> ItemName, ExplainText;
    engine::Ref<UITextureLoader> ItemImage;
    engine::Ref<engine::SceneObject> LoadingUI;
    engine::Ref<engine::SceneObject> firstBuyExplainRoot, firstBuyPackageMark;  // only for first purchases
    engine::Ref<engine::Label> firstBuyExplainText, priceText;
    engine::Ref<engine::Sprite> priceIcon;
    std::vector<engine::Ref<engine::Label>> packageItemList;  // a line per item
    HAS_FIELDS(PackageBuyPopup)

    void ShowItemPopUp(int offerID, PurchaseHandler purchase);
    void HidePopup() { Owner().SetActive(false); }
    void StopWaiting() { LoadingUI->SetActive(false); }
    void OnClickBtn_Buy();

private:
    void SetPopup(const Shop::Offer& offer, const QivData::PackageInfoTable::Info& package) {
        ShowPackage(offer, package);
    }
    void ShowPackage(const Shop::Offer& offer, const QivData::PackageInfoTable::Info& package);
    void ShowContents(const QivData::PackageInfoTable::Info& package);
    void ShowFirstPurchaseTerms(const QivData::PackageInfoTable::Info& package);
    void OnBuyDone(int result);

    int currentPackage = -1;  // id in the package table
    PurchaseHandler purchaseFunc;
};
