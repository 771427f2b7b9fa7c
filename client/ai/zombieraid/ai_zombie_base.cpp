#include "client/ai/zombieraid/ai_zombie_base.h"

#include "client/ai/bots/strategic_point.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/bezier.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/world/map/trigger_volume.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/animation/animator.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(AIZombieBase, AIEnemyController, AttackRange, offtype, Stun_resistance, CanJump, isHaveRun,
       MoveAnimSpeed)
FIELDS(AIZombieAnimkey, void, MyBase)
METHODS(AIZombieAnimkey, AttackOn, AttackOff, SpecialAttackOn, PlaySound)
REGISTER_COMPONENT(AIZombieAnimkey)

namespace {

constexpr glm::vec3 kUp{0, 1, 0};

double RealTime() { return World::current->clock.realTime; }

GameMode* CurrentMode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

GamePlayer* LocalPlayer() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

}  // namespace

// ---- spawning and death ----

void AIZombieBase::InitZombieInfo(const ZombieInfomation& info) {
    _MyInfo = info;
    if (!_Agent) _Agent = Owner().Get<NavAgent>();
    if (IsOnGround()) _Agent->ResetPath();
}

namespace {

// Sets up how a zombie walks. Only zombies that can jump get paths over links that are marked as jumps.
void SetUpAgent(NavAgent& agent, float speed, float acceleration, bool canJump) {
    agent.speed = speed;
    agent.turnSpeed = 200;  // degrees per second
    agent.acceleration = acceleration;
    agent.crossesLinks = false;  // CrossLinks() moves the zombie over links.
    agent.radius = 1;
    agent.updatesRotation = true;
    agent.isStopped = false;
    agent.areas = canJump ? kAllAreas : static_cast<NavAreas>(kAllAreas & ~kJumpArea);
}

}  // namespace

// Prepares the zombie for its life. Models are reused, so the state of the last zombie is reset first.
void AIZombieBase::OnInit() {
    ForgetLastZombie();
    SendServerMessage = GameRoom::IsMaster();
    SetUpHitBoxes();
    AddState();  // sets the first state and the abilities of this kind of zombie
    SetUpAgent(*_Agent, _MyInfo.MoveSpeed, kInstantAcceleration, CanJump);
    SetUpAttack();
    const auto& bodyCollider = _Box;
    if (bodyCollider) bodyCollider->SetEnabled(true);  // was turned off if this object's last zombie died
    PlaySound(ZSoundType::Spawn);
    RunCoroutine(CrossLinks());
}

// Connects the collider that hurts players, and the events of animations, which turn that collider on and
// off.
void AIZombieBase::SetUpAttack() {
    if (AttackRange) AttackRange->_Detector = {this, &AIZombieBase::AddDamageToPlayer};
    for (const auto& animationEvents : Owner().FindAllInDescendants<AIZombieAnimkey>())
        animationEvents->MyBase = this;
}

// Resets everything that an earlier zombie with the same model has left behind.
void AIZombieBase::ForgetLastZombie() {
    isDead = isOnOffmesh = false;
    _lastHitTime = 0;
    TargetIdx = -1;
    PlayHit = true;  // Hits make the zombie flinch.
    ResumeDecisionMaking();
    HitCoroutine = {};
    DamageSaver.clear();  // damage by attacker
    SetAwareness(kUnaware);
}

// Creates the hit boxes. They belong to the team that the local player doesn't belong to, so that shots can
// hit them.
void AIZombieBase::SetUpHitBoxes() {
    constexpr int kNoCharacterItem = -1;
    const auto* player = LocalPlayer();
    const int enemyTeam = player && player->team != 0 ? 0 : 1;
    hitManager.Init(&Owner(), Index(), enemyTeam, kNoCharacterItem);
}

void AIZombieBase::OnChangeRoomMaster() {
    ChangeRoomMasterInfo();
    ResetState();
}

// Sets the next state. A dead zombie stays dead.
void AIZombieBase::SetState(const std::string& stateName, bool isForeced) {
    if (!isDead || stateName == "Die") SetNext(stateName, isForeced);
}

