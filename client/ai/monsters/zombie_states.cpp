#include "client/ai/monsters/zombie_states.h"

#include <algorithm>

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/melee_range.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/data/tables/raid_tables.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using QivServerCommon::GameProtocol::MonsterAction;

namespace PVE {

namespace {

// If the target has moved farther than this since the monster's path was chosen, the monster needs a new
// path.
constexpr float kMaxTargetMovement = 2;

// Seconds by which a monster may lag behind its position on the host's client before it is moved there.
constexpr float kMaxDelay = 1.1f, kMaxWhirlwindDelay = 2;

constexpr int kNoTarget = -1;  // instead of a player's index

double Now() { return World::current->clock.gameTime; }

// Returns a player's position: the exact one of the local player, and that of the visible model for others.
// Their models follow their real positions with a delay.
glm::vec3 PositionOf(const Game3rdPlayer& player) {
    const auto localPlayer = PVEMode::Current()->GetGamePlayer();
    const bool isLocal = localPlayer->GetPlayerIndex() == player.playerIndex;
    return isLocal ? localPlayer->Owner().WorldPose().position : player.GetPos();
}

}  // namespace

void BaseZombieState::Enter(NPC& npc, const HostDecision& /*decision*/) {
    _subject = dynamic_cast<NormalZombieSyncObject*>(&npc);
    _enterTime = Now();
}

NavAgent& BaseZombieState::Agent() const { return *Monster()._navMeshAgent; }
double BaseZombieState::TimeInState() const { return Now() - _enterTime; }

// Returns a player whom monsters can attack. Returns null for an invalid index, for players who are dead or
// have left, and for players who are protected because they have just respawned.
Game3rdPlayer* BaseZombieState::FindAlivePlayer(const PlayerList& playerList, int index) {
    if (index < 0 || index >= static_cast<int>(playerList.size())) return nullptr;
    const auto& player = playerList[index]->_g3p;
    const bool isProtected = Now() < playerList[index]->_ignoredByMonstersUntil;
    return player && !player->IsDead && !isProtected ? player.Get() : nullptr;
}

float BaseZombieState::DistanceTo(const Game3rdPlayer& player) const {
    return glm::distance(player.GetPos(), Agent().NextPosition());
}

bool BaseZombieState::IsNear(const Game3rdPlayer& player, float range) const {
    return DistanceTo(player) < range;
}

bool BaseZombieState::CanAttack(const Game3rdPlayer& player) const {
    return PVE::CanAttack(MonsterData(), PositionOf(player), Agent().NextPosition());
}

// Returns whether the monster can attack the player from here, or from a position to which it can go.
bool BaseZombieState::CanReach(const Game3rdPlayer& player) const {
    return CanAttack(player) || FindAttackPosition(player);
}

glm::vec3 BaseZombieState::LungeDestination(const Game3rdPlayer& player) const {
    return PVE::LungeDestination(MonsterData(), PositionOf(player), Agent().NextPosition());
}

std::optional<glm::vec3> BaseZombieState::FindAttackPosition(const Game3rdPlayer& player) const {
    return PVE::FindAttackPosition(MonsterData(), PositionOf(player), Agent().NextPosition());
}

std::optional<glm::vec3> BaseZombieState::FindWhirlwindPosition(const Game3rdPlayer& player) const {
    return PVE::FindWhirlwindPosition(MonsterData(), PositionOf(player), Agent().NextPosition(),
                                      Monster().DistanceToKeep());
}

// Returns how far the monster sees players.
float BaseZombieState::SightRange() const {
    return static_cast<float>(MonsterData().Serch_Range) + Manager::Instance().ExtraSightRange();
}

// Returns the index of the nearest living player within sight range whom the monster can reach, or -1.
int BaseZombieState::FindNearestPlayer(const PlayerList& playerList) const {
    int nearest = -1;
    float nearestDistance = 0;
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        if (!player) continue;
        const float distance = DistanceTo(*player);
        if (distance > SightRange() || !CanReach(*player)) continue;
        const bool isFirst = nearestDistance <= 0;  // 0 until a player has been found
        if (!isFirst && distance >= nearestDistance) continue;
        nearest = i;
        nearestDistance = distance;
    }
    return nearest;
}

