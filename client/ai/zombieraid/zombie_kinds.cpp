#include "client/ai/zombieraid/zombie_kinds.h"

#include <algorithm>
#include <cmath>

#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/zombie_missiles.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/trigger_volume.h"
#include "engine/animation/animator.h"
#include "engine/core/global_objects.h"
#include "engine/navigation/nav_agent.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(ABRNormalZombie, AIZombieBase)
FIELDS(ABRHulkZombie, AIZombieBase)
FIELDS(ABRGhostZombie, AIZombieBase)
FIELDS(ABRHostZombie, AIZombieBase, Projectile)
FIELDS(ABREliteZombie, AIZombieBase, SpecialAttackRange, ShieldEffect, Missile, SpecialAttackTime,
       SpecialAttackDamage, SpinSpeed)
FIELDS(ABRRedZacoZombie, AIZombieBase)
FIELDS(ABRSamZacoZombie, AIZombieBase)
REGISTER_COMPONENT(ABRNormalZombie)
REGISTER_COMPONENT(ABRHulkZombie)
REGISTER_COMPONENT(ABRGhostZombie)
REGISTER_COMPONENT(ABRHostZombie)
REGISTER_COMPONENT(ABREliteZombie)
REGISTER_COMPONENT(ABRRedZacoZombie)
REGISTER_COMPONENT(ABRSamZacoZombie)

namespace {

constexpr glm::vec3 kUp{0, 1, 0};

// Returns all living players, the nearest first.
std::vector<AIZombieBase::Player> PlayersByDistance(const glm::vec3& position) {
    const auto client = Define::QivClient();
    const auto* const mode = client ? client->GetGameMode() : nullptr;
    std::vector<AIZombieBase::Player> players;
    if (!mode) return players;
    for (const auto& [index, player] : mode->Get3rdPlayerDictionary())
        if (player && !player->IsDead) players.push_back(player);
    std::ranges::sort(players, {},
                      [&](const auto& player) { return glm::distance(player->GetPos(), position); });
    return players;
}

// Returns how many tenths of its health a zombie has lost. Only full tenths count.
int LostHealthTenths(const AIZombieBase::ZombieInfomation& zombie) {
    const auto maxHealth = static_cast<float>(std::max(zombie.MaxHp, 1));
    const float tenthsLeft = 10.0f * static_cast<float>(zombie.CurHp) / maxHealth;
    return 10 - static_cast<int>(std::ceil(tenthsLeft));
}

}  // namespace

// ---- normal zombies ----

void ABRNormalZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = CanJump = true;
}

Coroutine ABRNormalZombie::Attack() { co_await AttackWithAnimation("Attack", AttackSeconds()); }

// ---- the hulk ----

CoroutineHandle ABRHulkZombie::StartState(const std::string& state) {
    return state == "SpecialAttack" ? RunCoroutine(SpecialAttack()) : AIZombieBase::StartState(state);
}

void ABRHulkZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = Stun_resistance = true;
}

Coroutine ABRHulkZombie::Move() {
    _Agent->speed = _MyInfo.MoveSpeed;
    co_await AIZombieBase::Move();
}

Coroutine ABRHulkZombie::Attack() {
    constexpr float kDuration = 2;  // seconds
    co_await AttackWithAnimation("Attack00", kDuration);
}

void ABRHulkZombie::OnChangeTarget() { StartSpecialAttack(); }

// The state "SpecialAttack": the hulk runs to its new target at double speed, and strikes once when it is
// there.
Coroutine ABRHulkZombie::Charge() {
    StartMoving(2 * _MyInfo.MoveSpeed);
    co_await ChaseUntilInRange("Run");
    const bool hasReachedTarget = bool(Target());  // otherwise, the target has died or left
    if (hasReachedTarget) co_await StopAndStrike();
    _Agent->speed = _MyInfo.MoveSpeed;
    ResumeDecisionMaking();  // StartSpecialAttack() has stopped this.
    co_await PauseBetweenStates();
}