// Lets the zombie fall, and removes it after a few seconds.
Coroutine AIZombieBase::Die() {
    constexpr float kCorpseLifetime = 3;  // seconds
    DisableColliders();
    if (const auto manager = AIManager::Instance()) --manager->remainEnemy;
    isDead = true;
    StopMoving();
    _Agent->SetEnabled(false);
    const bool isInAir = IsJumping();
    if (isInAir) SnapToFloor();
    PlaySound(ZSoundType::Die);
    PlayDeathAnimation();
    co_await Seconds(kCorpseLifetime);
    RemoveBody();
}

// Plays one of the two death animations by chance.
void AIZombieBase::PlayDeathAnimation() {
    const bool usesFirstAnimation = Random::Instance().NextInt(0, 2) == 0;
    SetAnimation(usesFirstAnimation ? "Death" : "Death00");
}

// Lets shots and players pass through the dead zombie, which doesn't hurt players any more either.
void AIZombieBase::DisableColliders() {
    hitManager.SetActiveCollider(false);
    if (AttackRange) AttackRange->ResetCheck();
    if (_Box) _Box->SetEnabled(false);
}

// Removes the dead zombie from the map.
void AIZombieBase::OnDie() {
    Current_State_Name = StartIndex;
    StopUpdate();
    if (const auto manager = AIManager::Instance()) manager->RemoveZombie(Index(), ZombieType);
}

// Starts the coroutine of a state. The classes of the different kinds of zombies override this function to
// add their own states.
CoroutineHandle AIZombieBase::StartState(const std::string& state) {
    if (state == "Move") return RunCoroutine(Move());
    if (state == "Move_test") return RunCoroutine(Move_test());
    if (state == "Idle") return RunCoroutine(Idle());
    if (state == "Attack") return RunCoroutine(Attack());
    if (state == "Die") return RunCoroutine(Die());
    if (state == "OffMeshControll") return RunCoroutine(OffMeshControll());
    return {};
}

// ---- players ----

AIZombieBase::Player AIZombieBase::FindPlayer(int index) {
    const GameMode* const mode = index == -1 ? nullptr : CurrentMode();
    return mode ? mode->Get3rdPlayer(index) : nullptr;
}

AIZombieBase::Player AIZombieBase::Target() const {
    const Player player = FindPlayer(TargetIdx);
    return player && !player->IsDead ? player : nullptr;
}

// Returns the ground below a player, which zombies can reach even while he jumps.
glm::vec3 AIZombieBase::GroundBelow(const Game3rdPlayer& player) {
    const auto* const raidPlayer = dynamic_cast<const ABRGame3rdPlayer*>(&player);
    return raidPlayer ? raidPlayer->Abs_Floor : player.GetPos();
}

bool AIZombieBase::CanBeHurt(const Game3rdPlayer& player) {
    return !player.IsDead && player.replicationData._hp >= 0 && !player.IsSuperMode();
}

// Returns the player to whom a hit box belongs.
AIZombieBase::Player AIZombieBase::FindOwner(const SceneObject& hitBox) {
    const auto box = hitBox.Get<HitBox>();
    return box ? FindPlayer(box->ParentCharacterIndex) : nullptr;
}

bool AIZombieBase::IsLocalPlayer(const Game3rdPlayer& player) {
    const auto* const localPlayer = LocalPlayer();
    return localPlayer && localPlayer->GetMy3rdPlayer() == &player;
}

float AIZombieBase::DistanceTo(const Game3rdPlayer& player) const {
    return glm::distance(Owner().WorldPose().position, player.GetPos());
}

// ---- choosing what to do, twenty times a second ----

void AIZombieBase::StartIdling() {
    if (Current_State_Name != "Idle") SwitchTo("Idle");
}

// The target is dead or has left. The zombie stands still until it has a new one.
void AIZombieBase::LoseTarget() {
    StartIdling();
    SetAwareness(kUnaware);
}

// Starts the special attack that some kinds of zombies have. The zombie chooses no other actions until the
// attack has ended. From now on until its death, it doesn't flinch when it is hit.
void AIZombieBase::StartSpecialAttack() {
    if (Current_State_Name == "SpecialAttack") return;
    PlayHit = false;
    PauseDecisionMaking();
    SwitchTo("SpecialAttack");
}

