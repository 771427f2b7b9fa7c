#include "client/player/player_movement.h"

#include <utility>

#include "client/core/define.h"
#include "client/data/tables/movement_constants.h"
#include "client/login/options/game_option.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/game_player_object.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_info.h"
#include "client/world/models/ak47_controller.h"
#include "client/world/sound/footstep_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::MovementConstants;

namespace {

// Speeds are in world units per second, accelerations in world units per second squared. A standing player is
// 3.8 world units tall.
constexpr float kAirAcceleration = 10;  // from steering during a jump
constexpr float kJumpStartSpeed = 23.4f, kDuckedJumpStartSpeed = 29.4f;
constexpr float kFallAcceleration = 50;  // until the player falls at kFastFall; from then on, gravity alone
constexpr float kFastFall = 10.5f;
constexpr float kSnapSpeed = 16;  // a player follows ground that drops away more slowly than this

// The capsule that collides with the map. Its centre is relative to the player's feet.
struct CapsuleShape {
    glm::vec3 centre;
    float height;
};
constexpr CapsuleShape kStandingShape{{0, 1.73f, 0}, 3.83f}, kDuckingShape{{0, 1.58f, 0}, 3.43f};

// Slows a player down who runs too fast. How fast he rises or falls doesn't change.
void LimitRunningSpeed(glm::vec3& velocity, float maxSpeed) {
    const float speed = glm::length(glm::vec2(velocity.x, velocity.z));
    if (speed > maxSpeed) {
        velocity.x *= maxSpeed / speed;
        velocity.z *= maxSpeed / speed;
    }
}

// Into how many steps of about a sixtieth of a second a frame is split.
int MovementStepCount(float frameTime) {
    constexpr float kStepsPerSecond = 60;
    constexpr float kTolerance = 0.1f;  // steps; so that slightly longer frames still take one step
    return 1 + static_cast<int>(frameTime * kStepsPerSecond - kTolerance);
}

}  // namespace

GamePlayerObject& PlayerMovement::Body() const { return *_player.GetPlayerObject(); }

void PlayerMovement::ClearInput() {
    _movePower = 0;
    _moveDir = {0, 0, 0};
}

void PlayerMovement::AddInputDir(const glm::vec3& dir, float power) {
    _moveDir += dir;
    _movePower = power;
}

// ---- the frame ----

// The fraction of the running speed that the player can reach now. Walking, ducking and aiming slow him down.
float PlayerMovement::GetMoveRatio() const {
    if (IsClimbing()) return 1;
    const WEAPON_HANDACT act = _player.GetHandAct();
    const bool isAiming = act == HANDACT_ZOOM || act == HANDACT_ZOOM_FIRE;
    const bool isWalking = _moveType == MOVETYPE_WALK;
    const bool isDuckingOnGround = IsDucking() && !IsInAir();
    return isWalking || isAiming || isDuckingOnGround ? 0.5f : 1;
}

// The change of velocity in this step that the player's input causes. `dir` is relative to his view, and
// `heading` turns it into the world. He can steer on the ground and, less strongly, while a jump rises.
glm::vec3 PlayerMovement::VelocityChange(const glm::vec3& dir, const glm::vec3& velocity,
                                         const glm::quat& heading, float dt, float speedFactor) const {
    constexpr float kMinRiseSpeed = 0.5f;
    const bool isOnLadderOrOverEdge = !Body()._IsOnGround && !IsInAir();
    if (dir == glm::vec3(0) || isOnLadderOrOverEdge) return {0, 0, 0};
    if (!IsInAir()) return heading * dir * (MovementConstants::kAcceleration * dt * speedFactor);
    const glm::vec3 jumpUp = m_rJumpedRot * glm::vec3(0, 1, 0);
    const bool hasStoppedRising = glm::dot(velocity, jumpUp) <= kMinRiseSpeed;
    if (hasStoppedRising) return {0, 0, 0};
    return heading * dir * (kAirAcceleration * dt * speedFactor) * glm::vec3(1, 0, 1);
}

// The factor for the player's acceleration and for his highest speed. Ducking, aiming and heavy weapons
// lower the factor. While a jump rises, the player keeps the factor that he had on the ground.
float PlayerMovement::UpdateSpeedFactor(const WEAPONINFO& weapon) {
    const bool isRising = IsRising();
    if (!isRising) m_fRatioBeforeJump = GetMoveRatio();
    const float accelerationBonus = isRising ? 0 : GameOption::Current().MoveingRate;
    const float weightPenalty = weapon.GetWeaponWeightPenalty(_player.GetZoomStep());
    return (m_fRatioBeforeJump + accelerationBonus) * (1 - weightPenalty);
}

