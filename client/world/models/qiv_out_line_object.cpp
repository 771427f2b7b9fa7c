#include "client/world/models/qiv_out_line_object.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/game_mode.h"
#include "client/world/map/area_pos_name.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(QivOutLineObject, void, _areaPosName, _meshRenderer, _outLineMaterial)
REGISTER_COMPONENT(QivOutLineObject)

// Subscribes to the areas around the object, because the object is outlined while the local player stands in
// one of these areas. Death matches have no outlines.
void QivOutLineObject::OnStart() {
    if (!_meshRenderer) _meshRenderer = Owner().Get<Renderer>();
    const auto client = Define::QivClient();
    const GameMode* mode = client ? client->GetGameMode() : nullptr;
    const bool isDeathMatch = mode && mode->gameModeIndex == ModeIndex_DeathMatch;
    if (isDeathMatch || !_meshRenderer || !_outLineMaterial) return;
    for (const auto& area : _areaPosName) {
        if (!area) continue;
        area->onEnter.Add({this, &QivOutLineObject::TriggerEnterEvnetFunc});
        area->onExit.Add({this, &QivOutLineObject::TriggerExitEvnetFunc});
    }
}

// The player has entered one of the areas: adds the outline as an additional material.
void QivOutLineObject::TriggerEnterEvnetFunc() {
    ++_triggerRefCount;  // areas in which the player stands
    const bool isFirstArea = _triggerRefCount == 1;
    if (!isFirstArea) return;
    _baseMaterials = _meshRenderer->materials;
    _meshRenderer->materials.push_back(_outLineMaterial);
}

void QivOutLineObject::TriggerExitEvnetFunc() {
    if (_triggerRefCount == 0) return;
    --_triggerRefCount;
    const bool hasLeftAllAreas = _triggerRefCount == 0;
    if (hasLeftAllAreas) _meshRenderer->materials = _baseMaterials;
}