// Begins to chase the target that the zombie has been given. Without a target, the zombie stands still.
void AIZombieBase::OnNormal() {
    if (!Target()) return StartIdling();
    OnChangeTarget();
    SetAwareness(kChasing);
}

// Chases the target until it is in attack range.
void AIZombieBase::OnAlert() {
    const Player player = Target();
    if (!player) return LoseTarget();
    SetTarget(GroundBelow(*player));
    if (_Agent->HasPath()) _Agent->acceleration = kInstantAcceleration;
    _Agent->SetEnabled(true);
    if (HasReached(*player)) SetAwareness(kTargetInRange);
}

// Attacks the target, or goes on chasing it if it has moved away or is behind a wall. A stuck zombie first
// goes to a way point.
void AIZombieBase::OnRage() {
    const Player player = Target();
    if (!player) return LoseTarget();
    SetTarget(GroundBelow(*player));
    _Agent->SetEnabled(true);
    if (IsStuck()) return RestartChaseFromWayPoint();
    if (CanAttack(*player))
        StopAndAttack();
    else
        QueueState("Move");
}

// Sends a stuck zombie to the nearest way point, and marks it as unaware, so that OnNormal() starts a new
// chase from there.
void AIZombieBase::RestartChaseFromWayPoint() {
    GoToNearestWayPoint();
    SetAwareness(kUnaware);
}

// Starts an attack, immediately if the zombie is walking. Other states end first.
void AIZombieBase::StopAndAttack() {
    if (_Agent->HasPath()) _Agent->acceleration = kBrakingAcceleration;
    const bool isWalking = Current_State_Name == "Move";
    if (isWalking)
        SwitchTo("Attack");
    else
        QueueState("Attack");
    LookTarget();
}

// Returns whether a player is in attack range and not behind a wall.
bool AIZombieBase::CanAttack(const Game3rdPlayer& player) const {
    return DistanceTo(player) < _MyInfo.AttackRange && CanSee(player.GetEyePos());
}

void AIZombieBase::OnUpdate() {
    if (_Agent && !_Agent->updatesRotation && !IsJumping()) LookTarget();
}

// Whether the zombie has arrived at its destination, but can't reach its target from there.
bool AIZombieBase::IsStuck() const {
    const bool hasArrived = glm::distance(Owner().WorldPose().position, _Agent->Destination()) < 1;
    return hasArrived && _Agent->FindPathTo(TargetPos).status != NavPath::Complete;
}

void AIZombieBase::GoToNearestWayPoint() {
    if (const auto manager = AIManager::Instance())
        SetTarget(manager->FindNearestWayPoint(Owner().WorldPose().position));
}

// Returns the position from which the zombie throws, and from which it looks for its target.
glm::vec3 AIZombieBase::GetShootPos() const { return Owner().WorldPose().position + 3.0f * kUp; }

// Returns whether no wall is between the zombie and a player whose eyes are at `eyePosition`.
bool AIZombieBase::CanSee(const glm::vec3& eyePosition) const {
    constexpr float kChestBelowEyes = 1.5f;
    constexpr glm::vec3 kHalfSize(0.5f);
    const glm::vec3 from = GetShootPos();
    const glm::vec3 toChest = eyePosition - kChestBelowEyes * kUp - from;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    return !CastBox(from, kHalfSize, Owner().WorldPose().rotation, toChest, glm::length(toChest), walls);
}

void AIZombieBase::LookTarget() { LookAt(_Agent->Destination()); }

// Turns the zombie horizontally towards a position.
void AIZombieBase::LookAt(const glm::vec3& position) {
    const glm::vec3 offset = position - Owner().WorldPose().position;
    const float horizontalDistance = glm::length(glm::vec2(offset.x, offset.z));
    if (horizontalDistance > 0.01f) Owner().SetRotation(RotationFacing({offset.x, 0, offset.z}));
}

// ---- walking ----

void AIZombieBase::StartMoving(float speed) {
    _Agent->SetEnabled(true);
    _Agent->speed = speed;
    ResumeMoving();
}

