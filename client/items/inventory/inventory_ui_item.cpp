#include "client/items/inventory/inventory_ui_item.h"

#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/process_state.h"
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

void ShowText(const Ref<UILabelEx>& label, std::string text) {
    if (label) label->SetText(std::move(text));
}
template <class T>
void Show(const Ref<T>& part, bool shown) {
    if (part) part->Owner().SetActive(shown);
}

}  // namespace

// ---- what a cell shows ----

std::string ItemUI::Base::GetEquipString(std::int64_t uid) {
    const ItemManager& mine = ItemManager::Instance();
    const auto item = mine.GetItem(uid);
    if (!item) return "";
    if (item->kind == ItemBase::Kind::character)
        return uid == mine.currentCharacterUID ? UILabelEx::GetString(100913) : "";
    const int bag = mine.GetEquipBagIdx(uid);
    return bag >= 0 && bag <= 3 ? UILabelEx::GetString(text_id::kFirstBag + bag) : "";
}

void ItemUI::Base::UpdateUi(InventoryUiItem& cell, const ItemBase& item) {
    cell.SetIcon(item.lobbyIcon());
    if (cell._name) cell._name->SetStringID(item.nameStringID());
    cell.Owner().SetActive(true);
    const bool lasts = item.remainTime == -1 && item.expiredHour == -1;
    ShowText(cell._remainText, Etc::GetRemainTime(lasts ? -1 : Etc::HourToSecond(item.expiredHour)));
    ShowText(cell.countText, Format(UILabelEx::GetString(text_id::kItemCount), item.ItemCount));
    if (cell._inventoryItemPremiumUI) cell._inventoryItemPremiumUI->SetUI(item.IsPremium() == 1, 0);
}

void ItemUI::Base::UpdateUiEquipInfo(InventoryUiItem& cell, std::int64_t uid) {
    if (!cell._equip) return;
    const std::string where = GetEquipString(uid);
    cell._equip->SetActive(!where.empty());
    if (where.empty()) return;
    ItemManager::Instance().GetItem(uid)->isActive = true;  // its time runs since it was put on
    Show(cell._equipValue, true);
    ShowText(cell._equipValue, where);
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
    return ProcessState::Of<Listener>().changed;
}

void ItemUI::EquipItem::Show(InventoryUiItem& cell, const ItemManager::Item& item,
                             InventoryUiItem::eItemLocate itemLocate) {
    if (!cell.HasItemUi()) {
        auto* itemUi = new EquipItem;
        itemUi->uiElement = &cell;
        cell.SetItemUi(itemUi);
    }
    cell.Init(item ? item->UID : 0, itemLocate);
}

void ItemUI::EquipItem::OnClick(std::int64_t uid) {
    const auto item = ItemManager::Instance().GetItem(uid);
    if (!uiElement || !item) return;
    if (item->kind == ItemBase::Kind::character) CharacterViewChangeCharacter(uid);
    if (item->kind == ItemBase::Kind::weapon) CharacterViewChangeWeapon(uid);
    if (item->kind == ItemBase::Kind::costumeItem) CharacterViewChangeCostume(uid);
    InventoryEquipPopup::ShowPopup(uid, uiElement->Location());
}

// ---- parts of a cell ----

void InventoryItemPremiumUI::SetUI(bool isVIP, int increaseAmmorCount) const {
    Show(_premiumEffect, isVIP);
    Show(_increaseAmmorIcon, increaseAmmorCount != 0);
    if (_increaseAmmoText)
        _increaseAmmoText->text = increaseAmmorCount != 0 ? Format("+{0}", increaseAmmorCount) : "";
}

void InventoryUiItemPiece::SetInformation(const ItemBase& piece) {
    const auto* table = QivData::GameData::getItemPieceInfoTable();
    const auto* currentItemPiece = table ? table->GetByItemID(piece.itemID) : nullptr;
    Owner().SetActive(currentItemPiece && piece.ItemCount > 0);
    if (!currentItemPiece) return;
    ShowText(pieceCountText, Format("{0}/{1}", piece.ItemCount, currentItemPiece->NeedCount));
    if (quadFillBg) quadFillBg->SetActive(piece.ItemCount >= currentItemPiece->NeedCount);
}

// ---- the cell ----

ItemManager::Item InventoryUiItem::Init(std::int64_t uid, eItemLocate itemLocate) {
    _uid = uid;
    itemlocate = itemLocate;
    const auto item = ItemManager::Instance().GetItem(uid);
    Owner().SetActive(bool(item));
    if (!item) return nullptr;
    Owner().name = std::to_string(uid);
    if (!_itemUi) SetItemUi(new ItemUI::Base);
    _itemUi->UpdateUi(*this, *item);
    const bool isPiece = item->kind == ItemBase::Kind::Item_Piece;
    const bool counts = item->kind == ItemBase::Kind::fixedItem;  // how many matters, not how long
    if (isPiece) ShowText(_remainText, "");
    if (counts) ShowText(_remainText, Format(UILabelEx::GetString(text_id::kItemCount), item->ItemCount));
    Show(countText, !isPiece);
    Show(_inventoryItemPieceUI, isPiece);
    if (isPiece && _inventoryItemPieceUI) _inventoryItemPieceUI->SetInformation(*item);
    OnActivated();
    return item;
}

void InventoryUiItem::SetIcon(const std::string& iconName) {
    if (uiTextureLoader) uiTextureLoader->SetTextureInBundle(iconName);
}

bool InventoryUiItem::UpdateUi() {
    const auto item = ItemManager::Instance().GetItem(_uid);
    Owner().SetActive(bool(item));
    if (!item) return false;
    if (_itemUi) _itemUi->UpdateUiEquipInfo(*this, _uid);
    const bool isNew = ItemManager::Check_Inven_NewItem(_uid);
    const bool isCounted =
        item->kind == ItemBase::Kind::Item_Piece || item->kind == ItemBase::Kind::fixedItem;
    const bool lasts = isCounted || (item->remainTime == -1 && item->expiredHour == -1);
    Show(_newItemText, isNew);
    Show(_unusedText, !isNew && !lasts && !item->isActive);
    if (lasts) return false;
    if (!item->isActive) {
        ShowText(_remainText, Etc::GetRemainTime(Etc::HourToSecond(item->expiredHour)));
        return false;
    }
    const bool runs = item->remainTime >= static_cast<int>(World::current->clock.realTime);
    Owner().SetActive(runs);
    if (runs) ShowText(_remainText, Etc::GetRemainTime(item->remainTime, itemlocate != eItemLocate::none));
    return runs;
}

void InventoryUiItem::OnActivated() {
    _coRemainTime.Stop();
    if (_uid != -1 && Owner().IsActive()) _coRemainTime = RunCoroutine(UpdateRemainTime());
}

Coroutine InventoryUiItem::UpdateRemainTime() {
    while (UpdateUi()) co_await Seconds(1);
}

void InventoryUiItem::OnClick() {
    if (_itemUi) _itemUi->OnClick(_uid);
}
