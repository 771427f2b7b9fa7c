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

// ---- start and end ----

// Puts the enemy on the ground, and lets it choose and carry out actions.
void AIEnemyController::Init() {
    AddMissingAgent();
    PlaceOnGround();
    StopLeftoverCoroutines();

    OnInit();
    _Agent->avoidsAgents = true;
    if (_Animator) _Animator->animateWhenInvisible = true;  // hit boxes have to move with the model
    CanMove = true;
    EnterFirstState();
    SetUpBodyCollider();
}

// Starts the first state, and the coroutine that chooses the next ones.
void AIEnemyController::EnterFirstState() {
    Current_State_Name = StartIndex;
    ReStartMind();
    RestartStateLoop();
}

void AIEnemyController::AddMissingAgent() {
    if (!_Agent) _Agent = Owner().Get<NavAgent>();
    if (!_Agent) _Agent = Owner().Add<NavAgent>();
}

// Models are reused. Deactivating the object stops the coroutines of the enemy that had this model before.
void AIEnemyController::StopLeftoverCoroutines() {
    Owner().SetActive(false);
    Owner().SetActive(true);
}

void AIEnemyController::SetUpBodyCollider() {
    if (!_Box) _Box = Owner().Add<BoxCollider>();
    _Box->Owner().layer = World::current->layers.IndexOf("GVModel");
}

void AIEnemyController::PlaceOnGround() {
    constexpr float kSearchRadius = 500;
    if (const auto ground = NearestGround(Owner().WorldPose().position, kSearchRadius))
        Owner().SetPosition(*ground);
    SnapToFloor();
}

// Puts the enemy exactly on the floor, because the navigation mesh only roughly follows it. The search
// starts a little above the enemy, which may be slightly below the floor.
void AIEnemyController::SnapToFloor() {
    constexpr glm::vec3 kDown{0, -1, 0};
    const glm::vec3 above = Owner().WorldPose().position + glm::vec3(0, 1, 0);
    const LayerMask floors = World::current->layers.Mask({"WorldModel"});
    if (const Hit floor = CastRay(above, kDown, kUnlimited, floors)) Owner().SetPosition(floor.point);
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

// ---- choosing a target ----

// Lets the enemy choose what to do, twenty times a second.
Coroutine AIEnemyController::MindUpdate() {
    constexpr double kInterval = 0.05;  // seconds
    for (;;) {
        co_await Seconds(kInterval);
        FindTarget();
        OnUpdate();
    }
}

// Chooses what the enemy does next: it looks for a target, chases the target, or attacks.
void AIEnemyController::FindTarget() {
    if (!IsMakingDecisions()) return;
    switch (CurrentState) {
        case kUnaware:
            return OnNormal();  // begins to chase a target
        case kChasing:
            return OnAlert();  // follows the target into attack range
        case kTargetInRange:
            return OnRage();  // attacks, or goes on chasing the target
    }
}

// ---- states ----

// Runs one state after the other, until RestartStateLoop() replaces this loop by a new one.
Coroutine AIEnemyController::RunStateLoop() {
    const int ownLoopId = _stateLoopId;
    for (;;) {
        CoroutineHandle stateCoroutine = StartCurrentState();
        // Starting a state can replace the loop: "Idle" immediately switches to "Move" if there is a target.
        const bool isReplaced = ownLoopId != _stateLoopId;
        if (isReplaced) {
            stateCoroutine.Stop();
            co_return;
        }
        Current_State = stateCoroutine;
        co_await Until([stateCoroutine] { return !stateCoroutine.IsRunning(); });
    }
}

CoroutineHandle AIEnemyController::StartCurrentState() {
    Prive_State_Name = Current_State_Name;
    return StartState(Current_State_Name);
}

// Stops the running state, and starts the state Current_State_Name. Starting a state can call this function
// again. That inner call has then started a newer loop, so the outer call mustn't overwrite the newer loop's
// coroutine handle.
void AIEnemyController::RestartStateLoop() {
    UpdateStateCoroutine.Stop();
    Current_State.Stop();
    const int loopId = ++_stateLoopId;
    const CoroutineHandle loop = RunCoroutine(RunStateLoop());
    if (loopId == _stateLoopId) UpdateStateCoroutine = loop;
}

// Sets the next state. If it is forced, it starts immediately, otherwise when the current one has ended.
void AIEnemyController::SetNext(const std::string& stateName, bool isForced) {
    if (stateName.empty()) return;
    Prive_State = Current_State_Name;  // the state that has been current until now
    Current_State_Name = stateName;
    if (isForced) RestartStateLoop();
}

// ---- destination ----

bool AIEnemyController::IsOnGround() const {
    return _Agent && _Agent->IsRunning() && NearestGround(_Agent->NextPosition(), _Agent->height);
}

// Sends the enemy to a way point.
void AIEnemyController::SetTarget(const Ref<StrategicPoint>& point) {
    if (!point) return;
    CurrentTarget = point;
    TargetPos = point->Pos();
    if (IsOnGround()) _Agent->SetDestination(TargetPos);
}

// Sends the enemy to a position. It keeps its old destination if no path leads to the new one.
void AIEnemyController::SetTarget(const glm::vec3& position) {
    if (!IsOnGround()) return;
    const bool isOnItsWay = _Agent->HasPath() && _Agent->Destination() == position;
    if (!isOnItsWay) {
        const bool isReachable = _Agent->FindPathTo(position).status == NavPath::Complete;
        if (!isReachable) return;
        _Agent->SetDestination(position);
    }
    TargetPos = position;
}

// ---- animation ----

// Plays an animation from its beginning, unless it is a loop that is playing already.
void AIEnemyController::SetAnimation(const std::string& AnimName, float speed) {
    CurrentPlaingAnim = AnimName;
    if (!_Animator || !_Animator->HasState(AnimName)) return;
    _Animator->speed = speed;
    const auto clips = _Animator->ClipsPlaying();
    const bool isLoopPlaying = !clips.empty() && clips[0]->loop && _Animator->CurrentState().Is(AnimName);
    if (!isLoopPlaying) _Animator->Play(AnimName, 0);
}

// Sets a parameter of the animator's state machine.
void AIEnemyController::SetAnimState(const std::string& valName, bool TF) {
    if (_Animator) _Animator->SetBool(valName, TF);
}
