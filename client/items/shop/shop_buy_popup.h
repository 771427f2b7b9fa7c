// The popup that sells an item. The player selects for how long he wants it, and sees the price and what he
// would have left.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

// A price option: a button with a number of days or items and their price.
class ShopPriceInfomation : public engine::Component {
public:
    engine::Ref<UIButtonContainer> MyButton;
    engine::Ref<engine::Sprite> PriceType;
    engine::Ref<engine::Label> Price, DayText, SaleValue;
    HAS_FIELDS(ShopPriceInfomation)

    void SetInfomation(const Shop::Offer& offer, bool isSelected) { ShowPriceOption(offer, isSelected); }
    void OnClick();

private:
    void ShowPriceOption(const Shop::Offer& offer, bool isSelected);

    int holdinfo = -1;  // id of the option in the shop table
};

class ShopBuyPopup : public engine::Component {
public:
    // If the player needs more of a currency, the parameter is its item id; otherwise -1.
    using OnPopupClose = engine::Handler<int>;

    engine::Ref<UILabelEx> ItemName, ExplainText, _ownedText;
    engine::Ref<UITextureLoader> ItemImage;
    WeaponStats stats;
    engine::Ref<engine::SceneObject> PriceInfoRoot;
    engine::Ref<engine::SceneObject> PriceInfoGrid;  // the first child is copied for further price options
    engine::Ref<engine::Label> MyMoneyText, BalanceText;
    engine::Ref<engine::SceneObject> _buyBtnRoot, _reBuyBtnRoot, _extentionOnlyBtnRoot;
    engine::Ref<engine::SceneObject> linkBillingRoot, ResultRoot, LoadingUI;
    engine::Ref<engine::Label> linkBillingTitle, linkBillingDesc, resultTitle, ResultText;
    HAS_FIELDS(ShopBuyPopup)

    void ShowItemPopup(int offerID, OnPopupClose onClose);
    void ChangeHold(int offerID);
    void HidePopUp() { Owner().SetActive(false); }

    void OnClickBuyButton();
    void OnClickPeriodExtentionBtn();
    void OnClickLinkBilling();
    void OnClickOkBtn();

private:
    const Shop::Offer* SelectedOffer() const;
    void SetPopUp() { ShowSelectedOffer(); }
    void ShowSelectedOffer();
    static std::string Description(const Shop::Offer& offer);
    void CheckItemOwned(int itemID) { ShowPurchaseButtons(itemID); }
    void ShowPurchaseButtons(int itemID);
    void SetPriceInfomation() { ShowPriceOptions(); }
    void ShowPriceOptions();
    int CheckBalance();
    bool CanBuyItem();
    void StartWaiting();
    void ShowSuccess(const std::string& text);
    void ShowError(int result);
    void ShowResult(int titleTextID, const std::string& text);
    std::string PurchaseMessage() const;
    void OnBuyDone(int result);
    void OnExtentionDone(int secondsBefore, int secondsAfter, int result);

    int _currentHoldItem = -1;  // id of the selected option in the shop table
    OnPopupClose onPopupClose;
};