void AIZombieBase::StopMoving() {
    _Agent->isStopped = true;
    CanMove = false;
}

void AIZombieBase::ResumeMoving() {
    _Agent->isStopped = false;
    CanMove = true;
}

// Lets the zombie walk or run to the target position.
void AIZombieBase::MoveToTarget(const std::string& animation, float animationSpeed) {
    _Agent->acceleration = GetAcceleration();
    _Agent->SetEnabled(true);
    _Agent->SetDestination(TargetPos);
    _Agent->isStopped = false;
    SetAnimation(animation, animationSpeed);

    // On the way to a jump, the zombie doesn't step aside for others, because it would miss the place where
    // the jump starts.
    const bool isJumpAhead = bool(_Agent->NextLink());
    _Agent->avoidsAgents = !isJumpAhead;
}

// The state "Move": walks or runs to the target for a moment. RunStateLoop() then starts the state again,
// with the target's new position.
Coroutine AIZombieBase::Move() {
    constexpr double kStepTime = 0.2;  // seconds
    const bool hasTarget = TargetIdx != -1;
    const bool canWalk = CanMove && hasTarget && !IsJumping();
    if (canWalk) {
        WalkOrRunToTarget();
        co_await Seconds(kStepTime);
    } else if (!IsJumping()) {
        _Agent->SetEnabled(false);  // An enabled agent would go on moving the zombie.
    }
    co_await PauseBetweenStates();
}

void AIZombieBase::WalkOrRunToTarget() {
    constexpr float kRunAnimationSpeed = 1;
    const bool hasNoticedTarget = CurrentState != kUnaware;
    if (isHaveRun && hasNoticedTarget)
        MoveToTarget("Run", kRunAnimationSpeed);
    else
        MoveToTarget("Walk", MoveAnimSpeed);
}

// The state "Move_test": moves the zombie from corner to corner of the agent's path, instead of letting the
// agent move it. Developers can set this state to test the navigation. No zombie enters it in a match.
Coroutine AIZombieBase::Move_test() {
    constexpr std::size_t kNextCorner = 1;  // corner 0 is the zombie's own position
    constexpr double kStepInterval = 0.01;  // seconds; at most one step in each frame
    if (!CanMove) co_return;
    while (true) {
        const NavPath path = _Agent->FindPathTo(TargetPos);
        const bool hasNextCorner = path.status == NavPath::Complete && path.corners.size() > kNextCorner;
        if (hasNextCorner) StepTowards(path.corners[kNextCorner]);
        co_await Seconds(kStepInterval);
    }
}

// Turns the zombie to a position, and moves it forward as far as it gets in this frame.
void AIZombieBase::StepTowards(const glm::vec3& destination) {
    const glm::vec3 position = Owner().WorldPose().position;
    LookAt(destination);
    const float maxStep = static_cast<float>(World::current->clock.deltaTime) * _Agent->speed;
    const float step = std::min(maxStep, glm::distance(position, destination));
    Owner().SetPosition(position + Owner().WorldPose().Forward() * step);
}

// The state "Idle": stands still until the zombie has a target, and then chases it.
Coroutine AIZombieBase::Idle() {
    constexpr double kCheckInterval = 1;  // seconds
    CanMove = false;
    NextAnimTime = 0;  // The idle animation starts immediately.
    StandStill();
    while (!Target()) {
        co_await Seconds(kCheckInterval);
        StandStill();
    }
    StartChase();
}

void AIZombieBase::StartChase() {
    CanMove = true;
    SetAwareness(kChasing);
    SwitchTo("Move");
}

void AIZombieBase::StandStill() {
    _Agent->SetEnabled(false);
    RepeatIdleAnimationWhenEnded();
}

void AIZombieBase::RepeatIdleAnimationWhenEnded() {
    const bool hasEnded = RealTime() >= NextAnimTime;
    if (hasEnded) NextAnimTime = RealTime() + PlayIdleAnimation();
}

// Starts the idle animation, and returns its duration in seconds.
double AIZombieBase::PlayIdleAnimation() {
    SetAnimation("Idle");
    return _Animator ? _Animator->CurrentState().duration : 0;
}

