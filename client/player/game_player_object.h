// The body that the local player moves through the map: an upright capsule with a velocity.
#pragma once

#include <glm/geometric.hpp>
#include <optional>

#include "client/data/tables/movement_constants.h"
#include "client/world/map/trigger_volume.h"
#include "client/world/models/qiv_model_object.h"
#include "engine/physics/character_controller.h"

class DropItemElement;
class InteractItemElement;

class QivMoveObject : public QivModelObject {
public:
    engine::Ref<engine::CharacterController> _controller;
    HAS_FIELDS(QivMoveObject)

    glm::vec3 _Velocity{0}, _Acceleration{0};  // world units per second, and per second squared
    float _FrictionCoefficient = QivData::MovementConstants::kFriction;
    bool _IsOnGround = true;
    glm::vec3 _GroundNormal{0, 1, 0};  // zero in the air
    engine::Handler<bool> OnIsGroundChange;

    // A body that is wedged between two obstacles can neither fall nor slide. It counts as standing on the
    // ground until it has moved away, so that the player can walk and jump out.
    void MarkStuck() { _stuckPosition = Position(); }
    bool IsStuck() const { return _stuckPosition && glm::distance(*_stuckPosition, Position()) < 0.5f; }

    void Move(const glm::vec3& newPos);  // slides along walls, and stops in front of other characters
    void UpdateGroundState();            // finds out whether the body stands on the ground
    glm::vec3 Position() const { return Owner().WorldPose().position; }

    // Both functions change the velocity, and return how far the body moves in `dt` seconds: on the ground
    // with friction, in the air with gravity, and on a ladder with friction in all directions.
    glm::vec3 UpdateMoment(float dt);
    glm::vec3 LadderUpdateMoment(float dt);

private:
    void OnCreated() override;
    glm::vec3 MoveWithFriction(float friction, const glm::vec3& acceleration, float dt);
    glm::vec3 MoveThroughAir(const glm::vec3& acceleration, float dt);

    std::optional<glm::vec3> _stuckPosition;
};

// The local player's body. It notices dropped items, and boxes that sell items, when it comes near them. Its
// owner, the GamePlayer, decides what to do with them.
class GamePlayerObject : public QivMoveObject, public ITriggerVoulmeEvent {
public:
    HAS_FIELDS(GamePlayerObject)

    engine::Handler<DropItemElement&> OnInteractDropItem, OnExitDropItem;
    engine::Handler<InteractItemElement&> OnInteractInteractItem, OnExitInteractItme;

    bool CheckTriggerCondition(TriggerVolume&) override;  // false for a dead player
    void _OnTriggerEnter(TriggerVolume& trigger) override;
    void _OnTriggerExit(TriggerVolume& trigger) override;
};