// Stands still and strikes. The zombie walks on when it enters the state "Move".
Coroutine ABRHulkZombie::StopAndStrike() {
    constexpr double kAttackTime = 2;  // seconds
    SetAnimation("Attack");
    Brake();
    PlaySound(ZSoundType::Attack);
    co_await Seconds(kAttackTime);
}

// ---- the ghost ----

CoroutineHandle ABRGhostZombie::StartState(const std::string& state) {
    return state == "SpecialAttack" ? RunCoroutine(SpecialAttack()) : AIZombieBase::StartState(state);
}

void ABRGhostZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = Stun_resistance = true;
    MultiAttIdx = -1;
}

// Unlike other zombies, the ghost also walks on when it has lost its target.
Coroutine ABRGhostZombie::Move() {
    constexpr double kStepTime = 0.2;  // seconds
    if (!IsJumping() && CanMove) {
        MoveToTarget("Run", MoveAnimSpeed);
        co_await Seconds(kStepTime);
    }
    co_await PauseBetweenStates();
}

Coroutine ABRGhostZombie::Attack() {
    StopMoving();
    SetAnimation("Attack00");
    PlaySound(ZSoundType::Attack);
    co_await Seconds(AttackSeconds());
    ResumeMoving();
    co_await PauseBetweenStates();
}

// While the ghost attacks, it can't be hurt. Instead, it hits back at the player who has shot at it.
void ABRGhostZombie::OnHit(int weaponType, int attackerIndex, eHitBoxType hitBoxType, int damage,
                           int remainingHealth) {
    const bool isInvulnerable = Current_State_Name == "Attack";
    if (!isInvulnerable)
        return AIZombieBase::OnHit(weaponType, attackerIndex, hitBoxType, damage, remainingHealth);
    const bool hasTarget = TargetIdx != -1;
    if (!hasTarget) return;
    PauseDecisionMaking();
    MultiAttIdx = attackerIndex;
    QueueState("SpecialAttack");
}

// The state "SpecialAttack": hits back at the player who has shot at the ghost.
Coroutine ABRGhostZombie::HitBack() {
    constexpr double kTimeUntilNextAction = 0.5;  // seconds
    const bool hasShooter = MultiAttIdx != -1;
    if (hasShooter) {
        co_await StrikeShooter();
        co_await Seconds(kTimeUntilNextAction);
    }
    ResumeDecisionMaking();  // OnHit() has stopped this.
    co_await PauseBetweenStates();
}

// Stands still and strikes. The animation's events turn on the collider that hurts players.
Coroutine ABRGhostZombie::StrikeShooter() {
    constexpr double kStrikeTime = 0.5;  // seconds
    StopMoving();
    TurnToShooter();
    SetAnimation("Attack");
    PlaySound(ZSoundType::Attack);
    co_await Seconds(kStrikeTime);
    ResumeMoving();
}

// Turns towards the player whom the ghost hits back at, or else towards its destination.
void ABRGhostZombie::LookTarget() {
    const bool hasShooter = MultiAttIdx != -1;
    if (hasShooter)
        TurnToShooter();
    else
        LookAt(TargetPos);
}

void ABRGhostZombie::TurnToShooter() {
    if (const Player shooter = FindPlayer(MultiAttIdx)) LookAt(shooter->GetPos());
}

void ABRGhostZombie::OnNormal() {
    _Agent->speed = _MyInfo.MoveSpeed;
    AIZombieBase::OnNormal();
}

void ABRGhostZombie::OnRage() {
    _Agent->speed = 2 * _MyInfo.MoveSpeed;
    AIZombieBase::OnRage();
}

// ---- the zombie that throws projectiles ----

void ABRHostZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = true;
}

// Stands still and throws projectiles at several players.
Coroutine ABRHostZombie::Attack() {
    constexpr double kSecondsUntilThrow = 1;
    StopMoving();
    if (!Target()) co_return;  // The zombie walks again when the state "Idle" has found a target.
    SetAnimation("Attack");
    PlaySound(ZSoundType::Attack);  // when the zombie winds up
    co_await Seconds(kSecondsUntilThrow);
    PlaySound(ZSoundType::Attack);  // when it throws
    ThrowProjectiles();
    co_await Seconds(AttackSeconds());
    ResumeMoving();
    co_await PauseBetweenStates();
}

