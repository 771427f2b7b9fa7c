#include "client/items/inventory/inventory_ui.h"

#include <algorithm>

#include "client/core/ui/page_buttons.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(InventoryUi::Tab, void, button, indicator)
FIELDS(InventoryUi, UiContents, _tabs, CurrentSelectFilter, filterRoot, _filters, _itemPoolParent, _emptyList,
       _pages)
METHODS(InventoryUi, SelectTab, SelectFilter, OnClick_OpenFilter, ShowBag)
REGISTER_COMPONENT(InventoryUi)

// ---- contents of the tabs ----

namespace {

constexpr int kAll = 1080;  // "All"

using Items = std::vector<ItemManager::Item>;
using Options = std::vector<int>;  // classes of weapons or types of grenades

bool Contains(const Options& options, int value) { return std::ranges::count(options, value) > 0; }

// Returns the player's items that have the C++ type T and meet the condition.
template <class T, class Condition>
Items FindItems(Condition isListed) {
    Items items;
    for (const auto& item : ItemManager::Instance().All<T>())
        if (isListed(*item)) items.push_back(item.Get());
    return items;
}

// The default knife isn't listed, because every player has it. It is only visible in the bags.
Items Weapons(const Options& classes) {
    return FindItems<WeaponItem>([&](const WeaponItem& weapon) {
        return Contains(classes, weapon.weaponClass()) && weapon.itemID != ItemManager::kDefaultKnifeID;
    });
}

// The player's grenades of these types. GRENADE_TYPE_NUM as the only type means all types.
Items Grenades(const Options& types) {
    const bool areAllListed = types[0] == GRENADE_TYPE_NUM;
    return FindItems<WeaponItem>([&](const WeaponItem& weapon) {
        const auto* info = weapon.linkData();
        const bool isGrenade = info && weapon.weaponClass() == WEAPON_CLASS_THROWN;
        return isGrenade && (areAllListed || Contains(types, info->grenadeType));
    });
}

Items Characters(const Options&) {
    return FindItems<CharacterItem>([](const CharacterItem&) { return true; });
}
Items Costumes(const Options&) {
    return FindItems<ItemBase>([](const ItemBase& item) { return item.kind == ItemBase::Kind::costumeItem; });
}

// Whether the player uses the item up in matches, like revival coins and syringes. Other counted items, like
// currencies and tickets, aren't listed.
bool IsConsumable(const FixedItem& item) {
    const int countedItem = ItemManager::GetFixedItemIndexByItemID(item.itemID);
    return countedItem == static_cast<int>(eFixedItem::Revival_coin) ||
           countedItem > static_cast<int>(eFixedItem::RandomboxTicket);
}

// The player's pieces of items, and his consumables.
Items OtherItems(const Options&) {
    const auto* pieceTable = QivData::GameData::getItemPieceInfoTable();
    Items items = FindItems<ItemPiece>([&](const ItemPiece& piece) {
        return pieceTable && pieceTable->GetByItemID(piece.itemID) != nullptr;
    });
    const Items consumables =
        FindItems<FixedItem>([](const FixedItem& item) { return item.ItemCount > 0 && IsConsumable(item); });
    items.insert(items.end(), consumables.begin(), consumables.end());
    return items;
}

struct Filter {
    int textID;
    Options options;
};
struct TabInfo {
    Items (*getItems)(const Options&);
    std::vector<Filter> filters;  // the first one lists everything
};
const TabInfo kTabs[] = {
    {&Weapons,
     {{kAll,
       {WEAPON_CLASS_RIFLE, WEAPON_CLASS_SNIPER, WEAPON_CLASS_MACHINEGUN, WEAPON_CLASS_SUBMACHINEGUN,
        WEAPON_CLASS_SHOTGUN}},
      {text_id::kRifles, {WEAPON_CLASS_RIFLE}},
      {text_id::kSniperRifles, {WEAPON_CLASS_SNIPER}},
      {text_id::kMachineGuns, {WEAPON_CLASS_MACHINEGUN}},
      {text_id::kSubmachineGuns, {WEAPON_CLASS_SUBMACHINEGUN}},
      {text_id::kShotguns, {WEAPON_CLASS_SHOTGUN}}}},
    {&Weapons, {{kAll, {WEAPON_CLASS_PISTOL}}}},
    {&Weapons, {{kAll, {WEAPON_CLASS_STRIKE}}}},
    {&Grenades,
     {{kAll, {GRENADE_TYPE_NUM}},
      {text_id::kFlashGrenades, {GRENADE_TYPE_FLASH_BANG}},
      {text_id::kFragGrenades, {GRENADE_TYPE_EXPLOSION}},
      {text_id::kSmokeGrenades, {GRENADE_TYPE_SMOKE}}}},
    {&Characters, {{kAll, {}}}},
    {&Costumes, {{kAll, {}}}},
    {&OtherItems, {{kAll, {}}}},
};

// The player's items for a tab and one of its filters, without those that have expired.
Items ItemsOfTab(int tab, int filter) {
    const TabInfo& info = kTabs[tab];
    Items items = info.getItems(info.filters[static_cast<std::size_t>(filter)].options);
    std::erase_if(items, [](const auto& item) { return item->IsExpired(); });
    return items;
}

bool IsNew(const ItemManager::Item& item) { return ItemManager::Check_Inven_NewItem(item->UID); }

// Sorts the items that are marked as new to the front. Apart from that, the latest items come first: their
// unique ids are the highest.
void SortNewestFirst(Items& items) {
    const auto sortKey = [](const auto& item) { return std::pair(IsNew(item), item->UID); };
    std::ranges::sort(items, std::ranges::greater(), sortKey);
}

// Remembers that the player has seen the items. The items lose their "new" mark when the inventory is closed.
void MarkAsSeen(const Items& items) {
    for (const auto& item : items)
        if (IsNew(item)) ItemManager::Add_Checked_NewItem(item->UID);
}

}  // namespace

