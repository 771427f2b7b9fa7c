// The shop's pages for more gold and cash. Gold is bought with cash, and cash with real money through the
// platform's store, if there is one.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/items/shop/shop_viewers.h"

// An offer: an amount of gold or cash, and its price.
class ShopProductItem : public engine::Component {
public:
    engine::Ref<UILabelEx> title;
    engine::Ref<engine::Label> getItemCount, getItemBonusCount, getItemBonusPer, price;
    engine::Ref<engine::Sprite> getItemType, priceType;
    engine::Ref<UITextureLoader> uiTextureLoader;
    HAS_FIELDS(ShopProductItem)

    void Init(const Shop::Offer* offer);  // null hides the offer
    void OnClick();

private:
    void ShowOffer(const Shop::Offer& offer);
    void ShowBoughtAmount(const Shop::Offer& offer);
    void ShowPrice(const Shop::Offer& offer);
    engine::Coroutine WaitForMarketPrice();
    void BuyWithRealMoney(const Shop::Offer& offer);
    void InitStore() { LoadStorePrices(); }
    void LoadStorePrices();
    void OnPurchaseSuccess(int newCash);
    void OnPurchaseFail(int errorCode);

    int shopItemInfo = -1;       // id of the offer in the shop table
    engine::CoroutineHandle co;  // waits until the price is loaded
};

class BillingShopViewer : public ShopViewer {
public:
    std::vector<engine::Ref<ShopProductItem>> _shopProductItems;
    HAS_FIELDS(BillingShopViewer)

private:
    int ItemsPerPage() const override { return static_cast<int>(_shopProductItems.size()); }
    void ShowItems(const Offers& showList) override;
    void OnApplicationPause(bool isPaused) override;
};

// Asks the player to confirm that he wants to buy gold with cash. It also shows the thanks after a purchase
// with real money.
class BuyGpPopup : public UiContents {
public:
    // Passed to Enter() instead of an offer's id after a purchase with real money.
    static constexpr const char* kPurchaseSucceeded = "buy success";

    engine::Ref<ShopProductItem> shopProductItem;
    engine::Ref<engine::Label> current, buyPrice, payTotal;
    engine::Ref<engine::Button> buyButton;
    engine::Ref<engine::SceneObject> possibleRoot, impossibleRoot, buySuccessRoot;
    engine::Ref<engine::Label> impossibleTitle, impossibleDesc;
    engine::Ref<UILabelEx> buyResultDesc;
    HAS_FIELDS(BuyGpPopup)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_Buy();
    void OnClick_Link();
    void OnClick_Close();

private:
    void ShowOffer(const Shop::Offer& offer);
    void ShowBalance(int balance, int balanceAfterwards);
    void ShowInsufficientFunds(int currencyItemID);
    void ShowRoot(const engine::Ref<engine::SceneObject>& visibleRoot);
    void OnBuyGpSuccess(int result);

    int shopItemInfo = -1;  // id of the offer in the shop table
};
