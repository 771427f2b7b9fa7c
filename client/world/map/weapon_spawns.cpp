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

struct Map {
    Ref<WeaponSpawns> weapons;
};

}  // namespace

Ref<WeaponSpawns> WeaponSpawns::instance() { return ProcessState::Of<Map>().weapons; }

void WeaponSpawns::OnCreated() {
    ProcessState::Of<Map>().weapons = this;
    Owner().Walk([this](SceneObject& each) {
        if (&each != &Owner()) _spawns.push_back(&each);
        return false;
    });
}

void WeaponSpawns::SpawnWeapons() {
    constexpr int kUntilTheEnd = 10000;
    if (std::exchange(_isSpawnWeapons, true)) return;
    const auto* maps = GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(GameRoom::currentRoomInfo().MI) : nullptr;
    const auto* table = GameData::getWeaponSpawnNumTable();
    if (!map || !table) return;
    for (std::size_t i = 0; i < _spawns.size(); ++i) {
        const int place = static_cast<int>(i) + 1;
        QivServerCommon::GameProtocol::DropItem drop;
        drop.GUID = place;
        drop.ID = table->GetInfo(map->WeaponSpawnNum, place);
        drop.RM = kUntilTheEnd;
        drop.pos.vP = _spawns[i]->Global().position;
        drop.pos.vVel = glm::vec3(0, -1, 0);
        drop.pos.rot = _spawns[i]->Global().rotation;
        if (drop.ID > 0) DropItemElement::Create(drop);
    }
}

void WeaponSpawns::RoundEnd() {
    _isSpawnWeapons = false;
    DropItemElement::ClearManagedElement();
}
