#include "client/world/map/weapon_spawns.h"

#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/drop_item.h"
#include "client/world/map/drop_item_element.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

REGISTER_COMPONENT(WeaponSpawns)

namespace {

using QivServerCommon::GameProtocol::DropItem;

struct CurrentSpawns {
    Ref<WeaponSpawns> weaponSpawns;
};

// Describes a weapon that falls to the ground at a spawn point, like the server's messages about dropped
// items.
DropItem FallingWeapon(int weaponItemID, int numberInMatch, const Pose& spawnPoint) {
    constexpr int kSecondsToLive = 10000;  // longer than any round
    constexpr glm::vec3 kStraightDown{0, -1, 0};
    DropItem weapon;
    weapon.GUID = numberInMatch;
    weapon.ID = weaponItemID;
    weapon.RM = kSecondsToLive;           // seconds until the weapon disappears
    weapon.pos.vP = spawnPoint.position;  // where the weapon starts to fall
    weapon.pos.vVel = kStraightDown;      // the weapon's velocity at the start
    weapon.pos.rot = spawnPoint.rotation;
    return weapon;
}

}  // namespace

Ref<WeaponSpawns> WeaponSpawns::instance() { return ProcessState::Get<CurrentSpawns>().weaponSpawns; }

// Collects the spawn points: all descendants of this component's object.
void WeaponSpawns::OnCreated() {
    ProcessState::Get<CurrentSpawns>().weaponSpawns = this;
    Owner().VisitTree([this](SceneObject& object) {
        if (&object != &Owner()) _spawnPoints.push_back(&object);
        return false;
    });
}

// Spawns the weapons that the tables list for this map, once in each round: RoundEnd() prepares the next.
void WeaponSpawns::SpawnWeapons() {
    bool& hasSpawned = _isSpawnWeapons;
    if (hasSpawned) return;
    hasSpawned = true;
    const auto* maps = GameData::getMapInfoTable();
    const int mapID = GameRoom::currentRoomInfo().MI;
    const auto* map = maps ? maps->GetItem(mapID) : nullptr;
    const auto* weapons = GameData::getWeaponSpawnNumTable();
    if (!map || !weapons) return;
    const int weaponSet = map->WeaponSpawnNum;  // several maps can have the same weapons
    for (std::size_t i = 0; i < _spawnPoints.size(); ++i) {
        const int spawnNumber = static_cast<int>(i) + 1;  // the table counts from 1
        const int weaponID = weapons->GetInfo(weaponSet, spawnNumber);
        if (weaponID <= 0) continue;
        // The spawn number also identifies the item in this match.
        DropItemElement::Create(FallingWeapon(weaponID, spawnNumber, _spawnPoints[i]->WorldPose()));
    }
}

void WeaponSpawns::RoundEnd() {
    _isSpawnWeapons = false;
    DropItemElement::ClearManagedElement();
}
