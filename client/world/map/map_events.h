// What happens in a map when a button is pressed or a script says so; each has its number in the map.
#pragma once

#include <memory>
#include <vector>

#include "client/world/map/breakables.h"

namespace engine {
class Particles;
class Sound;
}  // namespace engine

class QivTriggeredEvent : public engine::Component {
public:
    int ObjectNumber = 0;
    int state = 0;  // as at first
    bool CanUseOnlyOne = false;
    HAS_FIELDS(QivTriggeredEvent)

    virtual bool DoEvent() { return false; }          // answers whether the others have to hear of it
    virtual void ApplyState(int /*newState*/) {}      // the others see it in this state
    virtual bool IsPossible() const { return true; }  // else its button offers nothing
};

class ExplosionEvent : public QivTriggeredEvent {
public:
    std::vector<engine::Ref<QivExplosionObject>> Bombs;
    HAS_FIELDS(ExplosionEvent)

    bool DoEvent() override;  // each barrel tells of itself
    bool IsPossible() const override;
};

class ExplosionWallEvent : public QivTriggeredEvent {
public:
    engine::Ref<engine::SceneObject> NormalWall, BreakedWall, C4Model, SmokeEffect;
    float SMOKE_TIME = 3;
    HAS_FIELDS(ExplosionWallEvent)

    bool DoEvent() override {
        state = 1;
        return false;
    }

private:
    void OnCreated() override;
};

// A crane goes up and down by turns.
class CrainEvent : public QivTriggeredEvent {
public:
    engine::Ref<engine::Animator> TargetAnimator;
    std::shared_ptr<engine::Sound> sound;
    bool isDown = true;
    HAS_FIELDS(CrainEvent)

    bool DoEvent() override;
    void ApplyState(int newState) override;

private:
    engine::CoroutineHandle doAnimation;
};

// Works for whoever stands in its zone, looks at it and presses E.
class QivButtonTrigger : public engine::Component {
public:
    engine::Ref<engine::SceneObject> SeeObject;
    engine::Ref<QivTriggeredEvent> Event;
    int Message = -1;
    bool isImmediateEvent = false;
    float progressTime = 0;
    HAS_FIELDS(QivButtonTrigger)

    virtual void DoAction();

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    engine::Coroutine Check();

    bool isDoAction = false, isOnTrigger = false;
};
