// What the local player drops and takes.
#include <algorithm>

#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/input/touch_input.h"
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
    if (!slots || (!isBomb && !IsGunSlot(targetSlot))) return false;
    const Weapon weapon = slots->GetPlayerWeapon(targetSlot);
    if (!weapon) return false;
    const glm::vec3 eye = Cameras::ViewPosition(), ahead = Cameras::ViewDirection();
    const Hit wall = CastRay(eye, ahead, 1, World::current->layers.Mask({"WorldModel"}));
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
    if (IsMainWeaponSlot(dropSlot)) weaponSlotTargetByKey['1'] = OtherMainWeaponSlot(dropSlot);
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

// Where he can have it. None if he can't put down for it what he has there.
std::optional<eEquipSlot> GamePlayer::FindSlotFor(int weaponItemID) const {
    using enum eEquipSlot;
    const auto slots = weaponSlotMgr();
    const WEAPONINFO* weapon = slots ? WeaponButeManager::GetWeaponInfo(weaponItemID) : nullptr;
    if (!weapon) return std::nullopt;
    const auto empty = slots->GetEmptySlotList();
    const auto isEmpty = [&](eEquipSlot slot) { return std::ranges::count(empty, slot) > 0; };
    const eEquipSlot own = weapon->equipSlot;
    if (isEmpty(own)) return own;
    if (own == WEAPONSLOT_MAIN_1 && isEmpty(WEAPONSLOT_MAIN_2)) return WEAPONSLOT_MAIN_2;
    if (own == WEAPONSLOT_MAIN_1 && IsMainWeaponSlot(slots->curSlot)) return slots->curSlot;
    return IsGunSlot(own) ? std::optional(own) : std::nullopt;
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
    const auto offer = std::ranges::find_if(_dropItemElements, [&](const auto& each) {
        const int item = each->ItemID();
        return IsConsumable(item) || (FindSlotFor(item) && !has(item));
    });
    const auto next = offer == _dropItemElements.end() ? nullptr : *offer;
    const auto last = std::exchange(_offeredItem, next);
    if (last && last != next) last->OnExitBound();
    if (!next) return;
    if (last == next && !IsConsumable(next->ItemID())) return;  // what is no gun is asked for until he has it
    const Ref<GamePlayer> self = this;
    next->OnInteraction(
        [self](int itemID, int itemUID) { return self && self->SendGetDropItem(itemID, itemUID); });
}

void GamePlayer::ClearDropWeaponList() {
    const auto elements = std::exchange(_dropItemElements, {});
    _offeredItem = nullptr;
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        if (*element) (*element)->OnExitBound();
}

bool GamePlayer::SendGetDropItem(int itemID, int itemUID) {
    const auto slots = _bDead || !_PlayerObj ? nullptr : weaponSlotMgr();
    if (!slots || Mode().IsPickupPending()) return false;  // or he drops his weapon for nothing
    if (IsConsumable(itemID)) {
        auto* const raid = PVE::PVEMode::Current();
        return raid && raid->SendGetGameConsumable(itemUID);
    }
    if (!WeaponButeManager::GetWeaponInfo(itemID)) {
        QivLog::LogError(" *** [ GamePlayer.WeaponSlot.SendGetDropItem ] Can't Find WeaponInfo ID : " +
                         std::to_string(itemID));
        return false;
    }
    const auto place = FindSlotFor(itemID);
    if (!place) return false;
    const Weapon old = slots->GetPlayerWeapon(*place);
    const bool fillsGap = !old || !old->enable;
    if (!fillsGap && !DropItem(*place)) return false;
    return RequestPickup(itemUID, *place, !fillsGap || *place < slots->curSlot);
}

bool GamePlayer::RequestPickup(int itemUID, eEquipSlot slot, bool change, int points) {
    const auto thumbs = MatchEvents::Instance().touchInput;
    if (thumbs && change) thumbs->Clear();
    return Mode().SendGetDropItem(*_my3rdPlayer, itemUID, slot, change, points);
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
    auto* const raid = PVE::PVEMode::Current();
    auto* const record = dynamic_cast<PVE::PVE3rdPlayer*>(_my3rdPlayer.Get());
    if (_bDead || !raid || !record || raid->IsPickupPending() || record->_pvePoint < cost) return false;
    if (IsConsumable(itemID)) return raid->SendGetGameConsumable(itemUID, cost);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    if (!weapon) return false;
    const auto& slots = *record->weaponSlotMgr;
    const bool fillsGap = !slots.GetPlayerWeapon(weapon->equipSlot);
    const bool change =
        !fillsGap || (weapon->equipSlot < slots.curSlot && slots.curSlot != eEquipSlot::WEAPONSLOT_MAIN_2);
    return RequestPickup(itemUID, weapon->equipSlot, change, cost);
}
