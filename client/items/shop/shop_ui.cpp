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

constexpr eFixedItem kGold = eFixedItem::Point1, kCash = eFixedItem::Point2;

// The currency that an item id stands for. None for items that aren't counted.
eFixedItem CurrencyOf(int itemID) {
    return static_cast<eFixedItem>(ItemManager::GetFixedItemIndexByItemID(itemID));
}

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

// The middle categories (the second row of tabs) that belong to a top category, from the first to the last
// one.
std::pair<int, int> MidCategoriesOf(int topCategory) {
    if (topCategory == ShopUi::PremiumItem) return {ShopUi::PremiumWeapon, ShopUi::PremiumTicket};
    if (topCategory == ShopUi::Billing) return {ShopUi::Gp, ShopUi::Cash};
    return {ShopUi::All, ShopUi::Item};
}

// The category in the shop table whose offers a middle category (a tab of the second row) lists.
ShopCategory ShopCategoryOf(int midCategory) {
    switch (midCategory) {
        case ShopUi::Main:
            return ShopCategory::Main_Weapon;
        case ShopUi::Sub:
            return ShopCategory::Sub_Weapon;
        case ShopUi::Meele:
            return ShopCategory::Meele_Weapon;
        case ShopUi::Throw:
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
        case ShopUi::Gp:
            return ShopCategory::GP;
        case ShopUi::Cash:
            return ShopCategory::Cash;
        default:
            return kNoCategory;
    }
}

// The viewer that shows the offers of a middle category.
ShopViewer::ShopViewerType ViewerTypeOf(int midCategory) {
    switch (midCategory) {
        case ShopUi::PremiumWeapon:
            return ShopViewer::PremiumWeapon;
        case ShopUi::PremiumCharacter:
            return ShopViewer::PremiumCharacter;
        case ShopUi::PremiumGacha:
            return ShopViewer::Gacha;
        case ShopUi::Gp:
        case ShopUi::Cash:
            return ShopViewer::Billing;
        default:
            return ShopViewer::NormalShop;
    }
}

// The rows of the shop table that get a cell of their own. Rows of the same group sell the same item for
// different times, so only one of them is listed, and its popup offers the others. Normally that is the first
// row of the group. If the first row sells the item for permanent use, the last permanent row is listed
// instead. Each amount of gold or cash has its own cell.
std::vector<const Shop::Row*> ListedRows() {
    std::vector<const Shop::Row*> rows;
    const auto* table = GameData::getShopInfoTabel();
    if (!table) return rows;
    for (const Shop::Row& row : table->Infos.Info) {
        const auto listedRow = std::ranges::find(rows, row.ItemGroup, &Shop::Row::ItemGroup);
        const bool isFirstOfGroup = listedRow == rows.end();
        if (IsGoldOrCash(CurrencyOf(row.GetItemCode)) || isFirstOfGroup) {
            rows.push_back(&row);
            continue;
        }
        const bool areBothPermanent =
            (*listedRow)->Hour == ItemBase::kForever && row.Hour == ItemBase::kForever;
        if (areBothPermanent) {  // the new row takes the place of the listed one, at the end of the list
            rows.erase(listedRow);
            rows.push_back(&row);
        }
    }
    return rows;
}

bool IsBetween(int value, int first, int last) { return value >= first && value <= last; }

}  // namespace

// ---- opening and closing ----

// Opens the shop. The argument can be "top,mid", the numbers of the categories to begin with.
void ShopUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    SetPageCallbacks();
    firstOpenTopCategory = NewItem;
    firstOpenMidCategory = All;
    int topCategory = 0, midCategory = 0;
    const bool hasCategories =
        contentsInfo && std::sscanf(contentsInfo->argm.c_str(), "%d,%d", &topCategory, &midCategory) == 2;
    if (hasCategories && IsBetween(topCategory, NewItem, Billing) && IsBetween(midCategory, All, Total)) {
        firstOpenTopCategory = topCategory;
        firstOpenMidCategory = midCategory;
    }
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Lets the cells, viewers and popups call this page. They don't know it, because the shop for packages uses
// them, too. Callbacks can't return a value, so two of them write their answer into a parameter.
void ShopUi::SetPageCallbacks() {
    const auto checkSelected = [this](const Row& row, bool& isSelected) {
        const int selectedOffer = SingleTarget;
        isSelected = row.ID == selectedOffer;
    };
    const auto checkOnSale = [](const Row& row, bool& isOnSale) { isOnSale = IsOnSale(row); };
    const auto selectPrice = [this](const Row& row) { buyPopup->ChangeHold(row.ID); };

    Shop::PageCallbacks& callbacks = Shop::OpenPage();
    callbacks.onRequestShowBuyPopup = {this, &ShopUi::ShowBuyPopUp};
    callbacks._SetSelect = {this, &ShopUi::SetSelectSingle};
    callbacks._SelectedCheck = {this, checkSelected};
    callbacks._ServerTiemCheck = {this, checkOnSale};
    callbacks._ChangeHold = {this, selectPrice};
    callbacks._notifiOwned = {this, &ShopUi::ShowNotifiOwnedItemPopup};  // the player has the item already
    callbacks.onLinkToBilling = {this, &ShopUi::LinkToBillingPage};
    callbacks.onRefreshViewer = {this, &ShopUi::RefreshViewer};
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
    LobbyScene::isShowNewShopItems() = true;  // the player has seen them, so the lobby no longer marks them
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    return isOpening;
}

