// The base class of zombies: an enemy that walks on the map.
//
// Two coroutines control the enemy. One looks for a target twenty times a second and chooses the state. The
// other runs the current state, for example "Move" or "Attack": each is a coroutine that starts again
// whenever it ends, until another state is set.
#pragma once

#include <glm/vec3.hpp>
#include <string>

#include "engine/scene/component.h"

namespace engine {
class Animator;
class NavAgent;
}  // namespace engine
class StrategicPoint;

class AIEnemyController : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    enum class State : int {
        Normal,  // has no target
        Alert,   // follows its target
        Rage     // the target is in attack range
    };

    Ref<engine::Animator> _Animator;
    Ref<engine::NavAgent> _Agent;  // if not set, the object's own agent is used, or one is added
    Ref<engine::Collider> _Box;    // if not set, a box is added
    HAS_FIELDS(AIEnemyController)

    void Init();
    void StopUpdate();   // ends the search for a target, the current state and all other coroutines
    void ResetState();   // starts the current state again
    void ReStartMind();  // starts the search for a target again

    virtual void SetTarget(const Ref<StrategicPoint>& point);
    virtual void SetTarget(const glm::vec3& position);
    void FindTarget();

    void SetNext(const std::string& _name, bool isForced);
    void SetAnimation(const std::string& AnimName, float speed = 1);
    void SetAnimState(const std::string& valName, bool TF);

    std::string StartIndex;  // the first state
    std::string
        Current_State_Name;        // the current state, or the next one if the running state has to end first
    std::string Prive_State_Name;  // the running state, even if Current_State_Name is already the next one
    std::string Prive_State;       // the state before the last SetNext()
    std::string CurrentPlaingAnim;
    Ref<StrategicPoint> CurrentTarget;
    glm::vec3 TargetPos{0};
    State CurrentState = State::Normal;  // how aware the enemy is of its target, see SetAwareness()
    bool SendServerMessage = true;       // set, but never read
    bool CanMove = true;
    bool FindingTargetActive = true;  // see PauseDecisionMaking()
    float PointDistenceRange = 5;     // unused

protected:
    virtual engine::CoroutineHandle StartState(const std::string& state) = 0;
    virtual void OnInit() {}
    virtual void OnAlert() {}
    virtual void OnNormal() {}
    virtual void OnRage() {}
    virtual void OnUpdate() {}
    virtual void OnOffMesh() {}

    // What the values of State mean. An unaware enemy has no target, or hasn't noticed it yet.
    static constexpr State kUnaware = State::Normal, kChasing = State::Alert, kTargetInRange = State::Rage;
    void SetAwareness(State awareness) { CurrentState = awareness; }

    // While an enemy is in a special attack, for example, it makes no decisions about other actions.
    void PauseDecisionMaking() { FindingTargetActive = false; }
    void ResumeDecisionMaking() { FindingTargetActive = true; }
    bool IsMakingDecisions() const { return FindingTargetActive; }

    static engine::Wait PauseBetweenStates() { return engine::NextFrame(); }  // at the end of a state

    void PlaceOnGround();
    void SnapToFloor();
    bool IsOnGround() const;  // whether the agent is on the navigation mesh and can be given a destination
    engine::Coroutine MindUpdate();
    engine::Coroutine StateUpdate() { return RunStateLoop(); }

    engine::CoroutineHandle UpdateStateCoroutine, MindUpdator;
    engine::CoroutineHandle Current_State;  // the coroutine of the running state

private:
    void AddMissingAgent();
    void StopLeftoverCoroutines();
    void SetUpBodyCollider();
    void EnterFirstState();
    engine::Coroutine RunStateLoop();
    engine::CoroutineHandle StartCurrentState();
    void RestartStateLoop();

    int _stateLoopId = 0;  // changes when RunStateLoop() is started again, so that the old one ends
};