// The direction in which the player moves when he pushes the stick forward: that of his view or, while a jump
// rises, that of the jump.
glm::quat PlayerMovement::Heading() const {
    return IsRising() ? m_rJumpedRot : FromEuler({0, ToEuler(GameCameraManager::ViewRotation()).y, 0});
}

// Changes the velocity to what the player wants: on the ground, in the air or on a ladder. Returns whether a
// jump has begun. The speed limit comes last, because it also applies to a player who has just jumped or
// grabbed a ladder.
bool PlayerMovement::ApplyMoveInput(const WEAPONINFO& weapon, glm::vec3& velocity, float dt) {
    const float speedFactor = UpdateSpeedFactor(weapon);
    const glm::quat heading = Heading();
    const glm::vec3 dir = Normalised({_moveDir.x, 0, _moveDir.z}) * _movePower;
    velocity += VelocityChange(dir, velocity, heading, dt, speedFactor);
    const bool hasJustJumped = HandleJumpAndLadder(heading, velocity);
    constexpr float kMaxRunSpeed = MovementConstants::kMaxRunSpeed;  // the same on the ground and in a jump
    LimitRunningSpeed(velocity, std::max(speedFactor * kMaxRunSpeed, 0.0f));
    return hasJustJumped;
}

// Starts a jump if the player wants to, or moves him up or down a ladder. Returns whether a jump has begun. A
// frame can have several movement steps, and only the first one starts a jump.
bool PlayerMovement::HandleJumpAndLadder(const glm::quat& heading, glm::vec3& velocity) {
    TryGrabLadder();
    const bool wantsToJump = _moveDir.y != 0;  // the jump key sets y
    _moveDir.y = 0;
    bool hasJustJumped = false;
    if (wantsToJump && IsClimbing())
        JumpOffLadder();
    else if (wantsToJump)
        hasJustJumped = StartJump(heading, velocity);
    if (IsClimbing()) Climb(heading, velocity);
    return hasJustJumped;
}

// Moves the player by one frame. At a low frame rate that takes several steps, so that he jumps as far and as
// high as at a high one.
void PlayerMovement::UpdateMovement(float frameTime) {
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    if (!weapon || frameTime <= 0) return;
    _prevPos = Body().Position();  // PlayFootSound compares it with the new position
    const int stepCount = MovementStepCount(frameTime);
    for (int step = 0; step < stepCount; ++step) Step(*weapon, frameTime / static_cast<float>(stepCount));
    MoveCameraAfterStep(frameTime);
    UpdatePosRot();  // tells the server where the player is, and where he looks
    const bool isDead = _player.GetDeadState();
    if (!isDead) AnimateArms();
}

// Lets the camera rise smoothly after the player has taken a step of a staircase.
void PlayerMovement::MoveCameraAfterStep(float frameTime) {
    constexpr float kCameraRiseSpeed = 8, kMaxCameraOffset = 1;
    _stepSmoothingOffset =
        std::clamp(_stepSmoothingOffset - kCameraRiseSpeed * frameTime, 0.0f, kMaxCameraOffset);
}

// The arms swing while the player runs, but not while he aims, because that would move the sight off its
// target.
void PlayerMovement::AnimateArms() {
    AK47Controller& arms = _player.Mode().GetPvPlayerViewer().getAnimStateController();
    arms.SetMoveState(_movePower != 0 && _player.GetZoomStep() == 0);
    if (IsRising()) arms.SetJumpState(true);
    if (!IsInAir()) arms.SetJumpState(false);
}

// Moves the player by one step, which takes about a sixtieth of a second: input, jump or fall, and obstacles.
void PlayerMovement::Step(const WEAPONINFO& weapon, float dt) {
    GamePlayerObject& body = Body();
    body._Acceleration = {0, 0, 0};
    body._Velocity = UpdateVelocityAndAirState(weapon, body._Velocity, dt);
    // LadderUpdateMoment and UpdateMoment apply friction and gravity, and return how far the body moves.
    const glm::vec3 offset = IsClimbing() ? body.LadderUpdateMoment(dt) : body.UpdateMoment(dt);
    MoveBody(offset, dt);
    body.UpdateGroundState();
}