// ---- idle ----

void IdleZombieState::Enter(NPC& npc, const HostDecision& decision) {
    BaseZombieState::Enter(npc, decision);
    Monster().SetIdle();
    Agent().ResetPath();
    Agent().velocity = {0, 0, 0};
}

void IdleZombieState::Update(const PlayerList& /*playerList*/) {
    if (TimeInState() >= _duration) ChangeTo(eAiState::search);
}

// ---- decisions of the host ----

bool HostDecisionState::IsHost() {
    const auto* mode = PVEMode::Current();
    return mode && mode->IsHost();
}

void HostDecisionState::Enter(NPC& npc, const HostDecision& decision) {
    BaseZombieState::Enter(npc, decision);
    isSyncSend = false;
}

void HostDecisionState::Update(const PlayerList& playerList) {
    if (!IsWaitingForServer() && IsHost() && Now() >= _nextSearchTime) Decide(playerList);
}

// Returns whether the server hasn't answered the last decision yet. After a timeout, the monster decides
// again, because a broken connection can lose messages.
bool HostDecisionState::IsWaitingForServer() const {
    constexpr double kTimeout = 3;  // in seconds
    return isSyncSend && Now() - _sendTime < kTimeout;
}

// Sends what the monster does now, as one of the values in MonsterAction.
void HostDecisionState::SendState(std::int16_t state) {
    isSyncSend = true;  // no further decision until the server has answered
    _sendTime = Now();
    PVEMode::Current()->SendMonsterState(Monster()._uid, state);
}

// Sends where the monster walks or leaps to. All clients move it there when the server passes the message on.
void HostDecisionState::SendMove(const glm::vec3& destination) {
    isSyncSend = true;  // no further decision until the server has answered
    _sendTime = Now();
    PVEMode::Current()->SendMoveMonster(Monster()._uid, Agent().NextPosition(), destination);
}

// Sends where the lunge ends, and then the attack. The lunge ends there on all clients, and the server
// checks from there whom the strike can hit.
void HostDecisionState::SendAttack(std::int16_t attackType, const Game3rdPlayer& player) {
    SendMove(LungeDestination(player));
    SendState(attackType);
}

// Returns the index of the player who hit the monster last, or -1 if it can't reach that player. Monsters
// chase shooters whom they don't see, so that nobody can kill them safely from far away.
int HostDecisionState::FindShooter(const PlayerList& playerList) const {
    const auto* player = FindAlivePlayer(playerList, Monster().attacker);
    return player && CanReach(*player) ? Monster().attacker : -1;
}

// Attacks a player, or walks to a position from where this is possible. If `index` is -1, the monster chases
// the player who shot it last. Without a target that it can reach, it becomes idle.
void HostDecisionState::AttackOrApproach(const PlayerList& playerList, int index) {
    if (index < 0) index = FindShooter(playerList);
    Monster().targetIndex = index;
    const auto* player = FindAlivePlayer(playerList, index);
    if (player && CanAttack(*player)) return SendAttack(MonsterAction::kStrike, *player);
    const auto attackPosition = player ? FindAttackPosition(*player) : std::nullopt;
    if (attackPosition) return SendMove(*attackPosition);
    // Failed searches are slow. The random pause keeps the monsters from searching all in the same frame.
    _nextSearchTime = Now() + Random::Instance().NextFloat(0.3f, 0.6f);
    ChangeTo(eAiState::idle);
}

// Returns the index of the first player whom the monster sees and can reach, or -1.
int HostDecisionState::FindFirstPlayerInSight(const PlayerList& playerList) const {
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        if (player && IsNear(*player, SightRange()) && CanReach(*player)) return i;
    }
    return -1;
}

void SearchZomebieState::Decide(const PlayerList& playerList) {
    AttackOrApproach(playerList, FindFirstPlayerInSight(playerList));
}

// Chases the nearest player or the last shooter. If there is neither, the monster walks to a random position.
void RamdomMoveState::Decide(const PlayerList& playerList) {
    const int nearestPlayer = FindNearestPlayer(playerList);
    const int target = nearestPlayer >= 0 ? nearestPlayer : FindShooter(playerList);
    if (target >= 0) return AttackOrApproach(playerList, target);
    if (const auto position = FindRandomPosition()) return SendMove(*position);
    ChangeTo(eAiState::idle);
}