// The state "Attack" does nothing here, because each kind of zombie attacks in its own way.
Coroutine AIZombieBase::Attack() { co_await PauseBetweenStates(); }

// The state "OffMeshControll" does nothing, because CrossLinks() moves zombies over gaps.
Coroutine AIZombieBase::OffMeshControll() { co_await PauseBetweenStates(); }

// Stands still for an attack animation. The animation's events turn on the collider that hurts players.
Coroutine AIZombieBase::AttackWithAnimation(std::string animation, float animationSeconds) {
    if (!Target()) co_return;
    StopMoving();
    PlaySound(ZSoundType::Attack);
    SetAnimation(animation);
    co_await Seconds(animationSeconds);
    ResumeMoving();
    co_await PauseBetweenStates();
}

// Chases the target until it is in attack range, dead or gone.
Coroutine AIZombieBase::ChaseUntilInRange(std::string animation) {
    constexpr double kChaseInterval = 0.2;  // seconds until the zombie follows the target's new position
    while (const Player player = Target()) {
        Chase(*player);
        if (HasReached(*player)) co_return;
        if (!IsJumping()) SetAnimation(animation);
        co_await Seconds(kChaseInterval);
    }
}

// Sends the zombie to a player's current position. A jump isn't interrupted.
void AIZombieBase::Chase(const Game3rdPlayer& player) {
    if (IsJumping()) return;
    _Agent->acceleration = _Agent->speed;
    TargetPos = player.GetPos();
    _Agent->SetDestination(TargetPos);
}

// Returns whether a player is in attack range. While the zombie jumps, it can't attack anybody.
bool AIZombieBase::HasReached(const Game3rdPlayer& player) const {
    return !IsJumping() && DistanceTo(player) < _MyInfo.AttackRange;
}

// Lets the zombie slow down and stop.
void AIZombieBase::Brake() {
    _Agent->acceleration = kBrakingAcceleration;
    _Agent->isStopped = true;
}

// ---- jumping ----

// Takes the zombie over each gap or ledge on its path, where a link connects two parts of the ground.
Coroutine AIZombieBase::CrossLinks() {
    for (;; co_await NextFrame())
        if (IsAtLink()) co_await CrossLink();
}

bool AIZombieBase::IsAtLink() const { return _Agent->IsRunning() && _Agent->IsOnLink(); }

// Jumps or teleports to the other end of the link. A zombie that can do neither looks for another path.
Coroutine AIZombieBase::CrossLink() {
    constexpr double kSecondsToFindPath = 0.5;
    if (!CanJump) {
        AvoidNextLink();
        co_await Seconds(kSecondsToFindPath);
    } else if (JumpsOverLinks()) {
        co_await Jump();
    } else {
        TeleportOverLink();
    }
}

void AIZombieBase::TeleportOverLink() { _Agent->CompleteLink(_Agent->LinkEnd()); }

// Marks the link in front of this zombie as a jump. From then on, zombies that can't jump get paths without
// this link.
void AIZombieBase::AvoidNextLink() {
    if (const auto link = _Agent->NextLink()) link->area = kJumpArea;
}

namespace {

// Times of a jump, in seconds.
constexpr double kTakeOffTime = 0.5, kCurveDuration = 0.9, kLandingAnimationTime = 0.2;
constexpr double kCurveEndCutoff = 0.05;  // The zombie lands this long before the end of the curve.

}  // namespace

// Jumps over a gap or onto a ledge, where a link connects two parts of the navigation mesh.
Coroutine AIZombieBase::Jump() {
    const bool wasMakingDecisions = IsMakingDecisions();  // false during a special attack
    PauseDecisionMaking();
    PrepareJump();
    const std::vector<glm::vec3> curve = JumpCurveTo(_Agent->LinkEnd());
    SetAnimation("JumpUp");
    co_await Seconds(kTakeOffTime);
    PlaySound(ZSoundType::Jump);
    co_await FlyAlongCurve(curve);
    LandAt(curve.back());
    if (wasMakingDecisions) ResumeDecisionMaking();
}

