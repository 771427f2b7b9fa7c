// The shop: what is on sale now, by what it costs and what it is, in pages.
#pragma once

#include <optional>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/inventory_ui_item.h"
#include "client/items/shop.h"
#include "engine/ui/sprite.h"

class PageButtons;
class ShopBuyPopup;

// One offer.
class ShopItem : public InventoryUiItem {
public:
    engine::Ref<engine::Label> PriceText;
    engine::Ref<engine::Sprite> PricetypeIcon;
    engine::Ref<UILabelEx> SpecialText;         // that it is new, or cheaper than it was
    engine::Ref<engine::SceneObject> Selected;  // a frame
    HAS_FIELDS(ShopItem)

    void Show(const Shop::Row* row);  // none hides it
    void OnSelected(bool isSelected) { Selected->SetActive(isSelected); }
    int ItmeID() const { return _itmeID; }

    static const char* CoinOf(int priceType);  // the picture of what is paid with

private:
    bool UpdateUi() override { return false; }  // it isn't the player's: no time runs

    int _itmeID = -1;
};

class ShopUi : public UiContents {
public:
    using Row = Shop::Row;
    enum TopCategory : int { NewItem, GoldItem, CashItem, PremiumItem, Billing };
    enum MidCategory : int {
        All,
        Main,
        Sub,
        Meele,
        Throw,
        Character,
        Item,
        ETC,
        PremiumWeapon,
        PremiumCharacter,
        PremiumGacha,
        PremiumTicket,
        Gp,
        Cash,
        Total  // the first one of the top category
    };

    std::vector<engine::Ref<UIButtonContainer>> TopCategoryBtns, MidCategoryBtns;  // by those numbers
    engine::Ref<engine::SceneObject> LeftCategory, SideCategoryBtnRoot;            // classes of weapons
    std::vector<engine::Ref<UIButtonContainer>> SideCategoryBtns;
    engine::Ref<UILabelEx> SelectedText;
    engine::Ref<engine::SceneObject> Itmes;  // holds as many cells as a page has
    engine::Ref<engine::SceneObject> _emptyList;
    engine::Ref<PageButtons> _pages;
    engine::Ref<ShopBuyPopup> buyPopup;
    HAS_FIELDS(ShopUi)

    void OnCreated() override;
    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void OnClickTop(int top) { OnChangeTopCategory(top, Total); }
    void OnChangeMidCategory(int mid);
    void OnSelectSideBtn(int side);
    void OnClickSideCategory();

    static bool IsOnSale(const Row& row);
    // "2020-01-01 00:00:00", or with a comma in the middle.
    static std::optional<engine::Date> Moment(std::string text);

private:
    void OnChangeTopCategory(int top, int mid);
    void SetSideCategory();
    void RequestItems();
    void SetItem();
    void ShowPage(int page);
    bool CheckTopItem(const Row& row) const;
    bool CheckMidItem(const Row& row) const;
    bool CheckSideItem(const Row& row) const;

    // ---- what cells and popups ask, see Shop::Page ----

    void ShowBuyPopUp(int id);
    void OnCloseBuyPopup(int priceType);
    void SetSelectSingle(ShopItem& cell);
    void ShowNotifiOwnedItemPopup(bool canBuy, const engine::Handler<>& yes);
    void LinkToBillingPage(int priceType);

    int firstOpenTopCategory = NewItem, firstOpenMidCategory = All;
    int _currentTopCategory = -1, _currentMidCategory = -1, _currentSideCategory = 0, _page = 0;
    int SingleTarget = -1;
    std::vector<int> _items;  // rows, in their order
};