// Returns a random position near the monster to which it can walk, or nothing if it found none in several
// tries.
std::optional<glm::vec3> RamdomMoveState::FindRandomPosition() const {
    constexpr int kMaxTries = 30;
    constexpr float kGroundSearchRadius = 1;
    // Two thirds of the monster's own sight range, without Manager::ExtraSightRange().
    const float maxDistance = static_cast<float>(MonsterData().Serch_Range) / 1.5f;
    for (int i = 0; i < kMaxTries; ++i) {
        const glm::vec3 offset = Random::Instance().PointInUnitSphere() * maxDistance;
        const auto position = NearestGround(Agent().NextPosition() + offset, kGroundSearchRadius);
        if (position && Agent().FindPathTo(*position).status == NavPath::Complete) return position;
    }
    return std::nullopt;
}

// Stays with the current target. After enough damage, the player who has dealt the most becomes the target.
void SearchAssaultZomebieState::Decide(const PlayerList& playerList) {
    auto& monster = static_cast<AssaultZombieSyncObject&>(Monster());
    int target = monster.targetIndex;
    if (FindAlivePlayer(playerList, target) && monster.UpdateStep()) target = monster.GetTopDamagePlayer();
    if (!FindAlivePlayer(playerList, target)) target = FindNearestPlayer(playerList);
    AttackOrApproach(playerList, target);
}

// ---- moving ----

namespace {

// Returns whether a move needs a leap, because its destination is on another level to which no path leads.
bool MustLeap(const SyncMove& move) {
    constexpr float kMaxLeap = 20;
    return CanLeap(move._start, move._goal, kMaxLeap) &&
           FindPath(move._start, move._goal).status == NavPath::Partial;
}

}  // namespace

// Starts a leap or a walk that the host has decided.
void MoveZomebieState::Enter(NPC& npc, const HostDecision& decision) {
    HostDecisionState::Enter(npc, decision);
    if (const auto* move = dynamic_cast<const SyncMove*>(decision.get())) StartMove(*move);
}

void MoveZomebieState::StartMove(const SyncMove& move) {
    RestartDecisionTimer();
    Monster().StartMoveAnimation();
    Agent().stoppingDistance = StoppingDistanceFor(move);
    PrepareMove();
    WarpToHostPositionIfFar(move);
    if (MustLeap(move))
        Monster().Leap(move._goal);
    else
        Walk(move);
}

// Lets the monster walk. Its path begins at its position on the host's client, so that it takes the same path
// on all clients.
void MoveZomebieState::Walk(const SyncMove& move) { Agent().SetDestination(move._goal, move._start); }

// Returns how far from its destination the monster stops. After a short walk, it stops exactly there,
// because it may be unable to attack from its normal stopping distance.
float MoveZomebieState::StoppingDistanceFor(const SyncMove& move) const {
    const float normalDistance = Monster().StoppingDistance();
    const bool isShortWalk = glm::distance(move._start, move._goal) < normalDistance + 1;
    return isShortWalk ? 0 : normalDistance;
}

// Moves the monster to its position on the host's client if it is far away from there.
void MoveZomebieState::WarpToHostPositionIfFar(const SyncMove& move) {
    constexpr float kMaxDifference = 4;
    if (glm::distance(Agent().NextPosition(), move._start) > kMaxDifference) Monster().WarpAgent(move._start);
}

// Moves the monster to its position on the host's client if it is more than `maxDistance` away from there,
// and the path to the destination is shorter from there.
void MoveZomebieState::WarpIfPathIsShorter(const SyncMove& move, float maxDistance) {
    if (glm::distance(Agent().NextPosition(), move._start) <= maxDistance) return;
    const float localPathLength = Agent().FindPathTo(move._goal).Length();
    const float hostPathLength = FindPath(move._start, move._goal).Length();
    if (localPathLength > hostPathLength) Monster().WarpAgent(move._start);
}

