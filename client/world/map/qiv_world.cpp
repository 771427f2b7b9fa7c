#include "client/world/map/qiv_world.h"

#include <algorithm>

#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/world/map/trigger_volume.h"
#include "engine/core/process_state.h"
#include "engine/core/random.h"
#include "engine/render/light.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivWorld, void, WorldModelRoot, WorldLights, CharacterLight, WorldEffects, SpawnLookTeamA,
       SpawnLookTeamB, StartPointTeamA, StartPointTeamB, DMStartPos, AttackStartPos, DefenceStartPos,
       BombSiteCamera, ObserverCameraList, InteractionObjects, aiBot)
REGISTER_COMPONENT(QivWorld)

namespace {

struct Loaded {
    Ref<QivWorld> world;
};

void Switch(const std::vector<Ref<Light>>& lights, bool on) {
    for (const auto& light : lights)
        if (light) light->SetEnabled(on);
}

}  // namespace

Ref<QivWorld> QivWorld::instance() { return ProcessState::Of<Loaded>().world; }

void QivWorld::OnCreated() {
    ProcessState::Of<Loaded>().world = this;
    if (const auto below = World::current->Find("DeadZone")) below->Add<DeadZone>();
}

// Until then what is left on the map may still ask its match.
void QivWorld::OnDestroyed() { GameModeAdapter::Instance().Clear(); }

void QivWorld::DoInteractionEvent(int ObjectNumber, int state) const {
    const auto wanted = [&](const auto& event) { return event && event->ObjectNumber == ObjectNumber; };
    if (const auto event = std::ranges::find_if(InteractionObjects, wanted);
        event != InteractionObjects.end())
        (*event)->ApplyState(state);
}

QivAnimationObject::Playing QivWorld::PlayMapAnimation(const std::vector<std::string>& playName) const {
    const auto animations = Owner().FindInDescendants<QivAnimationObject>();
    QivAnimationObject::Playing started;
    for (const std::string& name : playName)
        if (animations) std::ranges::copy(animations->Play(name), std::back_inserter(started));
    return started;
}

void QivWorld::FinishMapAnimation(const std::vector<std::string>& playName) const {
    if (const auto animations = Owner().FindInDescendants<QivAnimationObject>())
        for (const std::string& name : playName) animations->SkipToEnd(name);
}

// The sun shines on: without it a map would lie in the dark.
void QivWorld::ActiveWorldLights(bool active) {
    for (const auto& light : WorldLights)
        if (light && light->kind != Light::Kind::Sun) light->SetEnabled(active);
}

Ref<StrategicPoint> QivWorld::GetStartMoveTarget(int team) const {
    const auto& points = team == 0 ? aiBot.RedMoveStartTarget : aiBot.BlueMoveStartTarget;
    if (points.empty()) return {};
    return points[static_cast<std::size_t>(Random::Instance().NextInt(0, static_cast<int>(points.size())))];
}

void QivWorld::ActiveCharacterLight(bool active) { Switch(CharacterLight, active); }

void QivWorld::ActiveWorldEffect(bool active) {
    for (const auto& effect : WorldEffects)
        if (effect) effect->SetActive(active);
}

void QivWorld::SetMapObjectVisible(bool isMapVisible) {
    if (WorldModelRoot) WorldModelRoot->SetActive(isMapVisible);
}