void ShopUi::Exit() {
    UiContents::Exit();
    Shop::OpenPage().Clear();
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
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
void ShopUi::RefreshItems() { Shop::req_server_time({this, &ShopUi::SetItem}); }

// Shows the items of the selected categories in the viewer for them, because random boxes, premium items and
// money look different from other items. Also ends the preview of the last item on the lobby's character.
void ShopUi::ShowItems() {
    std::vector<int> items = ItemsOfCategory();
    HideViewers();
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
    _emptyList->SetActive(items.empty());
    const auto viewer = CurrentViewer();
    if (!viewer) return;
    if (items.empty()) return viewer->_pages->Show(0, 0);
    viewer->SetItems(std::move(items));
    viewer->Show();
}

// Ids in the shop table of what is on sale in the selected categories, new items first.
std::vector<int> ShopUi::ItemsOfCategory() const {
    std::vector<int> newItems, otherItems;
    for (const Row* row : ListedRows()) {
        const bool isAvailable = row->Use && IsOnSale(*row);
        if (!isAvailable) continue;
        const bool isInCategories = CheckTopItem(*row) && CheckMidItem(*row) && CheckSideItem(*row);
        if (!isInCategories) continue;
        const bool isNew = row->IsNew != 0;
        (isNew ? newItems : otherItems).push_back(row->ID);
    }
    std::vector<int> items = std::move(newItems);
    items.insert(items.end(), otherItems.begin(), otherItems.end());
    return items;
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

bool ShopUi::IsOnSale(const Row& row) { return row.IsOnSale(Shop::currentServerTime()); }

// Whether the selected top category contains this offer. The top categories for gold and for cash list what
// is sold for that currency, except premium items, which have a category of their own. Gold and random boxes
// are sold for cash, but have categories of their own, too.
bool ShopUi::IsInTopCategory(const Row& row) const {
    const auto* item = GameData::FindItem(row.GetItemCode);
    const bool isNormalItem = item && item->IsPremium != 1;
    const auto category = static_cast<ShopCategory>(row.Category1);
    const bool isCurrency = category == ShopCategory::Cash || category == ShopCategory::GP;
    const eFixedItem paidWith = CurrencyOf(row.PriceType);
    switch (_currentTopCategory) {
        case NewItem:
            return isNormalItem && row.IsNew == 1;
        case GoldItem:
            return isNormalItem && paidWith == kGold;
        case CashItem:
            return isNormalItem && paidWith == kCash && !isCurrency && category != kRandomBoxes;
        case PremiumItem:
            return true;  // its middle categories only contain premium items, see IsInMidCategory()
        default:          // Billing, which sells gold and cash
            return isCurrency;
    }
}

// Whether the selected middle category contains this offer.
bool ShopUi::IsInMidCategory(const Row& row) const {
    if (_currentMidCategory == All) return true;
    const bool isForPremiumItems =
        _currentMidCategory == PremiumWeapon || _currentMidCategory == PremiumCharacter;
    if (!isForPremiumItems)
        return static_cast<ShopCategory>(row.Category1) == ShopCategoryOf(_currentMidCategory);
    const auto* item = GameData::FindItem(row.GetItemCode);
    const Kind listedKind = _currentMidCategory == PremiumWeapon ? Kind::weapon : Kind::character;
    return item && item->IsPremium == 1 && QivData::Table::GetCode(row.GetItemCode) == listedKind;
}

// Whether the selected side category contains this offer, by the weapon's class and the type of grenade.
bool ShopUi::IsInSideCategory(const Row& row) const {
    const auto& sideCategories = SideCategoriesOf(_currentMidCategory);
    if (sideCategories.size() == 1) return true;  // the only one is "All"
    const SideCategory& selected = sideCategories[static_cast<std::size_t>(_currentSideCategory)];
    const auto* weapon = WeaponButeManager::GetWeaponInfo(row.GetItemCode);
    if (!weapon) return false;
    const bool isClassListed =
        selected.weaponClass == WEAPON_CLASS_NUM || selected.weaponClass == weapon->nWeaponClass;
    const bool isTypeListed =
        selected.grenadeType == GRENADE_TYPE_NUM || selected.grenadeType == weapon->grenadeType;
    return isClassListed && isTypeListed;
}

// ---- callbacks for the cells, viewers and popups of the page ----

void ShopUi::ShowBuyPopUp(int shopItemID) {
    buyPopup->ShowItemPopup(shopItemID, {this, &ShopUi::OnCloseBuyPopup});
}

// Opens the page for more of a currency if the player has asked for it in the popup. Otherwise the items are
// drawn anew, because he may have bought one.
void ShopUi::OnCloseBuyPopup(int priceType) {
    const eFixedItem currency = CurrencyOf(priceType);
    if (IsGoldOrCash(currency) || currency == eFixedItem::RandomboxTicket)
        LinkToBillingPage(priceType);
    else
        RefreshViewer();
}

void ShopUi::RefreshViewer() {
    const auto viewer = CurrentViewer();
    if (viewer && viewer->IsShowing()) viewer->RefreshViewer();
}

// Opens the page where the player gets more of a currency.
void ShopUi::LinkToBillingPage(int priceType) {
    const eFixedItem currency = CurrencyOf(priceType);
    if (currency == kGold) OnChangeTopCategory(Billing, Gp);
    if (currency == kCash) OnChangeTopCategory(Billing, Cash);
    if (currency == eFixedItem::RandomboxTicket) OnChangeTopCategory(PremiumItem, PremiumTicket);
}

// Selects the cell that was clicked, and deselects all others. A second click deselects it.
void ShopUi::SetSelectSingle(ShopItem& clickedCell) {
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