// On the host's client, decides at regular intervals what the monster does next. On all clients, the monster
// becomes idle when it has arrived, so that it doesn't walk on the spot.
void MoveZomebieState::Update(const PlayerList& playerList) {
    if (Monster().IsPlaying(NormalZombieSyncObject::kIdle)) Monster().StartMoveAnimation();
    if (IsWaitingForServer() || Monster().IsLeaping()) return;
    if (IsDecisionDue()) {
        RestartDecisionTimer();
        Decide(playerList);
    } else if (HasArrived()) {
        ChangeTo(eAiState::idle);
    }
}

void MoveZomebieState::RestartDecisionTimer() { delta = Now(); }

bool MoveZomebieState::IsDecisionDue() const {
    const double timeSinceLastDecision = Now() - delta;
    return IsHost() && timeSinceLastDecision >= updateInterval;
}

bool MoveZomebieState::HasArrived() const {
    // The agent stops right at its stopping distance, so the remaining distance may never become smaller
    // than that.
    constexpr float kTolerance = 0.1f;
    const NavAgent& agent = Agent();
    if (agent.isStopped || !agent.HasPath()) return true;
    return agent.RemainingDistance() < agent.stoppingDistance + kTolerance;
}

// Forgets the target, and stops the monster on all clients by sending it to where it already is.
void MoveZomebieState::GiveUpTarget() {
    Monster().targetIndex = kNoTarget;
    SendMove(Agent().NextPosition());
}

// Attacks the target or follows it, and gives it up if the monster can't reach it any more.
void MoveZomebieState::ChaseTarget(const PlayerList& playerList) {
    const auto* player = FindAlivePlayer(playerList, Monster().targetIndex);
    if (!player) return GiveUpTarget();
    if (CanAttack(*player)) return SendAttack(MonsterAction::kStrike, *player);
    const auto attackPosition = FindAttackPosition(*player);
    if (!attackPosition) return GiveUpTarget();

    // Obstacles delay the monster differently on each client. Each new move corrects its position.
    constexpr double kResendInterval = 2;  // seconds
    const bool hasTargetMoved = glm::distance(Agent().Destination(), *attackPosition) > kMaxTargetMovement;
    if (hasTargetMoved || TimeSinceLastMove() > kResendInterval) SendMove(*attackPosition);
}

// Attacks any player within reach, and otherwise follows the target.
void MoveZomebieState::Decide(const PlayerList& playerList) {
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        if (!player || !CanAttack(*player)) continue;
        Monster().targetIndex = i;
        return SendAttack(MonsterAction::kStrikeWhileMoving, *player);
    }
    ChaseTarget(playerList);
}

// Follows the target. A monster that only walks to a random position looks for a player on the way.
void MoveScoutZomebieState::Decide(const PlayerList& playerList) {
    if (Monster().targetIndex >= 0) return ChaseTarget(playerList);
    const int visiblePlayer = FindFirstPlayerInSight(playerList);
    if (visiblePlayer >= 0) AttackOrApproach(playerList, visiblePlayer);
}

void MoveScoutZomebieState::WarpToHostPositionIfFar(const SyncMove& move) {
    WarpIfPathIsShorter(move, static_cast<float>(MonsterData().MoveSpeed) * kMaxDelay);
}

void MoveAssaultZomebieState::Decide(const PlayerList& playerList) {
    if (Monster().targetIndex >= 0) ChaseTarget(playerList);
}

// ---- attacking and dying ----

// Starts an attack with a lunge at the target, and with a hop if the target stands higher.
void AttackZomebieState::Enter(NPC& npc, const HostDecision& decision) {
    BaseZombieState::Enter(npc, decision);
    Monster().Attack();  // plays the animation and the sound
    Agent().isStopped = true;
    Agent().velocity = {0, 0, 0};
    _targetIndex = ChooseTarget(decision);
    StartLunge(FindAlivePlayer(Manager::Instance().Players(), _targetIndex));
}

// Starts the lunge at a player. Without a target, the monster attacks where it stands.
void AttackZomebieState::StartLunge(const Game3rdPlayer* target) {
    _lungeEnd = target ? LungeDestination(*target) : Agent().NextPosition();
    _isLunging = true;
    _strikeTime = 0;  // The strike hasn't landed yet.
    Monster()._isAttacking = true;
    Monster()._attackHopHeight = target ? HopHeightTo(*target) : 0;
}

