// One offer of the shop in full: for how long one wants it, what it costs, and what is left of one's money.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

// One way to buy it.
class ShopPriceInfomation : public engine::Component {
public:
    engine::Ref<UIButtonContainer> MyButton;
    engine::Ref<engine::Sprite> PriceType;
    engine::Ref<engine::Label> Price, DayText, SaleValue;
    HAS_FIELDS(ShopPriceInfomation)

    void SetInfomation(const Shop::Row& row, bool isHeld);
    void OnClick();

private:
    int holdinfo = -1;
};

class ShopBuyPopup : public engine::Component {
public:
    using OnPopupClose = engine::Handler<int /*what more of it is wanted to pay with; -1: nothing*/>;

    engine::Ref<UILabelEx> ItemName, ExplainText, _ownedText;
    engine::Ref<UITextureLoader> ItemImage;
    WeaponStats stats;
    engine::Ref<engine::SceneObject> PriceInfoRoot, PriceInfoGrid;  // the grid holds one option at least
    engine::Ref<engine::Label> MyMoneyText, BalanceText;
    engine::Ref<engine::SceneObject> _buyBtnRoot, _reBuyBtnRoot, _extentionOnlyBtnRoot;
    engine::Ref<engine::SceneObject> linkBillingRoot, ResultRoot, LoadingUI;
    engine::Ref<engine::Label> linkBillingTitle, linkBillingDesc, resultTitle, ResultText;
    HAS_FIELDS(ShopBuyPopup)

    void ShowItemPopup(int shopItemID, OnPopupClose onClose);
    void ChangeHold(int shopItemID);
    void HidePopUp() { Owner().SetActive(false); }

    void OnClickBuyButton();
    void OnClickPeriodExtentionBtn();
    void OnClickLinkBilling();
    void OnClickOkBtn();

private:
    const Shop::Row* SelectedRow() const;
    void SetPopUp();
    void CheckItemOwned(int itemID);
    void SetPriceInfomation();
    int CheckBalance();  // what would be left
    bool CanBuyItem();
    void StartWaiting();
    void ShowResult(bool isBought, const std::string& text);
    void OnBuyDone(int result);
    void OnExtentionDone(int before, int after, int result);

    int _currentHoldItem = -1;
    OnPopupClose onPopupClose;
};
