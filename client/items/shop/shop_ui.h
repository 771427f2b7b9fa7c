// The shop: what is on sale now, by what it costs and what it is.
#pragma once

#include <optional>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/shop_viewers.h"

class ShopBuyPopup;
class ShopItem;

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
    std::vector<engine::Ref<ShopViewer>> _viewerList;  // by ShopViewerType
    engine::Ref<engine::SceneObject> _emptyList;
    engine::Ref<UILabelEx> ServiceTermText;  // for who pays with real money
    engine::Ref<ShopBuyPopup> buyPopup;
    HAS_FIELDS(ShopUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void OnClickTop(int top) { OnChangeTopCategory(top, Total); }
    void OnChangeMidCategory(int mid);
    void OnSelectSideBtn(int side);
    void OnClickSideCategory();

    static bool IsOnSale(const Row& row);

private:
    void OnChangeTopCategory(int top, int mid);
    void SetSideCategory();
    void RequestItems();
    void SetItem();
    engine::Ref<ShopViewer> CurrentViewer() const;
    void HideViewers();
    bool CheckTopItem(const Row& row) const;
    bool CheckMidItem(const Row& row) const;
    bool CheckSideItem(const Row& row) const;

    // ---- what cells and popups ask, see Shop::Page ----

    void ShowBuyPopUp(int id);
    void OnCloseBuyPopup(int priceType);
    void SetSelectSingle(ShopItem& cell);
    void ShowNotifiOwnedItemPopup(bool canBuy, const engine::Handler<>& yes);
    void LinkToBillingPage(int priceType);
    void RefreshViewer();

    int firstOpenTopCategory = NewItem, firstOpenMidCategory = All;
    int _currentTopCategory = -1, _currentMidCategory = -1, _currentSideCategory = 0;
    int SingleTarget = -1;
};
