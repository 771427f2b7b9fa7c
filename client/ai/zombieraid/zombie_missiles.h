// Things that zombies throw. Each client shows them, and only the client that decides about a hit reports it
// to the server.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

#include "client/world/map/trigger_volume.h"

namespace QivData::ZombieInfoTable {
struct Info;
}

void ShowZombieExplosion(const glm::vec3& position);

// Flies in a straight line until it hits a player or a wall.
class ABRZombieProjectile : public TriggerVolume {
public:
    HAS_FIELDS(ABRZombieProjectile)
    static constexpr int kReportsNoHit = -1;

    // `zombieTableRow` is the row of the thrower's kind in the zombie table, or kReportsNoHit if another client
    // reports the hit. `zombieUID` is the uid of the zombie that throws.
    void Init(const glm::vec3& StartPos, const glm::vec3& Dir, float Speed, engine::Handler<> onHit,
              int zombieTableRow, int zombieUID);
    void Damage(engine::SceneObject& obj) { OnHit(obj); }
    void OffObj() { EndEvent(); }

    float _Speed = -1;  // metres per second
    glm::vec3 _StartPos{0}, _Dir{0};
    engine::Handler<> EndEvent;  // called when the projectile has hit something
    // The table's row for the zombie that has thrown the projectile, or null if another client reports the
    // hit.
    const QivData::ZombieInfoTable::Info* Shooter = nullptr;
    int UID = -1;  // the id of the zombie that has thrown the projectile

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnDeactivated() override { StopCoroutines(); }
    void Launch(const glm::vec3& start, const glm::vec3& direction, float speed);
    void PlaceAtStart();
    void OnHit(engine::SceneObject& hitObject);
    bool ReportsHits() const { return Shooter != nullptr; }
    engine::Coroutine Fly();
    void MoveOneStep(const glm::vec3& direction);

    engine::CoroutineHandle _Move;
    glm::vec3 before{0};   // the position before the current frame's movement
    bool _hasHit = false;  // a projectile hits only once
};

// Rises, comes down on a player's position, and explodes there.
class EliteMissileScript : public engine::Component {
public:
    HAS_FIELDS(EliteMissileScript)

    void Launch(const glm::vec3& start, const glm::vec3& destination, float height, float flightTime);
    void SetCurvInfo(const glm::vec3& start, const glm::vec3& aboveDestination, const glm::vec3& aboveStart,
                     const glm::vec3& destination, float flightTime);
    void End();

    engine::Handler<> DestroyCallback;

private:
    engine::Coroutine Fly(std::vector<glm::vec3> fromEndToStart, float flightTime);
};
