// The shop's page: everything that is on sale now, in three levels of categories. The top categories are tabs
// for the currencies and for premium items. The middle categories are a second row of tabs, by kind of item.
// The side categories are a drop-down list, by class of weapon.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/shop_viewers.h"

class ShopBuyPopup;
class ShopItem;

class ShopUi : public UiContents {
public:
    using Offer = Shop::Offer;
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
        // The number of categories. OnChangeTopCategory() takes it for "the first visible middle category".
        Total
    };

    std::vector<engine::Ref<UIButtonContainer>> TopCategoryBtns;  // by TopCategory
    std::vector<engine::Ref<UIButtonContainer>> MidCategoryBtns;  // by MidCategory
    engine::Ref<engine::SceneObject> LeftCategory;                // opens the list of side categories
    engine::Ref<engine::SceneObject> SideCategoryBtnRoot;         // the list of side categories
    std::vector<engine::Ref<UIButtonContainer>> SideCategoryBtns;
    engine::Ref<UILabelEx> SelectedText;               // name of the selected side category
    std::vector<engine::Ref<ShopViewer>> _viewerList;  // by ShopViewer::ShopViewerType
    engine::Ref<engine::SceneObject> _emptyList;
    engine::Ref<UILabelEx> ServiceTermText;  // visible where the player pays with real money
    engine::Ref<ShopBuyPopup> buyPopup;
    HAS_FIELDS(ShopUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void OnClickTop(int topCategory) { OnChangeTopCategory(topCategory, Total); }
    void OnChangeMidCategory(int midCategory);
    void OnSelectSideBtn(int index);
    void OnClickSideCategory();

    static bool IsOnSale(const Offer& offer);
    static void CheckOnSale(const Offer& offer, bool& isOnSale) { isOnSale = IsOnSale(offer); }

private:
    void SetPageCallbacks();
    void SetFirstCategories(const std::string& argument);
    void OnChangeTopCategory(int topCategory, int midCategory);
    void SetSideCategory();
    void RefreshItems();
    void SetItem() { ShowItems(); }
    void ShowItems();
    std::vector<int> OffersInSelectedCategories() const;
    engine::Ref<ShopViewer> CurrentViewer() const;
    void HideViewers();
    bool IsInSelectedCategories(const Offer& offer) const;
    bool CheckTopItem(const Offer& offer) const { return TopCategoryAllows(offer); }
    bool CheckMidItem(const Offer& offer) const { return IsInMidCategory(offer); }
    bool CheckSideItem(const Offer& offer) const { return IsInSideCategory(offer); }
    bool TopCategoryAllows(const Offer& offer) const;
    bool IsInMidCategory(const Offer& offer) const;
    bool IsInSideCategory(const Offer& offer) const;

    // ---- callbacks for the cells, viewers and popups of the page, see Shop::PageCallbacks ----

    void ShowBuyPopUp(int offerID);
    void OnCloseBuyPopup(int currencyItemID);
    void SetSelectSingle(ShopItem& clickedCell) { ToggleSelection(clickedCell); }
    void ToggleSelection(ShopItem& clickedCell);
    void CheckSelected(const Offer& offer, bool& isSelected) const { isSelected = offer.ID == SingleTarget; }
    void SelectPrice(const Offer& offer);
    void ShowNotifiOwnedItemPopup(bool canBuy, const engine::Handler<>& buyAnyway);
    void LinkToBillingPage(int currencyItemID);
    void RefreshViewer();

    int firstOpenTopCategory = NewItem, firstOpenMidCategory = All;
    int _currentTopCategory = -1, _currentMidCategory = -1, _currentSideCategory = 0;
    int SingleTarget = -1;  // id in the shop table of the selected cell; -1: none
};
