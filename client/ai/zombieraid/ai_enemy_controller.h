// An enemy that walks the map: a mind that looks around twenty times a second, and a body that does one thing
// at a time.
//
// What it does is a state: a coroutine that has a name. It begins anew whenever it ends, until the mind sets
// another.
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
    enum class State : int { Normal, Alert, Rage };

    Ref<engine::Animator> _Animator;
    Ref<engine::NavAgent> _Agent;  // its object's, if none is named
    Ref<engine::Collider> _Box;    // its body; one is made if there is none
    HAS_FIELDS(AIEnemyController)

    void Init();  // puts it on the ground where it stands, and brings it to life
    void StopUpdate();
    void ResetState();
    void ReStartMind();

    virtual void SetTarget(const Ref<StrategicPoint>& point);
    virtual void SetTarget(const glm::vec3& position);  // keeps the old goal if no way leads there
    void FindTarget();

    // Forced: at once; else when the present state has ended.
    void SetNext(const std::string& _name, bool isForced);
    void SetAnimation(const std::string& AnimName, float speed);  // a loop that plays already goes on
    void SetAnimState(const std::string& valName, bool TF);

    std::string StartIndex, Current_State_Name;
    std::string Prive_State_Name;  // the one begun last
    std::string Prive_State;       // the one before the last SetNext
    std::string CurrentPlaingAnim;
    Ref<StrategicPoint> CurrentTarget;
    glm::vec3 TargetPos{0};
    State CurrentState = State::Normal;
    bool SendServerMessage = true;  // it is the room master's client
    bool CanMove = true;
    bool FindingTargetActive = true;
    float PointDistenceRange = 5;  // no enemy heeds it so far

protected:
    virtual engine::CoroutineHandle StartState(const std::string& state) = 0;
    virtual void OnInit() {}
    virtual void OnAlert() {}
    virtual void OnNormal() {}
    virtual void OnRage() {}
    virtual void OnUpdate() {}
    virtual void OnOffMesh() {}

    void SnapToFloor();
    bool IsOnGround() const;  // it can be sent somewhere
    engine::Coroutine MindUpdate();
    engine::Coroutine StateUpdate();

    engine::CoroutineHandle UpdateStateCoroutine, MindUpdator, Current_State;

private:
    void RestartStateLoop();

    int _stateLoopId = 0;  // grows when a state is set by force
};
