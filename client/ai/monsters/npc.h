// The monsters of a raid. The zombie table names the class of each kind in its column ScriptName.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/ai/raid/sync_info.h"
#include "client/ai/raid/sync_object.h"
#include "client/player/hit_box.h"

namespace engine {
class NavAgent;
}
namespace QivData::ZombieInfoTable {
struct Info;
}
class DisplayAttribute;

// Effects that animation clips start and stop. All of them belong to the boss's whirlwind attack.
enum class eEffectEvent : int {
    None = -1,
    Elite_Whirlwind_start,
    Elite_Whirlwind_play,
    Elite_Whirlwind_stop
};

namespace PVE {

class BaseAiState;
enum class eAiState : int { none = -1, idle, search, move, attack, hit, dead };

using NPCModelEvent = std::function<void(DisplayAttribute& model, eEffectEvent type)>;

// A monster. While it takes part in a stage, it has a navigation agent, which its visible model follows.
class NPC : public SyncObject {
public:
    NPC();
    ~NPC() override;

    static engine::Owned<NPC> Make(std::string_view scriptName);  // null for an unknown class name

    void Init() override;
    void Update(const PlayerList& playerList, float dt) override;
    glm::vec3 GetPos() const override;
    virtual void InitState() {}
    virtual void SyncFrameState(eSyncFrameEvent, const HostDecision&) {}
    virtual void SetState(const HostDecision&) {}

    void LinkModelToAgent(const engine::Ref<engine::NavAgent>& agent);
    void UnLinkModelToAgent();
    void SetEnalbeNaveMeshAgent(bool isEnable);
    void WarpAgent(const glm::vec3& position);  // moves the agent immediately; the model walks after it
    void Leap(const glm::vec3& position);       // moves the agent immediately; the model flies after it
    bool IsLeaping() const { return _leapLength > 0; }
    void MoveBy(const glm::vec3& offset);  // stops where the ground ends
    void PlaySpawnRise();                  // shows the monster rising out of the ground
    void SetEyesGlowing(bool areGlowing);
    float ModelScale() const;
    float BodyRadius() const;
    virtual float DistanceToKeep() const;    // from players, so that they see the whole monster
    virtual float StoppingDistance() const;  // how far before its destination the monster normally stops

    engine::Ref<engine::NavAgent> _navMeshAgent;  // null while the monster takes no part in a stage
    int _id = 0;                                  // the id of its row in the zombie table
    bool _isDead = false;
    engine::Ref<DisplayAttribute> _modelObj;
    std::shared_ptr<BaseAiState> _curState;
    const QivData::ZombieInfoTable::Info* _monsterData = nullptr;  // the row _id of the zombie table
    int _hp = -1;
    int _maxHp = -1;  // set by the server; otherwise Init() takes it from the zombie table
    int _stageIndex = 0;
    int _spawnIndex = 0;  // the spawn point's number
    NPCModelEvent _OnModelEvent;
    bool _isAttacking = false;   // the monster may come nearer to players than DistanceToKeep()
    float _attackHopHeight = 0;  // metres that the monster hops up in the current attack

private:
    void SetUpAgent();
    void PlaceAgent();
    void EndLeapAndHop();
    void ShowModel();
    void MoveModelToAgent(float deltaTime);
    float FollowAgent(float deltaTime);
    float ContinueLeap(float deltaTime);
    float ReduceModelOffset(float deltaTime);
    void LiftModel(float targetHeight, float deltaTime);
    void UpdateAirAnimation();

    glm::vec3 _modelOffset{0};  // from the agent to the model; shrinks until the model has caught up
    float _modelHeight = 0;     // how far a leap or hop has lifted the model
    float _leapLength = 0;      // metres; 0 if the monster isn't leaping
    float _leapHeight = 0;      // metres above the ground, at the highest point of the leap
    bool _isInAir = false;
};

// The common features of all monsters. Monsters of this class attack any player they meet.
class NormalZombieSyncObject : public NPC {
public:
    // The animations from 6 on belong to the boss, see eBossAni.
    enum eAni : int { kIdle, kSearch, kWalk, kAttack, kHit, kDeath, kAnimationCount = 9 };
    struct ZombieStateInfo {
        eAiState stateFlag = eAiState::none;
        std::shared_ptr<BaseAiState> state;
    };

    NormalZombieSyncObject();

