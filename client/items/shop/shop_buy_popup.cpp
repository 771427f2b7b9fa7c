#include "client/items/shop/shop_buy_popup.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using Utils::Etc;

FIELDS(ShopPriceInfomation, void, MyButton, PriceType, Price, DayText, SaleValue)
FIELDS(ShopBuyPopup, void, ItemName, ExplainText, _ownedText, ItemImage, stats, PriceInfoRoot, PriceInfoGrid,
       MyMoneyText, BalanceText, _buyBtnRoot, _reBuyBtnRoot, _extentionOnlyBtnRoot, linkBillingRoot,
       ResultRoot, LoadingUI, linkBillingTitle, linkBillingDesc, resultTitle, ResultText)
METHODS(ShopPriceInfomation, OnClick)
METHODS(ShopBuyPopup, HidePopUp, OnClickBuyButton, OnClickPeriodExtentionBtn, OnClickLinkBilling,
        OnClickOkBtn)
REGISTER_COMPONENT(ShopPriceInfomation)
REGISTER_COMPONENT(ShopBuyPopup)

namespace {

constexpr int kBought = 651;            // "Bought."
constexpr int kReplacesItems = 110833;  // "Takes the place of: {0}"
constexpr int kEquipToUse = 110872;     // "Equip it in your inventory to use it in matches."

constexpr Colour kMissingMoneyColour{0.91f, 0.31f, 0.31f, 1};

// Returns all offers of the item: first the permanent one, whose `Hour` is -1, and then the shortest time.
std::vector<const Shop::Offer*> OffersByDuration(const Shop::Offer& anyOffer) {
    auto offers = Shop::OffersOfSameItem(anyOffer);
    std::ranges::sort(offers, {}, [](const Shop::Offer* offer) { return std::pair(offer->Hour, offer->ID); });
    return offers;
}

// For how many more seconds the player can use an item, or kForever.
int SecondsLeft(const ItemBase& item) {
    if (!item.isActive) return Etc::HourToSecond(item.expiredHour);
    if (item.remainTime == ItemBase::kForever) return ItemBase::kForever;
    const int now = static_cast<int>(World::current->clock.realTime);
    return std::max(item.remainTime - now, 0);
}

bool IsForSameSlot(int itemID, const QivData::CostumeTable::Info& costume) {
    const auto* otherCostume = GameData::FindCostume(itemID);
    return otherCostume && otherCostume->EquipSlot == costume.EquipSlot;
}

// Returns the names of all other costume parts for the same slot, like "Cap, Helmet", whether or not the
// player owns them. The popup tells the player that the offered part can't be worn together with them. "" if
// there are none.
std::string NamesOfCostumesForSameSlot(int itemID) {
    const auto* costume = GameData::FindCostume(itemID);
    std::string names;
    if (!costume) return names;
    for (const auto& other : GameData::getItemInfoTable()->Infos.Info) {
        if (other.ID == itemID || !IsForSameSlot(other.ID, *costume)) continue;
        if (!names.empty()) names += ", ";
        names += UILabelEx::GetString(other.NameStringID);
    }
    return names;
}

// Whether the player owns an item of this kind that he hasn't equipped. The popup then reminds him to equip
// it: the shop's preview shows the lobby's character with the item, so he could think that he already wears
// it.
bool HasUnequippedItem(int itemID) {
    using Kind = ItemBase::Kind;
    const Kind kind = QivData::Table::GetCode(itemID);
    const bool canBeEquipped = kind == Kind::weapon || kind == Kind::costumeItem || kind == Kind::character;
    if (!canBeEquipped) return false;
    const ItemManager& inventory = ItemManager::Instance();
    return std::ranges::any_of(inventory.GetAllItemByID(itemID), [&](const auto& item) {
        const bool isInBag = inventory.GetEquipBagIdx(item->UID) >= 0;
        return !isInBag && inventory.currentCharacterUID != item->UID;
    });
}

// Whether the player gets everything in the package at once. Other packages deliver a reward for each level
// that he reaches, or for each day.
bool IsDeliveredAtOnce(const QivData::PackageInfoTable::Info& package) {
    using QivData::PackageInfoTable::PackageType;
    const auto type = static_cast<PackageType>(package.PackType);
    return type != PackageType::GrowUpPackage && type != PackageType::MonthlyPackage;
}

void ShowOfferOnButton(const Shop::Offer& offer, bool isSelected, const auto& button) {
    button->template Get<ShopPriceInfomation>()->SetInfomation(offer, isSelected);
}

}  // namespace

// ---- price option ----

