// What all zombies of the raid have in common: they go for the player whom the server has chosen, strike him,
// flinch, and fall when the server says so. Each client moves its own copies of them.
#pragma once

#include <map>
#include <vector>

#include "client/ai/zombieraid/ai_enemy_controller.h"
#include "client/net/protocol/weapon_types.h"
#include "client/player/hit_box.h"

class CollisionDetector;
class Game3rdPlayer;

class AIZombieBase : public AIEnemyController {
public:
    using Player = engine::Ref<Game3rdPlayer>;
    enum class OffMeshMethod : int { Teleport, NormalSpeed, Parabola, Curve };  // how it crosses a link
    enum class ZSoundType : int { Die, Attack, Hit, Jump, Spawn, Idle };

    struct ZombieInfomation {
        int ZombieID = -1;  // its row
        int Index = -1;     // its own number
        int NameIndex = -1;
        int MaxHp = 0, CurHp = 0;
        float MoveSpeed = 0, AttackRange = 0, SerchRange = 0;
        float SplashRange = 0;  // of what explodes
        float Accelration = 0;
        float AttackNum = 0;  // seconds that a blow takes
        int DamagePerAmmo = 0;
        int Shild = 0;
        float RageDamageLimit = 100;
        int ReseultScore = 0;
        bool isBoss = false, isHaveShiled = false;
        float ShiledTime = 0;  // 0: until it is broken
        std::map<ZSoundType, std::vector<std::string>> SoundDict;
        std::map<eWeaponClass, float> DamageMult;
    };

    // ---- set on the model ----

    Ref<CollisionDetector> AttackRange;
    OffMeshMethod offtype = OffMeshMethod::NormalSpeed;
    bool Stun_resistance = false;  // a hit doesn't stop it
    bool CanJump = true;
    bool isHaveRun = false;
    float MoveAnimSpeed = 1;
    HAS_FIELDS(AIZombieBase)

    // ---- the manager calls these ----

    void InitZombieInfo(const ZombieInfomation& info);
    virtual void SetState(const std::string& stateName, bool isForeced);
    virtual void OnHit(int weaponType, int PlayerUID, eHitBoxType hitNode, int Damage, int RemainHP);
    virtual void OnChangeTarget() {}
    virtual void ChangeRoomMasterInfo() {}
    void OnChangeRoomMaster();
    virtual void OnDie();  // it has lain there long enough

    int Index() const { return _MyInfo.Index; }
    bool IsDead() const { return isDead; }
    Ref<HitBox> GetHitBox(eHitBoxType type) const { return hitManager.GetHitBox(type); }

    int ZombieType = -1;
    int TargetIdx = -1;          // a player's index
    bool TargetChanged = false;  // this and the next serve no kind so far
    float EndTime = -1;
    ZombieInfomation _MyInfo;
    std::map<int, float> DamageSaver;  // by attacker, until one of them has reached the limit

    // ---- states ----

    virtual engine::Coroutine Move();
    virtual engine::Coroutine Move_test();
    virtual engine::Coroutine Idle();
    virtual engine::Coroutine Attack();
    virtual engine::Coroutine Die();
    virtual engine::Coroutine OffMeshControll();  // for kinds that cross links in a way of their own

    void PlaySound(ZSoundType type);

protected:
    static constexpr float kInstantAcceleration = 5e9f, kBrakingAcceleration = 120;  // accelerations

    engine::CoroutineHandle StartState(const std::string& state) override;
    virtual void AddState() {}  // each kind says here how it begins
    virtual glm::vec3 GetShootPos() const;
    virtual void LookTarget();
    virtual engine::Coroutine Hit();
    void LookTarget(const glm::vec3& Pos);
    bool CalcTarget(const glm::vec3& Pos) const;  // nothing stands between
    float GetAcceleration() const { return kInstantAcceleration; }
    void AddDamageToPlayer(engine::SceneObject& target);

    void OnInit() override;
    void OnAlert() override;
    void OnNormal() override;
    void OnRage() override;
    void OnUpdate() override;

    // ---- for the kinds ----

    static Player FindPlayer(int index);
    Player Target() const;  // none while he is dead or gone
    static glm::vec3 FloorOf(const Game3rdPlayer& player);
    static bool CanBeHurt(const Game3rdPlayer& player);
    static Player OwnerOf(const engine::SceneObject& hitBox);
    static bool IsLocalPlayer(const Game3rdPlayer& player);  // the local player's own
    float DistanceTo(const Game3rdPlayer& player) const;
    void GoIdle();
    void StopMoving();    // it strikes, throws or readies itself on the spot
    void ResumeMoving();  // and is free again
    void Walk(const std::string& animation, float speed);
    bool IsStuck() const;
    void GoToNearestPoint();
    bool Chase(const Game3rdPlayer& player);  // whether he is within reach
    engine::Coroutine Strike(std::string animation, float seconds);
    void DamageLocalPlayerNear(const glm::vec3& place);  // the local player, by an explosion there

    bool isDead = false, isOnOffmesh = false, PlayHit = true;
    double NextAnimTime = -1, IdleTime = 0, _lastHitTime = 0;  // on the real-time clock
    engine::CoroutineHandle HitCoroutine;
    HitBoxManager hitManager;

private:
    engine::Coroutine JumpSolver();
    engine::Coroutine Jump();
};

// Sits beside a zombie's animator; its clips call these by name.
class AIZombieAnimkey : public engine::Component {
public:
    engine::Ref<AIZombieBase> MyBase;
    HAS_FIELDS(AIZombieAnimkey)

    void AttackOn();
    void AttackOff();
    void SpecialAttackOn();
    void PlaySound(const std::string& fileName);
};
