// The views that show the shop's offers in pages. Each kind of offer has its own view.
#pragma once

#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/inventory/buff_description_ui.h"
#include "client/items/shop/shop.h"
#include "engine/ui/button.h"

class PageButtons;

class ShopViewer : public engine::Component {
public:
    enum ShopViewerType : int { NormalShop, PremiumWeapon, PremiumCharacter, Gacha, Billing };
    using Offer = Shop::Offer;
    using Offers = std::vector<const Offer*>;

    engine::Ref<PageButtons> _pages;  // several viewers can share these buttons: the visible one uses them
    HAS_FIELDS(ShopViewer)

    void SetItems(std::vector<int> offerIDs) { _items = std::move(offerIDs); }
    void Show();  // begins with the first page
    void Hide() { Owner().SetActive(false); }
    void HidePageNumbers();  // for an empty list
    bool IsShowing() const { return Owner().IsActive(); }
    void RefreshViewer() { OnPageChange(_page); }
    bool CanMove(bool isNext) const;
    void MovePage(bool isNext);  // does nothing if there is no such page

protected:
    virtual int ItemsPerPage() const = 0;
    virtual void ShowItems(const Offers& showList) = 0;

private:
    int PageCount() const;
    void OnPageChange(int page);

    std::vector<int> _items;  // ids in the shop table
    int _page = 0;
};

// A grid of ShopItem cells.
class NormalShopViewer : public ShopViewer {
private:
    int ItemsPerPage() const override;
    void ShowItems(const Offers& showList) override;
};

// Shows one premium item at a time, with its buffs and a preview on the lobby's character.
class PremiumShopViewer : public ShopViewer {
public:
    engine::Ref<UILabelEx> _itemNameLabel, _LimitTimeLabel;
    engine::Ref<engine::Label> _buyPriceLabel;
    engine::Ref<engine::Sprite> _buyPriceIcon;
    engine::Ref<engine::SceneObject> _priceRoot, _ownedText;
    engine::Ref<UITextureLoader> _itemTextureLoader;
    engine::Ref<engine::SceneObject> _buffDescParent;
    engine::Ref<BuffDetailToopTip> _toolTipUi;
    engine::Ref<engine::Button> _prevBtn, _nextBtn, _buyBtn;
    HAS_FIELDS(PremiumShopViewer)

protected:
    virtual void Preview(int itemID) = 0;

private:
    void OnCreated() override;
    int ItemsPerPage() const override { return 1; }
    void ShowItems(const Offers& showList) override;
    void ShowOffer(const Offer& offer);
    void ShowPriceAndTime(const Offer& offer);
    void OnClickBuyItem();

    int _currentShow = -1;  // id of the visible offer in the shop table
};

class PremiumWeaponShopViewer : public PremiumShopViewer {
    void Preview(int itemID) override;
};
class PremiumCharacterShopViewer : public PremiumShopViewer {
    void Preview(int itemID) override;
};
