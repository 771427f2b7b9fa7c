#include "client/items/shop/shop_ui.h"

#include <algorithm>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop_buy_popup.h"
#include "client/items/shop/shop_item.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using QivData::ShopItemInfo::ShopCategory;
using Kind = ItemBase::Kind;

FIELDS(ShopUi, UiContents, TopCategoryBtns, MidCategoryBtns, LeftCategory, SideCategoryBtnRoot,
       SideCategoryBtns, SelectedText, _viewerList, _emptyList, ServiceTermText, buyPopup)
METHODS(ShopUi, OnClickTop, OnChangeMidCategory, OnSelectSideBtn, OnClickSideCategory)
REGISTER_COMPONENT(ShopUi)

namespace {

constexpr int kAllWeapons = 1020;          // "All"
constexpr int kBuyAgainQuestion = 100506;  // "You already own this. Buy it again?"

// Values of ShopItemInfo::Info::Category1 that ShopCategory doesn't name.
constexpr auto kRandomBoxes = static_cast<ShopCategory>(18);
constexpr auto kRandomBoxTickets = static_cast<ShopCategory>(19);
constexpr auto kNoCategory = static_cast<ShopCategory>(-1);

constexpr eFixedItem kGold = ItemManager::kGold, kCash = ItemManager::kCash;

bool IsGoldOrCash(eFixedItem currency) { return currency == kGold || currency == kCash; }

// A class of weapons or a type of grenades, by which the player can narrow down the list.
struct SideCategory {
    int textID;
    eWeaponClass weaponClass = WEAPON_CLASS_NUM;  // WEAPON_CLASS_NUM: all classes
    int grenadeType = GRENADE_TYPE_NUM;           // GRENADE_TYPE_NUM: all types
};
const std::vector<SideCategory> kMainWeaponClasses{{kAllWeapons},
                                                   {text_id::kRifles, WEAPON_CLASS_RIFLE},
                                                   {text_id::kSniperRifles, WEAPON_CLASS_SNIPER},
                                                   {text_id::kMachineGuns, WEAPON_CLASS_MACHINEGUN},
                                                   {text_id::kSubmachineGuns, WEAPON_CLASS_SUBMACHINEGUN},
                                                   {text_id::kShotguns, WEAPON_CLASS_SHOTGUN}};
const std::vector<SideCategory> kGrenadeTypes{
    {kAllWeapons},
    {text_id::kFragGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_EXPLOSION},
    {text_id::kFlashGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_FLASH_BANG},
    {text_id::kSmokeGrenades, WEAPON_CLASS_THROWN, GRENADE_TYPE_SMOKE}};
const std::vector<SideCategory> kNoSideCategories{{kAllWeapons}};

const std::vector<SideCategory>& SideCategoriesOf(int midCategory) {
    if (midCategory == ShopUi::Main) return kMainWeaponClasses;
    if (midCategory == ShopUi::Throw) return kGrenadeTypes;
    return kNoSideCategories;
}

// Returns the first and the last middle category (tab of the second row) that belong to a top category.
std::pair<int, int> MidCategoriesOf(int topCategory) {
    if (topCategory == ShopUi::PremiumItem) return {ShopUi::PremiumWeapon, ShopUi::PremiumTicket};
    if (topCategory == ShopUi::Billing) return {ShopUi::Gp, ShopUi::Cash};
    return {ShopUi::All, ShopUi::Item};
}

// Returns which category of the shop table a tab shows. The tabs are those of the shop's second row.
ShopCategory CategoryShownByTab(int tab) {
    switch (tab) {
        case ShopUi::Main:  // primary weapons
            return ShopCategory::Main_Weapon;
        case ShopUi::Sub:  // secondary weapons
            return ShopCategory::Sub_Weapon;
        case ShopUi::Meele:  // melee weapons
            return ShopCategory::Meele_Weapon;
        case ShopUi::Throw:  // grenades
            return ShopCategory::Throw_Weapon;
        case ShopUi::Character:
            return ShopCategory::Character;
        case ShopUi::Item:
            return ShopCategory::Item;
        case ShopUi::ETC:
            return ShopCategory::ETC;
        case ShopUi::PremiumGacha:
            return kRandomBoxes;
        case ShopUi::PremiumTicket:
            return kRandomBoxTickets;
        case ShopUi::Gp:  // gold
            return ShopCategory::GP;
        case ShopUi::Cash:
            return ShopCategory::Cash;
        default:
            return kNoCategory;
    }
}

// The viewer that shows the offers of a middle category (a tab of the second row).
ShopViewer::ShopViewerType ViewerTypeOf(int midCategory) {
    switch (midCategory) {
        case ShopUi::PremiumWeapon:
            return ShopViewer::PremiumWeapon;
        case ShopUi::PremiumCharacter:
            return ShopViewer::PremiumCharacter;
        case ShopUi::PremiumGacha:
            return ShopViewer::Gacha;
        case ShopUi::Gp:  // gold
        case ShopUi::Cash:
            return ShopViewer::Billing;  // shows offers of currencies
        default:
            return ShopViewer::NormalShop;
    }
}

bool IsPermanent(const Shop::Offer& offer) { return offer.Hour == ItemBase::kForever; }

// Adds an offer to the list, which has only one offer of each item. The popup that opens when the player
// clicks on the item shows the others.
void AddOrReplaceOffer(std::vector<const Shop::Offer*>& list, const Shop::Offer& offer) {
    const auto listedOffer = std::ranges::find(list, offer.ItemGroup, &Shop::Offer::ItemGroup);
    if (listedOffer == list.end()) return list.push_back(&offer);
    const bool areBothPermanent = IsPermanent(**listedOffer) && IsPermanent(offer);
    if (!areBothPermanent) return;  // the first offer stays listed
    list.erase(listedOffer);
    list.push_back(&offer);  // at the end, because the list has the order of the table
}

// Returns the offers that get a cell of their own: one for each item, and one for each amount of gold or
// cash.
std::vector<const Shop::Offer*> ListedOffers() {
    std::vector<const Shop::Offer*> list;
    const auto* table = GameData::getShopInfoTabel();
    if (!table) return list;
    for (const Shop::Offer& offer : table->Infos.Info) {
        if (IsGoldOrCash(ItemManager::CurrencyTypeOf(offer.ItemID())))
            list.push_back(&offer);
        else
            AddOrReplaceOffer(list, offer);
    }
    return list;
}

bool SellsCurrency(const Shop::Offer& offer) {
    const auto category = static_cast<ShopCategory>(offer.Category1);
    return category == ShopCategory::Cash || category == ShopCategory::GP;  // GP is gold
}
bool SellsRandomBoxes(const Shop::Offer& offer) {
    return static_cast<ShopCategory>(offer.Category1) == kRandomBoxes;
}

// Whether the value lies in the range. Both ends belong to the range.
bool IsBetween(int value, int first, int last) { return value >= first && value <= last; }

}  // namespace

