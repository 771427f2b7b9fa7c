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

// ---- what a tab lists ----

namespace {

using Items = std::vector<ItemManager::Item>;
using Options = std::vector<int>;  // kinds of weapons, grenades or costumes

bool Has(const Options& options, int value) { return std::ranges::count(options, value) > 0; }

template <class T, class Fits>
Items Owned(Fits fits) {
    Items items;
    for (const auto& item : ItemManager::Instance().All<T>())
        if (fits(*item)) items.push_back(item.Get());
    return items;
}

// The knife that everybody has is in his bags only.
Items Weapons(const Options& classes) {
    return Owned<WeaponItem>([&](const WeaponItem& weapon) {
        return Has(classes, weapon.weaponClass()) && weapon.itemID != ItemManager::kDefaultKnifeID;
    });
}

Items Grenades(const Options& types) {
    return Owned<WeaponItem>([&](const WeaponItem& weapon) {
        const auto* info = weapon.linkData();
        return info && weapon.weaponClass() == WEAPON_CLASS_THROWN &&
               (types[0] == GRENADE_TYPE_NUM || Has(types, info->grenadeType));
    });
}

Items Characters(const Options&) {
    return Owned<CharacterItem>([](const CharacterItem&) { return true; });
}
Items Outfits(const Options&) {
    return Owned<ItemBase>([](const ItemBase& item) { return item.kind == ItemBase::Kind::costumeItem; });
}

// Pieces, and those counters that are things.
Items Others(const Options&) {
    const auto* pieces = QivData::GameData::getItemPieceInfoTable();
    Items items = Owned<ItemPiece>(
        [&](const ItemPiece& piece) { return pieces && pieces->GetByItemID(piece.itemID) != nullptr; });
    std::ranges::copy(Owned<FixedItem>([](const FixedItem& item) {
                          const int slot = ItemManager::GetFixedItemIndexByItemID(item.itemID);
                          return item.ItemCount > 0 && (slot == static_cast<int>(eFixedItem::Revival_coin) ||
                                                        slot > static_cast<int>(eFixedItem::RandomboxTicket));
                      }),
                      std::back_inserter(items));
    return items;
}

struct Filter {
    int textID;
    Options options;
};
struct TabInfo {
    Items (*get)(const Options&);
    std::vector<Filter> filters;  // the first one shows all
};
const TabInfo kTabs[] = {
    {&Weapons,
     {{1080,
       {WEAPON_CLASS_RIFLE, WEAPON_CLASS_SNIPER, WEAPON_CLASS_MACHINEGUN, WEAPON_CLASS_SUBMACHINEGUN,
        WEAPON_CLASS_SHOTGUN}},
      {text_id::kRifles, {WEAPON_CLASS_RIFLE}},
      {text_id::kSniperRifles, {WEAPON_CLASS_SNIPER}},
      {text_id::kMachineGuns, {WEAPON_CLASS_MACHINEGUN}},
      {text_id::kSubmachineGuns, {WEAPON_CLASS_SUBMACHINEGUN}},
      {text_id::kShotguns, {WEAPON_CLASS_SHOTGUN}}}},
    {&Weapons, {{1080, {WEAPON_CLASS_PISTOL}}}},
    {&Weapons, {{1080, {WEAPON_CLASS_STRIKE}}}},
    {&Grenades,
     {{1080, {GRENADE_TYPE_NUM}},
      {text_id::kFlashGrenades, {GRENADE_TYPE_FLASH_BANG}},
      {text_id::kFragGrenades, {GRENADE_TYPE_EXPLOSION}},
      {text_id::kSmokeGrenades, {GRENADE_TYPE_SMOKE}}}},
    {&Characters, {{1080, {}}}},
    {&Outfits, {{1080, {}}}},
    {&Others, {{1080, {}}}},
};

Items ListOf(int tab, int filter) {
    const TabInfo& info = kTabs[tab];
    Items items = info.get(info.filters[static_cast<std::size_t>(filter)].options);
    std::erase_if(items, [](const auto& item) { return item->IsExpired(); });
    return items;
}

bool IsNew(const ItemManager::Item& item) { return ItemManager::Check_Inven_NewItem(item->UID); }

}  // namespace

// ---- the page ----

