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

constexpr float kStray = 2;  // a target may go so far before its follower turns after it

double Now() { return World::current->clock.gameTime; }

// Figures walk a little behind their players. Where one is oneself one knows better.
glm::vec3 PlaceOf(const Game3rdPlayer& player) {
    const auto me = PVEMode::Current()->GetGamePlayer();
    return me->GetPlayerIndex() == player.playerIndex ? me->Owner().Global().position : player.GetPos();
}

}  // namespace

void BaseZombieState::Enter(NPC& npc, const Sync& /*sync*/) {
    _subject = dynamic_cast<NormalZombieSyncObject*>(&npc);
    _enteredAt = Now();
}

NavAgent& BaseZombieState::Agent() const { return *_subject->_navMeshAgent; }
double BaseZombieState::TimeInState() const { return Now() - _enteredAt; }

Game3rdPlayer* BaseZombieState::FindAlivePlayer(const PlayerList& playerList, int index) {
    if (index < 0 || index >= static_cast<int>(playerList.size())) return nullptr;
    const auto& figure = playerList[index]->_g3p;
    return figure && !figure->IsDead && Now() >= playerList[index]->_unseenUntil ? figure.Get() : nullptr;
}

bool BaseZombieState::IsNear(const Game3rdPlayer& player, float range) const {
    return glm::distance(player.GetPos(), Agent().NextPosition()) < range;
}
bool BaseZombieState::CanAttack(const Game3rdPlayer& player) const {
    return PVE::CanAttack(Row(), PlaceOf(player), Agent().NextPosition());
}
glm::vec3 BaseZombieState::LungeDestination(const Game3rdPlayer& player) const {
    return PVE::LungeDestination(Row(), PlaceOf(player), Agent().NextPosition());
}
std::optional<glm::vec3> BaseZombieState::FindAttackPosition(const Game3rdPlayer& player) const {
    return PVE::FindAttackPosition(Row(), PlaceOf(player), Agent().NextPosition());
}
std::optional<glm::vec3> BaseZombieState::FindWhirlwindPosition(const Game3rdPlayer& player) const {
    return PVE::FindWhirlwindPosition(Row(), PlaceOf(player), Agent().NextPosition(),
                                      _subject->DistanceToKeep());
}
float BaseZombieState::SightRange() const {
    return static_cast<float>(Row().Serch_Range) + Manager::Instance().ExtraSightRange();
}

// Whoever stands in the very same place counts less than all others.
int BaseZombieState::FindNearestPlayer(const PlayerList& playerList) const {
    int nearest = -1;
    float least = 0;
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        const float distance = player ? glm::distance(player->GetPos(), Agent().NextPosition()) : 0;
        if (!player || distance > SightRange() || !CanReach(*player)) continue;
        if (nearest >= 0 && least > 0 && distance >= least) continue;
        nearest = i;
        least = distance;
    }
    return nearest;
}

// ---- standing about ----

void IdleZombieState::Enter(NPC& npc, const Sync& sync) {
    BaseZombieState::Enter(npc, sync);
    _subject->SetIdle();
    Agent().ResetPath();
    Agent().velocity = {0, 0, 0};
}

void IdleZombieState::Update(const PlayerList& /*playerList*/) {
    if (TimeInState() >= _rest) ChangeTo(eAiState::search);
}

// ---- deciding ----

bool HostDecisionState::IsHost() {
    const auto* mode = PVEMode::Current();
    return mode && mode->IsHost();
}

void HostDecisionState::Enter(NPC& npc, const Sync& sync) {
    BaseZombieState::Enter(npc, sync);
    isSyncSend = false;
}

void HostDecisionState::Update(const PlayerList& playerList) {
    if (!IsWaitingForServer() && IsHost() && Now() >= _nextSearchTime) Decide(playerList);
}

bool HostDecisionState::IsWaitingForServer() const {
    constexpr double kPatience = 3;  // in seconds
    return isSyncSend && Now() - _sentAt < kPatience;
}

void HostDecisionState::SendState(std::int16_t state) {
    isSyncSend = true;
    _sentAt = Now();
    PVEMode::Current()->SendMonsterState(_subject->_uid, state);
}
void HostDecisionState::SendMove(const glm::vec3& to) {
    isSyncSend = true;
    _sentAt = Now();
    PVEMode::Current()->SendMoveMonster(_subject->_uid, Agent().NextPosition(), to);
}

// It ends there on all clients, and the server judges from there whom the blow may hurt.
void HostDecisionState::SendAttack(std::int16_t how, const Game3rdPlayer& player) {
    SendMove(LungeDestination(player));
    SendState(how);
}

// None stands there to be shot from farther away than it can see.
int HostDecisionState::Shooter(const PlayerList& playerList) const {
    const auto* player = FindAlivePlayer(playerList, _subject->attacker);
    return player && CanReach(*player) ? _subject->attacker : -1;
}

