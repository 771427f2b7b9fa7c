// What all zombies have in common: they follow the player whom the server has chosen, attack him, and die
// when the server says so. Each client moves its own copies of them.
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
    enum class OffMeshMethod : int { Teleport, NormalSpeed, Parabola, Curve };  // how zombies cross links
    enum class ZSoundType : int { Die, Attack, Hit, Jump, Spawn, Idle };

    struct ZombieInfomation {
        int ZombieID = -1;   // row in the zombie table
        int Index = -1;      // uid of this zombie
        int NameIndex = -1;  // id of the text with the zombie's name
        int MaxHp = 0, CurHp = 0;
        float MoveSpeed = 0, AttackRange = 0, SerchRange = 0;
        float SplashRange = 0;  // radius of explosions
        float Accelration = 0;
        float AttackNum = 0;          // seconds that an attack takes
        int DamagePerAmmo = 0;        // damage of each hit on a player
        int Shild = 0;                // damage that the shield absorbs
        float RageDamageLimit = 100;  // see CountDamage()
        int ReseultScore = 0;         // set, but never read
        bool isBoss = false, isHaveShiled = false;
        float ShiledTime = 0;  // seconds until the shield disappears; 0: only damage destroys it
        std::map<ZSoundType, std::vector<std::string>> SoundDict;
        std::map<eWeaponClass, float> DamageMult;
    };

    // ---- fields that the model's layout sets ----

    Ref<CollisionDetector> AttackRange;
    OffMeshMethod offtype = OffMeshMethod::NormalSpeed;
    bool Stun_resistance = false;  // hits don't stop the zombie
    bool CanJump = true;
    bool isHaveRun = false;
    float MoveAnimSpeed = 1;
    HAS_FIELDS(AIZombieBase)

    // ---- called by the manager ----

    static constexpr int kUnknownHealth = -1;  // The server hasn't sent the zombie's health.

    void InitZombieInfo(const ZombieInfomation& info);
    virtual void SetState(const std::string& stateName, bool isForeced);
    void SwitchTo(const std::string& state) { SetState(state, true); }
    void QueueState(const std::string& state) { SetState(state, false); }  // starts when the current one ends
    // A player has hit the zombie. `remainingHealth` can be kUnknownHealth.
    virtual void OnHit(int weaponType, int attackerIndex, eHitBoxType hitBoxType, int damage,
                       int remainingHealth);
    // Lets the zombie flinch immediately. It loses health when the server sends the damage.
    void ReactToHit(int attackerIndex);
    virtual void OnChangeTarget() {}
    virtual void ChangeRoomMasterInfo() {}
    void OnChangeRoomMaster();
    virtual void OnDie();

    int Index() const { return _MyInfo.Index; }
    bool IsDead() const { return isDead; }
    Ref<HitBox> GetHitBox(eHitBoxType type) const { return hitManager.GetHitBox(type); }

    int ZombieType = -1;
    int TargetIdx = -1;          // index of the player whom the zombie attacks
    bool TargetChanged = false;  // unused
    float EndTime = -1;          // unused
    ZombieInfomation _MyInfo;

    std::map<int, float> DamageSaver;  // damage by attacker, see CountDamage()

    // ---- states ----

    virtual engine::Coroutine Move();
    virtual engine::Coroutine Move_test();
    virtual engine::Coroutine Idle();
    virtual engine::Coroutine Attack();
    virtual engine::Coroutine Die();
    virtual engine::Coroutine OffMeshControll();

    void PlaySound(ZSoundType type);

