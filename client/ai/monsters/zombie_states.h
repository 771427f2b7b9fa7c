// What a monster does, a class for each state.
//
// All clients carry out what records tell of: moves, blows, deaths. What to do next only the host's client
// decides; its decision comes back to it as a record, and until then the state waits.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <optional>

#include "client/ai/monsters/npc.h"

namespace PVE {

class BaseAiState {
public:
    virtual ~BaseAiState() = default;
    virtual void Enter(NPC& npc, const Sync& sync) = 0;
    virtual void Update(const PlayerList& playerList) = 0;
    virtual void Exit() = 0;
    virtual bool HandleMove(const SyncMove& /*move*/) { return false; }  // and goes on meanwhile
    virtual void OnAttackLanded() {}                                     // its blow: the clip says so
};

class BaseZombieState : public BaseAiState {
public:
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& /*playerList*/) override {}
    void Exit() override {}

protected:
    engine::NavAgent& Agent() const;
    const QivData::ZombieInfoTable::Info& Row() const { return *_subject->_monsterData; }
    double TimeInState() const;  // in seconds
    void ChangeTo(eAiState state) { _subject->ChangeState(state, nullptr); }

    // ---- players: none for who is dead or gone, -1 for nobody ----

    static Game3rdPlayer* FindAlivePlayer(const PlayerList& playerList, int index);
    bool IsNear(const Game3rdPlayer& player, float range) const;
    bool CanAttack(const Game3rdPlayer& player) const;
    glm::vec3 LungeDestination(const Game3rdPlayer& player) const;
    float SightRange() const;  // how far it finds players
    std::optional<glm::vec3> FindAttackPosition(
        const Game3rdPlayer& player) const;  // where to go next; none if it can't
    std::optional<glm::vec3> FindWhirlwindPosition(const Game3rdPlayer& player) const;
    bool CanReach(const Game3rdPlayer& player) const {
        return CanAttack(player) || FindAttackPosition(player);
    }
    int FindNearestPlayer(const PlayerList& playerList) const;  // of those it sees and can reach

    NormalZombieSyncObject* _subject = nullptr;  // which owns this

private:
    double _enteredAt = 0;
};

// ---- standing about ----

class IdleZombieState : public BaseZombieState {
public:
    explicit IdleZombieState(float rest = 0.25f) : _rest(rest) {}
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& playerList) override;

private:
    const float _rest;  // in seconds
};

class IdleScoutZombieState : public IdleZombieState {  // looks around again at once
public:
    IdleScoutZombieState() : IdleZombieState(0) {}
};

// ---- deciding ----

class HostDecisionState : public BaseZombieState {
public:
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& playerList) override;

protected:
    static bool IsHost();
    virtual void Decide(const PlayerList& playerList) = 0;
    void SendState(std::int16_t state);
    void SendMove(const glm::vec3& to);
    void SendAttack(std::int16_t how, const Game3rdPlayer& player);
    void AttackOrApproach(const PlayerList& playerList,
                          int index);  // strikes him if he is near enough; -1: rests
    int FindFirstPlayerInSight(const PlayerList& playerList) const;
    int Shooter(const PlayerList& playerList) const;  // who hurt it last, from wherever
    bool IsWaitingForServer()
        const;  // for what it has decided; not for ever, as a broken connection loses things

private:
    bool isSyncSend = false;
    double _sentAt = 0;
    double _nextSearchTime = 0;  // in game time: it has found nobody
};

class SearchZomebieState : public HostDecisionState {  // takes the first player it sees
    void Decide(const PlayerList& playerList) override;
};
class RamdomMoveState : public HostDecisionState {  // takes the nearest, or strolls about
    void Decide(const PlayerList& playerList) override;
};
class SearchAssaultZomebieState : public HostDecisionState {  // stays with one, but for who hurts it most
    void Decide(const PlayerList& playerList) override;
};

// ---- walking ----

class MoveZomebieState : public HostDecisionState {  // strikes everybody it passes
public:
    explicit MoveZomebieState(double updateInterval = 0.5) : updateInterval(updateInterval) {}
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& playerList) override;

protected:
    void Decide(const PlayerList& playerList) override;
    virtual void CorrectPosition(const SyncMove& move);  // with where the host's client has it
    void WarpIfPathIsShorter(const SyncMove& move, float limit);
    void ChaseTarget(const PlayerList& playerList);  // its target
    bool HasArrived() const;

private:
    const double updateInterval;  // between two looks around, in seconds
    double delta = 0;             // the last one
};

class MoveScoutZomebieState : public MoveZomebieState {  // sees whom it passes while it strolls
public:
    MoveScoutZomebieState() : MoveZomebieState(0.25) {}

private:
    void Decide(const PlayerList& playerList) override;
    void CorrectPosition(const SyncMove& move) override;
};

class MoveAssaultZomebieState : public MoveZomebieState {  // has eyes for its target only
    void Decide(const PlayerList& playerList) override;
};

// ---- striking, dying ----

class AttackZomebieState : public BaseZombieState {
public:
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& playerList) override;
    void Exit() override;
    bool HandleMove(const SyncMove& move) override;
    void OnAttackLanded() override;

private:
    void Lunge();
    void SendHitIfReached(const Game3rdPlayer& player);
    void TurnTo(const Game3rdPlayer& player);

    int _targetIndex = -1;
    glm::vec3 _goal{0};    // of its lunge; then where that ended
    bool _lunges = false;  // until its arm lands
    double _landedAt = 0;  // game time; 0 before, and once it's known whom it has hurt
};
class AttackAssaultZomebieState : public AttackZomebieState {  // and is not done with him
    void Exit() override;
};

class DeadZomebieState : public BaseZombieState {
public:
    void Enter(NPC& npc, const Sync& sync) override;
    void Update(const PlayerList& playerList) override;

private:
    glm::quat _corpseRotation{1, 0, 0, 0};  // along the ground, or half of it would be inside the stairs
};

// ---- the boss ----

class TitanSearchState : public HostDecisionState {
public:
    void Enter(NPC& npc, const Sync& sync) override;

private:
    void Decide(const PlayerList& playerList) override;
};

class TitanMoveState : public MoveAssaultZomebieState {
public:
    void Update(const PlayerList& playerList) override;

private:
    void CorrectPosition(const SyncMove& move) override;
    void UpdateWhirlwind(const PlayerList& playerList);
    void EndWhirlwind();
    TitanBossAi& Titan() const { return static_cast<TitanBossAi&>(*_subject); }

    static constexpr double attackTime = 5;  // in seconds

    // Game time; 0 while there is none.
    double startTime = 0;          // since when it whirls
    double hitTime = 0;            // when it last hit all around it
    double followTargetTime = 0;   // since when it follows somebody
    glm::vec3 _targetPosition{0};  // its target, when it chose its way
};

}  // namespace PVE
