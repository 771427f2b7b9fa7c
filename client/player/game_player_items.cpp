// Weapons and other items that the local player drops and picks up.
#include <algorithm>

#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/bomb_game_player.h"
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

// Items that take effect as soon as they are picked up. Everything else that lies on the ground is a weapon.
bool IsConsumable(int itemID) {
    return QivData::Table::GetCode(itemID) == QivData::Table::eItemCode::InGameConsumable;
}

// Items with the same name are one weapon with different looks.
bool IsSameWeapon(int itemID, int otherItemID) {
    const auto nameOf = [](int id) {
        const auto* item = QivData::GameData::FindItem(id);
        return item && item->NameStringID ? item->NameStringID : id;
    };
    return nameOf(itemID) == nameOf(otherItemID);
}

// Dropped items land one step ahead of the player, or in front of the wall that he faces.
glm::vec3 DropPosition() {
    constexpr float kDistance = 1, kWallClearance = 0.02f;
    const glm::vec3 eye = Cameras::ViewPosition(), forward = Cameras::ViewDirection();
    const Hit wall = CastRay(eye, forward, kDistance, World::current->layers.Mask({"WorldModel"}));
    return wall ? wall.point - forward * kWallClearance : eye + forward * kDistance;
}

// The direction in which the player's body faces, with length 1.
glm::vec3 BodyDirection(const Game3rdPlayer& player) {
    const auto body = player.GetTrans();
    const glm::quat rotation = body ? body->WorldPose().rotation : glm::quat(1, 0, 0, 0);
    return rotation * glm::vec3(0, 0, 1);
}

// Asks the server for a consumable on the ground. Only raids, the matches against monsters, have them.
bool RequestConsumable(int droppedItemUID) {
    auto* const raid = PVE::PVEMode::Current();
    return raid && raid->SendGetGameConsumable(droppedItemUID);
}

}  // namespace

// ---- dropping ----

// Drops a gun or the bomb, and returns whether that was possible.
bool GamePlayer::DropItem(eEquipSlot targetSlot) {
    const bool isBomb = targetSlot == kBombSlot;
    const auto slots = weaponSlotMgr();
    if (!slots || (!isBomb && !IsGunSlot(targetSlot))) return false;
    const Weapon weapon = slots->GetPlayerWeapon(targetSlot);
    if (!weapon) return false;
    const glm::vec3 position = DropPosition();
    slots->SetEnable(false, targetSlot);  // excludes the dropped weapon from the choice of the next slot
    DropAndSwitchWeapon(*weapon, targetSlot, /*nextSlot=*/slots->GetFirstEquipSlot(), position);
    return true;
}

// Asks the server to drop the weapon of `slot` at `position`, and takes the weapon of `nextSlot` in hand.
void GamePlayer::DropAndSwitchWeapon(const PlayerWeapon& weapon, eEquipSlot slot, eEquipSlot nextSlot,
                                     const glm::vec3& position) {
    Game3rdPlayer& player = *_my3rdPlayer;
    const glm::vec3 throwDirection = BodyDirection(player);
    const glm::quat viewRotation = player.Gv_LookRot();
    // Both functions also change to the weapon of `nextSlot`.
    if (slot == kBombSlot)
        Mode().SendDropC4(player, nextSlot, position, throwDirection, viewRotation);
    else
        Mode().SendDropItem(player, nextSlot, slot, position, throwDirection, viewRotation,
                            /*reserveAmmo=*/weapon.CurMaxAmmo, /*roundsInMagazine=*/weapon.CurAmmo);
}

// The server has confirmed that the weapon was dropped. Empties its slot. Both main weapons share a key: if
// one of them was dropped, the key now selects the other one.
void GamePlayer::UpdateDropWeaponSlot(eEquipSlot dropSlot) {
    const auto slots = weaponSlotMgr();
    if (!slots) return;
    if (IsMainWeaponSlot(dropSlot)) weaponSlotTargetByKey[kMainWeaponKey] = OtherMainWeaponSlot(dropSlot);
    slots->Remove(dropSlot);
    const bool hasMainWeapon = slots->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1) ||
                               slots->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_2);
    if (!hasMainWeapon) weaponSlotTargetByKey[kMainWeaponKey] = eEquipSlot::WEAPONSLOT_MAIN_1;
}

// ---- picking up items from the ground ----

// The player has come within reach of an item. Consumables go before weapons in the list, because they are
// picked up at once, while a weapon waits until the player asks for it.
void GamePlayer::OnInteractDropItem(DropItemElement& item) {
    const auto isWeapon = [](const auto& element) { return element && !IsConsumable(element->ItemID()); };
    const auto position =
        isWeapon(&item) ? _dropItemElements.end() : std::ranges::find_if(_dropItemElements, isWeapon);
    _dropItemElements.insert(position, &item);
    UpdateDisplayDropItem();
}

