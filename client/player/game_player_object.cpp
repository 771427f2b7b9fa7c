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

constexpr glm::vec3 kGravity{0, -11.9f, 0};  // world units per second squared

// Speeds and accelerations below this limit count as zero.
bool IsNegligible(const glm::vec3& v) {
    constexpr float kMinSquaredLength = 0.0007f;
    return glm::dot(v, v) < kMinSquaredLength;
}

}  // namespace

void QivMoveObject::OnCreated() {
    QivModelObject::OnCreated();
    if (!_controller) _controller = Owner().Get<CharacterController>();
}

void QivMoveObject::UpdateGroundState() {
    const bool isOnGround = IsStuck() || _controller->IsGrounded();
    if (isOnGround != _IsOnGround) OnIsGroundChange(isOnGround);
    _IsOnGround = isOnGround;
    _GroundNormal = isOnGround ? glm::vec3(0, 1, 0) : glm::vec3(0);
}

// Moves the body to this position, or as far as walls allow. In front of another character it only moves up
// or down, so that nobody walks through others. The test for that uses a capsule half as wide as the body, so
// that characters can still pass close to each other.
void QivMoveObject::Move(const glm::vec3& newPos) {
    glm::vec3 offset = newPos - Position();
    if (!_controller || offset == glm::vec3(0)) return;
    const glm::vec3 centre = Position() + _controller->centre;
    const glm::vec3 toEndCentre(0, _controller->height / 2 - _controller->radius, 0);
    const LayerMask otherCharacters = World::current->layers.Mask({"CheckCharacter"});
    const float testRadius = _controller->radius / 2;
    const bool isBlocked = bool(CastCapsule(centre + toEndCentre, centre - toEndCentre, testRadius, offset,
                                            glm::length(offset), otherCharacters));
    if (isBlocked) offset.x = offset.z = 0;
    _controller->Move(offset);
}

// Changes the velocity by friction and acceleration, and returns how far the body moves in `dt` seconds. The
// velocity approaches the one at which friction cancels the acceleration. The result doesn't depend on the
// frame rate.
glm::vec3 QivMoveObject::MoveWithFriction(float friction, const glm::vec3& acceleration, float dt) {
    const float decay = std::exp(-friction * dt);
    const glm::vec3 finalVelocity = acceleration / friction;
    const glm::vec3 offset =
        finalVelocity * dt + (friction * _Velocity - acceleration) * (1 - decay) / (friction * friction);
    _Velocity = (_Velocity - finalVelocity) * decay + finalVelocity;
    if (_IsOnGround) _Velocity.y = std::max(_Velocity.y, 0.0f);
    return offset;
}

glm::vec3 QivMoveObject::MoveThroughAir(const glm::vec3& acceleration, float dt) {
    const glm::vec3 offset = _Velocity * dt + acceleration * (dt * dt * 0.25f);
    _Velocity += acceleration * dt;
    if (_IsOnGround) _Velocity.y = std::max(_Velocity.y, 0.0f);
    return offset;
}

glm::vec3 QivMoveObject::LadderUpdateMoment(float dt) {
    constexpr float kLadderFriction = 10;
    return MoveWithFriction(kLadderFriction, _Acceleration, dt);
}

// Applies friction on the ground and gravity in the air to the velocity, and returns how far the body moves.
glm::vec3 QivMoveObject::UpdateMoment(float dt) {
    constexpr float kMinRiseSpeed = 0.0007f;
    if (IsNegligible(_Velocity)) _Velocity = {0, 0, 0};
    if (IsNegligible(_Acceleration)) _Acceleration = {0, 0, 0};
    const bool isStanding = _Velocity == glm::vec3(0) && _Acceleration == glm::vec3(0);
    if (_IsOnGround && isStanding) return {0, 0, 0};
    const bool isTakingOff = _Velocity.y + kGravity.y * dt > kMinRiseSpeed;
    if (!_IsOnGround || isTakingOff) return MoveThroughAir(_Acceleration + kGravity, dt);
    return MoveWithFriction(_FrictionCoefficient, _Acceleration, dt);
}

// ---- items and boxes in the map ----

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
