// The bomb, wherever nobody carries it: on the ground, in flight, or planted and ticking.
#pragma once

#include <glm/vec3.hpp>

#include "engine/scene/scene_object.h"

namespace engine {
class SphereCollider;
}
class QivModelObject;
class SoundObject;

class C4Script : public engine::Component {
public:
    enum class C4State : int { None, Drop, Throw, Placed };

    void Init();  // once a match
    void Hide();
    void Setup(const glm::vec3& pos);  // planted
    void Drop(const glm::vec3& pos);
    // `isMine`: the local player has thrown it away, and doesn't get it back before he has left it.
    void Throw(const glm::vec3& pos, const glm::vec3& velocity, bool isMine);

    // It can be heard for as long as somebody works on it.
    void PlayDiffuseSound();
    void StopDiffuseSound();

    bool IsOn() const { return Owner().IsActive(); }
    bool IsPlanted() const { return _c4State == C4State::Placed; }
    bool IsVisible() const;  // to any camera

private:
    enum class eLightColor : int { red, yellow, normal };

    void SetInfo(eLightColor type, const glm::vec3& pos);
    void SetTrigger(bool trigger, float radius);
    void SetLayer(const char* name);
    void StopFlying();
    engine::Coroutine EnablePickupAfterDrop();   // to be picked up, after a moment
    engine::Coroutine EnablePickupAfterThrow();  // the same, after it last hit something
    bool IsThrowerNearby() const;

    void OnTriggerEnter(engine::Collider& other) override;
    void OnCollisionEnter(engine::Collider& other) override;

    engine::Ref<engine::SphereCollider> _collider;
    engine::Ref<QivModelObject> _c4Obj;
    engine::Ref<SoundObject> _diffuseSound;
    engine::CoroutineHandle Counter;
    bool waitForDropedTime = false;  // it can be picked up
    bool _isMine = false;
    int _diffuserCount = 0;
    C4State _c4State = C4State::None;
};

// Where the bomb can be planted: a zone of the map, site 2 if its name says so.
class C4Direction : public engine::Component {
public:
    int BombSite = 1;
    HAS_FIELDS(C4Direction)

private:
    void OnCreated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
};