// Returns the player's velocity in this step, before friction and gravity. Also updates whether he jumps,
// falls or stands, because that decides how he can move.
glm::vec3 PlayerMovement::UpdateVelocityAndAirState(const WEAPONINFO& weapon, glm::vec3 velocity, float dt) {
    const bool hasJustJumped = MoveOrHalt(weapon, velocity, dt);
    // A player who has just jumped is still on the ground, but hasn't landed.
    if (!hasJustJumped) CheckLandingPos(velocity, dt);  // lets the player land, or begin to fall
    UpdateJump(dt, velocity);                           // last, because it sets the upward speed of a jump
    return velocity;
}

// Lets the player move as he wants, or halts him if he can't act now. Returns whether a jump has begun.
bool PlayerMovement::MoveOrHalt(const WEAPONINFO& weapon, glm::vec3& velocity, float dt) {
    constexpr float kWaitingFallSpeed = 9.8f;  // keeps players on the ground until the round starts
    const bool isWaitingForRound = _player.isRoundReady();
    if (isWaitingForRound) velocity.y = -kWaitingFallSpeed;
    if (_player.CanAct()) return ApplyMoveInput(weapon, velocity, dt);
    if (!IsInAir()) velocity.x = velocity.z = 0;  // in the air, a player who has died flies on
    return false;
}

// Moves the body as far as obstacles allow. The body takes a step of a staircase at once, and
// _stepSmoothingOffset lets the camera follow smoothly.
void PlayerMovement::MoveBody(const glm::vec3& offset, float dt) {
    constexpr float kMinSquaredLength = 7e-5f;
    const bool isMoving = glm::dot(offset, offset) > kMinSquaredLength;
    if (!isMoving) return;
    GamePlayerObject& body = Body();
    const glm::vec3 start = body.Position();
    body.Move(start + offset);
    const float stepHeight = body.Position().y - start.y - std::max(offset.y, 0.0f);
    _stepSmoothingOffset += std::max(stepHeight, 0.0f);
    if (!IsClimbing() && !IsInAir()) FollowGround(start.y, offset.y, dt);
}

// Keeps a running player on ground that drops away, like stairs. He was at `startHeight` before this step.
// His velocity has already moved him by `verticalOffset`, which is negative if he went down.
void PlayerMovement::FollowGround(float startHeight, float verticalOffset, float dt) {
    GamePlayerObject& body = Body();
    const float maxDrop = kSnapSpeed * dt + verticalOffset;
    body._controller->SnapToGround(maxDrop);
    // A player who runs over an edge starts to fall at the speed at which he has followed the ground.
    const float verticalSpeed = (body.Position().y - startHeight) / dt;
    body._Velocity.y = std::clamp(verticalSpeed, -kFastFall, 0.0f);
}

// ---- ladders ----

void PlayerMovement::ReleaseLadder() {
    m_eLadderState = PLAYER_LADDER_NONE_STATE;
    _hasReleasedLadder = true;
}

bool PlayerMovement::IsClimbing() const {
    return m_eLadderState == PLAYER_LADDER_AIR_STATE || m_eLadderState == PLAYER_LADDER_ESCAPE;
}

// Whether there is something in front of the player's feet that he can climb.
bool PlayerMovement::IsWallInReach() const {
    constexpr float kReach = 1.5f;
    const glm::quat heading = FromEuler({0, ToEuler(_player.cameraLookRotation).y, 0});
    return bool(CastRay(Body().Position(), heading * glm::vec3(0, 0, 1), kReach,
                        World::current->layers.Mask({"Character_Collider"})));
}

// Starts to climb if the player is at a ladder and moves. A player who stays on the ground is no longer
// marked as being at the ladder, because he may have left it or looked away. Otherwise the ladder's trigger
// volume marks him again.
void PlayerMovement::TryGrabLadder() {
    const bool isAtLadder = m_eLadderState != PLAYER_LADDER_NONE_STATE;
    if (!isAtLadder) return;
    if (StaysOnGround()) {
        m_eLadderState = PLAYER_LADDER_NONE_STATE;
    } else if (!IsClimbing() && CanGrabLadder()) {
        m_eLadderState = PLAYER_LADDER_AIR_STATE;  // climbing
        m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE;
    }
}

