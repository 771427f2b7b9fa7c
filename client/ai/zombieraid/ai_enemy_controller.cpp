#include "client/ai/zombieraid/ai_enemy_controller.h"

#include "client/ai/bots/strategic_point.h"
#include "engine/animation/animator.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(AIEnemyController, void, _Animator, _Agent, _Box)

// ---- beginning and end ----

void AIEnemyController::Init() {
    constexpr float kFar = 500;
    SceneObject& object = Owner();
    if (!_Agent) _Agent = object.Get<NavAgent>();
    if (!_Agent) _Agent = object.Add<NavAgent>();
    if (const auto ground = NearestGround(object.Global().position, kFar)) object.SetPosition(*ground);
    SnapToFloor();
    object.SetActive(false);  // whatever it did in an earlier life ends
    object.SetActive(true);

    OnInit();
    _Agent->avoidsAgents = true;
    if (_Animator) _Animator->animateUnseen = true;  // it can be hit
    CanMove = true;
    Current_State_Name = StartIndex;
    ReStartMind();
    RestartStateLoop();
    if (!_Box) _Box = object.Add<BoxCollider>();
    _Box->Owner().layer = World::current->layers.Number("GVModel");
}

// The ground to walk on is only nearly as high as the floor, so it looks from a little above.
void AIEnemyController::SnapToFloor() {
    const glm::vec3 above = Owner().Global().position + glm::vec3(0, 1, 0);
    if (const Hit floor = CastRay(above, {0, -1, 0}, kUnlimited, World::current->layers.Mask({"WorldModel"})))
        Owner().SetPosition(floor.point);
}

void AIEnemyController::StopUpdate() {
    ++_stateLoopId;
    StopCoroutines();
}

void AIEnemyController::ResetState() { RestartStateLoop(); }

void AIEnemyController::ReStartMind() {
    MindUpdator.Stop();
    MindUpdator = RunCoroutine(MindUpdate());
}

// ---- the mind ----

Coroutine AIEnemyController::MindUpdate() {
    for (;;) {
        co_await Seconds(0.05);
        FindTarget();
        OnUpdate();
    }
}

void AIEnemyController::FindTarget() {
    if (!FindingTargetActive) return;
    switch (CurrentState) {
        case State::Normal:
            return OnNormal();
        case State::Alert:
            return OnAlert();
        case State::Rage:
            return OnRage();
    }
}

// ---- states ----

Coroutine AIEnemyController::StateUpdate() {
    for (const int drive = _stateLoopId;;) {
        Prive_State_Name = Current_State_Name;
        CoroutineHandle state = StartState(Current_State_Name);
        if (drive != _stateLoopId) {  // it has set another one at once
            state.Stop();
            co_return;
        }
        Current_State = state;
        co_await Until([state] { return !state.IsRunning(); });
    }
}

void AIEnemyController::RestartStateLoop() {
    UpdateStateCoroutine.Stop();
    Current_State.Stop();
    const int drive = ++_stateLoopId;
    const CoroutineHandle driver = RunCoroutine(StateUpdate());
    if (drive == _stateLoopId) UpdateStateCoroutine = driver;
}

void AIEnemyController::SetNext(const std::string& _name, bool isForced) {
    if (_name.empty()) return;
    Prive_State = std::exchange(Current_State_Name, _name);
    if (isForced) RestartStateLoop();
}

// ---- where to ----

bool AIEnemyController::IsOnGround() const {
    return _Agent && _Agent->IsRunning() && NearestGround(_Agent->NextPosition(), _Agent->height);
}

void AIEnemyController::SetTarget(const Ref<StrategicPoint>& point) {
    if (!point) return;
    CurrentTarget = point;
    TargetPos = point->Pos();
    if (IsOnGround()) _Agent->SetDestination(TargetPos);
}

void AIEnemyController::SetTarget(const glm::vec3& position) {
    if (!IsOnGround()) return;
    const bool goesThere = _Agent->HasPath() && _Agent->Destination() == position;
    if (!goesThere && _Agent->PathTo(position).status != NavPath::Complete) return;
    if (!goesThere) _Agent->SetDestination(position);
    TargetPos = position;
}

// ---- how it looks ----

void AIEnemyController::SetAnimation(const std::string& AnimName, float speed) {
    CurrentPlaingAnim = AnimName;
    if (!_Animator || !_Animator->HasState(AnimName)) return;
    _Animator->speed = speed;
    const auto clips = _Animator->ClipsPlaying();
    if (!clips.empty() && clips[0]->loop && _Animator->CurrentState().Is(AnimName)) return;
    _Animator->Play(AnimName, 0);
}

void AIEnemyController::SetAnimState(const std::string& valName, bool TF) {
    if (_Animator) _Animator->SetBool(valName, TF);
}