// ---- page ----

void InventoryUi::OnCreated() {
    _pages->onPage = {this, &InventoryUi::UpdateUiApplyFilter};
    ItemUI::Base::onUpdateChildItems() = {this, &InventoryUi::UpdateChildItemsUi};
}

void InventoryUi::OnDestroyed() { ItemUI::Base::onUpdateChildItems() = {}; }

// Opens the inventory with the first tab, and the player's bag beside it.
bool InventoryUi::Show() {
    const bool isOpening = UiContents::Show();
    _selectTabID = -1;
    SelectTab(0);
    SetTabIndicator();
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    ShowBag();
    return isOpening;
}

void InventoryUi::Exit() {
    UiContents::Exit();
    ItemManager::NotifyInventoryNewItems();
    ItemUI::MarkNewItemsInLobby();
}

// Opens the panel with the player's current bag.
void InventoryUi::ShowBag() {
    if (const auto lobby = LobbyScene::instance()) lobby->LoadContents_addon(eLoadContents::bagpreset);
}

// Shows a tab with its filters. The first filter, which lists everything, is selected.
void InventoryUi::SelectTab(int idx) {
    if (idx == _selectTabID || idx < 0 || idx >= std::ssize(kTabs)) return;
    _selectTabID = idx;
    _selectFilter = -1;  // otherwise SelectFilter() would ignore a filter with the same number
    for (std::size_t i = 0; i < _tabs.size(); ++i)
        _tabs[i].button->SetSelect(i == static_cast<std::size_t>(idx));
    SetUiFilter();
    SelectFilter(0);
}

