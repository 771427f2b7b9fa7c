#include "client/player/game_player_object.h"

#include "client/player/game_player.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivMoveObject, QivModelObject, _controller)
FIELDS(GamePlayerObject, QivMoveObject)
REGISTER_COMPONENT(QivMoveObject)
REGISTER_COMPONENT(GamePlayerObject)

namespace {

constexpr glm::vec3 kGravity{0, -11.9f, 0};
constexpr float kNothing = 0.0007f;  // shorter squared lengths count as none
constexpr float kSteepest = -0.005f;

float Square(const glm::vec3& v) { return glm::dot(v, v); }

}  // namespace

void QivMoveObject::OnCreated() {
    QivModelObject::OnCreated();
    if (!_controller) _controller = Owner().Get<CharacterController>();
}

void QivMoveObject::UpdateGroundState() {
    const bool stands = IsStuck() || _controller->IsGrounded();
    if (stands != _IsOnGround) OnIsGroundChange(stands);
    _IsOnGround = stands;
    _GroundNormal = stands ? glm::vec3(0, 1, 0) : glm::vec3(0);
}

void QivMoveObject::Move(const glm::vec3& newPos) {
    glm::vec3 way = newPos - Position();
    if (!_controller || way == glm::vec3(0)) return;
    const glm::vec3 middle = Position() + _controller->centre,
                    up{0, _controller->height / 2 - _controller->radius, 0};
    if (CastCapsule(middle + up, middle - up, _controller->radius / 2, way, glm::length(way),
                    World::current->layers.Mask({"CheckCharacter"})))
        way.x = way.z = 0;
    _controller->Move(way);
}

// Friction takes the speed down towards what the acceleration can hold.
glm::vec3 QivMoveObject::MoveWithFriction(float friction, const glm::vec3& acceleration, float dt) {
    const float left = std::exp(-friction * dt);
    const glm::vec3 held = acceleration / friction;
    const glm::vec3 way =
        held * dt + (friction * _Velocity - acceleration) * (1 - left) / (friction * friction);
    _Velocity = (_Velocity - held) * left + held;
    if (_IsOnGround) _Velocity.y = std::max(_Velocity.y, 0.0f);
    return way;
}

glm::vec3 QivMoveObject::LadderUpdateMoment(float dt) { return MoveWithFriction(10, _Acceleration, dt); }

glm::vec3 QivMoveObject::UpdateMoment(float dt) {
    if (Square(_Velocity) < kNothing) _Velocity = {0, 0, 0};
    if (Square(_Acceleration) < kNothing) _Acceleration = {0, 0, 0};
    const auto fly = [&](const glm::vec3& acceleration) {
        const glm::vec3 way = _Velocity * dt + acceleration * (dt * dt * 0.25f);
        _Velocity += acceleration * dt;
        if (_IsOnGround) _Velocity.y = std::max(_Velocity.y, 0.0f);
        return way;
    };
    if (!_IsOnGround) return fly(_Acceleration + kGravity);
    if (_Velocity == glm::vec3(0) && _Acceleration == glm::vec3(0)) return {0, 0, 0};

    glm::vec3 pull = _Acceleration + kGravity;
    const glm::vec3& normal = _GroundNormal;
    if (glm::dot(Normalised(kGravity), normal) > kSteepest) {  // too steep to hold anybody
        const float strength = glm::length(pull);
        pull -= normal * glm::dot(normal, pull);
        const glm::vec3 down = Normalised(kGravity);
        if (const float against = glm::dot(pull, down); against < 0) pull -= down * against;
        return fly(Normalised(pull) * strength);
    }
    if (glm::dot(_Velocity + kGravity * dt, normal) > kNothing) return fly(pull);  // it takes off
    glm::vec3 along = _Acceleration;
    if (const float off = glm::dot(along, normal); off > kNothing)
        along = Normalised(along - normal * (off + 1)) * glm::length(along);
    return _FrictionCoefficient > 0 ? MoveWithFriction(_FrictionCoefficient, along, dt) : fly(pull);
}

// ---- things in the map ----

bool GamePlayerObject::CheckTriggerCondition(TriggerVolume&) {
    const auto player = Owner().Get<GamePlayer>();
    return !player || !player->GetDeadState();
}

void GamePlayerObject::_OnTriggerEnter(TriggerVolume& trigger) {
    if (const auto item = trigger.Owner().Get<DropItemElement>()) OnInteractDropItem(*item);
    if (const auto box = trigger.Owner().Get<InteractItemElement>()) OnInteractInteractItem(*box);
}

void GamePlayerObject::_OnTriggerExit(TriggerVolume& trigger) {
    if (const auto item = trigger.Owner().Get<DropItemElement>()) OnExitDropItem(*item);
    if (const auto box = trigger.Owner().Get<InteractItemElement>()) OnExitInteractItme(*box);
}