void InventoryUi::OnCreated() {
    _pages->onPage = {this, &InventoryUi::UpdateUiApplyFilter};
    ItemUI::Base::onUpdateChildItems() = {this, &InventoryUi::UpdateChildItemsUi};
}

void InventoryUi::OnDestroyed() { ItemUI::Base::onUpdateChildItems() = {}; }

bool InventoryUi::Show() {
    const bool begins = UiContents::Show();
    _selectTabID = -1;
    SelectTab(0);
    SetTabIndicator();
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    ShowBag();
    return begins;
}

void InventoryUi::Exit() {
    UiContents::Exit();
    ItemManager::NotifyInventoryNewItems();
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

void InventoryUi::ShowBag() {
    if (const auto lobby = LobbyScene::instance()) lobby->LoadContents_addon(eLoadContents::bagpreset);
}

void InventoryUi::SelectTab(int idx) {
    if (idx == _selectTabID || idx < 0 || idx >= std::ssize(kTabs)) return;
    _selectTabID = idx;
    _selectFilter = -1;
    for (std::size_t i = 0; i < _tabs.size(); ++i)
        _tabs[i].button->SetSelect(i == static_cast<std::size_t>(idx));
    SetUiFilter();
    SelectFilter(0);
}

void InventoryUi::SetTabIndicator() {
    for (std::size_t i = 0; i < std::min(_tabs.size(), std::size(kTabs)); ++i)
        _tabs[i].indicator->SetActive(std::ranges::any_of(ListOf(static_cast<int>(i), 0), &IsNew));
}

void InventoryUi::SetUiFilter() {
    const auto& filters = kTabs[_selectTabID].filters;
    for (std::size_t i = 0; i < _filters.size(); ++i) {
        _filters[i]->Owner().SetActive(i < filters.size());
        if (i < filters.size()) _filters[i]->SetText(filters[i].textID);
    }
}

void InventoryUi::OnClick_OpenFilter() { filterRoot->SetActive(!filterRoot->IsLocallyActive()); }

void InventoryUi::SelectFilter(int idx) {
    filterRoot->SetActive(false);
    const auto& filters = kTabs[_selectTabID].filters;
    if (idx == _selectFilter || idx < 0 || idx >= std::ssize(filters)) return;
    _selectFilter = idx;
    CurrentSelectFilter->SetStringID(filters[static_cast<std::size_t>(idx)].textID);
    for (std::size_t i = 0; i < _filters.size(); ++i)
        _filters[i]->SetSelect(i == static_cast<std::size_t>(idx));

    _lastViewItems = ListOf(_selectTabID, idx);
    std::ranges::sort(_lastViewItems, std::ranges::greater(),
                      [](const auto& item) { return std::pair(IsNew(item), item->UID); });
    for (const auto& item : _lastViewItems)
        if (IsNew(item)) ItemManager::Add_Checked_NewItem(item->UID);
    UpdateUiApplyFilter(0);
}

void InventoryUi::UpdateUiApplyFilter(int pageIndex) {
    if (_emptyList) _emptyList->SetActive(_lastViewItems.empty());
    const auto cells = _itemPoolParent->FindAllInDescendants<InventoryUiItem>();
    const int perPage = static_cast<int>(cells.size());
    const int pages = PageButtons::PageCountFor(static_cast<int>(_lastViewItems.size()), perPage);
    pageIndex = std::max(std::min(pageIndex, pages - 1), 0);
    _pages->Show(pageIndex, pages);
    auto next = static_cast<std::size_t>(pageIndex * perPage);
    for (const auto& cell : cells) {
        const auto item = next < _lastViewItems.size() ? _lastViewItems[next] : nullptr;
        ++next;
        ItemUI::EquipItem::Show(*cell, item, InventoryUiItem::eItemLocate::inven);
    }
}

void InventoryUi::UpdateChildItemsUi(const std::vector<std::int64_t>& uids) {
    if (std::erase_if(_lastViewItems, [](const auto& item) { return !item; }) > 0)
        return UpdateUiApplyFilter(_pages->CurrentPage());
    for (const auto& cell : _itemPoolParent->FindAllInDescendants<InventoryUiItem>())
        if (std::ranges::count(uids, cell->UID()) > 0 && cell->Owner().IsLocallyActive()) cell->UpdateUi();
}
