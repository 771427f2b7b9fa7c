#include "client/items/inventory/inventory_ui_item.h"

#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using Utils::Etc;

FIELDS(InventoryUiItem, void, uiTextureLoader, _name, _remainText, countText, _newItemText, _unusedText,
       _equipValue, _equip, _inventoryItemPremiumUI, _inventoryItemPieceUI)
FIELDS(InventoryItemPremiumUI, void, _premiumEffect, _increaseAmmorIcon, _increaseAmmoText)
FIELDS(InventoryUiItemPiece, void, pieceCountText, quadFillBg)
METHODS(InventoryUiItem, OnClick)
REGISTER_COMPONENT(InventoryUiItem)
REGISTER_COMPONENT(InventoryItemPremiumUI)
REGISTER_COMPONENT(InventoryUiItemPiece)

namespace {

constexpr int kInUse = 100913;  // "In use"

void SetText(const Ref<UILabelEx>& label, std::string text) {
    if (label) label->SetText(std::move(text));
}
template <class T>
void SetVisible(const Ref<T>& part, bool isVisible) {
    if (part) part->Owner().SetActive(isVisible);
}

// Tells whether the item's limited time is running. The time starts when the player equips the item for the
// first time. Permanent items have no such time.
bool IsTimeRunning(const ItemBase& item) {
    const int now = static_cast<int>(World::current->clock.realTime);
    return item.isActive && item.remainTime >= now;
}

}  // namespace