// A player who stands at a ladder stays on the ground, unless he moves forward and the ladder is right in
// front of him.
bool PlayerMovement::StaysOnGround() const {
    const bool isMovingForward = _moveDir.z > 0;
    return Body()._IsOnGround && (!isMovingForward || !IsWallInReach());
}

bool PlayerMovement::CanGrabLadder() const {
    const bool isMoving = _movePower != 0 || IsJumping();
    return !_hasReleasedLadder && isMoving && IsWallInReach();
}

// Moving forward climbs up, and moving back climbs down. At the upper end the player steps off the ladder.
void PlayerMovement::Climb(const glm::quat& heading, glm::vec3& velocity) {
    const float speed = std::clamp(_moveDir.z, -1.0f, 1.0f) * _movePower * MovementConstants::kClimbSpeed;
    if (speed < 0) m_eLadderState = PLAYER_LADDER_AIR_STATE;
    const bool isSteppingOff = m_eLadderState == PLAYER_LADDER_ESCAPE;
    velocity = isSteppingOff ? heading * glm::vec3(0, 0, speed) : glm::vec3(0, speed, 0);
}

// A climber who has nothing in front of him any more has reached the upper end of the ladder, and steps off.
// If something is in front of him again, he goes on climbing.
void PlayerMovement::DetectLadderEnd(glm::vec3& velocity) {
    const bool isWallInReach = IsWallInReach();
    if (!isWallInReach && m_eLadderState != PLAYER_LADDER_ESCAPE) velocity.y = 0;
    m_eLadderState = isWallInReach ? PLAYER_LADDER_AIR_STATE : PLAYER_LADDER_ESCAPE;
}

// ---- jumping and falling ----

bool PlayerMovement::IsRising() const { return m_ePlayerInAirState == PLAYER_JUMP_STATE; }
bool PlayerMovement::IsJumping() const { return IsRising() || m_ePlayerInAirState == PLAYER_JUMPFALL_STATE; }
bool PlayerMovement::IsDucking() const { return _moveType == MOVETYPE_DUCKWALK; }

// The jump button is pressed. The jump itself begins in the next movement step.
void PlayerMovement::OnCommandOn_Jump() {
    if (_player.isRoundReady() || IsInAir()) return;
    const bool canPushOff = Body()._IsOnGround || IsClimbing();
    if (!canPushOff) return;
    Define::SoundMgr().PlaySound("jump", Body().Position());
    AddInputDir({0, 1, 0}, 1);
}

// A player who jumps from a ladder only lets go of the ladder, and falls.
void PlayerMovement::JumpOffLadder() {
    ReleaseLadder();
    m_ePlayerInAirState = PLAYER_FALL_STATE;
}

// Whether the player stands on ground that isn't too steep for a jump.
bool PlayerMovement::CanPushOffGround() const {
    constexpr float kMaxSlope = 0.8f;  // radians
    const GamePlayerObject& body = Body();
    return body._IsOnGround && glm::radians(AngleBetween({0, 1, 0}, body._GroundNormal)) < kMaxSlope;
}

// Jumps in the direction of `heading` if the ground allows it, and returns whether a jump has begun. A
// ducking player stands up even if the ground doesn't allow a jump, and starts his jump faster than a
// standing one.
bool PlayerMovement::StartJump(const glm::quat& heading, glm::vec3& velocity) {
    if (IsRising()) return false;
    const float startSpeed = IsDucking() ? kDuckedJumpStartSpeed : kJumpStartSpeed;
    StandUp();
    if (!CanPushOffGround()) return false;
    velocity.y = startSpeed;
    RememberJumpStart(heading, startSpeed);
    m_ePlayerInAirState = PLAYER_JUMP_STATE;
    ShowJumpToOthers();
    return true;
}

void PlayerMovement::ShowJumpToOthers() { _player.SendSyncGVAnimType(GamePlayer::GVSync_JumpBegin); }

// Remembers the direction, speed and position at the start of a jump. The direction stays the same while the
// jump rises, and its speed and height are calculated from the start values.
void PlayerMovement::RememberJumpStart(const glm::quat& heading, float startSpeed) {
    m_rJumpedRot = heading;
    m_fJumpFirstVelocityY = startSpeed;
    m_vJumpedPos = Body().Position();
    m_bJumpFirstMoment = true;  // until DetectCeiling has run for the first time
}

