// Muzzle flashes, impacts, smoke: copies that wait in pools.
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

    static void SetEffectData(const std::string& json);  // the effect table; read when it is first needed

    void SetUp();  // before each match
    void Update();
    void OnExitWorld();
    void ReleasePool();

    // In seconds; below 0 it plays until it is stopped. Answers its number, -1 if there is none.
    int Spawn(eEventName eventName, const glm::vec3& pos, const glm::quat& rot, float duration,
              const glm::vec3& scale = glm::vec3(1));
    int Spawn(eEventName eventName, const engine::Ref<engine::SceneObject>& parent, float duration,
              const glm::vec3& scale = glm::vec3(1));
    void Despawn(int spawnIndex, bool isImmediate);

private:
    struct Pools;
    std::unique_ptr<Pools> _pools;
};