// Returns the index of the player to attack. The server's message about the decision doesn't say who that is.
// Only the host's client knows whom the monster was chasing, and adds that player to its own copy of the
// decision. On other clients, the monster attacks the nearest player.
int AttackZomebieState::ChooseTarget(const HostDecision& decision) const {
    const auto* attack = dynamic_cast<const SyncAttack*>(decision.get());
    const bool isTargetKnown = attack && attack->_targetIdx >= 0;
    return isTargetKnown ? attack->_targetIdx : FindNearestPlayer(Manager::Instance().Players());
}

// Returns how high the monster has to hop at the end of its lunge to strike a player. Large monsters reach
// higher without a hop.
float AttackZomebieState::HopHeightTo(const Game3rdPlayer& player) const {
    const float heightToPlayer = player.GetPos().y - _lungeEnd.y;
    const float heightInReach = Monster().ModelScale();
    return std::max(heightToPlayer - heightInReach, 0.0f);
}

void AttackZomebieState::Exit() {
    Monster().targetIndex = kNoTarget;
    Monster()._isAttacking = false;
    Monster()._attackHopHeight = 0;
}

void AttackAssaultZomebieState::Exit() {
    const int target = Monster().targetIndex;
    AttackZomebieState::Exit();
    Monster().targetIndex = target;
}

// Lunges at the target, tests whether the strike has hit it, and becomes idle when the attack has lasted at
// least Attack_rate seconds.
void AttackZomebieState::Update(const PlayerList& playerList) {
    const auto* player = FindAlivePlayer(playerList, _targetIndex);
    if (!player) _targetIndex = kNoTarget;
    if (_isLunging) Lunge();
    if (player) TurnTo(*player);
    if (player && _strikeTime > 0) SendHitIfReached(*player);

    const bool isStrikePending = _isLunging && Monster().IsPlaying(NormalZombieSyncObject::kAttack);
    const bool isHitTestPending = player && _strikeTime > 0;
    const bool isAttackTimeOver = TimeInState() >= MonsterData().Attack_rate;
    if (isAttackTimeOver && !isStrikePending && !isHitTestPending) ChangeTo(eAiState::idle);
}

void AttackZomebieState::OnAttackLanded() {
    _isLunging = false;
    _strikeTime = Now();
    _lungeEnd = Agent().NextPosition();
}

// Tells the server if the strike has hit the player. The test for other players waits a moment, because this
// client receives their movements late, and a player who has already stepped back must not be hit.
void AttackZomebieState::SendHitIfReached(const Game3rdPlayer& player) {
    constexpr double kNetworkDelay = 0.2;  // in seconds
    auto& mode = *PVEMode::Current();
    const bool isLocal = mode.GetGamePlayer()->GetPlayerIndex() == player.playerIndex;
    if (!isLocal && Now() < _strikeTime + kNetworkDelay) return;
    _strikeTime = 0;
    if (DoesMeleeHit(MonsterData(), PositionOf(player), _lungeEnd))
        mode.SendMonsterAttack(Monster()._uid, player.ukey);
}

// Moves the monster one step towards the end of its lunge.
void AttackZomebieState::Lunge() {
    glm::vec3 toDestination = _lungeEnd - Agent().NextPosition();
    toDestination.y = 0;
    const float distance = glm::length(toDestination);
    const float step = static_cast<float>(MonsterData().MoveSpeed * World::current->clock.deltaTime);
    if (distance > 0.01f) Monster().MoveBy(toDestination * std::min(step / distance, 1.0f));
}

// Turns the monster smoothly to a player.
void AttackZomebieState::TurnTo(const Game3rdPlayer& player) {
    constexpr float kTurnRate = 10;  // degrees per second for each degree that the monster still has to turn
    SceneObject& object = Agent().Owner();
    glm::vec3 toPlayer = player.GetPos() - Agent().NextPosition();
    toPlayer.y = 0;
    if (glm::length(toPlayer) <= 0.01f) return;
    const float fraction = static_cast<float>(World::current->clock.deltaTime) * kTurnRate;
    object.SetRotation(Slerp(object.WorldPose().rotation, RotationFacing(toPlayer), Clamp01(fraction)));
}