void ItemUI::MarkNewItemsInLobby() {
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

// ---- what a cell shows about its item ----

// Where an item is equipped: the name of its bag, or "In use" for the current character. "" if the item isn't
// equipped.
std::string ItemUI::Base::GetEquipString(std::int64_t uid) {
    constexpr int kLastBag = 3;
    const ItemManager& inventory = ItemManager::Instance();
    const auto item = inventory.GetItem(uid);
    if (!item) return "";
    if (item->kind == ItemBase::Kind::character)
        return uid == inventory.currentCharacterUID ? UILabelEx::GetString(kInUse) : "";
    const int bag = inventory.GetEquipBagIdx(uid);
    return bag >= 0 && bag <= kLastBag ? UILabelEx::GetString(text_id::kFirstBag + bag) : "";
}

// Shows the item's icon, name, count and lifetime.
void ItemUI::Base::UpdateUi(InventoryUiItem& cell, const ItemBase& item) {
    cell.SetIcon(item.lobbyIcon());
    if (cell._name) cell._name->SetStringID(item.nameStringID());
    cell.Owner().SetActive(true);
    const int lifetime = item.IsPermanent() ? ItemBase::kForever : Etc::HourToSecond(item.expiredHour);
    SetText(cell._remainText, Etc::GetRemainTime(lifetime));
    SetText(cell.countText, Format(UILabelEx::GetString(text_id::kItemCount), item.ItemCount));
    if (cell._inventoryItemPremiumUI) cell._inventoryItemPremiumUI->SetUI(item.IsPremium() == 1, 0);
}

// Marks the item with the name of the bag that contains it, or hides the mark if the item is in no bag.
void ItemUI::Base::UpdateUiEquipInfo(InventoryUiItem& cell, std::int64_t uid) {
    const auto& equippedMark = cell._equip;
    if (!equippedMark) return;
    const std::string equippedIn = GetEquipString(uid);
    const bool isEquipped = !equippedIn.empty();
    equippedMark->SetActive(isEquipped);
    if (!isEquipped) return;
    ItemManager::Instance().GetItem(uid)->isActive = true;  // an item's time starts when it is equipped
    SetVisible(cell._equipValue, true);
    SetText(cell._equipValue, equippedIn);
}

void ItemUI::Base::CharacterViewChangeCharacter(std::int64_t uid) {
    const auto item = ItemManager::Instance().GetItem(uid);
    if (const auto lobby = LobbyScene::instance(); lobby && item)
        lobby->LobbyCharacterUpdateItem(item->itemID, 0);
}

void ItemUI::Base::CharacterViewChangeWeapon(std::int64_t uid) {
    const auto item = ItemManager::Instance().GetItem(uid);
    if (const auto lobby = LobbyScene::instance(); lobby && item)
        lobby->LobbyCharacterUpdateItem(0, item->itemID);
}

void ItemUI::Base::CharacterViewChangeCostume(std::int64_t uid) {
    const auto item = ItemManager::Instance().GetItem(uid);
    if (const auto lobby = LobbyScene::instance(); lobby && item) lobby->PreviewCostume(item->itemID);
}

Handler<const std::vector<std::int64_t>&>& ItemUI::Base::onUpdateChildItems() {
    struct Listener : Object {
        Handler<const std::vector<std::int64_t>&> changed;
    };
    return GlobalObjects::Get<Listener>().changed;
}

// Shows an item of the player in this cell. Null hides the cell. A cell's ItemUI decides what the cell shows
// and what a click does. With EquipItem, a click opens the item's popup.
void ItemUI::ShowOwnedItem(InventoryUiItem& cell, const ItemManager::Item& item, eItemLocate containingList) {
    if (!cell.HasItemUi()) {
        auto* itemUi = new EquipItem;
        itemUi->uiElement = &cell;
        cell.SetItemUi(itemUi);
    }
    cell.Init(item ? item->UID : 0, containingList);
}

// Shows the item on the lobby's character, and opens the popup with its details.
void ItemUI::EquipItem::OnClick(std::int64_t uid) {
    const auto item = ItemManager::Instance().GetItem(uid);
    if (!uiElement || !item) return;
    if (item->kind == ItemBase::Kind::character) CharacterViewChangeCharacter(uid);
    if (item->kind == ItemBase::Kind::weapon) CharacterViewChangeWeapon(uid);
    if (item->kind == ItemBase::Kind::costumeItem) CharacterViewChangeCostume(uid);
    InventoryEquipPopup::ShowPopup(uid, uiElement->Location());
}

// ---- parts of a cell ----

void InventoryItemPremiumUI::SetUI(bool isPremium, int additionalAmmo) const {
    const bool hasAdditionalAmmo = additionalAmmo != 0;
    SetVisible(_premiumEffect, isPremium);
    SetVisible(_increaseAmmorIcon, hasAdditionalAmmo);
    if (_increaseAmmoText) _increaseAmmoText->text = hasAdditionalAmmo ? Format("+{0}", additionalAmmo) : "";
}

// Shows for example "3/10": the player has 3 of the 10 pieces that he needs.
void InventoryUiItemPiece::SetInformation(const ItemBase& piece) {
    const auto* table = QivData::GameData::getItemPieceInfoTable();
    const auto* row = table ? table->GetByItemID(piece.itemID) : nullptr;
    Owner().SetActive(row && piece.ItemCount > 0);
    if (!row) return;
    SetText(pieceCountText, Format("{0}/{1}", piece.ItemCount, row->NeedCount));
    if (quadFillBg) quadFillBg->SetActive(piece.ItemCount >= row->NeedCount);
}

// ---- cell ----

// Shows an item of the player, and from now on updates its remaining time. Returns the item, or null if the
// player doesn't have it; the cell is hidden then.
ItemManager::Item InventoryUiItem::ShowItem(std::int64_t uid, eItemLocate containingList) {
    _uid = uid;
    itemlocate = containingList;
    const auto item = ItemManager::Instance().GetItem(uid);
    Owner().SetActive(bool(item));
    if (!item) return nullptr;
    Owner().name = std::to_string(uid);
    GetOrCreateItemUi().UpdateUi(*this, *item);  // shows the icon and the name
    ShowAmount(*item);
    StartTimeUpdates();
    return item;
}

// Returns the object that draws the cell and handles clicks. By default, clicks do nothing.
ItemUI::Base& InventoryUiItem::GetOrCreateItemUi() {
    if (!_itemUi) _itemUi.reset(new ItemUI::Base);
    return *_itemUi;
}

// For items that never expire, shows how many the player has. The number of pieces of an item is shown in a
// separate part of the cell.
void InventoryUiItem::ShowAmount(const ItemBase& item) {
    const auto& amountOrTimeLabel = _remainText;
    const bool isPiece = item.kind == ItemBase::Kind::Item_Piece;
    const bool isCounted = item.kind == ItemBase::Kind::fixedItem;
    if (isPiece) SetText(amountOrTimeLabel, "");
    if (isCounted)
        SetText(amountOrTimeLabel, Format(UILabelEx::GetString(text_id::kItemCount), item.ItemCount));
    SetVisible(countText, !isPiece);
    SetVisible(_inventoryItemPieceUI, isPiece);
    if (isPiece && _inventoryItemPieceUI) _inventoryItemPieceUI->SetInformation(item);
}

void InventoryUiItem::SetIcon(const std::string& iconName) {
    if (uiTextureLoader) uiTextureLoader->SetTextureInBundle(iconName);
}

bool InventoryUiItem::UpdateUi() {
    const auto item = ItemManager::Instance().GetItem(_uid);
    Owner().SetActive(bool(item));
    return item && ShowCurrentState(*item);
}

// Shows what can change while the cell is visible: where the item is equipped, whether it is new, and for how
// long it can still be used. Returns whether that time is counting down, so that the cell has to be updated
// again.
bool InventoryUiItem::ShowCurrentState(const ItemBase& item) {
    if (_itemUi) _itemUi->UpdateUiEquipInfo(*this, _uid);
    const bool isCounted = item.kind == ItemBase::Kind::Item_Piece || item.kind == ItemBase::Kind::fixedItem;
    const bool canExpire = !isCounted && !item.IsPermanent();
    const bool wasNeverUsed = canExpire && !item.isActive;
    ShowMarks(wasNeverUsed);
    if (canExpire) ShowRemainingTime(item);
    return canExpire && IsTimeRunning(item);
}

// Marks the item as new or as never used. An item that is both only has the first mark.
void InventoryUiItem::ShowMarks(bool wasNeverUsed) {
    const bool isNew = ItemManager::Check_Inven_NewItem(_uid);
    SetVisible(_newItemText, isNew);
    SetVisible(_unusedText, wasNeverUsed && !isNew);
}

// Shows for how long the item can still be used, or hides the cell if the item has expired. The time of an
// item that was never used doesn't run yet, so that its whole lifetime is left.
void InventoryUiItem::ShowRemainingTime(const ItemBase& item) {
    if (!item.isActive) {
        SetText(_remainText, Etc::GetRemainTime(Etc::HourToSecond(item.expiredHour)));
        return;
    }
    const bool isUsable = IsTimeRunning(item);
    Owner().SetActive(isUsable);
    // remainTime is the time at which the item expires. Only in cells that belong to none of the lists in
    // eItemLocate, it is the number of seconds left.
    const bool isExpiryTime = itemlocate != eItemLocate::none;
    if (isUsable) SetText(_remainText, Etc::GetRemainTime(item.remainTime, isExpiryTime));
}

// Updates the cell every second from now on, as long as the item's remaining time is counting down.
void InventoryUiItem::StartTimeUpdates() {
    _coRemainTime.Stop();
    if (_uid != -1 && Owner().IsActive()) _coRemainTime = RunCoroutine(UpdateEverySecond());
}

Coroutine InventoryUiItem::UpdateEverySecond() {
    while (UpdateUi()) co_await Seconds(1);
}

void InventoryUiItem::OnClick() {
    if (_itemUi) _itemUi->OnClick(_uid);
}