void GamePlayer::OnExitDropItem(DropItemElement& item) {
    std::erase(_dropItemElements, Ref(&item));
    UpdateDisplayDropItem();
}

namespace {

// The slot for another main weapon: an empty one if possible, otherwise the one that the player uses now. If
// he holds a weapon of another kind, the first main slot is used.
eEquipSlot SlotForMainWeapon(const std::vector<eEquipSlot>& emptySlots, eEquipSlot currentSlot) {
    using enum eEquipSlot;
    for (const eEquipSlot slot : {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2})
        if (std::ranges::count(emptySlots, slot) > 0) return slot;
    return IsMainWeaponSlot(currentSlot) ? currentSlot : WEAPONSLOT_MAIN_1;
}

}  // namespace

// The slot that a weapon from the ground would go to. If a gun is in it, that gun is dropped in exchange.
// None for knives and grenades that the player already has, because he can't drop those.
std::optional<eEquipSlot> GamePlayer::FindSlotFor(int weaponItemID) const {
    const auto slots = weaponSlotMgr();
    const WEAPONINFO* weapon = slots ? WeaponButeManager::GetWeaponInfo(weaponItemID) : nullptr;
    if (!weapon) return std::nullopt;
    const auto emptySlots = slots->GetEmptySlotList();
    const eEquipSlot slot = weapon->equipSlot;
    if (slot == eEquipSlot::WEAPONSLOT_MAIN_1) return SlotForMainWeapon(emptySlots, slots->curSlot);
    const bool isEmpty = std::ranges::count(emptySlots, slot) > 0;
    return isEmpty || IsGunSlot(slot) ? std::optional(slot) : std::nullopt;
}

// Whether the player already carries this weapon, with ammunition in reserve.
bool GamePlayer::HasWeaponWithAmmo(int itemID) const {
    const auto slots = weaponSlotMgr();
    if (!slots) return false;
    for (int slot = 0; slot < static_cast<int>(kBombSlot); ++slot) {
        const Weapon weapon = slots->GetPlayerWeapon(static_cast<eEquipSlot>(slot));
        if (weapon && IsSameWeapon(weapon->weaponItemID, itemID) && weapon->IsExistFullAmmo()) return true;
    }
    return false;
}

// The first item within reach that the player can use: a consumable, or a weapon that has a slot and that he
// doesn't carry already. Null if there is none.
Ref<DropItemElement> GamePlayer::FindUsefulItem() const {
    const auto useful = std::ranges::find_if(_dropItemElements, [&](const auto& element) {
        const int itemID = element->ItemID();
        return IsConsumable(itemID) || (FindSlotFor(itemID) && !HasWeaponWithAmmo(itemID));
    });
    return useful == _dropItemElements.end() ? nullptr : *useful;
}

// Picks up the first useful item within reach, or offers it on the HUD. The request for a consumable is
// repeated at every call until the server has granted it.
void GamePlayer::UpdateDisplayDropItem() {
    std::erase_if(_dropItemElements, [](const auto& element) { return !element; });
    const Ref<DropItemElement> previousItem = _offeredItem, item = FindUsefulItem();
    _offeredItem = item;
    if (previousItem && previousItem != item) previousItem->OnExitBound();  // the HUD stops offering it
    if (!item) return;
    const bool isOfferedAlready = previousItem == item && !IsConsumable(item->ItemID());
    if (!isOfferedAlready) PickUpOrOffer(*item);
}

// OnInteraction calls SendGetDropItem at once for a consumable. A weapon is offered on the HUD, and requested
// when the player accepts the offer.
void GamePlayer::PickUpOrOffer(DropItemElement& item) {
    const Ref<GamePlayer> self = this;
    item.OnInteraction(
        [self](int itemID, int itemUID) { return self && self->SendGetDropItem(itemID, itemUID); });
}

void GamePlayer::ClearDropWeaponList() {
    const auto elements = std::exchange(_dropItemElements, {});
    _offeredItem = nullptr;
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        if (*element) (*element)->OnExitBound();
}

// While a request for an item is pending, the player can't ask for another one, because each request for a
// gun drops the gun in its slot.
bool GamePlayer::CanRequestItem() const {
    const bool isInMatch = !_bDead && _PlayerObj && weaponSlotMgr();
    return isInMatch && !Mode().IsPickupPending();
}

bool GamePlayer::SendGetDropItem(int itemID, int droppedItemUID) {
    return CanRequestItem() && RequestDroppedItem(itemID, droppedItemUID);
}

