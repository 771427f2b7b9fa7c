// What the local player drops and takes.
#include <algorithm>

#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_view.h"
#include "client/player/game_player.h"
#include "client/player/input/thumb_input.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using Cameras = GameCameraManager;

namespace {

bool IsConsumable(int itemID) {
    return QivData::Table::GetCode(itemID) == QivData::Table::eItemCode::InGameConsumable;
}

}  // namespace

// ---- dropping and taking ----

bool GamePlayer::DropItem(eEquipSlot targetSlot) {
    const bool isBomb = targetSlot == eEquipSlot::MODEITEMSLOT1;
    const auto slots = weaponSlotMgr();
    if (!slots || (!isBomb && !IsMain(targetSlot) && targetSlot != eEquipSlot::WEAPONSLOT_PISTOL))
        return false;
    const Weapon weapon = slots->GetPlayerWeapon(targetSlot);
    if (!weapon) return false;
    const glm::vec3 eye = Cameras::Eye(), ahead = Cameras::Ahead();
    const Hit wall = CastRay(eye, ahead, 1, World::now->layers.Mask({"WorldModel"}));
    const glm::vec3 place = wall ? wall.point - ahead * 0.02f : eye + ahead;
    slots->SetEnable(false, targetSlot);
    const eEquipSlot next = slots->GetFirstEquipSlot();
    const auto body = _my3rdPlayer->GetTrans();
    const glm::vec3 forward = (body ? body->Global().rotation : glm::quat(1, 0, 0, 0)) * glm::vec3(0, 0, 1);
    const glm::quat look = _my3rdPlayer->Gv_LookRot();
    if (isBomb)
        Mode().SendDropC4(*_my3rdPlayer, next, place, forward, look);
    else
        Mode().SendDropItem(*_my3rdPlayer, next, targetSlot, place, forward, look, weapon->CurMaxAmmo,
                            weapon->CurAmmo);
    return true;
}

void GamePlayer::UpdateDropWeaponSlot(eEquipSlot dropSlot) {
    const auto slots = weaponSlotMgr();
    if (!slots) return;
    if (IsMain(dropSlot)) weaponSlotTargetByKey['1'] = OtherMain(dropSlot);
    slots->Remove(dropSlot);
    if (!slots->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1) &&
        !slots->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_2))
        weaponSlotTargetByKey['1'] = eEquipSlot::WEAPONSLOT_MAIN_1;
}

void GamePlayer::OnInteractDropItem(DropItemElement& item) {
    const auto isGun = [](const auto& each) { return each && !IsConsumable(each->ItemID()); };
    const auto place = isGun(&item) ? _dropItemElements.end()  // it waits until he wants it
                                    : std::ranges::find_if(_dropItemElements, isGun);
    _dropItemElements.insert(place, &item);
    UpdateDisplayDropItem();
}

void GamePlayer::OnExitDropItem(DropItemElement& item) {
    std::erase(_dropItemElements, Ref(&item));
    UpdateDisplayDropItem();
}

// Nobody needs a second one of what he has rounds for.
void GamePlayer::UpdateDisplayDropItem() {
    std::erase_if(_dropItemElements, [](const auto& each) { return !each; });
    const auto slots = weaponSlotMgr();
    const auto nameOf = [&](int itemID) {  // several items may be one weapon
        const auto* item = QivData::GameData::ItemOf(itemID);
        return item && item->NameStringID ? item->NameStringID : itemID;
    };
    const auto has = [&](int itemID) {
        for (int slot = 0; slots && slot < static_cast<int>(eEquipSlot::MODEITEMSLOT1); ++slot) {
            const Weapon own = slots->GetPlayerWeapon(static_cast<eEquipSlot>(slot));
            if (own && nameOf(own->weaponItemID) == nameOf(itemID) && own->IsExistFullAmmo()) return true;
        }
        return false;
    };
    const auto offer =
        std::ranges::find_if(_dropItemElements, [&](const auto& each) { return !has(each->ItemID()); });
    const auto next = offer == _dropItemElements.end() ? nullptr : *offer;
    const auto last = std::exchange(_offered, next);
    if (last && last != next) last->OnExitBound();
    if (!next) return;
    if (last == next && !IsConsumable(next->ItemID())) return;  // what is no gun is asked for until he has it
    const Ref<GamePlayer> self = this;
    next->OnInteraction(
        [self](int itemID, int itemUID) { return self && self->SendGetDropItem(itemID, itemUID); });
}

