#include "client/world/map/area_pos_name.h"

#include "client/player/game_player_object.h"
#include "client/world/map/trigger_volume.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AreaPosName, void, areaName)
REGISTER_COMPONENT(AreaPosName)

bool AreaPosName::Contains(const glm::vec3& place) const { return areaName && IsInBox(Owner(), place); }

void AreaPosName::OnTriggerEnter(Collider& other) {
    if (!other.Owner().Get<GamePlayerObject>()) return;
    _inside = &other;
    onEnter();
}

void AreaPosName::OnTriggerExit(Collider& other) {
    if (!other.Owner().Get<GamePlayerObject>()) return;
    _inside = nullptr;
    onExit();
}

void AreaPosName::OnDeactivated() {
    if (_inside) OnTriggerExit(*_inside);
}
