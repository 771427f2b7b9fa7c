// The loaded map: its lights, its points for players and cameras, its events.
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

    static engine::Ref<QivWorld> instance();

    Point WorldModelRoot;
    std::vector<engine::Ref<engine::Light>> WorldLights, CharacterLight;
    std::vector<Point> WorldEffects;
    Point SpawnLookTeamA, SpawnLookTeamB;
    std::vector<Point> StartPointTeamA, StartPointTeamB, DMStartPos;
    std::vector<Point> AttackStartPos, DefenceStartPos;  // while there is a bomb
    std::vector<Point> BombSiteCamera;                   // site A first
    std::vector<Point> ObserverCameraList;
    std::vector<engine::Ref<QivTriggeredEvent>> InteractionObjects;
    AIBotField aiBot;
    HAS_FIELDS(QivWorld)

    void OnCreated() override;
    void OnDestroyed() override;

    engine::Ref<StrategicPoint> GetStartMoveTarget(int team) const;  // for a bot that has no way yet
    void ActiveWorldLights(bool active);
    void ActiveCharacterLight(bool active);
    void ActiveWorldEffect(bool active);
    void SetMapObjectVisible(bool isMapVisible);
    void DoInteractionEvent(int ObjectNumber, int state) const;
    QivAnimationObject::Playing PlayMapAnimation(const std::vector<std::string>& playName) const;
    void FinishMapAnimation(const std::vector<std::string>& playName) const;
};
