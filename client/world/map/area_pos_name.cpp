#include "client/world/map/area_pos_name.h"

#include "client/match/match_view.h"
#include "client/player/game_player_object.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AreaPosName, void, areaName)
REGISTER_COMPONENT(AreaPosName)

void AreaPosName::OnTriggerEnter(Collider& other) {
    if (!other.Owner().Get<GamePlayerObject>()) return;
    if (areaName) MatchView::Now().areaEntered(areaName);
    _inside = &other;
    onEnter();
}

void AreaPosName::OnTriggerExit(Collider& other) {
    if (!other.Owner().Get<GamePlayerObject>()) return;
    if (areaName) MatchView::Now().areaLeft(areaName);
    _inside = nullptr;
    onExit();
}

void AreaPosName::OnSwitchedOff() {
    if (_inside) OnTriggerExit(*_inside);
}
