// The body that the local player moves: an upright capsule with a velocity and a feeling for the ground.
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

    glm::vec3 _Velocity{0}, _Acceleration{0};  // units a second
    float _FrictionCoefficient = QivData::MovementConstants::kFriction;
    bool _IsOnGround = true;
    glm::vec3 _GroundNormal{0, 1, 0};  // none in the air
    engine::Handler<bool> OnIsGroundChange;

    // Wedged between two things he can neither fall nor slide, and stands as well.
    void MarkStuck() { _stuckPosition = Position(); }
    bool IsStuck() const { return _stuckPosition && glm::distance(*_stuckPosition, Position()) < 0.5f; }

    void Move(const glm::vec3& newPos);  // walls stop it, other players push it aside
    void UpdateGroundState();            // after each move, and while what it stands on may go away
    glm::vec3 Position() const { return Owner().Global().position; }

    // Where velocity and acceleration lead in `dt` seconds: on the ground with friction, in the air with
    // gravity, on a ladder with neither.
    glm::vec3 UpdateMoment(float dt);
    glm::vec3 LadderUpdateMoment(float dt);

private:
    void OnCreated() override;
    std::optional<glm::vec3> _stuckPosition;
    glm::vec3 MoveWithFriction(float friction, const glm::vec3& acceleration, float dt);
};

// The same with a hand for things that lie in the map.
class GamePlayerObject : public QivMoveObject, public ITriggerVoulmeEvent {
public:
    HAS_FIELDS(GamePlayerObject)

    engine::Handler<DropItemElement&> OnInteractDropItem, OnExitDropItem;
    engine::Handler<InteractItemElement&> OnInteractInteractItem, OnExitInteractItme;

    bool CheckTriggerCondition(TriggerVolume&) override;  // the dead take nothing
    void _OnTriggerEnter(TriggerVolume& trigger) override;
    void _OnTriggerExit(TriggerVolume& trigger) override;
};