// ---- opening and closing ----

void ShopUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    SetPageCallbacks();
    SetFirstCategories(contentsInfo ? contentsInfo->argm : "");
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Sets the categories with which the shop opens. `argument` has their numbers, like "3,10" (top, middle).
// Without them, the shop opens with all new items.
void ShopUi::SetFirstCategories(const std::string& argument) {
    firstOpenTopCategory = NewItem;
    firstOpenMidCategory = All;
    int topCategory = 0, midCategory = 0;
    const bool hasBoth = std::sscanf(argument.c_str(), "%d,%d", &topCategory, &midCategory) == 2;
    constexpr int kFirstVisible = Total;  // as a middle category, `Total` stands for the first visible one
    if (!hasBoth || !IsBetween(topCategory, NewItem, Billing) || !IsBetween(midCategory, All, kFirstVisible))
        return;
    firstOpenTopCategory = topCategory;
    firstOpenMidCategory = midCategory;
}

// Lets the cells, viewers and popups call this page. They don't know on which page they are, because the shop
// for packages uses them, too. Callbacks can't return a value, so that CheckSelected() and CheckOnSale()
// write their answer into a parameter.
void ShopUi::SetPageCallbacks() {
    Shop::PageCallbacks& callbacks = Shop::CurrentPage();
    callbacks.onRequestShowBuyPopup = {this, &ShopUi::ShowBuyPopUp};     // opens the buy popup
    callbacks._SetSelect = {this, &ShopUi::SetSelectSingle};             // selects the clicked cell
    callbacks._SelectedCheck = {this, &ShopUi::CheckSelected};           // is the offer's cell selected?
    callbacks._ServerTiemCheck = {this, &ShopUi::CheckOnSale};           // is it on sale?
    callbacks._ChangeHold = {this, &ShopUi::SelectPrice};                // selects another price
    callbacks._notifiOwned = {this, &ShopUi::ShowNotifiOwnedItemPopup};  // asks whether to buy again
    callbacks.onLinkToBilling = {this, &ShopUi::LinkToBillingPage};      // opens the page for a currency
    callbacks.onRefreshViewer = {this, &ShopUi::RefreshViewer};          // draws the offers anew
}

