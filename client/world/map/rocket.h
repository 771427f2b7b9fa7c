// The projectile of a rocket launcher. It explodes when it hits something, or after five seconds.
#pragma once

#include "client/data/tables/trajectory.h"
#include "client/world/map/breakables.h"
#include "engine/physics/casts.h"
#include "engine/render/trail.h"

class Game3rdPlayer;

class QivRoketObject : public QivExplosionObject {
public:
    engine::Ref<engine::Trail> _TrailRenderer;
    float _TrailTime = 0.4f;  // seconds until a point of the trail has faded
    HAS_FIELDS(QivRoketObject)

    // Fires a rocket of the player with this character index. All clients show the rocket, but only the
    // client of that player decides whom the explosion damages.
    static void Launch(int weaponID, int shooterIndex, const glm::vec3& from, const glm::vec3& to);
    // Explodes the player's rocket at this position, because the client of the player who fired it has
    // reported the explosion. On this client, the rocket may have missed its target and still be flying.
    static void ExplodeRocketOf(int shooterIndex, const glm::vec3& position);
    // Selects the colliders on which rockets explode: those of the map and of enemies, but not of teammates.
    static engine::CastFilter Obstacles(int enemyHitBoxes);

    // `onExploded` is called once, after the explosion. `decidesDamage`: whether this client decides whom the
    // explosion damages.
    void Init(int weaponID, engine::Handler<QivRoketObject&> onExploded, int shooterIndex,
              bool decidesDamage);
    void Move(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir);  // along an arc
    void MoveStraight(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir);
    void CompulsionExplosion(const glm::vec3& pos);

private:
    void ResetTrail();
    void FireAt(const glm::vec3& from, const glm::vec3& target, const WEAPONINFO& weapon);
    void Fire(const QivData::Trajectory& trajectory, const glm::vec3& dir);
    engine::Coroutine Fly(QivData::Trajectory trajectory);
    engine::Coroutine ExplodeAfterFuseTime();
    bool ExplodeOnTrajectory(const QivData::Trajectory& trajectory, float startTime, float endTime);
    bool ExplodeOnHit(const glm::vec3& from, const glm::vec3& to);
    void DoExplosion();
    void DamageAndReport(const WEAPONINFO& weapon, const glm::vec3& position) const;

    engine::Handler<QivRoketObject&> _destroyThis;
    engine::Ref<Game3rdPlayer> shooter;
    int weaponItemID = 0;
    bool _doExplosion = false;  // this client decides whom the explosion damages, and hasn't done so yet
};

// A rigid body that moves only when it is pushed.
class QivBulletObject : public engine::Component {
public:
    HAS_FIELDS(QivBulletObject)

    void SetSpeed(float speed) { _speed = speed; }
    void AddForce(const glm::vec3& force);

private:
    void OnCreated() override;

    engine::Ref<engine::RigidBody> _rigidBody;
    float _speed = 1;
};

// Base of the targets on a shooting range.
class QivTarget : public engine::Component {
public:
    bool isdead = false, isShowTarget = false, IsActive = false;
    int WaitTime = 4;
    HAS_FIELDS(QivTarget)

    virtual void StandUp() {}
    virtual void SetLive() {}
    void CallStandUp() { StandUp(), IsActive = true; }
    void CallLive() { SetLive(); }

protected:
    void OnCreated() override;

    glm::vec3 OriginPos{0};
};