// The host's client sends the destination of a lunge as a short move: the monster lunges there. Returns
// false for a longer move, which ends the attack.
bool AttackZomebieState::HandleMove(const SyncMove& move) {
    // kMaxLunge is a horizontal distance. On a slope, the distance between start and end is a little longer.
    constexpr float kSlopeTolerance = 0.3f;
    if (glm::distance(move._start, move._goal) > kMaxLunge + kSlopeTolerance) return false;
    _lungeEnd = move._goal;
    return true;
}

namespace {

// Returns the direction that is perpendicular to the ground below a monster: upwards on level ground.
glm::vec3 GroundNormalBelow(const glm::vec3& monsterPosition) {
    constexpr glm::vec3 kUp(0, 1, 0);
    constexpr float kRayLength = 3;
    const LayerMask groundLayer = World::current->layers.Mask({"Character_Collider"});
    const engine::Hit ground = CastRay(monsterPosition + kUp, -kUp, kRayLength, groundLayer);
    return ground ? ground.normal : kUp;
}

}  // namespace

// Lets the monster fall. The corpse will lie parallel to the ground, so that it doesn't sink into stairs.
void DeadZomebieState::Enter(NPC& npc, const HostDecision& decision) {
    BaseZombieState::Enter(npc, decision);
    Agent().isStopped = true;
    Monster().SetEnalbeNaveMeshAgent(false);  // turns off the navigation agent
    Monster().Dead();                         // plays the death animation
    const glm::quat slope = RotationBetween(glm::vec3(0, 1, 0), GroundNormalBelow(Monster().GetPos()));
    _corpseRotation = slope * Agent().Owner().WorldPose().rotation;
}

// Shows the corpse for a while, and then removes it.
void DeadZomebieState::Update(const PlayerList& /*playerList*/) {
    constexpr double kCorpseTime = 4, kFadeTime = 0.8;  // seconds
    const double timeLeft = kCorpseTime - TimeInState();
    if (const auto model = Monster()._modelObj) {
        TiltToGround(*model);
        model->SetOpacity(Clamp01(static_cast<float>(timeLeft / kFadeTime)));
    }
    if (TimeInState() > kCorpseTime) Monster().Destroy();
}

// Turns the falling model, until it lies parallel to the ground.
void DeadZomebieState::TiltToGround(DisplayAttribute& model) const {
    constexpr double kFallTime = 0.9;  // seconds
    const auto fallProgress = static_cast<float>(TimeInState() / kFallTime);
    const glm::quat standingRotation = Agent().Owner().WorldPose().rotation;
    model.Owner().SetRotation(Slerp(standingRotation, _corpseRotation, Clamp01(fallProgress)));
}

// ---- the boss ----

void TitanSearchState::Enter(NPC& npc, const HostDecision& decision) {
    HostDecisionState::Enter(npc, decision);
    Monster().targetIndex = kNoTarget;
}

// Starts a whirlwind on the nearest player if chance decides so, and otherwise strikes or chases the player.
// In a whirlwind the boss spins, and hits everybody around it. If the host has already decided on a
// whirlwind, but the boss hasn't started to move, only the destination is sent again.
void TitanSearchState::Decide(const PlayerList& playerList) {
    const int nearest = FindNearestPlayer(playerList);
    const auto* player = FindAlivePlayer(playerList, nearest);
    const auto& titan = static_cast<TitanBossAi&>(Monster());
    const bool isWhirling = titan.IsWhirling();
    const auto destination = player ? FindWhirlwindPosition(*player) : std::nullopt;
    const bool canWhirl = destination && (isWhirling || titan.IsMovingAttack());
    if (!canWhirl) return AttackOrApproach(playerList, nearest);
    Monster().targetIndex = nearest;
    if (!isWhirling) SendState(MonsterAction::kWhirl);
    SendMove(*destination);
}

