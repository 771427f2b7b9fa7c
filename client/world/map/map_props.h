// Doors, machines and trains of a map.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <memory>
#include <vector>

#include "client/world/map/trigger_volume.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/scene_object.h"

// A zone that can be taken.
class CaptureVolume : public TriggerVolume {
public:
    HAS_FIELDS(CaptureVolume)
};

// Swings open for whoever comes near, away from him, and shuts behind him.
class ServiceDoor : public engine::Component {
public:
    float doorOpenAngle = 90, doorClosedAngle = 0;  // degrees
    float speed = 10;
    std::shared_ptr<engine::Sound> openSound, closeSound;
    HAS_FIELDS(ServiceDoor)

    bool doorStatus = false;  // it stands open, or is about to

private:
    void OnTriggerEnter(engine::Collider& other) override { OnTriggerStay(other); }
    void OnTriggerStay(engine::Collider& other) override;
    void OnFrame() override;
    void SetDoor(bool open, float angle);
    void SetSolid(bool isSolid);
    engine::Coroutine MoveDoor(glm::quat goal);

    engine::CoroutineHandle _moving;
    double _lastSeen = 0;  // somebody, in game time
};

// Bars that let somebody through, and close when nobody stands between them.
class Gate : public engine::Component {
public:
    std::shared_ptr<engine::Sound> gateSound;
    std::vector<engine::Ref<engine::SceneObject>> gates;  // the parts that stop him
    HAS_FIELDS(Gate)

private:
    void OnStart() override;
    void OnTriggerEnter(engine::Collider& other) override { OnTriggerStay(other); }
    void OnTriggerStay(engine::Collider& other) override;
    engine::Coroutine Open();
    void SetBars(bool closed);

    std::vector<engine::Ref<engine::BoxCollider>> boxColliders;
    bool _isOpen = false;
    double _begins = 0;    // game time
    double _lastSeen = 0;  // somebody, in game time
};

class LeftDoor : public engine::Component {
public:
    HAS_FIELDS(LeftDoor)
    void SetDoorVector(float amt) { targetValue = Owner().Global().position - glm::vec3(0, 0, amt); }
    glm::vec3 targetValue{0};
};

class RightDoor : public engine::Component {
public:
    HAS_FIELDS(RightDoor)
    void SetDoorVector(float amt) { targetValue = Owner().Global().position + glm::vec3(0, 0, amt); }
    glm::vec3 targetValue{0};
};

// Works for the player who stands there and presses E. The screen says so.
class TicketMachine : public engine::Component {
public:
    std::shared_ptr<engine::Sound> ticketing;
    HAS_FIELDS(TicketMachine)

protected:
    virtual int Prompt() const { return 110656; }
    virtual void Use();

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void OnDeactivated() override { SetZone(false); }
    void OnFrame() override;
    void SetZone(bool isInside);

    bool inZone = false;
};

class VendingMachine : public TicketMachine {
public:
    engine::Ref<engine::SceneObject> sodaPrefab;  // copied for each customer
    std::shared_ptr<engine::Sound> vendingMachine;
    HAS_FIELDS(VendingMachine)

private:
    void OnStart() override;
    int Prompt() const override { return 110657; }
    void Use() override;

    engine::Ref<engine::SceneObject> _can;  // the last one
};

// Takes along whoever gets on, and tells him where he is going.
class Train_PA : public engine::Component {
public:
    std::shared_ptr<engine::Sound> announcement;
    engine::Ref<engine::AudioSource> ambient;  // low while somebody is aboard
    HAS_FIELDS(Train_PA)

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void OnDeactivated() override;

    std::vector<engine::Ref<engine::SceneObject>> _aboard;
};

// Turns for ever: a fan, a radar.
class Script_ObjectRotate_001 : public engine::Component {
public:
    HAS_FIELDS(Script_ObjectRotate_001)

private:
    void OnFrame() override;
};