// Shows the price of an option, what the player gets for it, and the discount.
void ShopPriceInfomation::ShowPriceOption(const Shop::Offer& offer, bool isSelected) {
    holdinfo = offer.ID;  // what a click selects
    PriceType->name = Shop::CurrencyIcon(offer.PriceType);
    Price->text = Format("{0:N0}", offer.Price);
    const bool isSoldByCount = offer.CountType == 1;
    DayText->text = isSoldByCount ? Format(UILabelEx::GetString(text_id::kItemCount), offer.TotalItemCount())
                                  : Etc::GetRemainTime(Etc::HourToSecond(offer.Hour));
    SaleValue->Owner().SetActive(offer.Sale > 0);
    SaleValue->text = Format("-{0}%  [s]{1:N0}[/s]", offer.Sale, offer.SalePrice);  // [s] strikes through
    MyButton->SetSelect(isSelected);
}

void ShopPriceInfomation::OnClick() {
    if (const auto* offer = Shop::FindOffer(holdinfo)) Shop::CurrentPage()._ChangeHold(*offer);
}

// ---- popup ----

const Shop::Offer* ShopBuyPopup::SelectedOffer() const { return Shop::FindOffer(_currentHoldItem); }

// Offers an item for sale. `onClose` runs when the player confirms the result or asks for more of a currency,
// but not for the close button.
void ShopBuyPopup::ShowItemPopup(int offerID, OnPopupClose onClose) {
    _currentHoldItem = offerID;
    if (!SelectedOffer()) return;
    onPopupClose = std::move(onClose);
    Owner().SetActive(true);
    SetPopUp();  // shows the selected offer
}

// Fills the popup with the selected item and all its prices. The price of the offer that the player has
// clicked is selected.
void ShopBuyPopup::ShowSelectedOffer() {
    const Shop::Offer& offer = *SelectedOffer();
    for (const auto& root : {ResultRoot, linkBillingRoot, LoadingUI}) root->SetActive(false);
    PriceInfoRoot->SetActive(true);
    ItemName->SetStringID(offer.ItemNameID);
    ExplainText->SetText(Description(offer));
    ItemImage->SetTextureInBundle(offer.ThumbNail);
    stats.Show(offer.ItemID());
    CheckItemOwned(offer.ItemID());  // shows the buttons to buy it
    ChangeHold(offer.ID);            // selects this price
}

// The item's description, followed by the contents of a package, or by the names of what a costume part
// replaces.
std::string ShopBuyPopup::Description(const Shop::Offer& offer) {
    std::string description = UILabelEx::GetString(offer.Explain);
    if (const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(offer.ID))
        for (const PackageReward& reward : PackageReward::FromPackage(package->ID))
            description += "\n" + reward.Description();
    const std::string replacedCostumes = NamesOfCostumesForSameSlot(offer.ItemID());
    if (!replacedCostumes.empty())
        description += "\n" + Format(UILabelEx::GetString(kReplacesItems), replacedCostumes);
    return description;
}

// Shows the buttons that suit the item. Some items can be bought again. Of others the player can have only
// one: if he owns it, he can only buy more time for it. Permanent items need no more time.
void ShopBuyPopup::ShowPurchaseButtons(int itemID) {
    enum PurchaseType { ExtendOnly, BuyOnly, BuyOrExtend, AlwaysBuy };  // the column Type of the item table
    const auto ownedItems = ItemManager::Instance().GetAllItemByID(itemID);
    const bool isCounted = ItemManager::IsCountedItem(itemID);
    const bool arePermanent =
        std::ranges::all_of(ownedItems, [](const auto& item) { return SecondsLeft(*item) < 0; });
    const int purchaseType = ownedItems.empty() || isCounted ? BuyOnly : ownedItems[0]->Type();
    _ownedText->Owner().SetActive(!ownedItems.empty() && !isCounted);
    _buyBtnRoot->SetActive(purchaseType == BuyOnly || purchaseType == AlwaysBuy);
    _reBuyBtnRoot->SetActive(purchaseType == BuyOrExtend && !arePermanent);
    _extentionOnlyBtnRoot->SetActive(purchaseType == ExtendOnly && !arePermanent);
}

// Selects a price option; `offerID` is its id in the shop table.
void ShopBuyPopup::ChangeHold(int offerID) {
    _currentHoldItem = offerID;
    if (!SelectedOffer()) return;
    SetPriceInfomation();  // shows all prices, and which one is selected
    CheckBalance();        // shows what the player would have left
}

// Shows a button with the price of each offer of the item, and marks the selected one.
void ShopBuyPopup::ShowPriceOptions() {
    const auto offers = OffersByDuration(*SelectedOffer());
    const auto& buttons = PriceInfoGrid;
    while (buttons->ChildCount() < offers.size()) Copy(buttons->Child(0), buttons);
    for (std::size_t i = 0; i < buttons->ChildCount(); ++i) buttons->Child(i)->SetActive(i < offers.size());
    for (std::size_t i = 0; i < offers.size(); ++i) {
        const bool isSelected = offers[i]->ID == _currentHoldItem;
        ShowOfferOnButton(*offers[i], isSelected, buttons->Child(i));
    }
}