protected:
    // Accelerations in metres per second squared. With the first one, zombies start and stop immediately.
    // With the second one, they slow down before they stop.
    static constexpr float kInstantAcceleration = 5e9f, kBrakingAcceleration = 120;

    engine::CoroutineHandle StartState(const std::string& state) override;
    virtual void AddState() {}  // sets the first state and the abilities of this kind of zombie
    virtual glm::vec3 GetShootPos() const;
    virtual void LookTarget();
    void LookAt(const glm::vec3& position);
    virtual engine::Coroutine Hit() { return Flinch(); }
    engine::Coroutine Flinch();
    double FlinchDuration() const;
    void CountDamage(int playerIndex, float damage);
    void LookTarget(const glm::vec3& Pos) { LookAt(Pos); }
    bool CalcTarget(const glm::vec3& Pos) const { return CanSee(Pos); }
    bool CanSee(const glm::vec3& eyePosition) const;
    bool CanAttack(const Game3rdPlayer& player) const;
    float GetAcceleration() const { return kInstantAcceleration; }
    void AddDamageToPlayer(engine::SceneObject& target);

    void OnInit() override;
    void OnAlert() override;
    void OnNormal() override;
    void OnRage() override;
    void OnUpdate() override;

    // ---- players ----

    static Player FindPlayer(int index);
    Player Target() const;  // null if the target is dead or has left
    static glm::vec3 GroundBelow(const Game3rdPlayer& player);
    static bool CanBeHurt(const Game3rdPlayer& player);
    static Player FindOwner(const engine::SceneObject& hitBox);
    static bool IsLocalPlayer(const Game3rdPlayer& player);
    float DistanceTo(const Game3rdPlayer& player) const;
    void DamageLocalPlayerNear(const glm::vec3& explosion);

    // ---- actions that kinds use in their states ----

    bool IsJumping() const { return isOnOffmesh; }
    float AttackSeconds() const { return _MyInfo.AttackNum; }
    void StartIdling();
    void LoseTarget();
    void StartSpecialAttack();
    void StopAndAttack();
    void StartMoving(float speed);
    void StopMoving();
    void ResumeMoving();
    void MoveToTarget(const std::string& animation, float animationSpeed);
    bool IsStuck() const;
    void GoToNearestWayPoint();
    void RestartChaseFromWayPoint();
    engine::Coroutine ChaseUntilInRange(std::string animation);
    void Chase(const Game3rdPlayer& player);
    bool HasReached(const Game3rdPlayer& player) const;
    void Brake();
    engine::Coroutine AttackWithAnimation(std::string animation, float seconds);

    bool isDead = false;
    bool isOnOffmesh = false;  // see IsJumping()
    bool PlayHit = true;       // hits make the zombie flinch

    double _lastHitTime = 0;   // when the zombie has last flinched, in seconds on the real-time clock
    double IdleTime = 0;       // unused
    double NextAnimTime = -1;  // when the idle animation starts again, in seconds on the real-time clock
    engine::CoroutineHandle HitCoroutine;
    HitBoxManager hitManager;

private:
    void ForgetLastZombie();
    void SetUpHitBoxes();
    void SetUpAttack();
    void DisableColliders();
    void RemoveBody() { OnDie(); }
    void FlinchIfDue();
    void WalkOrRunToTarget();
    void StepTowards(const glm::vec3& destination);
    void StartChase();
    void StandStill();
    void RepeatIdleAnimationWhenEnded();
    double PlayIdleAnimation();
    void PlayDeathAnimation();
    engine::Coroutine JumpSolver() { return CrossLinks(); }
    engine::Coroutine CrossLinks();
    engine::Coroutine CrossLink();
    bool IsAtLink() const;
    bool JumpsOverLinks() const { return offtype == OffMeshMethod::NormalSpeed; }
    void TeleportOverLink();
    void AvoidNextLink();
    engine::Coroutine Jump();
    void PrepareJump();
    void LandAt(const glm::vec3& landing);
    std::vector<glm::vec3> JumpCurveTo(const glm::vec3& linkEnd) const;
    engine::Coroutine FlyAlongCurve(std::vector<glm::vec3> curve);
    void MoveToPointOnCurve(const std::vector<glm::vec3>& curve, double curveEndTime);
};

// Receives the events of a zombie's animations. The clips call its methods by name.
class AIZombieAnimkey : public engine::Component {
public:
    engine::Ref<AIZombieBase> MyBase;
    HAS_FIELDS(AIZombieAnimkey)

    void AttackOn();
    void AttackOff();
    void SpecialAttackOn();
    void PlaySound(const std::string& fileName);
};
