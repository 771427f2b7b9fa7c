// The kinds of zombies. The model of each kind has the component of that kind.
#pragma once

#include <optional>

#include "client/ai/zombieraid/ai_zombie_base.h"

class ABRNormalZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRNormalZombie)
    engine::Coroutine Attack() override;

protected:
    void AddState() override;
};

// Runs at double speed to each new target, and hits it.
class ABRHulkZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRHulkZombie)
    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack() { return Charge(); }
    void OnChangeTarget() override;

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;

private:
    engine::Coroutine Charge();
    engine::Coroutine StopAndStrike();
};

// Is invulnerable while it attacks, and hits back at whoever shoots at it then.
class ABRGhostZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRGhostZombie)
    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack() { return HitBack(); }
    void OnHit(int weaponType, int attackerIndex, eHitBoxType hitBoxType, int damage,
               int remainingHealth) override;

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;
    void LookTarget() override;
    void OnNormal() override;
    void OnRage() override;

private:
    engine::Coroutine HitBack();
    engine::Coroutine StrikeShooter();
    void TurnToShooter();

    int MultiAttIdx = -1;  // index of the player whom the zombie hits back at
};

// Throws projectiles. The less health it has, the more players it throws them at.
class ABRHostZombie : public AIZombieBase {
public:
    engine::Ref<engine::SceneObject> Projectile;  // copied for each throw
    HAS_FIELDS(ABRHostZombie)
    engine::Coroutine Attack() override;

protected:
    void AddState() override;

private:
    void ThrowProjectiles();
    void ThrowProjectileAt(const Game3rdPlayer& player);
    std::vector<Player> ChooseTargets(const Player& mainTarget) const;
};

// Attacks by spinning through the players. Each time it has lost a tenth of its health, it raises a shield
// and fires missiles.
class ABREliteZombie : public AIZombieBase {
public:
    Ref<CollisionDetector> SpecialAttackRange;
    Ref<engine::SceneObject> ShieldEffect;
    Ref<engine::SceneObject> Missile;  // copied for each missile
    float SpecialAttackTime = 5;       // seconds that the zombie spins
    int SpecialAttackDamage = 8;
    float SpinSpeed = 5;  // speed of the animation
    HAS_FIELDS(ABREliteZombie)

    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack() { return WalkToTargetAndSpin(); }
    engine::Coroutine SpecialAttackDo() { return Spin(); }
    engine::Coroutine MissileShootReady() { return AimAndFireVolley(); }
    void OnHit(int weaponType, int attackerIndex, eHitBoxType hitBoxType, int damage,
               int remainingHealth) override;
    void OnChangeTarget() override;

    int ShieldHP = 0;  // damage that the shield still absorbs
    int iShooted = 0;  // volleys of missiles that the zombie has begun

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;

private:
    engine::Coroutine WalkToTargetAndSpin();
    void StartSpinning();
    engine::Coroutine Spin();
    engine::Coroutine AimAndFireVolley();
    void FollowWhileSpinning(const Game3rdPlayer& player);
    void SpecialAttack_AddDamageToPlayer(engine::SceneObject& target);
    void Setshield() { RaiseShield(); }
    void RaiseShield();
    void RemoveShield();
    engine::Coroutine ShiledCalc();
    void FireVolley(const std::vector<glm::vec3>& targets);
    void FireMissile(const glm::vec3& target);
    void WalkOn();
    void StartMissileVolleyIfDue();
    bool IsVolleyDue() const;

    engine::CoroutineHandle ShiledTimeCalcer;
    static constexpr float MaxHight = 30;  // height to which missiles rise
};

// Runs to where its target stood when it came into attack range, and blows itself up there.
class ABRRedZacoZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRRedZacoZombie)
    engine::Coroutine Attack() override;
    engine::Coroutine Die() override;

protected:
    void AddState() override;
    void OnRage() override;

private:
    bool ChooseExplosionPosition(const Game3rdPlayer& target);
    void RunToExplosion();

    std::optional<glm::vec3> ExplosionPos;  // empty until the zombie has chosen a position
};

// Comes in groups of three: a leader with one follower at each side.
class ABRSamZacoZombie : public AIZombieBase {
public:
    using Group = std::vector<Ref<ABRSamZacoZombie>>;
    HAS_FIELDS(ABRSamZacoZombie)

    static std::map<int, Group>& Groups();  // the followers in each group, by the uid of its leader

    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine Die() override;
    void OnDie() override;
    void SetLeader(int leaderUid);
    void StartGroup();

    bool IsLeader = false;
    int MasterIDX = -1;  // uid of the group's leader; -1 without a group
    int LeftRight = 0;   // the side of the leader on which a follower walks, a value of Side
    bool IsRageMode = true;

protected:
    void AddState() override;
    void OnInit() override;
    void OnAlert() override;
    glm::vec3 GetShootPos() const override;

private:
    enum Side : int { kNoSide, kLeft, kRight };

    Ref<AIZombieBase> Leader() const;  // null for leaders, and for zombies without a group
    int ChooseSide(const Group& followers) const;
    float AttackDuration() const;
    void FollowLeader();
    void LetFollowersWalk();
    void LetFollowersAttack(const Game3rdPlayer& target);
    void LeaveGroup();
    static void AppointNewLeader(const Group& followers);
};
