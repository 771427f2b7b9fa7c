// The bomb while nobody carries it: on the ground, in flight or planted.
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

    void Init();                       // once in each match
    void Hide();                       // while a player carries the bomb, or between rounds
    void Setup(const glm::vec3& pos);  // plants the bomb
    void Drop(const glm::vec3& pos);
    // `isMine`: the local player has thrown the bomb, and must move away before picking it up again.
    void Throw(const glm::vec3& pos, const glm::vec3& velocity, bool isMine);

    // The sound of defusing. Several players can defuse at once: the sound ends when the last one stops.
    void PlayDiffuseSound();
    void StopDiffuseSound();

    bool IsOn() const { return Owner().IsActive(); }  // not hidden
    bool IsPlanted() const { return _c4State == C4State::Placed; }
    bool IsVisible() const;  // in the view of a camera

private:
    enum class eLightColor : int { red, yellow, normal };

    void SetInfo(eLightColor light, const glm::vec3& pos);
    void SetTrigger(bool trigger, float radius);
    void SetLayer(const char* name);
    void StopFlying();
    void StopPickupDelay() { Counter.Stop(); }
    void SetPickupAllowed(bool isAllowed) { waitForDropedTime = isAllowed; }
    bool IsPickupAllowed() const { return waitForDropedTime; }
    engine::Coroutine EnablePickupAfterDrop();
    engine::Coroutine EnablePickupAfterThrow();
    bool IsThrowerNearby() const;

    void OnTriggerEnter(engine::Collider& other) override;
    void OnCollisionEnter(engine::Collider& other) override;

    engine::Ref<engine::SphereCollider> _collider;
    engine::Ref<QivModelObject> _c4Obj;  // the visible model
    engine::Ref<SoundObject> _diffuseSound;
    engine::CoroutineHandle Counter;  // the delay until the bomb can be picked up
    bool waitForDropedTime = false;   // true when the delay is over
    bool _isMine = false;             // the local player has thrown the bomb
    int _diffuserCount = 0;           // players who are defusing
    C4State _c4State = C4State::None;
};

// A zone of the map where the bomb can be planted. A zone with a 2 in its name belongs to bomb site B.
class C4Direction : public engine::Component {
public:
    int BombSite = 1;  // an eBombSite: 1 is site A
    HAS_FIELDS(C4Direction)

private:
    void OnCreated() override;
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
};
