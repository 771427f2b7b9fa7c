// The behaviour of monsters: each state of a monster is an object of one of these classes.
//
// Only the host's client decides what monsters do next. It sends its decisions to the server, which sends
// them to all clients as orders. Every client, including the host's, executes these orders: moves, attacks
// and deaths.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <optional>

#include "client/ai/monsters/npc.h"

namespace PVE {

class BaseAiState {
public:
    virtual ~BaseAiState() = default;
    // `decision` is the host's decision that has caused the state, or null.
    virtual void Enter(NPC& npc, const HostDecision& decision) = 0;
    virtual void Update(const PlayerList& playerList) = 0;
    virtual void Exit() = 0;
    // Returns true if the state executes the move itself. Otherwise the monster changes to the move state.
    virtual bool HandleMove(const SyncMove& /*move*/) { return false; }
    virtual void OnAttackLanded() {}  // called when the strike of the attack animation lands
};

class BaseZombieState : public BaseAiState {
public:
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& /*playerList*/) override {}
    void Exit() override {}

protected:
    NormalZombieSyncObject& Monster() const { return *_subject; }  // the monster that is in this state
    engine::NavAgent& Agent() const;
    const QivData::ZombieInfoTable::Info& MonsterData() const { return *Monster()._monsterData; }
    double TimeInState() const;  // in seconds
    void ChangeTo(eAiState state) { Monster().ChangeState(state, nullptr); }

    // ---- players ----

    static Game3rdPlayer* FindAlivePlayer(const PlayerList& playerList, int index);
    int FindNearestPlayer(const PlayerList& playerList) const;
    float DistanceTo(const Game3rdPlayer& player) const;
    bool IsNear(const Game3rdPlayer& player, float range) const;
    float SightRange() const;
    bool CanAttack(const Game3rdPlayer& player) const;
    bool CanReach(const Game3rdPlayer& player) const;
    // Functions of the same names in melee_range.h do the work for the following three.
    glm::vec3 LungeDestination(const Game3rdPlayer& player) const;
    std::optional<glm::vec3> FindAttackPosition(const Game3rdPlayer& player) const;
    std::optional<glm::vec3> FindWhirlwindPosition(const Game3rdPlayer& player) const;

private:
    NormalZombieSyncObject* _subject = nullptr;  // see Monster()
    double _enterTime = 0;                       // game time in seconds
};

// ---- idle ----

// Stands still for a moment, and then searches for a player.
class IdleZombieState : public BaseZombieState {
public:
    explicit IdleZombieState(float duration = 0.25f) : _duration(duration) {}
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& playerList) override;

private:
    const float _duration;  // in seconds
};

// Searches for a player immediately.
class IdleScoutZombieState : public IdleZombieState {
public:
    IdleScoutZombieState() : IdleZombieState(0) {}
};

// ---- decisions of the host ----

// The base of all states in which the host's client decides what the monster does next.
class HostDecisionState : public BaseZombieState {
public:
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& playerList) override;

protected:
    static bool IsHost();
    virtual void Decide(const PlayerList& playerList) = 0;
    void SendState(std::int16_t state);
    void SendMove(const glm::vec3& destination);
    void SendAttack(std::int16_t attackType, const Game3rdPlayer& player);
    void AttackOrApproach(const PlayerList& playerList, int index);
    int FindFirstPlayerInSight(const PlayerList& playerList) const;
    int FindShooter(const PlayerList& playerList) const;
    bool IsWaitingForServer() const;

private:
    bool isSyncSend = false;     // a decision was sent, and the server hasn't answered yet
    double _sendTime = 0;        // when the last decision was sent, as game time in seconds
    double _nextSearchTime = 0;  // when the monster searches again after it found no player
};

// Chases the first player that the monster sees.
class SearchZomebieState : public HostDecisionState {
    void Decide(const PlayerList& playerList) override;
};

// Chases the nearest player, or walks to a random position.
class RamdomMoveState : public HostDecisionState {
    void Decide(const PlayerList& playerList) override;
    std::optional<glm::vec3> FindRandomPosition() const;
};

// Keeps chasing the same player, until another one has dealt more damage.
class SearchAssaultZomebieState : public HostDecisionState {
    void Decide(const PlayerList& playerList) override;
};

// ---- moving ----