void HostDecisionState::AttackOrApproach(const PlayerList& playerList, int index) {
    if (index < 0) index = Shooter(playerList);
    _subject->targetIndex = index;
    const auto* player = FindAlivePlayer(playerList, index);
    if (player && CanAttack(*player)) return SendAttack(MonsterAction::kStrike, *player);
    if (const auto way = player ? FindAttackPosition(*player) : std::nullopt) return SendMove(*way);
    _nextSearchTime =
        Now() + Random::Instance().NextFloat(0.3f, 0.6f);  // not all at once: it takes long to find no way
    ChangeTo(eAiState::idle);
}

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

void RamdomMoveState::Decide(const PlayerList& playerList) {
    constexpr int kTries = 30;
    const int nearest = FindNearestPlayer(playerList), next = nearest >= 0 ? nearest : Shooter(playerList);
    if (next >= 0) return AttackOrApproach(playerList, next);
    const float reach = static_cast<float>(Row().Serch_Range) / 1.5f;
    for (int i = 0; i < kTries; ++i)
        if (const auto place =
                NearestGround(Agent().NextPosition() + Random::Instance().InSphere() * reach, 1);
            place && Agent().PathTo(*place).status == NavPath::Complete)
            return SendMove(*place);
    ChangeTo(eAiState::idle);
}

void SearchAssaultZomebieState::Decide(const PlayerList& playerList) {
    auto& monster = static_cast<AssaultZombieSyncObject&>(*_subject);
    int target = monster.targetIndex;
    if (FindAlivePlayer(playerList, target) && monster.UpdateStep()) target = monster.GetTopDamagePlayer();
    AttackOrApproach(playerList,
                     FindAlivePlayer(playerList, target) ? target : FindNearestPlayer(playerList));
}

// ---- walking ----

void MoveZomebieState::Enter(NPC& npc, const Sync& sync) {
    HostDecisionState::Enter(npc, sync);
    const auto* move = dynamic_cast<const SyncMove*>(sync.get());
    if (!move) return;
    delta = Now();
    _subject->MoveStart();
    const float before = _subject->StoppingDistance();  // if it couldn't strike him from there, it goes on
    Agent().stoppingDistance = glm::distance(move->_start, move->_goal) < before + 1 ? 0 : before;
    CorrectPosition(*move);
    constexpr float kFar = 20;
    if (CanLeap(move->_start, move->_goal, kFar) &&
        FindPath(move->_start, move->_goal).status == NavPath::Partial)
        return _subject->Leap(move->_goal);
    Agent().SetDestination(move->_goal, move->_start);
}

void MoveZomebieState::CorrectPosition(const SyncMove& move) {
    constexpr float kLimit = 4;
    if (glm::distance(Agent().NextPosition(), move._start) > kLimit) _subject->WarpAgent(move._start);
}

void MoveZomebieState::WarpIfPathIsShorter(const SyncMove& move, float limit) {
    if (glm::distance(Agent().NextPosition(), move._start) > limit &&
        Agent().PathTo(move._goal).Length() > FindPath(move._start, move._goal).Length())
        _subject->WarpAgent(move._start);
}

// It arrives on all clients, or it would walk on the spot where nobody decides.
void MoveZomebieState::Update(const PlayerList& playerList) {
    if (_subject->IsPlaying(NormalZombieSyncObject::kIdle)) _subject->MoveStart();
    if (IsWaitingForServer() || _subject->IsLeaping()) return;
    if (IsHost() && Now() - delta >= updateInterval) {
        delta = Now();
        Decide(playerList);
    } else if (HasArrived()) {
        ChangeTo(eAiState::idle);
    }
}

bool MoveZomebieState::HasArrived() const {
    constexpr float kNearly = 0.1f;  // the agent stops right at its distance
    const NavAgent& agent = Agent();
    return agent.stopped || !agent.HasPath() || agent.RemainingDistance() < agent.stoppingDistance + kNearly;
}

// On a long way others hold it up, not everywhere the same: now and then all hear again where it is.
void MoveZomebieState::ChaseTarget(const PlayerList& playerList) {
    constexpr double kTellsAgain = 2;  // seconds
    const auto* player = FindAlivePlayer(playerList, _subject->targetIndex);
    if (player && CanAttack(*player)) return SendAttack(MonsterAction::kStrike, *player);
    const auto way = player ? FindAttackPosition(*player) : std::nullopt;
    if (!way) {
        _subject->targetIndex = -1;
        SendMove(Agent().NextPosition());  // it stops, on all clients
    } else if (glm::distance(Agent().Destination(), *way) > kStray || TimeInState() > kTellsAgain) {
        SendMove(*way);
    }
}