    void Init() override;
    void InitState() override { ChangeState(eAiState::idle, nullptr); }
    void SyncFrameState(eSyncFrameEvent event, const HostDecision& decision) override;
    virtual void MoveStart();
    // Starts the animation of a move. If the monster walks, its navigation agent, which attacks stop, moves
    // again.
    void StartMoveAnimation() { MoveStart(); }
    // Called when a player has hit the monster. `hitBoxes` holds an eHitBoxType for each bullet.
    virtual void Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes);
    virtual void SyncMonsterState(std::int16_t) {}
    void SetState(const HostDecision& decision) override;

    void ChangeState(eAiState aiState, const HostDecision& decision);
    void Play(int animation, float speed = 1);  // an eAni or eBossAni
    bool IsPlaying(int animation) const;
    void SetIdle() { Play(kIdle); }
    void Attack();
    void UpdateDead() { ChangeState(eAiState::dead, nullptr); }
    virtual void Dead();
    void Destroy();
    void SpawnBloodEffect(const glm::vec3& shotFrom, eHitBoxType hitBox);
    void SpawnBloodEffect(const glm::vec3& shotFrom, const glm::vec3& hitPos);

    int targetIndex = -1;  // the index of the player whom the monster chases, or -1
    int attacker = -1;     // the index of the player who hit the monster last, or -1

protected:
    template <class Idle, class Search, class Move, class Attack>
    void CreateStates();
    void ModelResourceLoad();
    void QueueAttack();
    void PlayHitSound();
    void SpawnBlood(const glm::vec3& hitPos, const glm::vec3& dir, bool isBody);
    bool SpawnBloodDecal(const glm::vec3& hitPos, const glm::vec3& direction, float maxDistance);

    std::vector<ZombieStateInfo> _stateList;
    std::array<std::string, kAnimationCount> _zombieAniname;  // animator states, by eAni and eBossAni
};

// Chases the player who hit it last.
class ScoutZombieSyncObject : public NormalZombieSyncObject {
public:
    void Init() override;
    void Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) override;
};

// Chases the player who has dealt the most damage to it.
class AssaultZombieSyncObject : public NormalZombieSyncObject {
public:
    void Init() override;
    void Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) override;
    virtual bool UpdateStep();  // returns true if enough damage was dealt to choose a new target
    int GetTopDamagePlayer() const;

protected:
    void ResetDamageCount();

    std::map<int, int> _damageMeter;  // damage dealt, by player index
    std::vector<int> _damageStack;    // thresholds of total damage at which the monster chooses a new target
    int _totalDamage = 0;
    int _curStep = 0;  // index of the current threshold in _damageStack, see UpdateStep()
};

// The boss. Sometimes it starts a whirlwind attack, which hits all players near it again and again.
class TitanBossAi : public AssaultZombieSyncObject {
public:
    enum class eBossState : int {
        none = -1,
        normal,
        normalAttack,
        moveingAttack,  // the whirlwind
        missileReady,
        missileAttack
    };
    enum eBossAni : int { movingStart = kDeath + 1, movingAttack, movingEnd };  // for the whirlwind

    void Init() override;
    void SyncFrameState(eSyncFrameEvent event, const HostDecision& decision) override;
    void SetState(const HostDecision& decision) override;
    void MoveStart() override;
    void Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) override;
    void SyncMonsterState(std::int16_t state) override;
    void Dead() override;
    float DistanceToKeep() const override;
    float StoppingDistance() const override { return DistanceToKeep(); }
    bool UpdateStep() override;
    bool IsWhirling() const { return _bossState == eBossState::moveingAttack; }
    bool IsMovingAttack() const;  // decides by chance whether the next attack is a whirlwind
    void PlayEffectEvnet(DisplayAttribute& model, eEffectEvent type) { OnWhirlwindEvent(model, type); }

    eBossState _bossState = eBossState::none;

private:
    void OnWhirlwindEvent(DisplayAttribute& model, eEffectEvent event);
    void RemoveWhirlwindEffect();
    void ReplaceWhirlwindEffect(eEffectEvent event, const engine::Ref<engine::SceneObject>& boss);

    std::vector<int> _movingAttackRatio;  // the whirlwind's chance in percent, by _curStep
    int _currentEffectKey = -1;           // the id of the whirlwind's visible effect, or -1
    eEffectEvent _curEffectEvent = eEffectEvent::None;
};

}  // namespace PVE
