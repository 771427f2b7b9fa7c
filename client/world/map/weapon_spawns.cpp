#include "client/world/map/weapon_spawns.h"

#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/drop_item.h"
#include "client/world/map/drop_item_element.h"
#include "engine/core/global_objects.h"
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
    weapon.SetItem(numberInMatch, weaponItemID);
    weapon.SetSecondsLeft(kSecondsToLive);
    weapon.pos.SetPosition(spawnPoint.position);
    weapon.pos.vVel = kStraightDown;
    weapon.pos.rot = spawnPoint.rotation;
    return weapon;
}

// Returns the item id of the weapon that the current map has at this spawn point, and 0 or less for none.
int WeaponAt(int spawnNumber) {
    const auto* maps = GameData::getMapInfoTable();
    const int mapID = GameRoom::currentRoomInfo().MapID();
    const auto* map = maps ? maps->GetItem(mapID) : nullptr;
    const auto* weaponTable = GameData::getWeaponSpawnNumTable();
    if (!map || !weaponTable) return 0;
    const int weaponSet = map->WeaponSpawnNum;  // several maps can have the same weapons
    return weaponTable->GetInfo(weaponSet, spawnNumber);
}

}  // namespace

Ref<WeaponSpawns> WeaponSpawns::instance() { return GlobalObjects::Get<CurrentSpawns>().weaponSpawns; }

// Collects the spawn points: all descendants of this component's object.
void WeaponSpawns::OnCreated() {
    GlobalObjects::Get<CurrentSpawns>().weaponSpawns = this;
    Owner().VisitTree([this](SceneObject& object) {
        if (&object != &Owner()) _spawnPoints.push_back(&object);
        return false;
    });
}

// Spawns the weapons of this map, once in each round.
void WeaponSpawns::SpawnWeapons() {
    if (_isSpawnWeapons) return;
    _isSpawnWeapons = true;  // until RoundEnd()
    for (std::size_t i = 0; i < _spawnPoints.size(); ++i) {
        const int spawnNumber = static_cast<int>(i) + 1;  // the table counts from 1
        const int weaponID = WeaponAt(spawnNumber);
        if (weaponID <= 0) continue;
        // The spawn number also identifies the item in this match.
        DropItemElement::Create(FallingWeapon(weaponID, spawnNumber, _spawnPoints[i]->WorldPose()));
    }
}

void WeaponSpawns::RoundEnd() {
    _isSpawnWeapons = false;
    DropItemElement::ClearManagedElement();
}