// Opens the shop with the categories that were passed to Enter(). Requests once after the login how many
// random boxes the player has opened since the last rare item ("stack"), because the shop shows that.
bool ShopUi::Show() {
    const bool isOpening = UiContents::Show();
    buyPopup->HidePopUp();
    SingleTarget = -1;
    HideViewers();
    OnChangeTopCategory(firstOpenTopCategory, firstOpenMidCategory);
    if (!MyInfo::Instance().isStackInfoRecived()) Shop::req_user_shop_info({this, &ShopUi::RefreshViewer});
    // The player has seen the new items, so the lobby no longer marks the shop's button.
    LobbyScene::isShowNewShopItems() = true;
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    return isOpening;
}

void ShopUi::Exit() {
    UiContents::Exit();
    Shop::CurrentPage().Clear();
    ItemUI::MarkNewItemsInLobby();
}

// ---- categories ----

// Selects a top category and one of its middle categories, which are the second row of tabs. `Total` stands
// for the first middle category.
void ShopUi::OnChangeTopCategory(int topCategory, int midCategory) {
    _currentTopCategory = topCategory;
    for (std::size_t i = 0; i < TopCategoryBtns.size(); ++i)
        TopCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(topCategory));
    const auto [first, last] = MidCategoriesOf(topCategory);
    for (std::size_t i = 0; i < MidCategoryBtns.size(); ++i)
        MidCategoryBtns[i]->Owner().SetActive(IsBetween(static_cast<int>(i), first, last));
    OnChangeMidCategory(midCategory == Total ? first : midCategory);
}

void ShopUi::OnChangeMidCategory(int midCategory) {
    _currentMidCategory = midCategory;
    for (std::size_t i = 0; i < MidCategoryBtns.size(); ++i)
        MidCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(midCategory));
    ServiceTermText->Owner().SetActive(midCategory == Cash);
    SetSideCategory();
    OnSelectSideBtn(0);
}

// Labels the buttons of the side categories, and hides them if the middle category has none.
void ShopUi::SetSideCategory() {
    const auto& sideCategories = SideCategoriesOf(_currentMidCategory);
    LeftCategory->SetActive(sideCategories.size() > 1);
    for (std::size_t i = 0; i < SideCategoryBtns.size(); ++i) {
        const bool isUsed = i < sideCategories.size();
        SideCategoryBtns[i]->Owner().SetActive(isUsed);
        if (isUsed) SideCategoryBtns[i]->SetText(sideCategories[i].textID);
    }
}

// Opens or closes the list of side categories.
void ShopUi::OnClickSideCategory() {
    SideCategoryBtnRoot->SetActive(!SideCategoryBtnRoot->IsLocallyActive());
}