void ABRHostZombie::ThrowProjectiles() {
    const Player mainTarget = Target();
    if (!Projectile || !mainTarget) return;
    for (const Player& player : ChooseTargets(mainTarget)) ThrowProjectileAt(*player);
}

// Returns the target and up to three other players in attack range: one for each tenth of its health that
// the zombie has lost.
std::vector<AIZombieBase::Player> ABRHostZombie::ChooseTargets(const Player& mainTarget) const {
    constexpr int kMaxExtraTargets = 3;
    const int extraTargets = std::clamp(LostHealthTenths(_MyInfo), 0, kMaxExtraTargets);
    const auto maxTargets = static_cast<std::size_t>(1 + extraTargets);
    std::vector<Player> targets{mainTarget};
    for (const Player& player : PlayersByDistance(Owner().WorldPose().position)) {
        const bool isInRange = DistanceTo(*player) < _MyInfo.AttackRange;
        if (targets.size() < maxTargets && player != mainTarget && isInRange) targets.push_back(player);
    }
    return targets;
}

namespace {

// Copies an object, and returns the component T of the copy. Returns null if the object has none.
template <class T>
Ref<T> CreateCopyWith(const Ref<SceneObject>& original) {
    const auto copy = Copy(original);
    copy->SetActive(true);
    const auto component = copy->Get<T>();
    if (!component) Destroy(copy);
    return component;
}

}  // namespace

// Throws a copy of the projectile. All clients show it, but only the room master's client reports a hit.
void ABRHostZombie::ThrowProjectileAt(const Game3rdPlayer& player) {
    constexpr float kSpeed = 40;             // metres per second
    constexpr float kChestBelowEyes = 1.5f;  // metres
    const auto projectile = CreateCopyWith<ABRZombieProjectile>(Projectile);
    if (!projectile) return;
    const glm::vec3 start = GetShootPos();
    const glm::vec3 direction = player.GetEyePos() - kChestBelowEyes * kUp - start;
    const Ref<SceneObject> object = &projectile->Owner();
    const Handler<> removeProjectile{projectile.Get(), [object] { Destroy(object); }};
    const int zombieTableRow = GameRoom::IsMaster() ? _MyInfo.ZombieID : ABRZombieProjectile::kReportsNoHit;
    projectile->Init(start, direction, kSpeed, removeProjectile, zombieTableRow, /*zombieUID=*/Index());
}

// ---- the elite ----

namespace {

// Names of the elite's own states.
constexpr const char* kWalkToTargetAndSpin = "SpecialAttack";
constexpr const char* kSpin = "SpecialAttackDo";
constexpr const char* kFireVolley = "MissileShootReady";

}  // namespace

// Starts a state. The zone in which players are hurt is turned off in all states in which the elite doesn't
// spin.
CoroutineHandle ABREliteZombie::StartState(const std::string& state) {
    if (SpecialAttackRange && state != kSpin) SpecialAttackRange->ResetCheck();
    if (state == "Die") RemoveShield();
    if (state == kWalkToTargetAndSpin) return RunCoroutine(WalkToTargetAndSpin());
    if (state == kSpin) return RunCoroutine(Spin());
    if (state == kFireVolley) return RunCoroutine(AimAndFireVolley());
    return AIZombieBase::StartState(state);
}

void ABREliteZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = false;
    iShooted = 0;
    RemoveShield();
    if (SpecialAttackRange)
        SpecialAttackRange->_Detector = {this, &ABREliteZombie::SpecialAttack_AddDamageToPlayer};
}

Coroutine ABREliteZombie::Attack() { co_await AttackWithAnimation("Attack", AttackSeconds()); }

