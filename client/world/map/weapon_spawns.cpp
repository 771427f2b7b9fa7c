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

struct CurrentSpawns {
    Ref<WeaponSpawns> weaponSpawns;
};

}  // namespace

Ref<WeaponSpawns> WeaponSpawns::instance() { return ProcessState::Get<CurrentSpawns>().weaponSpawns; }

// Collects the spawn points: all objects below this one.
void WeaponSpawns::OnCreated() {
    ProcessState::Get<CurrentSpawns>().weaponSpawns = this;
    Owner().VisitTree([this](SceneObject& object) {
        if (&object != &Owner()) _spawnPoints.push_back(&object);
        return false;
    });
}

// Spawns the weapons that the tables list for this map, once in each round.
void WeaponSpawns::SpawnWeapons() {
    constexpr int kSecondsToLive = 10000;  // longer than any round
    if (_isSpawnWeapons) return;
    _isSpawnWeapons = true;
    const auto* maps = GameData::getMapInfoTable();
    const int mapID = GameRoom::currentRoomInfo().MI;
    const auto* map = maps ? maps->GetItem(mapID) : nullptr;
    const auto* weapons = GameData::getWeaponSpawnNumTable();
    if (!map || !weapons) return;
    for (std::size_t i = 0; i < _spawnPoints.size(); ++i) {
        const int spawnNumber = static_cast<int>(i) + 1;  // the table counts from 1
        const int weaponID = weapons->GetInfo(map->WeaponSpawnNum, spawnNumber);
        if (weaponID <= 0) continue;
        const Pose& pose = _spawnPoints[i]->Global();
        QivServerCommon::GameProtocol::DropItem drop;
        drop.GUID = spawnNumber;  // identifies the item in this match
        drop.ID = weaponID;
        drop.RM = kSecondsToLive;
        drop.pos.vP = pose.position;
        drop.pos.vVel = glm::vec3(0, -1, 0);  // falls straight down
        drop.pos.rot = pose.rotation;
        DropItemElement::Create(drop);
    }
}

void WeaponSpawns::RoundEnd() {
    _isSpawnWeapons = false;
    DropItemElement::ClearManagedElement();
}