// Turns the zombie to the other end of the link, and keeps it from walking or turning until it has landed.
void AIZombieBase::PrepareJump() {
    isOnOffmesh = true;
    _Agent->avoidsAgents = false;  // MoveToTarget() sets this again.
    _Agent->updatesRotation = false;
    LookAt(_Agent->LinkEnd());
}

// Lets the zombie walk on from the position where it has landed.
void AIZombieBase::LandAt(const glm::vec3& landing) {
    _Agent->CompleteLink(landing);
    _Agent->updatesRotation = true;
    isOnOffmesh = false;
}

// Returns the control points of the curve on which the zombie jumps over a link. The first points pull the
// zombie up, the later ones down to the landing position, which is a little behind the link's end so that
// the zombie doesn't land on an edge.
std::vector<glm::vec3> AIZombieBase::JumpCurveTo(const glm::vec3& linkEnd) const {
    constexpr float kCurveHeight = 8, kCurveDepth = -5;  // relative to the start
    constexpr float kDistanceBehindLink = 8, kSearchRadius = 2;
    const glm::vec3 start = Owner().WorldPose().position;
    const glm::vec3 behindLink = linkEnd + Owner().WorldPose().Forward() * kDistanceBehindLink;
    const glm::vec3 landing = NearestGround(behindLink, kSearchRadius).value_or(linkEnd);
    return {start, start + kCurveHeight * kUp, {landing.x, start.y + kCurveDepth, landing.z}, landing};
}

// Moves the zombie along a Bezier curve, and plays the landing animation shortly before the flight ends.
Coroutine AIZombieBase::FlyAlongCurve(std::vector<glm::vec3> curve) {
    const double curveEndTime = RealTime() + kCurveDuration;
    const auto flightTimeLeft = [&] { return curveEndTime - RealTime() - kCurveEndCutoff; };
    MoveToPointOnCurve(curve, curveEndTime);
    while (flightTimeLeft() >= kLandingAnimationTime) {
        co_await NextFrame();
        MoveToPointOnCurve(curve, curveEndTime);
    }
    SetAnimation("JumpDown");
    while (flightTimeLeft() > 0) {
        co_await NextFrame();
        MoveToPointOnCurve(curve, curveEndTime);
    }
}

// Puts the zombie where it is now on a curve that it flies along until `curveEndTime`.
void AIZombieBase::MoveToPointOnCurve(const std::vector<glm::vec3>& curve, double curveEndTime) {
    const double timeLeft = curveEndTime - RealTime();
    const float progress = Clamp01(static_cast<float>(1 - timeLeft / kCurveDuration));
    Owner().SetPosition(Bezier::GetPosition(curve, progress));
}

// ---- damage ----

// Updates the zombie's health, and lets it flinch. The zombie doesn't die before the server says so.
void AIZombieBase::OnHit(int /*weaponType*/, int attackerIndex, eHitBoxType /*hitBoxType*/, int damage,
                         int remainingHealth) {
    if (isDead) return;
    _MyInfo.CurHp = remainingHealth != kUnknownHealth ? remainingHealth : _MyInfo.CurHp - damage;
    // The server is about to let the zombie die, so flinching and the counts of damage don't matter any more.
    if (_MyInfo.CurHp <= 0) return;
    CountDamage(attackerIndex, static_cast<float>(damage));
    FlinchIfDue();
}

void AIZombieBase::ReactToHit(int attackerIndex) {
    constexpr int kNoWeapon = -1, kNoDamage = 0;
    OnHit(kNoWeapon, attackerIndex, eHitBoxType::Body, kNoDamage, kUnknownHealth);
}

// Lets the zombie flinch at most once a second, and not at all after its first special attack.
void AIZombieBase::FlinchIfDue() {
    constexpr double kMinInterval = 1;  // seconds
    const double timeSinceLastFlinch = RealTime() - _lastHitTime;
    if (!PlayHit || timeSinceLastFlinch < kMinInterval) return;
    _lastHitTime = RealTime();
    if (!HitCoroutine.IsRunning()) HitCoroutine = RunCoroutine(Flinch());
}

