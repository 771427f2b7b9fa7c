// Zones of a map that notice who comes in.
#pragma once

#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "engine/physics/collider.h"

class GamePlayer;
class TriggerVolume;

bool IsInBox(const engine::SceneObject& zone, const glm::vec3& place);  // in its collider

// Whoever wants to hear of zones: the local player's body.
class ITriggerVoulmeEvent {
public:
    virtual ~ITriggerVoulmeEvent() = default;
    virtual bool CheckTriggerCondition(TriggerVolume& trigger) = 0;
    virtual void _OnTriggerEnter(TriggerVolume& trigger) = 0;
    virtual void _OnTriggerExit(TriggerVolume& trigger) = 0;
};

// Remembers who is inside, so that all hear of it when the zone itself goes away.
class TriggerVolume : public engine::Component {
public:
    engine::Ref<engine::Collider> _collider;
    HAS_FIELDS(TriggerVolume)

    void Active(bool active);
    void NotifyExitAll();
    void Retrigger();  // whoever stands there comes in anew

protected:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerStay(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;

private:
    std::vector<engine::Ref<engine::Component>> _objectList;
};

// Below the map: who falls into it dies.
class DeadZone : public engine::Component {
public:
    HAS_FIELDS(DeadZone)

private:
    void OnActivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
};

// Looks where its ladder does: who faces it climbs.
class LadderTrigger : public engine::Component {
public:
    static const LadderTrigger* FindAt(const glm::vec3& place);
    glm::quat ClimbRotation() const;  // as one looks who faces them

    HAS_FIELDS(LadderTrigger)

    bool bIsPlayerOn = false;

private:
    void OnActivated() override;
    void OnDeactivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerStay(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
};

// At a ladder's end: here, too, one can get on.
class LadderFlowTrigger : public engine::Component {
public:
    engine::Ref<LadderTrigger> ParentTrigger;
    HAS_FIELDS(LadderFlowTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
};

// A blow's reach: tells once of the first thing that it meets.
class CollisionDetector : public engine::Component {
public:
    enum class DetectMode : int { Trigger, Collision };

    DetectMode CheckMode = DetectMode::Trigger;
    bool CheckLayer = false, CheckTag = false;
    std::vector<int> DetactLayer;
    std::vector<std::string> Tags;
    HAS_FIELDS(CollisionDetector)

    engine::Handler<engine::SceneObject&> _Detector;
    engine::Ref<engine::SceneObject> FindObject;
    glm::vec3 targetPos{0};
    bool FindDone = false;

    void SetDetectLayer(std::vector<int> Layers) { DetactLayer = std::move(Layers); }
    void SetDetectTag(std::vector<std::string> newTags) { Tags = std::move(newTags); }
    void SetStartCheck(bool TF);
    void ResetCheck();

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnCollisionEnter(engine::Collider& other) override;
    void Find(engine::SceneObject& object);

    bool StartCheck = false;
};