void GamePlayer::ClearDropWeaponList() {
    const auto elements = std::exchange(_dropItemElements, {});
    _offered = nullptr;
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        if (*element) (*element)->OnExitBound();
}

bool GamePlayer::SendGetDropItem(int itemID, int itemUID) {
    const auto slots = _bDead || !_PlayerObj ? nullptr : weaponSlotMgr();
    if (!slots || Mode().IsTakingSomething()) return false;  // or he drops his weapon for nothing
    if (IsConsumable(itemID)) {
        auto* const raid = PVE::PVEMode::Now();
        return raid && raid->SendGetGameConsumable(itemUID);
    }
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    if (!weapon) {
        QivLog::LogError(" *** [ GamePlayer.WeaponSlot.SendGetDropItem ] Can't Find WeaponInfo ID : " +
                         std::to_string(itemID));
        return false;
    }
    const auto empty = slots->GetEmptySlotList();
    const auto isEmpty = [&](eEquipSlot slot) { return std::ranges::find(empty, slot) != empty.end(); };
    eEquipSlot slot = weapon->equipSlot;
    bool change = true;
    if (isEmpty(slot)) {
        change = slot < slots->curSlot;
    } else if (slot == eEquipSlot::WEAPONSLOT_MAIN_1 && isEmpty(eEquipSlot::WEAPONSLOT_MAIN_2)) {
        slot = eEquipSlot::WEAPONSLOT_MAIN_2;
        change = slots->curSlot > eEquipSlot::WEAPONSLOT_MAIN_2;
    } else {
        if (slot == eEquipSlot::WEAPONSLOT_MAIN_1 && IsMain(slots->curSlot)) slot = slots->curSlot;
        if (!DropItem(slot)) return false;
    }
    return AskFor(itemUID, slot, change);
}

bool GamePlayer::AskFor(int itemUID, eEquipSlot slot, bool change) {
    const auto thumbs = MatchView::Now().thumbs;
    if (thumbs && change) thumbs->Clear();
    return Mode().SendGetDropItem(*_my3rdPlayer, itemUID, slot, change);
}

// ---- boxes: they stand in raids, where points open them ----

void GamePlayer::OnInteractInteractItem(InteractItemElement& item) {
    const auto* record = dynamic_cast<PVE::PVE3rdPlayer*>(_my3rdPlayer.Get());
    if (!record) return;
    const Ref<GamePlayer> self = this;
    item.OnInteraction([self](int itemID, int itemUID,
                              int cost) { return self && self->SendGetInteractItem(itemID, itemUID, cost); },
                       record->_pvePoint);
}

void GamePlayer::OnExitInteractItme(InteractItemElement& item) { item.OnExitBound(); }

bool GamePlayer::SendGetInteractItem(int itemID, int itemUID, int cost) {
    auto* const raid = PVE::PVEMode::Now();
    auto* const record = dynamic_cast<PVE::PVE3rdPlayer*>(_my3rdPlayer.Get());
    if (_bDead || !raid || !record || record->IsWaitPvePointByServerComfim() || record->_pvePoint < cost)
        return false;
    const WEAPONINFO* weapon = IsConsumable(itemID) ? nullptr : WeaponButeManager::GetWeaponInfo(itemID);
    bool asked = false;
    if (weapon) {
        const auto& slots = *record->weaponSlotMgr;
        const bool fillsGap = !slots.GetPlayerWeapon(weapon->equipSlot);
        const bool change = !fillsGap || (weapon->equipSlot < slots.curSlot &&
                                          slots.curSlot != eEquipSlot::WEAPONSLOT_MAIN_2);
        asked = AskFor(itemUID, weapon->equipSlot, change);
    } else if (IsConsumable(itemID)) {
        asked = raid->SendGetGameConsumable(itemUID);
    }
    if (asked) record->WaitPvePointByServerComfim(record->_pvePoint - cost);
    return asked;
}