// Tells the server that the rotating attack has hit a player.
void ABREliteZombie::SpecialAttack_AddDamageToPlayer(SceneObject& target) {
    const Player player = FindOwner(target);
    if (player && CanBeHurt(*player))
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), SpecialAttackDamage, player->playerIndex);
}

void ABREliteZombie::OnChangeTarget() { StartSpecialAttack(); }

// The state "SpecialAttack": walks to the target, and then starts to spin.
Coroutine ABREliteZombie::WalkToTargetAndSpin() {
    StartMoving(_MyInfo.MoveSpeed);
    co_await ChaseUntilInRange("Walk");
    const bool hasReachedTarget = bool(Target());  // otherwise, the target has died or left
    if (hasReachedTarget)
        StartSpinning();
    else
        ResumeDecisionMaking();
}

void ABREliteZombie::StartSpinning() {
    Brake();
    SetAnimation("RotatingAttack", SpinSpeed);
    PlaySound(ZSoundType::Attack);
    SwitchTo(kSpin);
}

// Spins for some seconds, and follows the target meanwhile. StartSpinning() has started the animation, whose
// events turn on the collider that hurts players.
Coroutine ABREliteZombie::Spin() {
    constexpr double kSteeringInterval = 0.01;  // seconds
    StartMoving(_MyInfo.MoveSpeed);
    CanMove = false;  // The state "Move" doesn't move the elite; this function does.
    PauseDecisionMaking();
    const double endTime = World::current->clock.gameTime + SpecialAttackTime;
    while (World::current->clock.gameTime < endTime && Target()) {
        FollowWhileSpinning(*Target());
        co_await Seconds(kSteeringInterval);
    }
    ResumeMoving();
    ResumeDecisionMaking();
    SwitchTo("Move");
}

// Moves the spinning elite towards a player, and stops it when the player is in attack range.
void ABREliteZombie::FollowWhileSpinning(const Game3rdPlayer& player) {
    _Agent->isStopped = false;  // The player may have moved away since the last Brake().
    Chase(player);
    if (HasReached(player)) Brake();
    // A jump plays other animations, after which the elite has to spin again.
    if (_Animator && !_Animator->CurrentState().Is("RotatingAttack"))
        SetAnimation("RotatingAttack", SpinSpeed);
}

// Lets the shield absorb the damage. If that is too much for the shield, it breaks, and the rest hurts the
// zombie, which may answer with missiles.
void ABREliteZombie::OnHit(int weaponType, int attackerIndex, eHitBoxType hitBoxType, int damage,
                           int remainingHealth) {
    if (IsDead()) return;
    const bool hasShield = ShieldHP > 0;
    const bool absorbsAllDamage = hasShield && damage <= ShieldHP;
    Stun_resistance = hasShield;  // Hits don't stop an elite with a shield.
    if (absorbsAllDamage) {
        ShieldHP -= damage;
    } else {
        const int remainingDamage = damage - std::max(ShieldHP, 0);
        AIZombieBase::OnHit(weaponType, attackerIndex, hitBoxType, remainingDamage, remainingHealth);
        RemoveShield();  // also hides the effect of a shield that an earlier hit has used up
    }
    StartMissileVolleyIfDue();
}

// Starts to aim if the zombie has to fire a volley and isn't doing so already.
void ABREliteZombie::StartMissileVolleyIfDue() {
    const bool isAlive = _MyInfo.CurHp > 0, isFiring = Current_State_Name == kFireVolley;
    if (isAlive && !isFiring && IsVolleyDue()) SwitchTo(kFireVolley);
}

// The zombie fires one volley for each tenth of its health that it loses. Returns whether it still has to
// fire one.
bool ABREliteZombie::IsVolleyDue() const { return iShooted < LostHealthTenths(_MyInfo); }

namespace {

// Returns the positions of the nearest living players, but no more than `maxCount`.
std::vector<glm::vec3> PositionsOfNearestPlayers(const glm::vec3& position, std::size_t maxCount) {
    std::vector<glm::vec3> positions;
    for (const AIZombieBase::Player& player : PlayersByDistance(position))
        if (positions.size() < maxCount) positions.push_back(player->GetPos());
    return positions;
}

}  // namespace