// Shows how much of the currency the player has, and how much would be left after the purchase. Returns how
// much would be left, which is negative if he can't afford the item.
int ShopBuyPopup::CheckBalance() {
    const Shop::Offer& offer = *SelectedOffer();
    const int balance = ItemManager::Instance().GetBalance(offer.PriceType);
    const int balanceAfterwards = balance - offer.Price;
    MyMoneyText->text = Format("{0:N0}", balance);
    BalanceText->text = Format("{0:N0}", balanceAfterwards);
    BalanceText->colour = balanceAfterwards < 0 ? kMissingMoneyColour : Colour{};
    return balanceAfterwards;
}

// Returns whether the player can afford the selected offer. If he can't, offers to open the page where he
// gets more of the currency.
bool ShopBuyPopup::CanBuyItem() {
    if (!SelectedOffer()) return false;
    if (CheckBalance() >= 0) return true;
    linkBillingRoot->SetActive(true);
    PriceInfoRoot->SetActive(false);
    const auto [title, text] = Shop::GetInsufficientFundsText(SelectedOffer()->PriceType);
    linkBillingTitle->text = title;
    linkBillingDesc->text = text;
    return false;
}

// ---- purchase ----

void ShopBuyPopup::StartWaiting() {
    LoadingUI->SetActive(true);
    PriceInfoRoot->SetActive(false);
}

void ShopBuyPopup::OnClickBuyButton() {
    if (!CanBuyItem()) return;
    StartWaiting();
    Shop::req_buy_item(_currentHoldItem, {this, &ShopBuyPopup::OnBuyDone});
}

// Extends the time of an item that the player owns. If he has several of the kind, the one that expires first
// is extended.
void ShopBuyPopup::OnClickPeriodExtentionBtn() {
    if (!CanBuyItem()) return;
    const auto ownedItems = ItemManager::Instance().GetAllItemByID(SelectedOffer()->ItemID());
    if (ownedItems.empty()) return;
    const auto nextToExpire = *std::ranges::min_element(ownedItems, {}, [](const auto& item) {
        return static_cast<unsigned>(SecondsLeft(*item));  // turns -1 (for ever) into the largest number
    });
    StartWaiting();
    Shop::req_period_extention(nextToExpire->UID, _currentHoldItem, SecondsLeft(*nextToExpire),
                               {this, &ShopBuyPopup::OnExtentionDone});
}

void ShopBuyPopup::ShowSuccess(const std::string& text) {
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    ShowResult(text_id::kPurchaseTitle, text);
}

// Tells the player why the server has refused; `result` is its error code.
void ShopBuyPopup::ShowError(int result) {
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    ShowResult(text_id::kNotice, UILabelEx::GetString(Shop::PurchaseErrorTextID(result)));
}

void ShopBuyPopup::ShowResult(int titleTextID, const std::string& text) {
    ResultRoot->SetActive(true);
    LoadingUI->SetActive(false);
    resultTitle->text = UILabelEx::GetString(titleTextID);
    ResultText->text = text;
}

// Called when the server has answered. `result` is 0 for success.
void ShopBuyPopup::OnBuyDone(int result) {
    if (result != 0) return ShowError(result);
    ShowSuccess(PurchaseMessage());
    // Refreshes the page now, because not every way to close the popup does.
    Shop::CurrentPage().onRefreshViewer();
}

// Returns the text that says what the player has bought and where he finds it.
std::string ShopBuyPopup::PurchaseMessage() const {
    const int boughtOfferID = _currentHoldItem;
    std::string message = UILabelEx::GetString(kBought);
    if (const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(boughtOfferID))
        message += "\n" + UILabelEx::GetString(IsDeliveredAtOnce(*package) ? text_id::kPackageSentByMail
                                                                           : text_id::kPackageArrivesLater);
    const Shop::Offer* boughtOffer = SelectedOffer();
    if (boughtOffer && HasUnequippedItem(boughtOffer->ItemID()))
        message += "\n" + UILabelEx::GetString(kEquipToUse);
    return message;
}

// Shows for how long the item could be used before and can be used now, in the same words as the inventory.
void ShopBuyPopup::OnExtentionDone(int secondsBefore, int secondsAfter, int result) {
    if (result != 0) return ShowError(result);
    const auto toText = [](int seconds) {
        if (seconds == ItemBase::kForever) return Etc::GetRemainTime(ItemBase::kForever);
        const auto now = static_cast<std::int64_t>(World::current->clock.realTime);
        return Etc::GetRemainTime(now + seconds, true);
    };
    ShowSuccess(
        Format("{0}\n{1} > {2}", UILabelEx::GetString(kBought), toText(secondsBefore), toText(secondsAfter)));
}

// Closes the popup and opens the page where the player gets more of the currency.
void ShopBuyPopup::OnClickLinkBilling() {
    const int currencyItemID = SelectedOffer() ? SelectedOffer()->PriceType : -1;
    HidePopUp();
    onPopupClose(currencyItemID);
}

void ShopBuyPopup::OnClickOkBtn() {
    HidePopUp();
    onPopupClose(-1);
}
