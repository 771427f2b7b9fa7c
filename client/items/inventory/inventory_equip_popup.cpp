#include "client/items/inventory/inventory_equip_popup.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/bag_preset.h"
#include "client/items/model/inventory.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/connection_popups.h"
#include "client/net/protocol/item_protocol.h"
#include "client/player/weapons/player_weapon.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using Kind = ItemBase::Kind;
using Utils::Etc;

FIELDS(InventoryUiStatus, void, _value, _slider)
FIELDS(WeaponStats, void, StatRoot, magazineRoot, PowerStat, SpeedStat, ControlStat, AccuracyStat, AmmoLable)
FIELDS(InventoryEquipPopup, UiContents, ItemTextureLoader, ItemName, ItemDesc, SetLable, DateLable, stats,
       btnMainWeaponEquip, btnEquip, btnUnEquip, btnOk, pieceGoalLabel, acquisitionLabel, pieceProgressLabel,
       pieceProgressBar)
FIELDS(InventoryEquipPremium, InventoryEquipPopup, BuffDescRoot, _toolTipUi)
METHODS(InventoryEquipPopup, OnClickUiBtn_EquipMainWeapon1, OnClickUiBtn_EquipMainWeapon2,
        OnClickUiBtn_EquipOtherItem, OnClickUiBtn_UnEquipItem, OnClickUiBtn_Close)
REGISTER_COMPONENT(InventoryEquipPopup)
REGISTER_COMPONENT(InventoryEquipPremium)

namespace {

struct Opened : Object {
    ItemManager::Item item;
    InventoryUiItem::eItemLocate by = InventoryUiItem::eItemLocate::none;

    static Opened& Now() { return ProcessState::Of<Opened>(); }
};

eEquipSlot SlotOf(const ItemBase& item) {
    if (const auto* weapon = dynamic_cast<const WeaponItem*>(&item)) return weapon->equipSlot();
    if (const auto* costume = dynamic_cast<const CostumeItem*>(&item)) return costume->equipSlot();
    return eEquipSlot::None;
}

}  // namespace

// ---- what a weapon can do ----

void InventoryUiStatus::SetOriginal(int value) const {
    if (_value) _value->text = value > 0 ? std::to_string(value) : "–";  // it has no such thing
    if (_slider) _slider->value = static_cast<float>(value) / 100;
}

void WeaponStats::Show(int itemID) const {
    const WEAPONINFO* known =
        QivData::Table::GetCode(itemID) == Kind::weapon ? WeaponButeManager::GetWeaponInfo(itemID) : nullptr;
    if (StatRoot) StatRoot->SetActive(known != nullptr);
    if (magazineRoot) magazineRoot->SetActive(known && known->equipSlot != eEquipSlot::WEAPONSLOT_MELEE);
    if (!known) return;
    PowerStat.SetOriginal(known->WeaponStatus_Damage);
    SpeedStat.SetOriginal(known->WeaponStatus_RapidSpeed);
    ControlStat.SetOriginal(known->WeaponStatus_RecoilControl);
    AccuracyStat.SetOriginal(known->WeaponStatus_Accuracy);

    WEAPONINFO weapon = *known;  // with what this very item adds
    weapon.InitWeaponPassive(itemID);
    const bool isThrown = known->equipSlot == eEquipSlot::WEAPONSLOT_THROWN;  // then: how many, of how many
    PlayerWeapon::SetAmmoByLocalData(weapon, [&](int spare, int, int magazine) {
        if (AmmoLable) AmmoLable->text = Format("{0}/{1}", magazine, isThrown ? magazine + spare : spare);
    });
}

// ---- opening ----

void InventoryEquipPopup::ShowPopup(std::int64_t uid, eItemLocate openWith) {
    ShowPopup(ItemManager::Instance().GetItem(uid), openWith);
}

void InventoryEquipPopup::ShowPopup(const ItemManager::Item& itembase, eItemLocate openWith) {
    const auto lobby = LobbyScene::instance();
    if (!itembase || !lobby) return;
    Opened::Now().item = itembase;
    Opened::Now().by = openWith;
    const bool canBePremium = itembase->kind == Kind::weapon || itembase->kind == Kind::character;
    const bool isPremium = canBePremium && itembase->IsPremium() == 1;
    lobby->LoadContents_popup(itembase->kind == Kind::Item_Piece ? eLoadContents::itempiecepopup
                              : isPremium                        ? eLoadContents::invenPItemPopup
                                                                 : eLoadContents::invenNItemPopup,
                              "");
}

