// Doors, machines and trains of a map.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <memory>
#include <vector>

#include "client/world/map/trigger_volume.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/scene_object.h"

// A zone that a team can capture.
class CaptureVolume : public TriggerVolume {
public:
    HAS_FIELDS(CaptureVolume)
};

// A door that swings open, away from the character who comes near, and closes when nobody is near any more.
class ServiceDoor : public engine::Component {
public:
    float doorOpenAngle = 90, doorClosedAngle = 0;  // degrees
    // How fast the door rotates. In each frame, the door rotates by the remaining angle times `speed` times
    // the frame's seconds, so the rotation slows down towards the end.
    float speed = 10;
    std::shared_ptr<engine::Sound> openSound, closeSound;
    HAS_FIELDS(ServiceDoor)

    bool doorStatus = false;  // whether the door is open or opening

private:
    void OnTriggerEnter(engine::Collider& other) override { OnTriggerStay(other); }
    void OnTriggerStay(engine::Collider& other) override;
    void OnFrame() override;
    void SetDoor(bool open, float angle);
    void SetSolid(bool isSolid);
    engine::Coroutine MoveDoor(glm::quat targetRotation);

    engine::CoroutineHandle _movement;
    double _lastVisitTime = 0;  // game time at which a character was near the door
};

// A turnstile that lets characters through, and closes when nobody stands in it.
class Gate : public engine::Component {
public:
    std::shared_ptr<engine::Sound> gateSound;
    // The rotating arms. The first collider below each arm blocks the way.
    std::vector<engine::Ref<engine::SceneObject>> gates;
    HAS_FIELDS(Gate)

private:
    void OnStart() override;
    void OnTriggerEnter(engine::Collider& other) override { OnTriggerStay(other); }
    void OnTriggerStay(engine::Collider& other) override;
    engine::Coroutine Open();
    engine::Coroutine RotateToNextArm();
    bool IsOccupied() const;
    void RotateArms(float angle);
    void SetCollidersEnabled(bool isClosed);

    static constexpr float kAngleBetweenArms = 120;  // degrees
    static constexpr float kSpeed = 300;             // degrees per second

    std::vector<engine::Ref<engine::BoxCollider>> boxColliders;  // colliders of the arms
    bool _isOpen = false;
    double _startTime = 0;      // game time at which the gate starts to react to characters
    double _lastVisitTime = 0;  // game time at which a character was in the gate
};

class LeftDoor : public engine::Component {
public:
    HAS_FIELDS(LeftDoor)
    void SetDoorVector(float amt) { targetValue = Owner().WorldPose().position - glm::vec3(0, 0, amt); }
    glm::vec3 targetValue{0};
};

class RightDoor : public engine::Component {
public:
    HAS_FIELDS(RightDoor)
    void SetDoorVector(float amt) { targetValue = Owner().WorldPose().position + glm::vec3(0, 0, amt); }
    glm::vec3 targetValue{0};
};

// A machine that the local player can use while he stands next to it. A prompt on the screen tells him how.
class TicketMachine : public engine::Component {
public:
    std::shared_ptr<engine::Sound> ticketing;
    HAS_FIELDS(TicketMachine)

protected:
    virtual int Prompt() const;  // the text of the prompt
    virtual void Use();

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void OnDeactivated() override { SetInZone(false); }
    void OnFrame() override;
    void SetInZone(bool isInside);

    bool inZone = false;  // the local player stands next to the machine
};

class VendingMachine : public TicketMachine {
public:
    engine::Ref<engine::SceneObject> sodaPrefab;  // the can that appears with each use
    std::shared_ptr<engine::Sound> vendingMachine;
    HAS_FIELDS(VendingMachine)

private:
    void OnStart() override;
    int Prompt() const override;
    void Use() override;

    engine::Ref<engine::SceneObject> _can;  // the can of the last use
};

// A train that carries everyone who gets on, and plays an announcement for them.
class Train_PA : public engine::Component {
public:
    std::shared_ptr<engine::Sound> announcement;
    engine::Ref<engine::AudioSource> ambient;  // quieter while the train has passengers
    HAS_FIELDS(Train_PA)

private:
    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;
    void OnDeactivated() override;

    std::vector<engine::Ref<engine::SceneObject>> _passengers;
};

// Rotates its object all the time, for example a fan or a radar.
class Script_ObjectRotate_001 : public engine::Component {
public:
    HAS_FIELDS(Script_ObjectRotate_001)

private:
    void OnFrame() override;
};
