#include "client/world/map/qiv_world.h"

#include <algorithm>

#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/world/map/trigger_volume.h"
#include "engine/core/global_objects.h"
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

struct LoadedMap {
    Ref<QivWorld> world;
};

}  // namespace

Ref<QivWorld> QivWorld::instance() { return GlobalObjects::Get<LoadedMap>().world; }

void QivWorld::OnCreated() {
    GlobalObjects::Get<LoadedMap>().world = this;
    if (const auto deadZone = World::current->Find("DeadZone")) deadZone->Add<DeadZone>();
}

// The game mode is only destroyed together with the map, because objects of the map can use the mode until
// they are destroyed.
void QivWorld::OnDestroyed() { GameModeAdapter::Instance().Clear(); }

void QivWorld::DoInteractionEvent(int ObjectNumber, int state) const {
    const auto found = std::ranges::find_if(
        InteractionObjects, [&](const auto& event) { return event && event->ObjectNumber == ObjectNumber; });
    if (found != InteractionObjects.end()) (*found)->ApplyState(state);
}

// Plays the map's animations of these names, for example doors that open between two stages of a raid.
QivAnimationObject::PlayingClips QivWorld::PlayMapAnimation(const std::vector<std::string>& playName) const {
    const auto animations = Owner().FindInDescendants<QivAnimationObject>();
    QivAnimationObject::PlayingClips startedClips;
    for (const std::string& name : playName)
        if (animations) std::ranges::copy(animations->Play(name), std::back_inserter(startedClips));
    return startedClips;
}

void QivWorld::ShowEndOfMapAnimation(const std::vector<std::string>& playName) const {
    if (const auto animations = Owner().FindInDescendants<QivAnimationObject>())
        for (const std::string& name : playName) animations->SkipToEnd(name);
}

// Switches the map's lights on or off. The sun stays on, because the map would be dark without it.
void QivWorld::ActiveWorldLights(bool active) {
    for (const auto& light : WorldLights)
        if (light && light->kind != Light::Kind::Sun) light->SetEnabled(active);
}

Ref<StrategicPoint> QivWorld::GetStartMoveTarget(int team) const {
    const auto& points = team == 0 ? aiBot.RedMoveStartTarget : aiBot.BlueMoveStartTarget;
    if (points.empty()) return {};
    const int index = Random::Instance().NextInt(0, static_cast<int>(points.size()));
    return points[static_cast<std::size_t>(index)];
}

void QivWorld::ActiveCharacterLight(bool active) {
    for (const auto& light : CharacterLight)
        if (light) light->SetEnabled(active);
}

void QivWorld::ActiveWorldEffect(bool active) {
    for (const auto& effect : WorldEffects)
        if (effect) effect->SetActive(active);
}

void QivWorld::SetMapObjectVisible(bool isMapVisible) {
    if (WorldModelRoot) WorldModelRoot->SetActive(isMapVisible);
}
