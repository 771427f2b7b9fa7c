// The boxes of the shop: each with its prices, how near something rare is, and a list of its chances.
#pragma once

#include <vector>

#include "client/items/shop/gacha_item_slot.h"
#include "client/items/shop/shop_viewers.h"
#include "engine/ui/progress_bar.h"

// The chances of a box, in pages.
class GachaPercentageViewer : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _slotRoot;  // holds as many cells as a page has
    engine::Ref<UILabelEx> _itemNameLabel;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(GachaPercentageViewer)

    void SetItems(int nameStringID, int boxID);
    void SetShow(bool isShow);

private:
    void OnPageChange(int page);

    int _boxID = 0;
};

class GachaShopElement : public engine::Component {
public:
    struct PriceRoot {  // one of its quantities
        engine::Ref<engine::SceneObject> rootObject;
        engine::Ref<engine::Button> buyBtn;
        engine::Ref<engine::Label> buttonText, priceLabel, saleLabel;
        engine::Ref<engine::Sprite> priceIcon;
        HAS_FIELDS(PriceRoot)

        void Show(const Shop::Row& row) const;
    };
    engine::Ref<UILabelEx> _itemNameLabel;
    engine::Ref<UITextureLoader> _itemTextureLoader;
    std::vector<PriceRoot> _priceRoots;  // the smallest first
    engine::Ref<engine::ProgressBar> _boxStackProgress;
    engine::Ref<engine::Label> _fixStackLabel, _percentageLabel;
    engine::Ref<engine::SceneObject> _gageUnderEffect;  // the next one is sure to be rare
    engine::Ref<engine::Button> _showItemListBtn;
    HAS_FIELDS(GachaShopElement)

    using OnRequestBuy = engine::Handler<const Shop::Row&>;
    using OnClickShowItemList = engine::Handler<int /*name*/, int /*box*/>;
    void SetInfomation(const Shop::Row& row, const OnRequestBuy& onRequestBuy,
                       const OnClickShowItemList& onClickShowItemList);
    void SetDisable() { Owner().SetActive(false); }

private:
    void ShowStack(int boxID);
};

class PremiumGachaShopViewer : public ShopViewer {
public:
    std::vector<engine::Ref<GachaShopElement>> _itemViewers;
    engine::Ref<GachaPercentageViewer> _percentageViewer;
    HAS_FIELDS(PremiumGachaShopViewer)

private:
    int ItemsPerPage() const override { return static_cast<int>(_itemViewers.size()); }
    void ShowItems(const Rows& showList) override;
    void OnClickBuyItem(const Row& shopItemInfo);
    void OnBuyResult(int result);
    void OnClickShowItemList(int nameStringID, int boxID);

    int currentBilling = -1;  // what is being bought
};
