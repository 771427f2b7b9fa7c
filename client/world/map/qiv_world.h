// The loaded map: its lights, its spawn points and camera positions, its events.
#pragma once

#include <vector>

#include "client/ai/bots/strategic_point.h"
#include "client/world/map/map_events.h"
#include "client/world/models/qiv_animation_object.h"

namespace engine {
class Light;
}

class QivWorld : public engine::Component {
public:
    using Point = engine::Ref<engine::SceneObject>;

    static engine::Ref<QivWorld> instance();  // null while no map is loaded

    Point WorldModelRoot;
    std::vector<engine::Ref<engine::Light>> WorldLights, CharacterLight;
    std::vector<Point> WorldEffects;
    Point SpawnLookTeamA, SpawnLookTeamB;  // where players look when they spawn
    std::vector<Point> StartPointTeamA, StartPointTeamB;
    std::vector<Point> DMStartPos;                       // spawn points of matches without teams
    std::vector<Point> AttackStartPos, DefenceStartPos;  // spawn points of matches with a bomb
    std::vector<Point> BombSiteCamera;                   // a camera for each bomb site, A first
    std::vector<Point> ObserverCameraList;
    std::vector<engine::Ref<QivTriggeredEvent>> InteractionObjects;
    AIBotField aiBot;
    HAS_FIELDS(QivWorld)

    void OnCreated() override;
    void OnDestroyed() override;

    engine::Ref<StrategicPoint> GetStartMoveTarget(int team) const;  // random point to which a bot runs first
    void ActiveWorldLights(bool active);
    void ActiveCharacterLight(bool active);
    void ActiveWorldEffect(bool active);
    void SetMapObjectVisible(bool isMapVisible);
    void DoInteractionEvent(int ObjectNumber, int state) const;  // repeats an event of another client here
    QivAnimationObject::PlayingClips PlayMapAnimation(const std::vector<std::string>& playName) const;
    void ShowEndOfMapAnimation(const std::vector<std::string>& playName) const;  // shows the last frames
};