// Marks the tabs that list a new item.
void InventoryUi::SetTabIndicator() {
    constexpr int kAllItems = 0;  // the first filter
    for (std::size_t i = 0; i < std::min(_tabs.size(), std::size(kTabs)); ++i) {
        const Items items = ItemsOfTab(static_cast<int>(i), kAllItems);
        _tabs[i].indicator->SetActive(std::ranges::any_of(items, &IsNew));
    }
}

// Labels the buttons for the filters of the selected tab, and hides the others.
void InventoryUi::SetUiFilter() {
    const auto& filters = kTabs[_selectTabID].filters;
    for (std::size_t i = 0; i < _filters.size(); ++i) {
        const bool isUsed = i < filters.size();
        _filters[i]->Owner().SetActive(isUsed);
        if (isUsed) _filters[i]->SetText(filters[i].textID);
    }
}

// Opens or closes the list of filters.
void InventoryUi::OnClick_OpenFilter() { filterRoot->SetActive(!filterRoot->IsLocallyActive()); }

// Lists the items of the selected tab for one of its filters, such as rifles.
void InventoryUi::SelectFilter(int idx) {
    filterRoot->SetActive(false);  // closes the list of filters
    const bool exists = idx >= 0 && idx < std::ssize(kTabs[_selectTabID].filters);
    if (!exists || idx == _selectFilter) return;
    _selectFilter = idx;
    ShowSelectedFilter();
    ListItems();
}

// Shows the filter's name above the closed list of filters, and marks its button in the list.
void InventoryUi::ShowSelectedFilter() {
    const auto selectedFilter = static_cast<std::size_t>(_selectFilter);
    CurrentSelectFilter->SetStringID(kTabs[_selectTabID].filters[selectedFilter].textID);
    for (std::size_t i = 0; i < _filters.size(); ++i) _filters[i]->SetSelect(i == selectedFilter);
}

// Lists the items of the selected tab and filter, and shows the first page.
void InventoryUi::ListItems() {
    Items items = ItemsOfTab(_selectTabID, _selectFilter);
    SortNewestFirst(items);
    MarkAsSeen(items);
    _lastViewItems = std::move(items);  // what ShowPage() shows
    ShowPage(0);
}

// Shows a page of the listed items. If there are fewer pages, it shows the last one.
void InventoryUi::ShowPage(int pageIndex) {
    const auto cells = _itemPoolParent->FindAllInDescendants<InventoryUiItem>();
    const int cellsPerPage = static_cast<int>(cells.size());
    const int itemCount = static_cast<int>(_lastViewItems.size());
    const int pageCount = PageButtons::PageCountFor(itemCount, cellsPerPage);
    const int shownPage = PageButtons::ClampPage(pageIndex, pageCount);

    if (_emptyList) _emptyList->SetActive(_lastViewItems.empty());
    _pages->Show(shownPage, pageCount);
    const auto firstItemIndex = static_cast<std::size_t>(shownPage * cellsPerPage);
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const ItemManager::Item item = ListedItemOrNull(firstItemIndex + i);  // null empties the cell
        ItemUI::ShowOwnedItem(*cells[i], item, InventoryUiItem::eItemLocate::inven);
    }
}

ItemManager::Item InventoryUi::ListedItemOrNull(std::size_t index) const {
    return index < _lastViewItems.size() ? _lastViewItems[index] : nullptr;
}

// Redraws the cells of items that have changed. If an item no longer exists, the whole page is drawn anew,
// because the following items move up.
void InventoryUi::UpdateChildItemsUi(const std::vector<std::int64_t>& changedUIDs) {
    const auto removedItems = std::erase_if(_lastViewItems, [](const auto& item) { return !item; });
    if (removedItems > 0) return ShowPage(_pages->CurrentPage());
    for (const auto& cell : _itemPoolParent->FindAllInDescendants<InventoryUiItem>()) {
        const bool hasChanged = std::ranges::count(changedUIDs, cell->UID()) > 0;
        if (hasChanged && cell->Owner().IsLocallyActive()) cell->UpdateUi();
    }
}