bool InventoryEquipPremium::Show() {
    const bool begins = InventoryEquipPopup::Show();
    if (const auto item = Opened::Now().item)
        BuffDescriptionUI::ShowBuffsOfItem(item->itemID, BuffDescRoot, _toolTipUi);
    return begins;
}

bool InventoryEquipPopup::Show() {
    const bool begins = UiContents::Show();
    const auto item = Opened::Now().item;
    if (!item) return begins;
    ItemTextureLoader->SetTextureInBundle(item->lobbyIcon());
    ItemName->SetStringID(item->nameStringID());
    ItemDesc->SetStringID(item->descStringID());

    const std::string where = ItemUI::Base::GetEquipString(item->UID);
    SetLable->Owner().SetActive(!where.empty());
    SetLable->SetText(where);
    const bool ticks = Opened::Now().by != eItemLocate::attendance;
    if (item->ItemCount > 1 || item->kind == Kind::fixedItem)  // those are used up
        DateLable->SetText(Format(UILabelEx::GetString(text_id::kItemCount), item->ItemCount));
    else if (item->remainTime == -1 && item->expiredHour == -1)
        DateLable->SetText(UILabelEx::GetString(403));
    else if (item->remainTime == -1 || !item->isActive)
        DateLable->SetText(Etc::GetRemainTime(Etc::HourToSecond(item->expiredHour)));
    else
        DateLable->SetText(Etc::GetRemainTime(item->remainTime, ticks));

    stats.Show(item->itemID);
    if (item->kind == Kind::Item_Piece) ShowPieceProgress(*item);
    SetButtonState(*item);
    return begins;
}

void InventoryEquipPopup::Exit() {
    UiContents::Exit();
    if (const auto lobby = LobbyScene::instance()) lobby->ResetCharacterPreview();
}

void InventoryEquipPopup::ShowPieceProgress(const ItemBase& piece) {
    const auto* table = QivData::GameData::getItemPieceInfoTable();
    const auto* row = table ? table->GetByItemID(piece.itemID) : nullptr;
    if (!row) return;
    stats.Show(row->GetItemCode);
    const auto* goal = QivData::GameData::ItemOf(row->GetItemCode);
    if (pieceGoalLabel && goal) pieceGoalLabel->SetStringID(goal->NameStringID);
    DateLable->SetText("");
    constexpr int kSources = 101126;  // their texts follow
    const auto sources = table->GetAcquisitions(row->ID);
    for (std::size_t i = 0; i < acquisitionLabel.size(); ++i) {
        acquisitionLabel[i]->Owner().SetActive(i < sources.size());
        if (i < sources.size()) acquisitionLabel[i]->SetStringID(kSources + static_cast<int>(sources[i]));
    }
    if (pieceProgressLabel) pieceProgressLabel->text = Format("{0}/{1}", piece.ItemCount, row->NeedCount);
    if (pieceProgressBar && row->NeedCount > 0)
        pieceProgressBar->value = static_cast<float>(std::min(piece.ItemCount, row->NeedCount)) /
                                  static_cast<float>(row->NeedCount);
}

void InventoryEquipPopup::SetButtonState(const ItemBase& item) {
    const ItemManager& mine = ItemManager::Instance();
    const eEquipSlot slot = SlotOf(item);
    const bool isOn = item.kind == Kind::character
                          ? item.UID == mine.currentCharacterUID
                          : mine.GetCurrentBagEquipSlot(item.UID) != eEquipSlot::None;
    const eItemLocate by = Opened::Now().by;
    const bool canChange =
        item.kind == Kind::weapon || item.kind == Kind::costumeItem || item.kind == Kind::character;
    const bool offers = by == eItemLocate::inven && canChange && !isOn;
    const bool takesOff = by == eItemLocate::bag && item.itemID != ItemManager::kDefaultKnifeID;
    const auto show = [](const Ref<SceneObject>& button, bool shown) {
        if (button) button->SetActive(shown);
    };
    show(btnMainWeaponEquip, offers && IsMainWeaponSlot(slot));
    show(btnEquip, offers && !IsMainWeaponSlot(slot));
    show(btnUnEquip, takesOff);
    show(btnOk, !offers && !takesOff && !(by == eItemLocate::inven && item.kind == Kind::Item_Piece));
}

