// Where the player gets more gold and cash: gold for cash, and cash for real money if there is a store for
// it.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/items/shop/shop_viewers.h"

// One amount of gold or cash.
class ShopProductItem : public engine::Component {
public:
    engine::Ref<UILabelEx> title;
    engine::Ref<engine::Label> getItemCount, getItemBonusCount, getItemBonusPer, price;
    engine::Ref<engine::Sprite> getItemType, priceType;
    engine::Ref<UITextureLoader> uiTextureLoader;
    HAS_FIELDS(ShopProductItem)

    void Init(const Shop::Row* row);  // none hides it
    void OnClick();

private:
    engine::Coroutine WaitForMarketPrice();
    void InitStore();
    void OnPurchaseSuccess(int amount);
    void OnPurchaseFail(int code);

    int shopItemInfo = -1;
    engine::CoroutineHandle co;
};

class BillingShopViewer : public ShopViewer {
public:
    std::vector<engine::Ref<ShopProductItem>> _shopProductItems;
    HAS_FIELDS(BillingShopViewer)

private:
    int ItemsPerPage() const override { return static_cast<int>(_shopProductItems.size()); }
    void ShowItems(const Rows& showList) override;
    void OnApplicationPause(bool paused) override;
};

// Asks whether the player really wants to change cash into gold, and thanks for any purchase.
class BuyGpPopup : public UiContents {
public:
    static constexpr const char* kPurchaseSucceeded = "buy success";  // in place of an offer

    engine::Ref<ShopProductItem> shopProductItem;
    engine::Ref<engine::Label> current, buyPrice, payTotal;
    engine::Ref<engine::Button> buyButton;
    engine::Ref<engine::SceneObject> possibleRoot, impossibleRoot, buySuccessRoot;
    engine::Ref<engine::Label> impossibleTitle, impossibleDesc;
    engine::Ref<UILabelEx> buyResultDesc;
    HAS_FIELDS(BuyGpPopup)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_Buy();
    void OnClick_Link();  // to where he gets what he lacks
    void OnClick_Close();

private:
    void ShowOffer(const Shop::Row& row);
    void ShowRoot(const engine::Ref<engine::SceneObject>& shown);
    void OnBuyGpSuccess(int result);

    int shopItemInfo = -1;
};