void TitanMoveState::PrepareMove() {
    if (Titan().IsWhirling())
        PrepareWhirlwind();
    else
        PrepareChase();
}

// Prepares the boss for a move during a whirlwind. The boss stands still until its spinning animation has
// started.
void TitanMoveState::PrepareWhirlwind() {
    const float walkSpeed = static_cast<float>(MonsterData().MoveSpeed);
    Agent().speed = walkSpeed * MonsterData().kWhirlSpeedFactor;
    Agent().isStopped = true;
    const bool isFirstMove = startTime == 0;
    if (isFirstMove) startTime = hitTime = Now();
}

// Prepares the boss for a move towards a player.
void TitanMoveState::PrepareChase() {
    Agent().speed = static_cast<float>(MonsterData().MoveSpeed);
    const bool isFirstMove = followTargetTime == 0;
    if (isFirstMove) followTargetTime = Now();
}

void TitanMoveState::WarpToHostPositionIfFar(const SyncMove& move) {
    const float maxDelay = Titan().IsWhirling() ? kMaxWhirlwindDelay : kMaxDelay;
    WarpIfPathIsShorter(move, static_cast<float>(MonsterData().MoveSpeed) * maxDelay);
}

// Continues a whirlwind or a chase. After some seconds the boss ends the chase, and decides again whom to
// attack.
void TitanMoveState::Update(const PlayerList& playerList) {
    constexpr double kMaxChaseTime = 5;  // in seconds
    if (Titan().IsWhirling()) return UpdateWhirlwind(playerList);
    startTime = hitTime = 0;  // no whirlwind has begun
    if (Titan()._bossState != TitanBossAi::eBossState::normal) return;
    MoveAssaultZomebieState::Update(playerList);
    const double chaseTime = Now() - followTargetTime;
    if (IsWaitingForServer() || chaseTime <= kMaxChaseTime) return;
    followTargetTime = 0;  // The chase has ended.
    ChangeTo(eAiState::idle);
}

// Lets the boss move as soon as its spinning animation has started.
void TitanMoveState::UpdateWhirlwind(const PlayerList& playerList) {
    if (IsSpinning()) Agent().isStopped = false;
    if (IsHost()) ControlWhirlwind(playerList);
}

// Decides for all clients when the whirlwind hits the players around the boss, where it moves, and when it
// ends.
void TitanMoveState::ControlWhirlwind(const PlayerList& playerList) {
    constexpr double kMaxDuration = attackTime;
    const double duration = Now() - startTime, timeSinceLastHit = Now() - hitTime;
    const auto* target = FindAlivePlayer(playerList, Monster().targetIndex);
    if (!target || duration > kMaxDuration) return EndWhirlwind();
    if (timeSinceLastHit > MonsterData().kWhirlInterval) HitPlayersAround(playerList);

    const bool canMove = IsSpinning() && !IsWaitingForServer();
    if (!canMove || !NeedsNewDestination(*target)) return;
    _targetPosition = PositionOf(*target);
    if (const auto destination = FindWhirlwindPosition(*target)) SendMove(*destination);
}

// Returns whether the target has moved, the boss has arrived, or something has held it up for too long.
bool TitanMoveState::NeedsNewDestination(const Game3rdPlayer& target) const {
    constexpr double kMaxMoveTime = 1.5;  // in seconds
    const bool hasTargetMoved = glm::distance(PositionOf(target), _targetPosition) > kMaxTargetMovement;
    return hasTargetMoved || HasArrived() || TimeInState() > kMaxMoveTime;
}

// Tells the server which players the whirlwind hits.
void TitanMoveState::HitPlayersAround(const PlayerList& playerList) {
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        if (!player) continue;
        if (!IsInMeleeRange(PositionOf(*player), MonsterData().StrikeRange(), Agent().NextPosition()))
            continue;
        hitTime = Now();
        PVEMode::Current()->SendMonsterAttack(Monster()._uid, player->ukey);
    }
}

void TitanMoveState::EndWhirlwind() {
    SendState(MonsterAction::kEndWhirl);
    ChangeTo(eAiState::idle);
    Monster().Play(TitanBossAi::movingEnd);
    startTime = hitTime = 0;
}

}  // namespace PVE
