// Plays visual effects such as muzzle flashes, impacts and smoke. Their objects are made before a match and
// reused.
//
//     const int smoke = Define::EffectManager().Spawn(eEventName::Smoke, position, rotation, 20);
//     Define::EffectManager().Despawn(smoke, false);  // ends it before the 20 seconds are over
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>

#include "engine/scene/scene_object.h"

enum class eEventName : int {
    C4Explosion,
    DirtMark1,
    DirtMark2,
    DirtMark3,
    BulletMark1,
    BulletMark2,
    BulletMark3,
    BloodMark1,
    BloodMark2,
    WoodMark1,
    WoodMark2,
    WoodMark3,
    MeleeMark1,
    PVMuzzle_Target,
    GVMuzzle_Target,
    BulletTracer,
    GrenadeExplosion,
    Smoke,
    ConcreteImpact,
    MetalImpact,
    WoodImpact,
    BloodImpact,
    FlashBangExplosion,
    Shell_Target,
    VeconBlue001_Target,
    VeconRed001_Target,
    VeconBlue002_Target,
    VeconRed002_Target,
    Zombie_BloodImpact,
    Zombie_BloodMark1,
    Zombie_BloodMark2,
    RandomboxIndicator,
    RandomboxOpen,
    PVHeal_Target,
    GVHeal_Target,
    Elite_Whirlwind_start,
    Elite_Whirlwind_play,
    Elite_Whirlwind_stop,
    Max
};

class EffectManager : public engine::Object {
public:
    EffectManager();
    ~EffectManager() override;

    static void SetEffectData(const std::string& json);  // the effect table as JSON, read by SetUp

    void SetUp();        // creates the pools; called before each match
    void Update();       // called in each frame
    void OnExitWorld();  // stops all effects
    void ReleasePool();  // destroys the pools

    // The first function plays an effect at a position, the second one attaches an effect to an object, for
    // example a weapon. `duration` is in seconds; an effect with a negative duration plays until Despawn() is
    // called. Returns the effect's id for Despawn(), or -1 if no effect was started.
    int Spawn(eEventName effectName, const glm::vec3& pos, const glm::quat& rot, float duration,
              const glm::vec3& scale = glm::vec3(1));
    int Spawn(eEventName effectName, const engine::Ref<engine::SceneObject>& parent, float duration,
              const glm::vec3& scale = glm::vec3(1));
    void Despawn(int effectId, bool isImmediate);  // if not immediate, the effect's last particles fade out

private:
    struct Pools;
    std::unique_ptr<Pools> _pools;
};
