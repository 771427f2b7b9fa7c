// A launcher's projectile: it flies until it meets something, and blows up after five seconds at the latest.
#pragma once

#include "client/data/tables/trajectory.h"
#include "client/world/map/breakables.h"
#include "engine/physics/casts.h"
#include "engine/render/trail.h"

class Game3rdPlayer;

class QivRoketObject : public QivExplosionObject {
public:
    engine::Ref<engine::Trail> _TrailRenderer;
    float _TrailTime = 0.4f;
    HAS_FIELDS(QivRoketObject)

    // From the barrel towards a place, for everybody to see; whoever fired it says whom it hurts.
    static void Launch(int weaponID, int Index, const glm::vec3& from, const glm::vec3& to);
    // It burst there, says whoever fired it. On other screens it may have missed what it hit.
    static void End(int Index, const glm::vec3& place);
    // What it bursts on: it flies through mates.
    static engine::CastFilter Obstacles(int enemyHitBoxes);

    // `doExplosion`: this client says whom it hurts. Whoever made it hears once when it is over.
    void Init(int weaponID, engine::Handler<QivRoketObject&> destroyThis, int Index, bool doExplosion);
    void Move(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir);  // in an arc
    void MoveStraight(const glm::vec3& firePos, float moveSpeed, const glm::vec3& dir);
    void CompulsionExplosion(const glm::vec3& pos);

private:
    void Fire(const QivData::Trajectory& flight, const glm::vec3& dir);
    engine::Coroutine Fly(QivData::Trajectory flight);
    bool ExplodeOnHit(const glm::vec3& from, const glm::vec3& to);
    void DoExplosion();

    engine::Handler<QivRoketObject&> _destroyThis;
    engine::Ref<Game3rdPlayer> shooter;
    int weaponItemID = 0;
    bool _doExplosion = false;
};

// A body that only a push moves.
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

// A stand to shoot at; what it does is up to those derived from it.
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
