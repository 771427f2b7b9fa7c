// What zombies throw. Everybody sees it fly; the client where it hits somebody tells the server.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

#include "client/world/map/trigger_volume.h"

namespace QivData::ZombieInfoTable {
struct Info;
}

// Flies straight on until it meets a player or a wall.
class ABRZombieProjectile : public TriggerVolume {
public:
    HAS_FIELDS(ABRZombieProjectile)

    // Zombieindex: the thrower's row; zombieUID: himself.
    void Init(const glm::vec3& StartPos, const glm::vec3& Dir, float Speed, engine::Handler<> EndCall,
              int Zombieindex, int zombieUID);
    void Damage(engine::SceneObject& obj);
    void OffObj() { EndEvent(); }

    float _Speed = -1;  // units a second
    glm::vec3 _StartPos{0}, _Dir{0};
    engine::Handler<> EndEvent;
    const QivData::ZombieInfoTable::Info* Shooter = nullptr;
    int UID = -1;

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnDeactivated() override { StopCoroutines(); }
    engine::Coroutine Fly();

    engine::CoroutineHandle _Move;
    glm::vec3 before{0};  // where it was when the present step began
    bool _hasHit = false;
};

// Rises, comes down on somebody's place, and explodes there.
class EliteMissileScript : public engine::Component {
public:
    HAS_FIELDS(EliteMissileScript)

    // From stp to enp, drawn towards fwp first and tp then; `time` in seconds.
    void SetCurvInfo(const glm::vec3& stp, const glm::vec3& tp, const glm::vec3& fwp, const glm::vec3& enp,
                     float time);
    void End();

    engine::Handler<> DestroyCallback;

private:
    engine::Coroutine Fly(std::vector<glm::vec3> points, float time);
};
