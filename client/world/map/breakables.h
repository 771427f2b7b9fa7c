// Things of a map that can be pushed, broken and blown up.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/world/models/qiv_model_object.h"
#include "engine/audio/audio_source.h"
#include "engine/physics/rigid_body.h"

struct WEAPONINFO;

class QivWorldObject : public engine::Component {
public:
    int _objcetId = 0;
    HAS_FIELDS(QivWorldObject)

    virtual void AddForce(const glm::vec3& vel);

protected:
    void OnCreated() override;

    engine::Ref<engine::RigidBody> _rigid;
    glm::vec3 _vellocity{0};
};

class QivBreakableObject : public QivWorldObject {
public:
    float Heavy = 1;           // taken from each push
    bool isBreakable = false;  // else it is only pushed
    float Health = 50;
    engine::Ref<engine::AudioSource> MyAudioSource;
    std::vector<engine::Ref<engine::AudioSource>> PlayList;  // one of their sounds is heard when it breaks
    HAS_FIELDS(QivBreakableObject)

    virtual void GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir);
    virtual void Breake();
    static float GetDamage(int weaponClass);
    // Hits all that a blast there reaches: on the client that also says whom it hurts.
    static void ApplyExplosion(const WEAPONINFO& weapon, const glm::vec3& place);

    // Those of a map have numbers, the same for everybody.
    static engine::Ref<QivBreakableObject> FindIntact(int number);  // none if it is broken
    static void HideBroken(int number);                             // it broke before this player came

protected:
    virtual void PlaySound();
    bool ApplyHit(const WEAPONINFO& info, const glm::vec3& AttackDir);  // whether it broke
    void RemoveForAll();                                                // for the others, too
};

class QivExplosionObject : public QivBreakableObject {
public:
    bool UseTimeer = false;  // a hit that doesn't break it lights its fuse
    float CountTime = 5;
    float HPDownInOneCount = 2;
    engine::Ref<engine::SceneObject> FireParticle;
    HAS_FIELDS(QivExplosionObject)

    void GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) override;
    void Breake() override;

    // The players whom an explosion there hurts, by character index. Walls keep it off.
    static std::vector<std::int16_t> CheckBoom(const WEAPONINFO& weaponinfo, const glm::vec3& vPos);
    static void Explosion(const glm::vec3& explosionPos);  // to be seen and heard

private:
    void PlaySound() override;
    engine::Coroutine Burn();

    bool isStartCount = false;
};

// Gives each of a map's breakables a name of its own.
class WorldBreakableObjecList : public engine::Component {
public:
    std::vector<engine::Ref<QivBreakableObject>> BreakableObject;
    HAS_FIELDS(WorldBreakableObjecList)

private:
    void OnCreated() override;
};