namespace {

// The upward speed of a jump at a height above its start: the less is left of the full height, the slower.
// A long step doesn't make the jump faster than at its start.
float JumpSpeedAt(float height, float startSpeed, float dt) {
    constexpr float kMinSpeed = 2.8f;  // world units per second, so that the jump reaches its full height
    constexpr float kExtraSpeed = 35;  // times `dt`: adds about 0.6 at 60 steps per second
    const float remainingFraction = 1 - height / MovementConstants::kJumpHeight;
    const float speed = std::max(startSpeed * remainingFraction + dt * kExtraSpeed, kMinSpeed);
    return std::min(speed, startSpeed);
}

}  // namespace

void PlayerMovement::StandUp() { StartSitDown(/*isSit=*/false); }

// How far the player has risen since he jumped.
float PlayerMovement::HeightAboveJumpStart() const { return Body().Position().y - m_vJumpedPos.y; }

// Lets a jump rise more and more slowly, until the player reaches its full height or a ceiling, and starts to
// fall. The speed follows from the height and not from gravity, so that every jump reaches the same height.
void PlayerMovement::UpdateJump(float dt, glm::vec3& velocity) {
    if (!IsRising()) return;
    const float height = HeightAboveJumpStart();
    const bool isAtFullHeight = height >= MovementConstants::kJumpHeight;
    const bool isAtCeiling = DetectCeiling(dt);
    const bool hasLostSpeed = velocity.y <= 0;
    if (isAtFullHeight || isAtCeiling || hasLostSpeed) return EndRise(velocity);
    velocity.y = JumpSpeedAt(height, /*startSpeed=*/m_fJumpFirstVelocityY, dt);
}

// Lets a player who has jumped fall from now on.
void PlayerMovement::EndRise(glm::vec3& velocity) {
    velocity.y = std::min(velocity.y, 0.0f);
    m_ePlayerInAirState = PLAYER_JUMPFALL_STATE;
}

// Returns whether a ceiling has stopped the jump. That is so if the player has hardly risen since the
// previous step. The first step of a jump has no previous one to compare with.
bool PlayerMovement::DetectCeiling(float dt) {
    constexpr float kStoppedSpeed = 0.7f;  // world units per second
    const float height = Body().Position().y;
    const bool isFirstStep = std::exchange(m_bJumpFirstMoment, false);
    const float previousHeight = std::exchange(m_fJumpBeforeHeight, height);
    return !isFirstStep && (height - previousHeight) / dt <= kStoppedSpeed;
}

// Slows a jump down while the player still touches the ground, unless an obstacle is right above him. If no
// upward speed is left, UpdateJump ends the jump. Otherwise it sets the speed anew.
void PlayerMovement::SlowJumpStart(glm::vec3& velocity, float dt) const {
    constexpr float kDeceleration = 10;
    const Hit obstacle =
        CastBox(Body().Position() + glm::vec3(0, 1, 0), {1, 0.05f, 1}, _player.Owner().WorldPose().rotation,
                {0, 1, 0}, 0.5f, World::current->layers.Mask({"Character_Collider", "GVModel"}));
    if (obstacle || !Body()._IsOnGround) return;
    velocity.y -= kDeceleration * dt;
    if (velocity.y <= 0) velocity.y = -kDeceleration * dt;
}

// Called in each step of a fall. A player who hasn't got anywhere for a while is wedged between obstacles. He
// is marked as stuck, which counts as standing on the ground, so that he can jump out.
void PlayerMovement::DetectStuckFall(float dt) {
    constexpr float kMinDistance = 0.6f;  // world units
    constexpr float kMaxSecondsWithoutProgress = 0.3f;
    const glm::vec3 position = Body().Position();
    if (glm::distance(position, _lastProgressPosition) > kMinDistance) {
        _lastProgressPosition = position;
        _secondsWithoutProgress = 0;
        return;
    }
    _secondsWithoutProgress += dt;
    if (_secondsWithoutProgress <= kMaxSecondsWithoutProgress) return;
    Body().MarkStuck();
    _secondsWithoutProgress = 0;
}

// The player has reached the ground after a jump or a fall. If he has ducked in the air, he ducks now.
void PlayerMovement::Land() {
    m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE;
    StartSitDown(IsDucking());
}