// ---- what the player does with it ----

void InventoryEquipPopup::OnClickUiBtn_EquipItem(eEquipSlot slot) {
    ItemManager& mine = ItemManager::Instance();
    const auto item = Opened::Now().item;
    if (!item || !mine.GetItem(item->UID)) return OnClickUiBtn_Close();
    if (item->kind == Kind::character) return ChangeCharacter(item->UID);
    if (equipErrorMessage != -1) return;
    const int before = mine.GetEquipBagIdx(item->UID);
    ItemManager::EventLog log;
    mine.SetEquipWeapon(item->UID, slot == eEquipSlot::None ? SlotOf(*item) : slot, -1, &log);
    SendBagChanges(log);
    constexpr int kFirstBag = 100404, kTakenOut = 110863;
    if (before != -1 && before != mine.currentBagIndex)
        MessageManager::AddMessage(
            MessageManager::Normal,
            Format(UILabelEx::GetString(kTakenOut), UILabelEx::GetString(kFirstBag + before)), 3);
}

void InventoryEquipPopup::ChangeCharacter(std::int64_t uid) {
    const auto changed = [this, uid] {
        ItemManager& mine = ItemManager::Instance();
        const std::int64_t before = std::exchange(mine.currentCharacterUID, uid);
        ItemUI::Base::CharacterViewChangeCharacter(uid);
        ItemUI::Base::onUpdateChildItems()({before, uid});
        OnClickUiBtn_Close();
    };
    Inventory::request_ChangeCharacter(uid, {this, changed});
}

void InventoryEquipPopup::OnClickUiBtn_UnEquipItem() {
    const auto item = Opened::Now().item;
    if (!item) return OnClickUiBtn_Close();  // it has run out meanwhile
    ItemManager::EventLog log;
    ItemManager::Instance().UnEquipWeapon(item->UID, true, &log);
    SendBagChanges(log);
}

void InventoryEquipPopup::SendBagChanges(const ItemManager::EventLog& log) {
    if (log.empty()) return;
    const int waiting = LobbyScene::instance()->ShowLoadingUi();
    const auto reported = [this, log, waiting](int result) {
        if (const auto lobby = LobbyScene::instance()) lobby->OnLoadingUiDone(waiting);
        OnBagChangesSent(log, result);
    };
    Inventory::RequestCalcBagpackEvent(log, {this, reported});
}

// The bags stay as they are here, whatever the server says.
void InventoryEquipPopup::OnBagChangesSent(const ItemManager::EventLog& log, int result) {
    const auto gone = [this] { equipErrorMessage = -1; };
    constexpr int kNotSaved = 110145;
    if (result != 0)
        equipErrorMessage =
            MessageManager::AddNetWorkError(result, {this, gone}, QivSignalR::ErrorTextId(result, kNotSaved));
    ItemManager& mine = ItemManager::Instance();
    std::vector<std::int64_t> changed;
    for (const auto& event : log) {
        changed.push_back(event.uid);
        if (event.bagpackIndex == mine.currentBagIndex)
            BagPreset::UpdateUI(static_cast<eEquipSlot>(event.slotIndex));
    }
    ItemUI::Base::onUpdateChildItems()(changed);
    OnClickUiBtn_Close();
    const auto item = Opened::Now().item;  // the figure holds what was put on, not what was taken off
    const bool isOn = item && mine.GetCurrentBagEquipSlot(item->UID) != eEquipSlot::None;
    const auto held = isOn && item->kind == Kind::weapon ? item : mine.GetEquipFirstWeapon();
    if (held) ItemUI::Base::CharacterViewChangeWeapon(held->UID);
}

void InventoryEquipPopup::OnClickUiBtn_Close() {
    LobbyScene::instance()->CloseContentsByContentsKey(contentsKey);
}