// Selects a side category, closes their list and shows the items.
void ShopUi::OnSelectSideBtn(int index) {
    const auto& sideCategories = SideCategoriesOf(_currentMidCategory);
    if (!IsBetween(index, 0, static_cast<int>(sideCategories.size()) - 1)) return;
    _currentSideCategory = index;
    for (std::size_t i = 0; i < SideCategoryBtns.size(); ++i)
        SideCategoryBtns[i]->SetSelect(i == static_cast<std::size_t>(index));
    SelectedText->SetStringID(sideCategories[static_cast<std::size_t>(index)].textID);
    SideCategoryBtnRoot->SetActive(false);
    RefreshItems();
}

// ---- list of items ----

// Lists the items of the selected categories. The server's time is requested first: it decides what is on
// sale.
void ShopUi::RefreshItems() {
    Shop::req_server_time({this, &ShopUi::SetItem});  // SetItem() calls ShowItems()
}

// Shows the items of the selected categories, and ends the preview of the last item on the lobby's character.
void ShopUi::ShowItems() {
    std::vector<int> offerIDs = OffersInSelectedCategories();
    HideViewers();
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
    _emptyList->SetActive(offerIDs.empty());
    const auto viewer = CurrentViewer();
    if (!viewer) return;
    if (offerIDs.empty()) return viewer->HidePageNumbers();  // otherwise those of the last list would stay
    viewer->SetItems(std::move(offerIDs));
    viewer->Show();
}

// Ids in the shop table of what is on sale in the selected categories, new items first.
std::vector<int> ShopUi::OffersInSelectedCategories() const {
    std::vector<int> newOffers, otherOffers;
    for (const Offer* offer : ListedOffers()) {
        const bool isEnabled = offer->Use;
        if (!isEnabled || !IsOnSale(*offer) || !IsInSelectedCategories(*offer)) continue;
        const bool isNew = offer->IsNew != 0;
        (isNew ? newOffers : otherOffers).push_back(offer->ID);
    }
    std::vector<int> offerIDs = std::move(newOffers);
    offerIDs.insert(offerIDs.end(), otherOffers.begin(), otherOffers.end());
    return offerIDs;
}

Ref<ShopViewer> ShopUi::CurrentViewer() const {
    const auto index = static_cast<std::size_t>(ViewerTypeOf(_currentMidCategory));
    return index < _viewerList.size() ? _viewerList[index] : nullptr;
}

void ShopUi::HideViewers() {
    _emptyList->SetActive(false);
    for (const auto& viewer : _viewerList)
        if (viewer) viewer->Hide();
}

bool ShopUi::IsOnSale(const Offer& offer) { return offer.IsOnSale(Shop::currentServerTime()); }

bool ShopUi::IsInSelectedCategories(const Offer& offer) const {
    return CheckTopItem(offer) && CheckMidItem(offer) && CheckSideItem(offer);
}

namespace {

bool SellsNonPremiumItem(const Shop::Offer& offer) {
    const auto* item = GameData::FindItem(offer.ItemID());
    return item && item->IsPremium != 1;
}

bool IsPaidWith(const Shop::Offer& offer, eFixedItem currency) {
    return ItemManager::CurrencyTypeOf(offer.PriceType) == currency;
}

}  // namespace

// Whether the selected top category allows this offer. The middle and side categories restrict the list
// further.
bool ShopUi::TopCategoryAllows(const Offer& offer) const {
    if (_currentTopCategory == Billing) return SellsCurrency(offer);
    if (_currentTopCategory == PremiumItem) return true;  // the middle category selects the offers
    if (!SellsNonPremiumItem(offer)) return false;
    if (_currentTopCategory == NewItem) return offer.IsNew == 1;
    if (_currentTopCategory == GoldItem) return IsPaidWith(offer, kGold);
    const bool hasOwnCategory = SellsCurrency(offer) || SellsRandomBoxes(offer);
    return IsPaidWith(offer, kCash) && !hasOwnCategory;
}