// Accelerates the fall more than gravity alone would, until the player falls at kFastFall.
void PlayerMovement::Fall(glm::vec3& velocity, float dt) {
    DetectStuckFall(dt);
    if (velocity.y > -kFastFall) velocity.y -= kFallAcceleration * dt;
}

void PlayerMovement::CheckLandingPos(glm::vec3& velocity, float dt) {
    UpdateAirState(velocity, dt);
    if (!IsInAir()) {
        m_bInAirDuck = _hasReleasedLadder = false;  // the player may duck in a jump and grab a ladder again
        _secondsWithoutProgress = 0;
    }
    Prev_PlayerInAirState = m_ePlayerInAirState;
}

// Finds out whether the player has landed, has begun to fall, or has reached the end of a ladder, because he
// moves differently in each of these states.
void PlayerMovement::UpdateAirState(glm::vec3& velocity, float dt) {
    const bool isOnGround = Body()._IsOnGround;
    const bool isFalling = IsInAir() && !IsRising();
    if (IsRising()) return SlowJumpStart(velocity, dt);
    if (isFalling) return isOnGround ? Land() : Fall(velocity, dt);
    if (IsClimbing()) {
        const bool canReachTop = velocity.y >= 0;  // not while the player climbs down
        if (canReachTop) DetectLadderEnd(velocity);
    } else if (!isOnGround) {
        m_ePlayerInAirState = PLAYER_FALL_STATE;  // the player has run over an edge
    }
}

// Plays the landing after a jump, here and on the other clients.
void PlayerMovement::OnIsGroundChange(bool isOnGround) {
    const bool hasJumped =
        Prev_PlayerInAirState == PLAYER_JUMP_STATE || Prev_PlayerInAirState == PLAYER_JUMPFALL_STATE;
    if (!isOnGround || !hasJumped || !_player.GetMy3rdPlayer()) return;
    Define::SoundMgr().PlaySound("landing", Body().Position());
    _player.SendSyncGVAnimType(GamePlayer::GVSync_JumpEnd);
}

// ---- standing, walking, ducking ----

// Gives the body and the camera the height of a ducking or a standing player.
void PlayerMovement::StartSitDown(bool isSit) {
    const CapsuleShape& shape = isSit ? kDuckingShape : kStandingShape;
    Body()._controller->centre = shape.centre;
    Body()._controller->height = shape.height;
    _player.Mode().GetPvPlayerViewer().SetSitDown(isSit, false);
}

// Changes between running, walking and ducking, and shows it to the other players. A player who ducks in the
// air keeps his height until he lands.
void PlayerMovement::SetMovementType(MOVE_TYPE type) {
    if (type == _moveType) return;
    _moveType = type;
    const bool isDucking = type == MOVETYPE_DUCKWALK;
    if (!isDucking || !IsInAir()) StartSitDown(isDucking);
    CharPoseState pose = CharPoseState::Pose_Stand;
    if (isDucking) pose = CharPoseState::Pose_Sit;
    if (type == MOVETYPE_WALK) pose = CharPoseState::Pose_Walk;
    Game3rdPlayer& thirdPersonRecord = *_player.GetMy3rdPlayer();
    thirdPersonRecord.SetPoseState(pose);
    _player.Mode().SendPlayerPoseState(thirdPersonRecord, thirdPersonRecord.PoseState);
}

// Runs in every frame while the duck button is down.
void PlayerMovement::OnCommandDuck() {
    if (m_bInAirDuck) return;
    if (!IsDucking()) m_bInAirDuck = true;
    SetMovementType(MOVETYPE_DUCKWALK);
}

// Whether there is room above a ducking player to stand up.
bool PlayerMovement::UpdateDuckStandUp() const {
    const CharacterController& capsule = *Body()._controller;
    return !CastBox(Body().Position(), {capsule.radius, 0.01f, capsule.radius},
                    _player.Owner().WorldPose().rotation, {0, 1, 0}, capsule.height + 0.01f,
                    World::current->layers.Mask({"Character_Collider", "GVModel"}));
}

void PlayerMovement::SetNormalMoveType() {
    const bool canStandUp = !IsDucking() || UpdateDuckStandUp();
    if (!canStandUp) return;
    SetMovementType(_player.GetZoomStep() != 0 ? MOVETYPE_WALK : MOVETYPE_RUN);
}

void PlayerMovement::OnCommandWalk() {
    const bool canStandUp = !IsDucking() || UpdateDuckStandUp();
    if (canStandUp) SetMovementType(MOVETYPE_WALK);
}