// Counts the damage that each player has done. When one player reaches the limit, all counts start again
// from 0. At present, nothing depends on these counts.
void AIZombieBase::CountDamage(int playerIndex, float damage) {
    float& damageOfPlayer = DamageSaver[playerIndex];
    const bool isBelowLimit = _MyInfo.RageDamageLimit > damageOfPlayer + damage;
    if (isBelowLimit)
        damageOfPlayer += damage;
    else
        DamageSaver.clear();
}

// Flinches: plays an animation, and stops the zombie meanwhile unless it resists stunning.
Coroutine AIZombieBase::Flinch() {
    PlaySound(ZSoundType::Hit);
    SetAnimation("Hit");
    const double duration = FlinchDuration();
    if (!Stun_resistance && IsOnGround()) {
        Brake();
        CanMove = false;
    }
    co_await Seconds(duration);
    CanMove = true;        // The state "Move" then lets the agent move again, too.
    co_await NextFrame();  // The zombie can move for at least a frame before it flinches again.
}

// Returns how many seconds the zombie flinches: normally one. If the animator's current state blends several
// clips, the zombie flinches for as long as the first of these clips has been playing.
double AIZombieBase::FlinchDuration() const {
    constexpr double kNormalDuration = 1;
    const auto clips = _Animator ? _Animator->ClipsPlaying() : ClipList();
    const bool isBlending = clips.size() >= 2;
    return isBlending ? clips[0]->seconds * _Animator->CurrentState().normalisedTime : kNormalDuration;
}

// Tells the server that the zombie has hit a player. Each client reports only hits on its own player, so
// that each hit is reported once.
void AIZombieBase::AddDamageToPlayer(SceneObject& target) {
    const Player player = FindOwner(target);
    if (player && IsLocalPlayer(*player) && CanBeHurt(*player))
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), _MyInfo.DamagePerAmmo, player->playerIndex);
}

// Tells the server that an explosion of this zombie has hurt the local player, if he is near enough.
void AIZombieBase::DamageLocalPlayerNear(const glm::vec3& explosion) {
    const auto* const localPlayer = LocalPlayer();
    const Player player = localPlayer ? localPlayer->GetMy3rdPlayer() : nullptr;
    if (player && CanBeHurt(*player) && glm::distance(player->GetPos(), explosion) <= _MyInfo.SplashRange)
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), _MyInfo.DamagePerAmmo, player->playerIndex);
}

// Plays a random one of the zombie's sounds of a type.
void AIZombieBase::PlaySound(ZSoundType type) {
    const std::vector<std::string>& names = _MyInfo.SoundDict[type];
    if (names.empty()) return;
    const int index = Random::Instance().NextInt(0, static_cast<int>(names.size()));
    Define::SoundMgr().PlaySound(names[static_cast<std::size_t>(index)], &Owner(), false);
}

// ---- events of animations ----

namespace {

// Lets a detector report the next player who touches it.
void StartDetectingPlayers(CollisionDetector& detector) {
    detector.CheckLayer = true;
    detector.SetDetectLayer({World::current->layers.IndexOf("HitBox_GR")});
    detector.SetStartCheck(true);
}

}  // namespace

void AIZombieAnimkey::AttackOn() {
    if (MyBase && MyBase->AttackRange) StartDetectingPlayers(*MyBase->AttackRange);
}

void AIZombieAnimkey::AttackOff() {
    if (MyBase && MyBase->AttackRange) MyBase->AttackRange->ResetCheck();
}

// Starts a new hit of the elite's rotating attack. Deactivating the detector first makes it report players
// again who are still inside.
void AIZombieAnimkey::SpecialAttackOn() {
    const auto* const elite = dynamic_cast<ABREliteZombie*>(MyBase.Get());
    if (!elite || !elite->SpecialAttackRange) return;
    elite->SpecialAttackRange->Owner().SetActive(false);
    StartDetectingPlayers(*elite->SpecialAttackRange);
}

void AIZombieAnimkey::PlaySound(const std::string& fileName) {
    if (MyBase) Define::SoundMgr().PlaySound(fileName, MyBase->Owner().WorldPose().position);
}