// Asks the server for an item on the ground, and returns whether the request was sent.
bool GamePlayer::RequestDroppedItem(int itemID, int droppedItemUID) {
    if (IsConsumable(itemID)) return RequestConsumable(droppedItemUID);
    if (!WeaponButeManager::GetWeaponInfo(itemID)) {
        QivLog::LogError(" *** [ GamePlayer.WeaponSlot.SendGetDropItem ] Can't Find WeaponInfo ID : " +
                         std::to_string(itemID));
        return false;
    }
    const auto slot = FindSlotFor(itemID);
    return slot && DropOldAndRequestWeapon(droppedItemUID, *slot);
}

// Asks the server for a weapon on the ground, which goes to this slot. If the slot isn't free, the player
// drops the weapon there first.
bool GamePlayer::DropOldAndRequestWeapon(int droppedItemUID, eEquipSlot slot) {
    const auto slots = weaponSlotMgr();
    const Weapon oldWeapon = slots->GetPlayerWeapon(slot);
    const bool isExchange = oldWeapon && oldWeapon->enable;
    if (isExchange) {
        const bool isDropped = DropItem(slot);
        if (!isDropped) return false;
    }
    const bool isBetterThanCurrent = slot < slots->curSlot;  // slots are in order of preference
    const bool shouldEquip = isExchange || isBetterThanCurrent;
    return RequestPickup(droppedItemUID, slot, shouldEquip);
}

// Asks the server for a weapon. With `shouldEquip` the player takes the weapon in his hands at once, and the
// buttons that he holds down to use his previous weapon count as released. `cost` is in points of the raid.
bool GamePlayer::RequestPickup(int itemUID, eEquipSlot slot, bool shouldEquip, int cost) {
    const auto touchInput = MatchEvents::Instance().touchInput;
    if (touchInput && shouldEquip) touchInput->Clear();
    return Mode().SendGetDropItem(*_my3rdPlayer, itemUID, slot, shouldEquip, cost);
}

// ---- boxes in raids, which sell items for points ----

void GamePlayer::OnInteractInteractItem(InteractItemElement& item) {
    const auto* raidPlayer = dynamic_cast<PVE::PVE3rdPlayer*>(_my3rdPlayer.Get());
    if (!raidPlayer) return;
    const Ref<GamePlayer> self = this;
    item.OnInteraction([self](int itemID, int itemUID,
                              int cost) { return self && self->SendGetInteractItem(itemID, itemUID, cost); },
                       raidPlayer->_pvePoint);
}

// The player has left the reach of a box, so the HUD stops offering its item.
void GamePlayer::OnExitInteractItme(InteractItemElement& item) { item.OnExitBound(); }

namespace {

// Whether the weapons of a slot are better than those of another. Slots are in order of preference, but the
// second main weapon is as good as the first one.
bool IsBetterSlot(eEquipSlot slot, eEquipSlot otherSlot) {
    return slot < otherSlot && otherSlot != eEquipSlot::WEAPONSLOT_MAIN_2;
}

// Whether a weapon that the player buys comes into his hands at once: if it replaces the one in its slot, or
// if it is better than the one that he holds.
bool ShouldEquipBoughtWeapon(const GameWeaponSlotMgr& slots, eEquipSlot boughtSlot) {
    const bool isReplacement = bool(slots.GetPlayerWeapon(boughtSlot));
    return isReplacement || IsBetterSlot(boughtSlot, slots.curSlot);
}

}  // namespace

// Buys an item from a box in a raid, a match against monsters, and returns whether the request was sent.
// `cost` is paid with points of that raid (_pvePoint). Consumables take effect at once. A weapon goes to its
// own slot, in place of the weapon there.
bool GamePlayer::SendGetInteractItem(int itemID, int itemUID, int cost) {
    auto* const raid = PVE::PVEMode::Current();
    auto* const raidPlayer = dynamic_cast<PVE::PVE3rdPlayer*>(_my3rdPlayer.Get());
    if (_bDead || !raid || !raidPlayer) return false;
    if (raid->IsPickupPending() || raidPlayer->_pvePoint < cost) return false;
    return IsConsumable(itemID) ? raid->SendGetGameConsumable(itemUID, cost)
                                : BuyWeapon(itemID, itemUID, cost);
}

bool GamePlayer::BuyWeapon(int itemID, int itemUID, int cost) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    if (!weapon) return false;
    const bool shouldEquip = ShouldEquipBoughtWeapon(*_my3rdPlayer->weaponSlotMgr, weapon->equipSlot);
    return RequestPickup(itemUID, weapon->equipSlot, shouldEquip, cost);
}