// Raises the shield, aims for some seconds, and then fires a missile at each of the three nearest players.
// The missiles go to where the players stood when the elite began to aim, so that the players can get away.
Coroutine ABREliteZombie::AimAndFireVolley() {
    constexpr std::size_t kMissileCount = 3;
    constexpr double kAimingTime = 3;  // seconds
    ++iShooted;                        // counts the volleys
    RaiseShield();
    PauseDecisionMaking();
    StopMoving();
    const std::vector<glm::vec3> targets =
        PositionsOfNearestPlayers(Owner().WorldPose().position, kMissileCount);
    SetAnimation("ReadyRocket");
    co_await Seconds(kAimingTime);
    FireVolley(targets);
    ResumeDecisionMaking();
    if (!IsVolleyDue()) WalkOn();  // otherwise, this state starts again
}

void ABREliteZombie::FireVolley(const std::vector<glm::vec3>& targets) {
    SetAnimation("FireRocket");
    for (const glm::vec3& target : targets) FireMissile(target);
}

void ABREliteZombie::WalkOn() {
    ResumeMoving();
    QueueState("Move");
}

// Fires a missile that rises above the elite, comes down at `target`, and explodes there.
void ABREliteZombie::FireMissile(const glm::vec3& target) {
    constexpr float kFlightTime = 2;  // seconds
    if (!Missile) return;
    const auto missile = CreateCopyWith<EliteMissileScript>(Missile);
    if (!missile) return;
    const Ref<SceneObject> missileObject = &missile->Owner();
    const auto onExplosion = [missileObject, zombie = Ref<ABREliteZombie>(this)] {
        // The elite may have been removed while the missile was flying.
        if (zombie) zombie->DamageLocalPlayerNear(missileObject->WorldPose().position);
        Destroy(missileObject);
    };
    missile->DestroyCallback = {missile.Get(), onExplosion};
    missile->Launch(GetShootPos(), target, MaxHight, kFlightTime);
}

// Raises the shield, or strengthens the one that the zombie has.
void ABREliteZombie::RaiseShield() {
    if (_MyInfo.CurHp <= 0) return;
    if (ShieldEffect) ShieldEffect->SetActive(true);
    ShieldHP += _MyInfo.Shild;  // damage that it absorbs
    ShiledTimeCalcer.Stop();    // the time of the shield starts anew
    if (_MyInfo.ShiledTime > 0) ShiledTimeCalcer = RunCoroutine(ShiledCalc());
}

// Removes the shield when its time is over.
Coroutine ABREliteZombie::ShiledCalc() {
    co_await Seconds(_MyInfo.ShiledTime);
    RemoveShield();
}

void ABREliteZombie::RemoveShield() {
    ShieldHP = 0;
    ShiledTimeCalcer.Stop();
    if (ShieldEffect) ShieldEffect->SetActive(false);
}

// ---- the exploding zombie ----

void ABRRedZacoZombie::AddState() {
    StartIndex = "Move";
    CanJump = true;
    Owner().SetLocalScale(glm::vec3(1));
    ExplosionPos.reset();
}

// The target is in range. This kind of zombie chooses the target's current position, runs there, and blows
// itself up. It gives up a target to which no path leads, but keeps a dead one, who can be revived.
void ABRRedZacoZombie::OnRage() {
    _Agent->speed = _MyInfo.MoveSpeed;
    if (ExplosionPos) return RunToExplosion();
    const Player target = FindPlayer(TargetIdx);
    const bool isTargetDead = target && target->IsDead;
    if (isTargetDead) return SetAwareness(kUnaware);
    if (target && ChooseExplosionPosition(*target)) return QueueState("Move");
    TargetIdx = -1;
    GoToNearestWayPoint();
    SetAwareness(kUnaware);
}

// Chooses the ground below the target for the explosion. Returns false if the zombie can't get there.
bool ABRRedZacoZombie::ChooseExplosionPosition(const Game3rdPlayer& target) {
    const glm::vec3 position = GroundBelow(target);
    SetTarget(position);
    if (IsStuck()) return false;
    ExplosionPos = position;
    return true;
}