void MoveZomebieState::Decide(const PlayerList& playerList) {
    for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
        const auto* player = FindAlivePlayer(playerList, i);
        if (!player || !CanAttack(*player)) continue;
        _subject->targetIndex = i;
        return SendAttack(MonsterAction::kStrikeInPassing, *player);
    }
    ChaseTarget(playerList);
}

void MoveScoutZomebieState::Decide(const PlayerList& playerList) {
    if (_subject->targetIndex >= 0) return ChaseTarget(playerList);
    if (const int seen = FindFirstPlayerInSight(playerList); seen >= 0) AttackOrApproach(playerList, seen);
}
void MoveScoutZomebieState::CorrectPosition(const SyncMove& move) {
    WarpIfPathIsShorter(move, static_cast<float>(Row().MoveSpeed) * 1.1f);
}

void MoveAssaultZomebieState::Decide(const PlayerList& playerList) {
    if (_subject->targetIndex >= 0) ChaseTarget(playerList);
}

// ---- striking, dying ----

void AttackZomebieState::Enter(NPC& npc, const Sync& sync) {
    BaseZombieState::Enter(npc, sync);
    _subject->Attack();
    Agent().stopped = true;
    Agent().velocity = {0, 0, 0};
    const auto* attack = dynamic_cast<const SyncAttack*>(sync.get());
    _targetIndex = attack ? attack->_targetIdx : -1;
    // Only the host's client knows whom it is after; on all others it turns to who stands there.
    const PlayerList& players = Manager::Instance().Players();
    if (_targetIndex < 0) _targetIndex = FindNearestPlayer(players);
    const auto* player = FindAlivePlayer(players, _targetIndex);
    _goal = player ? LungeDestination(*player) : Agent().NextPosition();
    _landedAt = 0;
    _lunges = _subject->_isAttacking = true;
    _subject->_attackHopHeight =
        player ? std::max(player->GetPos().y - _goal.y - _subject->ModelScale(), 0.0f) : 0;
}

void AttackZomebieState::Exit() {
    _subject->targetIndex = -1;
    _subject->_isAttacking = false;
    _subject->_attackHopHeight = 0;
}
void AttackAssaultZomebieState::Exit() {
    const int target = _subject->targetIndex;
    AttackZomebieState::Exit();
    _subject->targetIndex = target;
}

void AttackZomebieState::Update(const PlayerList& playerList) {
    const auto* player = FindAlivePlayer(playerList, _targetIndex);
    if (!player) _targetIndex = -1;
    if (_lunges) Lunge();
    if (player) TurnTo(*player);
    if (player && _landedAt > 0) SendHitIfReached(*player);
    const bool isArmUp = _lunges && _subject->IsPlaying(NormalZombieSyncObject::kAttack);
    const bool isUndecided = player && _landedAt > 0;
    if (TimeInState() >= Row().Attack_rate && !isArmUp && !isUndecided) ChangeTo(eAiState::idle);
}

void AttackZomebieState::OnAttackLanded() {
    _lunges = false;
    _landedAt = Now();
    _goal = Agent().NextPosition();
}

// Others see it land later, and their steps are seen here later: who has got away by then has got away.
void AttackZomebieState::SendHitIfReached(const Game3rdPlayer& player) {
    constexpr double kLate = 0.2;  // in seconds
    auto& mode = *PVEMode::Current();
    const bool isMine = mode.GetGamePlayer()->GetPlayerIndex() == player.playerIndex;
    if (!isMine && Now() < _landedAt + kLate) return;
    _landedAt = 0;
    if (DoesMeleeHit(Row(), PlaceOf(player), _goal)) mode.SendMonsterAttack(_subject->_uid, player.ukey);
}

void AttackZomebieState::Lunge() {
    glm::vec3 way = _goal - Agent().NextPosition();
    way.y = 0;
    const float left = glm::length(way);
    const float step = static_cast<float>(Row().MoveSpeed * World::current->clock.delta);
    if (left > 0.01f) _subject->MoveBy(way * std::min(step / left, 1.0f));
}

void AttackZomebieState::TurnTo(const Game3rdPlayer& player) {
    constexpr float kTurns = 10;  // a second, of what is left of the way
    SceneObject& object = Agent().Owner();
    glm::vec3 ahead = player.GetPos() - Agent().NextPosition();
    ahead.y = 0;
    const float part = static_cast<float>(World::current->clock.delta) * kTurns;
    if (glm::length(ahead) > 0.01f)
        object.SetRotation(Slerp(object.Global().rotation, RotationFacing(ahead), Clamp01(part)));
}

// A short one tells where the lunge ends that the host's client has decided on.
bool AttackZomebieState::HandleMove(const SyncMove& move) {
    constexpr float kUphill = 0.3f;
    if (glm::distance(move._start, move._goal) > kMaxLunge + kUphill) return false;
    _goal = move._goal;
    return true;
}

