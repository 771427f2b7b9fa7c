// Zones of a map that detect which objects enter them.
#pragma once

#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "engine/physics/collider.h"

class GamePlayer;
class TriggerVolume;

// Whether the position is inside the zone's box collider. False if the zone has no box collider.
bool IsInBox(const engine::SceneObject& zone, const glm::vec3& position);

// Implemented by components that are notified when their object enters or leaves a TriggerVolume, such as the
// local player's body.
class ITriggerVoulmeEvent {
public:
    virtual ~ITriggerVoulmeEvent() = default;
    virtual bool CheckTriggerCondition(TriggerVolume& trigger) = 0;  // if false, the object counts as outside
    virtual void _OnTriggerEnter(TriggerVolume& trigger) = 0;
    virtual void _OnTriggerExit(TriggerVolume& trigger) = 0;
};

// A zone that notifies objects when they enter or leave it. The zone remembers which objects are inside, so
// that they are also notified when the zone itself disappears.
class TriggerVolume : public engine::Component {
public:
    engine::Ref<engine::Collider> _collider;
    HAS_FIELDS(TriggerVolume)

    void Active(bool active);
    void NotifyExitAll();  // everyone inside is notified as if they had left the zone
    void Retrigger();      // everyone inside is notified as if they had left and entered the zone

protected:
    void DisableUntilRetrigger() {
        if (_collider) _collider->SetEnabled(false);
    }
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerStay(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;

private:
    std::vector<engine::Ref<engine::Component>> _objectList;  // the listeners inside
};

// A zone below the map that kills the local player when he falls off the map.
class DeadZone : public engine::Component {
public:
    HAS_FIELDS(DeadZone)

private:
    void OnActivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
};

// The zone in which a character can climb a ladder. It faces away from the wall, so that a character who
// looks in the opposite direction looks at the ladder.
class LadderTrigger : public engine::Component {
public:
    static const LadderTrigger* FindAt(const glm::vec3& position);
    glm::quat ClimbRotation() const;  // the rotation of a character who climbs the ladder

    HAS_FIELDS(LadderTrigger)

    bool bIsPlayerOn = false;

private:
    void OnActivated() override;
    void OnDeactivated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerStay(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
};

// An additional zone at the end of a ladder, from where the local player can get onto the ladder, too.
class LadderFlowTrigger : public engine::Component {
public:
    engine::Ref<LadderTrigger> ParentTrigger;
    HAS_FIELDS(LadderFlowTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
};

// The hit area of a melee attack. Reports the first object that it touches, once for each attack.
class CollisionDetector : public engine::Component {
public:
    enum class DetectMode : int { Trigger, Collision };

    DetectMode CheckMode = DetectMode::Trigger;
    bool CheckLayer = false, CheckTag = false;  // which of the following two lists are used
    std::vector<int> DetactLayer;
    std::vector<std::string> Tags;
    HAS_FIELDS(CollisionDetector)

    engine::Handler<engine::SceneObject&> _Detector;  // called with the object that was hit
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
    bool HasDetectedTag(const engine::SceneObject& object) const;
    bool HasDetectedLayer(const engine::SceneObject& object) const;
    void SetFoundObject(engine::SceneObject& object);

    bool StartCheck = false;  // whether an attack is going on
};