// Walks to a destination, and attacks every player whom the monster passes.
class MoveZomebieState : public HostDecisionState {
public:
    explicit MoveZomebieState(double updateInterval = 0.5) : updateInterval(updateInterval) {}
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& playerList) override;

protected:
    void Decide(const PlayerList& playerList) override;
    virtual void PrepareMove() {}  // before a walk or a leap, for example to set the speed
    virtual void WarpToHostPositionIfFar(const SyncMove& move);
    void WarpIfPathIsShorter(const SyncMove& move, float maxDistance);
    void ChaseTarget(const PlayerList& playerList);
    bool HasArrived() const;
    float StoppingDistanceFor(const SyncMove& move) const;
    bool IsDecisionDue() const;

private:
    void StartMove(const SyncMove& move);
    void Walk(const SyncMove& move);
    void RestartDecisionTimer();
    void GiveUpTarget();
    double TimeSinceLastMove() const { return TimeInState(); }  // Each move enters this state anew.

    const double updateInterval;  // seconds between two decisions
    double delta = 0;             // when the last decision was made, as game time in seconds
};

// Follows the target, or looks for one while the monster walks to a random position.
class MoveScoutZomebieState : public MoveZomebieState {
public:
    MoveScoutZomebieState() : MoveZomebieState(0.25) {}

private:
    void Decide(const PlayerList& playerList) override;
    void WarpToHostPositionIfFar(const SyncMove& move) override;
};

// Attacks only the player whom the monster chases.
class MoveAssaultZomebieState : public MoveZomebieState {
    void Decide(const PlayerList& playerList) override;
};

// ---- attacking and dying ----

// Lunges at a player, and strikes.
class AttackZomebieState : public BaseZombieState {
public:
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& playerList) override;
    void Exit() override;
    bool HandleMove(const SyncMove& move) override;
    void OnAttackLanded() override;

private:
    int ChooseTarget(const HostDecision& decision) const;
    void StartLunge(const Game3rdPlayer* target);
    void Lunge();
    float HopHeightTo(const Game3rdPlayer& player) const;
    void SendHitIfReached(const Game3rdPlayer& player);
    void TurnTo(const Game3rdPlayer& player);

    int _targetIndex = -1;
    bool _isLunging = false;  // until the strike lands

    // Until the strike lands, the end of the lunge; after that, where the monster stood when the strike
    // landed.
    glm::vec3 _lungeEnd{0};

    // When the strike landed, or 0 if no strike has to be tested for whether it has hit the player.
    double _strikeTime = 0;
};

// Keeps chasing the same player after the attack.
class AttackAssaultZomebieState : public AttackZomebieState {
    void Exit() override;
};

class DeadZomebieState : public BaseZombieState {
public:
    void Enter(NPC& npc, const HostDecision& decision) override;
    void Update(const PlayerList& playerList) override;

private:
    void TiltToGround(DisplayAttribute& model) const;

    glm::quat _corpseRotation{1, 0, 0, 0};  // parallel to the ground
};

// ---- the boss ----

class TitanSearchState : public HostDecisionState {
public:
    void Enter(NPC& npc, const HostDecision& decision) override;

private:
    void Decide(const PlayerList& playerList) override;
};

// Chases a player, or moves around players during a whirlwind attack.
class TitanMoveState : public MoveAssaultZomebieState {
public:
    void Update(const PlayerList& playerList) override;

private:
    void PrepareMove() override;
    void PrepareWhirlwind();
    void PrepareChase();
    void WarpToHostPositionIfFar(const SyncMove& move) override;
    void UpdateWhirlwind(const PlayerList& playerList);
    void ControlWhirlwind(const PlayerList& playerList);
    bool IsSpinning() const { return Monster().IsPlaying(TitanBossAi::movingAttack); }
    bool NeedsNewDestination(const Game3rdPlayer& target) const;
    void HitPlayersAround(const PlayerList& playerList);
    void EndWhirlwind();
    TitanBossAi& Titan() const { return static_cast<TitanBossAi&>(Monster()); }

    static constexpr double attackTime = 5;  // the length of a whirlwind in seconds

    // Game time in seconds.
    double startTime = 0;          // when the whirlwind started; 0: no whirlwind
    double hitTime = 0;            // when the whirlwind last hit players; 0: no whirlwind
    double followTargetTime = 0;   // when the boss started to chase a player; 0: no chase
    glm::vec3 _targetPosition{0};  // where the target was when the whirlwind's path was chosen
};

}  // namespace PVE
