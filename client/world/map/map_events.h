// Events of a map, such as a moving crane. The player triggers an event with a button, or a script of the
// match does. Messages refer to an event by its number.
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
    int state = 0;  // 0 at the start of a match; each event has its own meaning for other values
    bool CanUseOnlyOne = false;
    HAS_FIELDS(QivTriggeredEvent)

    virtual bool DoEvent() { return false; }          // returns whether the other clients need the new state
    virtual void ApplyState(int /*newState*/) {}      // the event was triggered on another client
    virtual bool IsPossible() const { return true; }  // if false, the player can't use the event's button
};

// Blows up barrels.
class ExplosionEvent : public QivTriggeredEvent {
public:
    std::vector<engine::Ref<QivExplosionObject>> Bombs;
    HAS_FIELDS(ExplosionEvent)

    bool DoEvent() override;  // returns false, because each barrel tells the other clients itself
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

// Moves a crane up or down, in turn.
class CrainEvent : public QivTriggeredEvent {
public:
    engine::Ref<engine::Animator> TargetAnimator;
    std::shared_ptr<engine::Sound> sound;
    bool isDown = true;
    HAS_FIELDS(CrainEvent)

    bool DoEvent() override;
    void ApplyState(int newState) override;

private:
    engine::CoroutineHandle doAnimation;  // runs while the crane moves
};

// A button on the map. To use the button, the player stands in its trigger, looks at it and presses E.
class QivButtonTrigger : public engine::Component {
public:
    engine::Ref<engine::SceneObject> SeeObject;  // the object that the player has to look at
    engine::Ref<QivTriggeredEvent> Event;
    int Message = -1;  // the text that tells the player how to use the button; -1 for none
    bool isImmediateEvent = false;
    float progressTime = 0;
    HAS_FIELDS(QivButtonTrigger)

    virtual void DoAction();

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    bool IsLookedAt() const;
    engine::Coroutine Check() { return OfferWhileNear(); }
    engine::Coroutine OfferWhileNear();
    bool OfferAndCheckPress();
    bool CanBeUsed() const;
    bool ConsumePress();
    bool ConsumeTriggeringPress();

    bool isDoAction = false;   // the player holds the key down
    bool isOnTrigger = false;  // the local player stands in the trigger
};