// Runs to the chosen position at triple speed, and explodes there.
void ABRRedZacoZombie::RunToExplosion() {
    constexpr float kArrivalDistance = 0.2f;
    _Agent->speed = 3 * _MyInfo.MoveSpeed;
    SetTarget(*ExplosionPos);
    const float distance = glm::distance(Owner().WorldPose().position, *ExplosionPos);
    const bool isAtPathEnd = _Agent->HasPath() && _Agent->RemainingDistance() < kArrivalDistance;
    const bool hasArrived = distance < kArrivalDistance || isAtPathEnd;
    if (!hasArrived) return QueueState("Move");
    StopAndAttack();
}

// Tells the server that the zombie blows itself up. It explodes in Die(), when the server has answered.
// Without an answer, the zombie becomes idle.
Coroutine ABRRedZacoZombie::Attack() {
    constexpr double kMaxAnswerTime = 2;  // seconds
    MindUpdator.Stop();                   // the zombie chooses no other actions
    SetAnimation("Attack_Red");
    PlaySound(ZSoundType::Attack);
    Game_Interwork::update_UPDATE_MONSTER_SUICIDE(Index());
    co_await Seconds(kMaxAnswerTime);
    SwitchTo("Idle");
}

Coroutine ABRRedZacoZombie::Die() {
    const glm::vec3 position = Owner().WorldPose().position;
    ShowZombieExplosion(position);
    PlaySound(ZSoundType::Die);
    DamageLocalPlayerNear(position);
    co_await AIZombieBase::Die();
}

// ---- zombies in groups: a leader with two followers ----

std::map<int, ABRSamZacoZombie::Group>& ABRSamZacoZombie::Groups() {
    struct AllGroups {
        std::map<int, Group> byLeader;
    };
    return GlobalObjects::Get<AllGroups>().byLeader;
}

// Joins the group of the leader with the uid `leaderUid`.
void ABRSamZacoZombie::SetLeader(int leaderUid) {
    const auto found = Groups().find(leaderUid);
    if (found == Groups().end()) return;
    Group& followers = found->second;
    LeftRight = ChooseSide(followers);  // the side of the leader on which it walks
    followers.push_back(this);
    IsLeader = false;
    MasterIDX = leaderUid;
}

// Returns the side of the leader on which the zombie will walk. It keeps the side where it walked before if
// no follower is there.
int ABRSamZacoZombie::ChooseSide(const Group& followers) const {
    const auto isTaken = [&followers](int side) {
        return std::ranges::any_of(
            followers, [side](const auto& follower) { return follower && follower->LeftRight == side; });
    };
    const int previousSide = LeftRight;
    const bool canKeepSide = previousSide != kNoSide && !isTaken(previousSide);
    if (canKeepSide) return previousSide;
    return isTaken(kLeft) ? kRight : kLeft;
}

// Becomes the leader of a new group.
void ABRSamZacoZombie::StartGroup() {
    IsLeader = true;
    LeftRight = kNoSide;
    MasterIDX = Index();  // uid of the leader
    Groups()[MasterIDX].clear();
}

// Leaves the group, if the zombie is in one.
void ABRSamZacoZombie::LeaveGroup() {
    const auto group = Groups().find(MasterIDX);
    if (group != Groups().end()) {
        if (IsLeader)
            AppointNewLeader(Groups().extract(group).mapped());
        else
            std::erase(group->second, this);
    }
    IsLeader = false;
    MasterIDX = -1;
    LeftRight = kNoSide;
}

// Makes the first living follower of the previous leader the leader of the others.
void ABRSamZacoZombie::AppointNewLeader(const Group& followers) {
    Ref<ABRSamZacoZombie> newLeader;
    for (const auto& follower : followers) {
        if (!follower || follower->IsDead()) continue;
        if (newLeader) {
            follower->SetLeader(newLeader->Index());
        } else {
            newLeader = follower;
            newLeader->StartGroup();
        }
    }
}

void ABRSamZacoZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = CanJump = true;
}

void ABRSamZacoZombie::OnInit() {
    AIZombieBase::OnInit();
    if (Leader()) SendServerMessage = false;
    IsRageMode = false;
}

glm::vec3 ABRSamZacoZombie::GetShootPos() const { return Owner().WorldPose().position + 2.0f * kUp; }

Ref<AIZombieBase> ABRSamZacoZombie::Leader() const {
    const auto manager = IsLeader ? nullptr : AIManager::Instance();
    return manager ? manager->GetZombieByUID(MasterIDX) : nullptr;
}

// A follower stays beside its leader instead of chasing the target, until the target is in attack range.
void ABRSamZacoZombie::OnAlert() {
    const Player player = Leader() ? Target() : nullptr;
    if (!player) return AIZombieBase::OnAlert();
    if (HasReached(*player)) SetAwareness(kTargetInRange);
}

// Sends a follower to its side of the leader, or to the leader itself if no path leads there.
void ABRSamZacoZombie::FollowLeader() {
    constexpr float kDistance = 3;  // metres between the leader and a follower
    const auto leader = Leader();
    if (!leader) return;
    const glm::vec3 leaderPosition = leader->Owner().WorldPose().position;
    const float sideOffset = LeftRight == kLeft ? -kDistance : kDistance;
    const glm::vec3 side = leaderPosition + glm::vec3(0, 0, sideOffset);
    _Agent->SetEnabled(true);
    const bool isReachable = IsOnGround() && _Agent->FindPathTo(side).status == NavPath::Complete;
    SetTarget(isReachable ? side : leaderPosition);
}

// Gives all followers of the group the leader's target, and lets them walk.
void ABRSamZacoZombie::LetFollowersWalk() {
    const auto found = Groups().find(MasterIDX);
    if (found == Groups().end()) return;
    for (const auto& follower : Group(found->second)) {
        if (!follower) continue;
        follower->TargetIdx = TargetIdx;
        follower->QueueState("Move");
    }
}

// Walks to the target. A follower walks beside its leader instead, who also tells the followers when to walk.
Coroutine ABRSamZacoZombie::Move() {
    if (!IsJumping()) {
        FollowLeader();
        if (IsLeader) LetFollowersWalk();
    }
    co_await AIZombieBase::Move();
}

// Lets those followers attack who are near enough to the leader's target.
void ABRSamZacoZombie::LetFollowersAttack(const Game3rdPlayer& target) {
    const auto found = Groups().find(MasterIDX);
    if (found == Groups().end()) return;
    for (const auto& follower : Group(found->second)) {
        if (!follower || follower->DistanceTo(target) >= _MyInfo.AttackRange) continue;
        follower->TargetIdx = TargetIdx;
        follower->QueueState("Attack");
    }
}

// Attacks the target. The events of the animation turn on the collider that hurts players. Without a target,
// the attack ends immediately, and the zombie stands still until the state "Idle" has found a new target.
Coroutine ABRSamZacoZombie::Attack() {
    StopMoving();
    const Player player = Target();
    if (!player) co_return;
    if (IsLeader) LetFollowersAttack(*player);
    SetAnimation("Attack");
    PlaySound(ZSoundType::Attack);
    co_await Seconds(AttackDuration());
    ResumeMoving();
    co_await PauseBetweenStates();
}

// Returns how many seconds an attack takes: a second longer for each follower that the group has lost.
float ABRSamZacoZombie::AttackDuration() const {
    constexpr float kFullFollowerCount = 2;
    const auto group = Groups().find(MasterIDX);
    const float lostFollowers =
        group == Groups().end() ? 0 : kFullFollowerCount - static_cast<float>(group->second.size());
    return AttackSeconds() + lostFollowers;
}

Coroutine ABRSamZacoZombie::Die() {
    LeaveGroup();
    co_await AIZombieBase::Die();
}

void ABRSamZacoZombie::OnDie() {
    LeaveGroup();
    AIZombieBase::OnDie();
}