// Whether the selected middle category contains this offer.
bool ShopUi::IsInMidCategory(const Offer& offer) const {
    if (_currentMidCategory == All) return true;
    const bool isForPremiumItems =
        _currentMidCategory == PremiumWeapon || _currentMidCategory == PremiumCharacter;
    if (!isForPremiumItems)
        return static_cast<ShopCategory>(offer.Category1) == CategoryShownByTab(_currentMidCategory);
    const auto* item = GameData::FindItem(offer.ItemID());
    const Kind listedKind = _currentMidCategory == PremiumWeapon ? Kind::weapon : Kind::character;
    return item && item->IsPremium == 1 && QivData::Table::GetCode(offer.ItemID()) == listedKind;
}

// Whether the selected side category contains this offer, by the weapon's class and the type of grenade.
bool ShopUi::IsInSideCategory(const Offer& offer) const {
    const auto& sideCategories = SideCategoriesOf(_currentMidCategory);
    if (sideCategories.size() == 1) return true;  // the only one is "All"
    const SideCategory& selected = sideCategories[static_cast<std::size_t>(_currentSideCategory)];
    const auto* weapon = WeaponButeManager::GetWeaponInfo(offer.ItemID());
    if (!weapon) return false;
    const bool isClassListed =
        selected.weaponClass == WEAPON_CLASS_NUM || selected.weaponClass == weapon->nWeaponClass;
    const bool isTypeListed =
        selected.grenadeType == GRENADE_TYPE_NUM || selected.grenadeType == weapon->grenadeType;
    return isClassListed && isTypeListed;
}

// ---- callbacks for the cells, viewers and popups of the page ----

void ShopUi::ShowBuyPopUp(int offerID) { buyPopup->ShowItemPopup(offerID, {this, &ShopUi::OnCloseBuyPopup}); }

// Opens the page for more of a currency if the player has asked for it in the popup. Otherwise the items are
// drawn anew, because he may have bought one.
void ShopUi::OnCloseBuyPopup(int currencyItemID) {
    const eFixedItem currency = ItemManager::CurrencyTypeOf(currencyItemID);
    if (IsGoldOrCash(currency) || currency == eFixedItem::RandomboxTicket)
        LinkToBillingPage(currencyItemID);
    else
        RefreshViewer();
}

void ShopUi::SelectPrice(const Offer& offer) { buyPopup->ChangeHold(offer.ID); }

void ShopUi::RefreshViewer() {
    const auto viewer = CurrentViewer();
    if (viewer && viewer->IsShowing()) viewer->RefreshViewer();
}

// Opens the page where the player gets more of a currency.
void ShopUi::LinkToBillingPage(int currencyItemID) {
    const eFixedItem currency = ItemManager::CurrencyTypeOf(currencyItemID);
    if (currency == kGold) OnChangeTopCategory(Billing, Gp);
    if (currency == kCash) OnChangeTopCategory(Billing, Cash);
    if (currency == eFixedItem::RandomboxTicket) OnChangeTopCategory(PremiumItem, PremiumTicket);
}

// Selects the cell that was clicked, and deselects all others. A second click deselects it.
void ShopUi::ToggleSelection(ShopItem& clickedCell) {
    int& selectedOffer = SingleTarget;  // -1: none
    const bool wasSelected = selectedOffer == clickedCell.ItmeID();
    selectedOffer = wasSelected ? -1 : clickedCell.ItmeID();
    for (const auto& cell : contentsRoot->Owner().FindAllInDescendants<ShopItem>())
        cell->OnSelected(cell->ItmeID() == selectedOffer);
}

// Tells the player that he already owns the item. If he can buy another one, he is asked, and `buyAnyway`
// runs when he agrees.
void ShopUi::ShowNotifiOwnedItemPopup(bool canBuy, const Handler<>& buyAnyway) {
    PopupManager::ShowCommonPopup(canBuy ? ePopupType::TwoButton : ePopupType::OneButton, text_id::kNotice,
                                  canBuy ? kBuyAgainQuestion : text_id::kAlreadyOwned, buyAnyway, {});
}