void DeadZomebieState::Enter(NPC& npc, const Sync& sync) {
    BaseZombieState::Enter(npc, sync);
    Agent().stopped = true;
    _subject->SetEnalbeNaveMeshAgent(false);
    _subject->Dead();
    constexpr glm::vec3 kUp(0, 1, 0);
    const engine::Hit ground =
        CastRay(_subject->GetPos() + kUp, -kUp, 3, World::current->layers.Mask({"Character_Collider"}));
    _corpseRotation = RotationBetween(kUp, ground ? ground.normal : kUp) * Agent().Owner().Global().rotation;
}

void DeadZomebieState::Update(const PlayerList& /*playerList*/) {
    constexpr double kFalls = 0.9, kLies = 4, kFades = 0.8;  // in seconds
    if (const auto model = _subject->_modelObj) {
        const auto part = static_cast<float>(TimeInState() / kFalls);
        model->Owner().SetRotation(Slerp(Agent().Owner().Global().rotation, _corpseRotation, Clamp01(part)));
        model->SetOpacity(Clamp01(static_cast<float>((kLies - TimeInState()) / kFades)));
    }
    if (TimeInState() > kLies) _subject->Destroy();
}

// ---- the boss ----

void TitanSearchState::Enter(NPC& npc, const Sync& sync) {
    HostDecisionState::Enter(npc, sync);
    _subject->targetIndex = -1;
}

void TitanSearchState::Decide(const PlayerList& playerList) {
    const int nearest = FindNearestPlayer(playerList);
    const auto* player = FindAlivePlayer(playerList, nearest);
    const auto& titan = static_cast<TitanBossAi&>(*_subject);
    const bool whirls = titan._bossState == TitanBossAi::eBossState::moveingAttack;  // but didn't get away
    const auto way = player ? FindWhirlwindPosition(*player) : std::nullopt;
    if (!way || !(whirls || titan.IsMovingAttack())) return AttackOrApproach(playerList, nearest);
    _subject->targetIndex = nearest;
    if (!whirls) SendState(MonsterAction::kWhirl);
    SendMove(*way);
}

void TitanMoveState::CorrectPosition(const SyncMove& move) {
    const bool whirls = Titan()._bossState == TitanBossAi::eBossState::moveingAttack;
    const float speed = static_cast<float>(Row().MoveSpeed);
    Agent().speed = speed * (whirls ? Row().kWhirlSpeedFactor : 1);
    if (whirls) {
        Agent().stopped = true;  // until it spins
        if (startTime == 0) startTime = hitTime = Now();
    } else if (followTargetTime == 0) {
        followTargetTime = Now();
    }
    WarpIfPathIsShorter(move, speed * (whirls ? 2.0f : 1.1f));
}

void TitanMoveState::Update(const PlayerList& playerList) {
    constexpr double kPatience = 5;  // in seconds: then it thinks again
    if (Titan()._bossState == TitanBossAi::eBossState::moveingAttack) return UpdateWhirlwind(playerList);
    startTime = hitTime = 0;
    if (Titan()._bossState != TitanBossAi::eBossState::normal) return;
    MoveAssaultZomebieState::Update(playerList);
    if (IsWaitingForServer() || Now() - followTargetTime <= kPatience) return;
    followTargetTime = 0;
    ChangeTo(eAiState::idle);
}

void TitanMoveState::UpdateWhirlwind(const PlayerList& playerList) {
    constexpr double kGoesOn = 1.5;  // seconds: others may hold it up
    const bool spins = _subject->IsPlaying(TitanBossAi::movingAttack);
    if (spins) Agent().stopped = false;
    if (!IsHost()) return;
    const auto* target = FindAlivePlayer(playerList, _subject->targetIndex);
    if (!target || Now() - startTime > attackTime) return EndWhirlwind();
    if (Now() - hitTime > Row().kWhirlInterval)
        for (int i = 0; i < static_cast<int>(playerList.size()); ++i) {
            const auto* player = FindAlivePlayer(playerList, i);
            if (!player || !IsInMeleeRange(PlaceOf(*player), Row().StrikeRange(), Agent().NextPosition()))
                continue;
            hitTime = Now();
            PVEMode::Current()->SendMonsterAttack(_subject->_uid, player->ukey);
        }
    const bool strays = glm::distance(PlaceOf(*target), _targetPosition) > kStray;
    if (!spins || IsWaitingForServer() || !(strays || HasArrived() || TimeInState() > kGoesOn)) return;
    _targetPosition = PlaceOf(*target);
    if (const auto way = FindWhirlwindPosition(*target)) SendMove(*way);
}

void TitanMoveState::EndWhirlwind() {
    SendState(MonsterAction::kEndWhirl);
    ChangeTo(eAiState::idle);
    _subject->Play(TitanBossAi::movingEnd);
    startTime = hitTime = 0;
}

}  // namespace PVE
