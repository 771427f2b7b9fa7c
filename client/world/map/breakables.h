// Objects of a map that can be pushed, broken and blown up.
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
    glm::vec3 _vellocity{0};  // the last force that pushed the object
};

class QivBreakableObject : public QivWorldObject {
public:
    float Heavy = 1;           // subtracted from the force of each push
    bool isBreakable = false;  // if false, hits only push the object
    float Health = 50;
    engine::Ref<engine::AudioSource> MyAudioSource;
    // A random one of these sounds plays when the object breaks.
    std::vector<engine::Ref<engine::AudioSource>> PlayList;
    HAS_FIELDS(QivBreakableObject)

    // `AttackDir` is the direction of the attack, but for grenades the position of the explosion.
    virtual void GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir);
    virtual void Breake();
    static float GetDamage(int weaponClass);
    // Hits all breakable objects of the map that an explosion reaches. Only the client that reports the
    // explosion's victims calls this function; the other clients receive a message for each object that
    // broke.
    static void ApplyExplosion(const WEAPONINFO& weapon, const glm::vec3& explosion);

    // The breakable objects of a map are numbered in the same order on all clients.
    static engine::Ref<QivBreakableObject> FindIntact(int number);  // null if the object is broken
    static void HideBroken(int number);  // for objects that broke before this player joined the match

protected:
    virtual void PlaySound();
    // `directionOrExplosion` is the direction of the attack, but for grenades the position of the explosion.
    bool ApplyHit(const WEAPONINFO& weapon, const glm::vec3& directionOrExplosion);
    void RemoveForEveryone();  // hides the object, and lets the other clients break it

private:
    void PushAwayFrom(const glm::vec3& explosion, float force);
    void Push(const glm::vec3& direction, float force);
    bool TakeDamage(float damage);
};

class QivExplosionObject : public QivBreakableObject {
public:
    bool UseTimeer = false;      // a hit that doesn't break the object lights its fuse
    float CountTime = 5;         // seconds that the fuse burns before the explosion
    float HPDownInOneCount = 2;  // health that the object loses in each second while the fuse burns
    engine::Ref<engine::SceneObject> FireParticle;
    HAS_FIELDS(QivExplosionObject)

    void GetHit(const WEAPONINFO& info, const glm::vec3& AttackDir) override;
    void Breake() override;

    // Returns the character indices of the players whom an explosion damages. Players behind a wall are safe.
    static std::vector<std::int16_t> CheckBoom(const WEAPONINFO& weaponinfo, const glm::vec3& vPos);
    static void Explosion(const glm::vec3& explosionPos);  // shows and plays an explosion without damage

private:
    void PlaySound() override;
    void ShowFire();
    engine::Coroutine BurnFuse();

    bool isStartCount = false;  // whether the fuse burns
};

// Gives each breakable object of a map a name of its own, by appending its index.
class WorldBreakableObjecList : public engine::Component {
public:
    std::vector<engine::Ref<QivBreakableObject>> BreakableObject;
    HAS_FIELDS(WorldBreakableObjecList)

private:
    void OnCreated() override;
};
