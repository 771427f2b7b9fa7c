// The monsters of a raid. A row of the zombie table names the class of each.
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

class NPC : public SyncObject {
public:
    NPC();
    ~NPC() override;

    static engine::Owned<NPC> Make(std::string_view scriptName);  // none if there is no such class

    void Init() override;
    void Update(const PlayerList& playerList, float dt) override;
    glm::vec3 GetPos() const override;
    virtual void InitState() {}
    virtual void SyncFrameState(eSyncFrameEvent, const Sync&) {}
    virtual void SetState(const Sync&) {}

    void LinkModelToAgent(const engine::Ref<engine::NavAgent>& agent);
    void UnLinkModelToAgent();
    void SetEnalbeNaveMeshAgent(bool isEnable);
    void WarpAgent(const glm::vec3& place);  // at once; one sees it get there on its feet
    void Leap(const glm::vec3& place);       // one sees it fly there
    bool IsLeaping() const { return _leapLength > 0; }
    void MoveBy(const glm::vec3& way);  // as far as there is ground
    void PlaySpawnRise();
    void SetEyesGlowing(bool areOpen);       // they glow
    float ModelScale() const;                // of its figure
    float BodyRadius() const;                // from its middle to where others may stand
    virtual float DistanceToKeep() const;    // its arm gets there, and he sees all of it
    virtual float StoppingDistance() const;  // of whom it goes to

    engine::Ref<engine::NavAgent> _navMeshAgent;  // lent while it takes part
    int _id = 0;                                  // its row
    bool _isDead = false;
    engine::Ref<DisplayAttribute> _modelObj;
    std::shared_ptr<BaseAiState> _curState;
    const QivData::ZombieInfoTable::Info* _monsterData = nullptr;
    int _hp = -1, _fullHp = -1;  // as the server says; else as its row does
    int _stageIndex = 0, _spawnIndex = 0;
    NPCModelEvent _OnModelEvent;
    bool _isAttacking = false;   // so long it doesn't keep its distance
    float _attackHopHeight = 0;  // so high as it strikes

private:
    void MoveModelToAgent(float dt);
    void UpdateAirAnimation();

    glm::vec3 _modelOffset{0};  // from where it is to where one sees it
    float _leapLength = 0;      // how far it leaps; 0 on the ground
    float _leapHeight = 0;      // so high above the straight way
    float _up = 0;              // so high one sees it above its way
    bool _isInAir = false;      // it leaps, or hops as it strikes
};

class NormalZombieSyncObject : public NPC {
public:
    enum eAni : int { kIdle, kSearch, kWalk, kAttack, kHit, kDeath, kAnis = 9 };
    struct ZombieStateInfo {
        eAiState stateFlag = eAiState::none;
        std::shared_ptr<BaseAiState> state;
    };

    NormalZombieSyncObject();

    void Init() override;
    void InitState() override { ChangeState(eAiState::idle, nullptr); }
    void SyncFrameState(eSyncFrameEvent event, const Sync& sync) override;
    virtual void MoveStart();
    virtual void Hit(int index, int damage, const std::vector<std::uint8_t>& hitList);
    virtual void SyncMonsterState(std::int16_t) {}
    void SetState(const Sync& sync) override;

    void ChangeState(eAiState aiState, const Sync& sync);
    void Play(int ani, float speed = 1);
    bool IsPlaying(int ani) const;
    void SetIdle() { Play(kIdle); }
    void Attack();
    void UpdateDead() { ChangeState(eAiState::dead, nullptr); }
    virtual void Dead();
    void Destroy();
    void SpawnBloodEffect(const glm::vec3& attackPos, eHitBoxType hitBox);
    void SpawnBloodEffect(const glm::vec3& attackPos, const glm::vec3& hitPos);

    int targetIndex = -1;  // the player it is after
    int attacker = -1;     // who hurt it last

protected:
    template <class Search, class Move, class Attack, class Idle>
    void SetStates();
    void ModelResourceLoad();
    void QueueAttack();  // on its target, at once: so it lands on all screens as long after the order
    void SpawnBlood(const glm::vec3& hitPos, const glm::vec3& dir, bool isBody);
    bool SpawnBloodDecal(const glm::vec3& hitPos, const glm::vec3& dir, float dist);

    std::vector<ZombieStateInfo> _stateList;
    std::array<std::string, kAnis> _zombieAniname;
};

class ScoutZombieSyncObject : public NormalZombieSyncObject {  // turns on whoever hurt it last
public:
    void Init() override;
    void Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) override;
};

class AssaultZombieSyncObject : public NormalZombieSyncObject {  // turns on whoever hurt it most
public:
    void Init() override;
    void Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) override;
    virtual bool UpdateStep();  // whether it has taken so much more that it looks around again
    int GetTopDamagePlayer() const;

protected:
    std::map<int, int> _damageMeter;  // by player
    std::vector<int> _damageStack;
    int _totalDamage = 0, _curStep = 0;
};

class TitanBossAi : public AssaultZombieSyncObject {  // now and then it whirls, and hits all around it
public:
    enum class eBossState : int {
        none = -1,
        normal,
        normalAttack,
        moveingAttack,
        missileReady,
        missileAttack
    };
    enum eBossAni : int { movingStart = kDeath + 1, movingAttack, movingEnd };

    void Init() override;
    void SyncFrameState(eSyncFrameEvent event, const Sync& sync) override;
    void SetState(const Sync& sync) override;
    void MoveStart() override;
    void Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) override;
    void SyncMonsterState(std::int16_t state) override;
    void Dead() override;
    float DistanceToKeep() const override;
    float StoppingDistance() const override { return DistanceToKeep(); }
    bool UpdateStep() override;
    bool IsMovingAttack() const;  // chance decides; what it has left of its health weighs in
    void PlayEffectEvnet(DisplayAttribute& model, eEffectEvent type);

    eBossState _bossState = eBossState::none;

private:
    void EndWhirlwind();

    std::vector<int> _movingAttackRatio;  // percent, by step
    int _currentEffectKey = -1;
    eEffectEvent _curEffectEvent = eEffectEvent::None;
};

}  // namespace PVE
