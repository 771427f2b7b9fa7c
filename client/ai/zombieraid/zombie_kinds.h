// The kinds of zombie. A model carries the component of its kind.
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

// Charges whoever becomes its target.
class ABRHulkZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRHulkZombie)
    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack();
    void OnChangeTarget() override;

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;
};

// Can't be hurt while it strikes, and turns on whoever tries.
class ABRGhostZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRGhostZombie)
    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack();
    void OnHit(int weaponType, int PlayerUID, eHitBoxType hitNode, int Damage, int RemainHP) override;

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;
    void LookTarget() override;
    void OnNormal() override;
    void OnRage() override;

private:
    int MultiAttIdx = -1;  // the player it strikes back at
};

// Throws things, at the more players the weaker it gets.
class ABRHostZombie : public AIZombieBase {
public:
    engine::Ref<engine::SceneObject> Projectile;  // copied for each throw; none: it only strikes
    HAS_FIELDS(ABRHostZombie)
    engine::Coroutine Attack() override;

protected:
    void AddState() override;

private:
    void Throw();
};

// Whirls through players, and for each tenth of its health that it has lost raises a shield and fires
// missiles.
class ABREliteZombie : public AIZombieBase {
public:
    Ref<CollisionDetector> SpecialAttackRange;
    Ref<engine::SceneObject> ShieldEffect;
    Ref<engine::SceneObject> Missile;  // copied for each one fired; none: it only threatens
    float SpecialAttackTime = 5;       // of the whirl, in steps of 0.01
    int SpecialAttackDamage = 8;
    float SpinSpeed = 5;
    HAS_FIELDS(ABREliteZombie)

    engine::Coroutine Attack() override;
    engine::Coroutine SpecialAttack();
    engine::Coroutine SpecialAttackDo();
    engine::Coroutine MissileShootReady();
    void OnHit(int weaponType, int PlayerUID, eHitBoxType hitNode, int Damage, int remain) override;
    void OnChangeTarget() override;

    int ShieldHP = 0;
    int iShooted = 0;  // volleys

protected:
    engine::CoroutineHandle StartState(const std::string& state) override;
    void AddState() override;

private:
    void SpecialAttack_AddDamageToPlayer(engine::SceneObject& target);
    void Setshield();
    void DropShield();
    engine::Coroutine ShiledCalc();
    void FireMissile(const glm::vec3& pos);
    int VolleysDue() const;

    engine::CoroutineHandle ShiledTimeCalcer;
    static constexpr float MaxHight = 30;  // of its missiles
};

// Runs to where its target stood, and blows itself up.
class ABRRedZacoZombie : public AIZombieBase {
public:
    HAS_FIELDS(ABRRedZacoZombie)
    engine::Coroutine Attack() override;
    engine::Coroutine Die() override;

protected:
    void AddState() override;
    void OnRage() override;

private:
    std::optional<glm::vec3> ExplosionPos;  // none: it has not chosen yet
};

// Come in threes: a leader, and one at each side.
class ABRSamZacoZombie : public AIZombieBase {
public:
    using Group = std::vector<Ref<ABRSamZacoZombie>>;
    HAS_FIELDS(ABRSamZacoZombie)

    static std::map<int, Group>& Groups();  // members by their leader's number

    engine::Coroutine Move() override;
    engine::Coroutine Attack() override;
    engine::Coroutine Die() override;
    void OnDie() override;
    void SetLeader(int idx);  // joins its group, if there is one
    void StartGroup();        // a new one

    bool IsLeader = false;
    int MasterIDX = -1;  // its leader's number, a leader's own; -1 without a group
    int LeftRight = 0;   // a member's side: 1 or 2
    bool IsRageMode = true;

protected:
    void AddState() override;
    void OnInit() override;
    void OnAlert() override;
    glm::vec3 GetShootPos() const override;

private:
    Ref<AIZombieBase> Leader() const;  // none for one that leads, or is alone
    void KeepFormation();
    void LeaveGroup();
};
