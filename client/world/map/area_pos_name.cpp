/*
 * Turns trigger events of the local player's collider into onEnter and onExit, keeping that
 * collider in _inside between the two.
 */
#include "client/world/map/area_pos_name.h"

#include "client/player/game_player_object.h"
#include "client/world/map/trigger_volume.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AreaPosName, void, areaName)
REGISTER_COMPONENT(AreaPosName)

bool AreaPosName::Contains(const glm::vec3& position) const { return areaName && IsInBox(Owner(), position); }

void AreaPosName::OnTriggerEnter(Collider& other) {
    const auto localPlayer = other.Owner().Get<GamePlayerObject>();
    if (!localPlayer) return;
    // Set before the signal, so that onExit still follows if a listener deactivates the area.
    _inside = &other;
    onEnter();
}

void AreaPosName::OnTriggerExit(Collider& other) {
    const auto localPlayer = other.Owner().Get<GamePlayerObject>();
    if (!localPlayer) return;
    // Cleared before the signal, so that a listener that deactivates the area causes no second
    // onExit.
    _inside = nullptr;
    onExit();
}

// Physics reports no exit from a deactivated area, so listeners have to be notified here.
void AreaPosName::OnDeactivated() {
    if (_inside) OnTriggerExit(*_inside);
}