// ---- messages to the server ----

// Called after a reconnect, because messages that were lost with the connection aren't sent again.
void PlayerMovement::ForceNextPositionUpdate() {
    _lastSendMyPos = glm::vec3(std::numeric_limits<float>::infinity());
}

// Tells the server where the player is and how fast he moves, if that has changed.
void PlayerMovement::SendPosition() {
    const glm::vec3 position = Body().Position(), velocity = Body()._Velocity;
    if (position == _lastSendMyPos && velocity == _lastSendMyVelocity) return;
    LastSendVelTime = World::current->clock.gameTime;
    _player.GetMy3rdPlayer()->SetGoalPos(position, velocity);  // moves the player's character model
    _lastSendMyPos = position;
    _lastSendMyVelocity = velocity;
    _player.Mode().SendVelocityRotation(position, velocity, _player.cameraLookRotation);
}

// Sends the player's position and view direction, each of them at most ten times per second, and only after a
// change.
void PlayerMovement::UpdatePosRot() {
    constexpr double kInterval = 0.1;  // seconds
    if (_player.GetDeadState()) return;
    const double now = World::current->clock.gameTime;
    if (now - LastSendVelTime >= kInterval) SendPosition();
    const bool hasTurned = _player.cameraLookRotation != _lastSendMyRot;
    if (hasTurned && now - LastSendRotTime >= kInterval) SendViewDirection();
}

// Tells the server where the player looks, and turns his character model there.
void PlayerMovement::SendViewDirection() {
    LastSendRotTime = World::current->clock.gameTime;
    _lastSendMyRot = _player.cameraLookRotation;
    _player.GetMy3rdPlayer()->SetLookRot(_player.cameraLookRotation, false);
    _player.Mode().SendVelocityRotation(Body().Position(), Body()._Velocity, _player.cameraLookRotation);
}

// ---- footsteps ----

// Walking and ducking players make no sound.
bool PlayerMovement::MakesFootsteps() const {
    constexpr float kMinSpeed = 0.05f;  // world units per second
    const bool isRunning = _movePower != 0 && _moveType != MOVETYPE_WALK && !IsDucking();
    return isRunning && glm::length(Body()._Velocity) > kMinSpeed;
}

// Plays a footstep at regular intervals while the player runs. Heavy weapons slow the steps down.
void PlayerMovement::PlaySound(float dt) {
    constexpr float kStepInterval = 0.35f;  // seconds
    if (!MakesFootsteps()) return;
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    const float interval = kStepInterval * (1 + (weapon ? weapon->fMoveSpeedPenalty : 0));
    _curMoveSoundTime += dt;
    if (_curMoveSoundTime < interval) return;
    _curMoveSoundTime = 0;
    _isLeftFoot = !_isLeftFoot;
    PlayFootSound(_isLeftFoot);
}

// Running against a wall is silent, so the distance counts that the player has really moved in this frame.
// Steps on a ladder always sound, although climbing is slower than running.
bool PlayerMovement::IsStepAudible() const {
    constexpr float kMinFrameTime = 1e-4f;
    const bool isClimbing = m_eLadderState == PLAYER_LADDER_AIR_STATE;
    if (isClimbing) return true;
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    const float frameTime = std::max(static_cast<float>(World::current->clock.deltaTime), kMinFrameTime);
    const float speed = glm::distance(Body().Position(), _prevPos) / frameTime;
    const float minSpeed = (1 - (weapon ? weapon->fMoveSpeedPenalty : 0)) * Game3rdPlayer::MIN_MOVE_VELOCITY;
    const bool isTooSlow = speed < minSpeed;
    return !isTooSlow;
}

// Plays the sound of the ground under the player. His own footsteps are quieter, so that he can hear the
// footsteps of others.
void PlayerMovement::PlayFootSound(bool isLeft) {
    constexpr float kVolume = 0.5f;
    if (!IsStepAudible()) return;
    const glm::vec3 position = Body().Position();
    const bool isOnLadder = m_eLadderState == PLAYER_LADDER_AIR_STATE;
    const std::string sound =
        isOnLadder ? FootstepSoundOn("metal", isLeft) : FootstepSoundAt(position, isLeft);
    if (const auto step = Define::SoundMgr().PlaySound(sound, position)) step->ScaleVolume(kVolume);
}
