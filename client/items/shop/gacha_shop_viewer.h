// The shop's page for random boxes. Each box shows its prices, the progress towards a guaranteed rare item,
// and on request the probabilities of its contents.
#pragma once

#include <vector>

#include "client/items/shop/gacha_item_slot.h"
#include "client/items/shop/shop_viewers.h"
#include "engine/ui/progress_bar.h"

// The list of what a box can contain, with the probabilities, in pages.
class GachaPercentageViewer : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _slotRoot;  // contains the GachaItemSlot cells of a page
    engine::Ref<UILabelEx> _itemNameLabel;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(GachaPercentageViewer)

    void SetItems(int nameStringID, int boxID);
    void SetShow(bool isShow);

private:
    void OnPageChange(int page) { ShowPage(page); }
    void ShowPage(int page);

    int _boxID = 0;
};

// A random box that the shop sells.
class GachaShopElement : public engine::Component {
public:
    struct PriceRoot {  // a button that buys a certain number of boxes, with the price
        engine::Ref<engine::SceneObject> rootObject;
        engine::Ref<engine::Button> buyBtn;
        engine::Ref<engine::Label> buttonText, priceLabel, saleLabel;
        engine::Ref<engine::Sprite> priceIcon;
        HAS_FIELDS(PriceRoot)

        void Show(const Shop::Offer& offer) const;
    };
    engine::Ref<UILabelEx> _itemNameLabel;
    engine::Ref<UITextureLoader> _itemTextureLoader;
    std::vector<PriceRoot> _priceRoots;  // the smallest number of boxes first
    engine::Ref<engine::ProgressBar> _boxStackProgress;
    engine::Ref<engine::Label> _fixStackLabel, _percentageLabel;  // the guaranteed item, and the progress
    engine::Ref<engine::SceneObject> _gageUnderEffect;  // visible if the next box guarantees the rare item
    engine::Ref<engine::Button> _showItemListBtn;
    HAS_FIELDS(GachaShopElement)

    using OnRequestBuy = engine::Handler<const Shop::Offer&>;
    using OnClickShowItemList = engine::Handler<int /*text id of the name*/, int /*box*/>;
    void SetInfomation(const Shop::Offer& offer, const OnRequestBuy& onRequestBuy,
                       const OnClickShowItemList& onClickShowItemList) {
        ShowBox(offer, onRequestBuy, onClickShowItemList);
    }
    void SetDisable() { Owner().SetActive(false); }

private:
    void ShowBox(const Shop::Offer& offer, const OnRequestBuy& onRequestBuy,
                 const OnClickShowItemList& onClickShowItemList);
    void ShowPriceButtons(const Shop::Offer& offer, const OnRequestBuy& onRequestBuy);
    void SetUpPriceButton(const PriceRoot& priceButton, const Shop::Offer& offer,
                          const OnRequestBuy& onRequestBuy);
    void ShowProgressToGuaranteedItem(int boxID);
    void SetProgressVisible(bool isVisible);
    void SetProgress(float progress);
};

// The page with all random boxes.
class PremiumGachaShopViewer : public ShopViewer {
public:
    std::vector<engine::Ref<GachaShopElement>> _itemViewers;
    engine::Ref<GachaPercentageViewer> _percentageViewer;
    HAS_FIELDS(PremiumGachaShopViewer)

private:
    int ItemsPerPage() const override { return static_cast<int>(_itemViewers.size()); }
    void ShowItems(const Offers& showList) override;
    void OnClickBuyItem(const Offer& offer);
    void OnBuyResult(int result);
    void ShowPurchaseError(int resultCode, int currencyItemID);
    void ShowInsufficientFunds(int currencyItemID);
    void OnClickShowItemList(int nameStringID, int boxID);

    int currentBilling = -1;  // id in the shop table of the box that is being bought
};
