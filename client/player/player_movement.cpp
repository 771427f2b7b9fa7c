#include "client/player/player_movement.h"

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
#include "client/world/sound/foot_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::MovementConstants;

namespace {

constexpr float kSteers = 10;  // speed gained a second, in the air
constexpr float kJumpSpeed = 23.4f, kDuckedJumpSpeed = 29.4f;
constexpr float kFall = 50;           // speed gained a second
constexpr float kFallsQuick = 10.5f;  // from then on only by gravity
constexpr float kSinks = 16;          // a second, where the ground falls away and still carries him

struct Shape {
    glm::vec3 centre;
    float height;
};
constexpr Shape kStanding{{0, 1.73f, 0}, 3.83f}, kDucking{{0, 1.58f, 0}, 3.43f};

LayerMask Ground() { return World::current->layers.Mask({"Character_Collider"}); }
float FrameTime() { return static_cast<float>(World::current->clock.delta); }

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

// ---- one step ----

float PlayerMovement::GetMoveRatio() const {
    if (IsClimbing()) return 1;
    const WEAPON_HANDACT act = _player.GetHandAct();
    const bool isSlow = _moveType == MOVETYPE_WALK || act == HANDACT_ZOOM || act == HANDACT_ZOOM_FIRE ||
                        (_moveType == MOVETYPE_DUCKWALK && !IsInAir());
    return isSlow ? 0.5f : 1;
}

// In the air he can only steer while he still rises.
glm::vec3 PlayerMovement::NewUpdateMovement(const glm::vec3& dir, const glm::vec3& velocity,
                                            const glm::quat& heading, float dt, float ratio) const {
    if (dir == glm::vec3(0) || (!Body()._IsOnGround && !IsInAir())) return {0, 0, 0};
    if (!IsInAir()) return heading * dir * (MovementConstants::kAcceleration * dt * ratio);
    if (glm::dot(velocity, m_rJumpedRot * glm::vec3(0, 1, 0)) <= 0.5f) return {0, 0, 0};
    return heading * dir * (kSteers * dt * ratio) * glm::vec3(1, 0, 1);
}

// Where he wants to go, on his feet, in the air or on a ladder.
void PlayerMovement::ApplyMoveInput(const WEAPONINFO& weapon, glm::vec3& velocity, float dt) {
    const bool rises = m_ePlayerInAirState == PLAYER_JUMP_STATE;
    if (!rises) m_fRatioBeforeJump = GetMoveRatio();
    const float ratio = (m_fRatioBeforeJump + (rises ? 0 : GameOption::Current().MoveingRate)) *
                        (1 - weapon.GetWeaponWeightPenalty(_player.GetZoomStep()));
    const glm::quat heading =
        rises ? m_rJumpedRot : FromEuler({0, ToEuler(GameCameraManager::ViewRotation()).y, 0});
    const glm::vec3 dir = Normalised({_moveDir.x, 0, _moveDir.z}) * _movePower;
    velocity += NewUpdateMovement(dir, velocity, heading, dt, ratio);
    TryGrabLadder();
    if (std::exchange(_moveDir.y, 0.0f) != 0) StartJump(heading, velocity);
    if (IsClimbing()) Climb(heading, velocity);
    const float limit = std::max(ratio * MovementConstants::kJumpSpeed, 0.0f);
    const float speed = glm::length(glm::vec2(velocity.x, velocity.z));
    if (speed > limit) velocity.x *= limit / speed, velocity.z *= limit / speed;
}

// A slow phone takes several steps in a frame, so that he jumps as far and as high on it.
void PlayerMovement::UpdateMovement(float frame) {
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    if (!weapon || frame <= 0) return;
    constexpr float kSteps = 60, kUneven = 0.1f;  // a second; frames are never quite as long as each other
    _prevPos = Body().Position();
    const int steps = 1 + static_cast<int>(frame * kSteps - kUneven);
    for (int step = 0; step < steps; ++step) Step(*weapon, frame / static_cast<float>(steps));
    constexpr float kEyesRise = 8, kMost = 1;
    _stepSmoothingOffset = std::clamp(_stepSmoothingOffset - kEyesRise * frame, 0.0f, kMost);
    UpdatePosRot();

    if (_player.GetDeadState()) return;
    AK47Controller& arms = _player.Mode().GetPvPlayerViewer().getAnimStateController();
    arms.SetMoveState(_movePower != 0 &&
                      _player.GetZoomStep() == 0);  // steps don't shake a sight off its target
    if (m_ePlayerInAirState == PLAYER_JUMP_STATE) arms.SetJumpState(true);
    if (!IsInAir()) arms.SetJumpState(false);
}

void PlayerMovement::Step(const WEAPONINFO& weapon, float dt) {
    GamePlayerObject& body = Body();
    body._Acceleration = {0, 0, 0};
    glm::vec3 velocity = body._Velocity;
    m_bJumpFirstMoment = false;
    if (_player.isRoundReady()) velocity.y = -9.8f;
    if (_player.CanAct())
        ApplyMoveInput(weapon, velocity, dt);
    else if (!IsInAir())
        velocity.x = velocity.z = 0;
    if (!m_bJumpFirstMoment) CheckLandingPos(velocity, dt);
    UpdateJump(dt, velocity);

    body._Velocity = velocity;
    const glm::vec3 way = IsClimbing() ? body.LadderUpdateMoment(dt) : body.UpdateMoment(dt);
    const glm::vec3 from = body.Position();
    if (glm::dot(way, way) > 7e-5f) {
        body.Move(from + way);
        _stepSmoothingOffset += std::max(body.Position().y - from.y - std::max(way.y, 0.0f), 0.0f);
        if (!IsClimbing() && !IsInAir()) {
            body._controller->SnapToGround(kSinks * dt + way.y);
            const float sinks = (body.Position().y - from.y) / dt;  // over an edge he goes on so
            body._Velocity.y = std::clamp(sinks, -kFallsQuick, 0.0f);
        }
    }
    body.UpdateGroundState();
}

// ---- ladders ----

void PlayerMovement::ReleaseLadder() {
    m_eLadderState = PLAYER_LADDER_NONE_STATE;
    _hasReleasedLadder = true;
}

bool PlayerMovement::IsClimbing() const {
    return m_eLadderState == PLAYER_LADDER_AIR_STATE || m_eLadderState == PLAYER_LADDER_ESCAPE;
}

bool PlayerMovement::IsWallInReach() const {
    const glm::vec3 ahead = FromEuler({0, ToEuler(_player.cameraLookRotation).y, 0}) * glm::vec3(0, 0, 1);
    return bool(CastRay(Body().Position(), ahead, 1.5f, Ground()));
}

// In a ladder's zone he only climbs once there is something before him to hold on to. On the ground he also
// has to want it.
void PlayerMovement::TryGrabLadder() {
    if (m_eLadderState == PLAYER_LADDER_NONE_STATE) return;
    if (Body()._IsOnGround && (_moveDir.z <= 0 || !IsWallInReach())) {
        m_eLadderState = PLAYER_LADDER_NONE_STATE;
        return;
    }
    const bool jumps =
        m_ePlayerInAirState == PLAYER_JUMP_STATE || m_ePlayerInAirState == PLAYER_JUMPFALL_STATE;
    if (IsClimbing() || _hasReleasedLadder || (_movePower == 0 && !jumps) || !IsWallInReach()) return;
    m_eLadderState = PLAYER_LADDER_AIR_STATE;
    m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE;
}

// Ahead is up and back is down. At its end he steps off it.
void PlayerMovement::Climb(const glm::quat& heading, glm::vec3& velocity) {
    const float way = std::clamp(_moveDir.z, -1.0f, 1.0f) * _movePower * MovementConstants::kClimbSpeed;
    if (way < 0) m_eLadderState = PLAYER_LADDER_AIR_STATE;
    const bool isUp = m_eLadderState == PLAYER_LADDER_ESCAPE;
    velocity = isUp ? heading * glm::vec3(0, 0, way) : glm::vec3(0, way, 0);
}

// ---- jumping and falling ----

void PlayerMovement::OnCommandOn_Jump() {
    if (_player.isRoundReady() || IsInAir() || (!Body()._IsOnGround && !IsClimbing())) return;
    Define::SoundMgr().PlaySound("jump", Body().Position());
    AddInputDir({0, 1, 0}, 1);
}

void PlayerMovement::StartJump(const glm::quat& heading, glm::vec3& velocity) {
    if (m_ePlayerInAirState == PLAYER_JUMP_STATE) return;
    if (IsClimbing()) {
        ReleaseLadder();
        m_ePlayerInAirState = PLAYER_FALL_STATE;
        return;
    }
    const float speed = _moveType == MOVETYPE_DUCKWALK ? kDuckedJumpSpeed : kJumpSpeed;
    StartSitDown(false);
    if (!Body()._IsOnGround || glm::radians(AngleBetween({0, 1, 0}, Body()._GroundNormal)) >= 0.8f) return;
    m_fJumpFirstVelocityY = velocity.y = speed;
    m_ePlayerInAirState = PLAYER_JUMP_STATE;
    m_bJumpFirstMoment = true;
    _player.SendSyncGVAnimType(GamePlayer::GVSync_JumpBegin);
    m_rJumpedRot = heading;
    m_vJumpedPos = Body().Position();
}

void PlayerMovement::UpdateJump(float dt, glm::vec3& velocity) {
    if (m_ePlayerInAirState != PLAYER_JUMP_STATE) return;
    if (velocity.y <= 0) {
        m_ePlayerInAirState = PLAYER_JUMPFALL_STATE;
        return;
    }
    const float height = Body().Position().y;
    const float risen = height - m_vJumpedPos.y, gain = height - m_fJumpBeforeHeight;
    float speed = std::max(
        m_fJumpFirstVelocityY * (1 - risen / MovementConstants::kJumpHeight) + dt * 5000 * 0.007f, 2.8f);
    const bool stopped = !m_bJumpFirstMoment && (gain <= 0 || gain / dt <= 0.7f);  // his head met something
    if (risen >= MovementConstants::kJumpHeight || stopped) {
        m_ePlayerInAirState = PLAYER_JUMPFALL_STATE;
        speed = 0;
    }
    m_fJumpBeforeHeight = height;
    velocity.y = std::min(speed, m_fJumpFirstVelocityY);
    m_bJumpFirstMoment = false;
}

void PlayerMovement::CheckRising(glm::vec3& velocity, const glm::vec3& place, float dt) const {
    const Hit above =
        CastBox(place + glm::vec3(0, 1, 0), {1, 0.05f, 1}, _player.Owner().Global().rotation, {0, 1, 0}, 0.5f,
                World::current->layers.Mask({"Character_Collider", "GVModel"}));
    if (above || !Body()._IsOnGround) return;
    velocity.y -= 10 * dt;
    if (velocity.y <= 0) velocity.y = -10 * dt;
}

// Who falls gets somewhere.
void PlayerMovement::DetectStuckFall(const glm::vec3& place, float dt) {
    constexpr float kSomewhere = 0.6f, kLong = 0.3f;
    if (glm::distance(place, _fallCheckPosition) > kSomewhere)
        _fallCheckPosition = place, _fallTime = 0;
    else if ((_fallTime += dt) > kLong)
        Body().MarkStuck(), _fallTime = 0;
}

void PlayerMovement::CheckLandingPos(glm::vec3& velocity, float dt) {
    const glm::vec3 place = Body().Position();
    const bool isOnGround = Body()._IsOnGround;
    if (m_ePlayerInAirState == PLAYER_JUMP_STATE) {
        CheckRising(velocity, place, dt);
    } else if (IsInAir() && isOnGround) {
        m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE;
        StartSitDown(_moveType == MOVETYPE_DUCKWALK);
    } else if (IsInAir()) {
        DetectStuckFall(place, dt);
        if (velocity.y > -kFallsQuick) velocity.y -= kFall * dt;
    } else if (IsClimbing() && velocity.y >= 0) {  // over its end, or from a jump to its foot
        const bool isWall = IsWallInReach();
        if (!isWall && m_eLadderState != PLAYER_LADDER_ESCAPE) velocity.y = 0;
        m_eLadderState = isWall ? PLAYER_LADDER_AIR_STATE : PLAYER_LADDER_ESCAPE;
    } else if (!IsClimbing() && !isOnGround) {
        m_ePlayerInAirState = PLAYER_FALL_STATE;
    }
    if (!IsInAir()) m_bInAirDuck = _hasReleasedLadder = false, _fallTime = 0;
    Prev_PlayerInAirState = m_ePlayerInAirState;
}

void PlayerMovement::OnIsGroundChange(bool isOnGround) {
    const bool jumped =
        Prev_PlayerInAirState == PLAYER_JUMP_STATE || Prev_PlayerInAirState == PLAYER_JUMPFALL_STATE;
    if (!isOnGround || !jumped || !_player.GetMy3rdPlayer()) return;
    Define::SoundMgr().PlaySound("landing", Body().Position());
    _player.SendSyncGVAnimType(GamePlayer::GVSync_JumpEnd);
}

// ---- standing, walking, ducking ----

void PlayerMovement::StartSitDown(bool isSit) {
    const Shape& shape = isSit ? kDucking : kStanding;
    Body()._controller->centre = shape.centre;
    Body()._controller->height = shape.height;
    _player.Mode().GetPvPlayerViewer().SetSitDown(isSit, false);
}

void PlayerMovement::SetMovementType(MOVE_TYPE type) {
    if (std::exchange(_moveType, type) == type) return;
    const bool isSit = type == MOVETYPE_DUCKWALK;
    if (!isSit || !IsInAir()) StartSitDown(isSit);
    Game3rdPlayer& shown = *_player.GetMy3rdPlayer();
    shown.SetPoseState(isSit                   ? CharPoseState::Pose_Sit
                       : type == MOVETYPE_WALK ? CharPoseState::Pose_Walk
                                               : CharPoseState::Pose_Stand);
    _player.Mode().SendPlayerPoseState(shown, shown.PoseState);
}

void PlayerMovement::OnCommandDuck() {
    if (m_bInAirDuck) return;
    if (_moveType != MOVETYPE_DUCKWALK) m_bInAirDuck = true;
    SetMovementType(MOVETYPE_DUCKWALK);
}

bool PlayerMovement::UpdateDuckStandUp() const {
    const CharacterController& capsule = *Body()._controller;
    return !CastBox(Body().Position(), {capsule.radius, 0.01f, capsule.radius},
                    _player.Owner().Global().rotation, {0, 1, 0}, capsule.height + 0.01f,
                    World::current->layers.Mask({"Character_Collider", "GVModel"}));
}

void PlayerMovement::SetNormalMoveType() {
    if (_moveType == MOVETYPE_DUCKWALK && !UpdateDuckStandUp()) return;
    SetMovementType(_player.GetZoomStep() != 0 ? MOVETYPE_WALK : MOVETYPE_RUN);
}

void PlayerMovement::OnCommandWalk() {
    if (_moveType != MOVETYPE_DUCKWALK || UpdateDuckStandUp()) SetMovementType(MOVETYPE_WALK);
}

// ---- what the others are told ----

void PlayerMovement::ForceNextPositionUpdate() {
    _lastSendMyPos = glm::vec3(std::numeric_limits<float>::infinity());
}

void PlayerMovement::SendPosition() {
    const glm::vec3 place = Body().Position(), velocity = Body()._Velocity;
    if (place == _lastSendMyPos && velocity == _lastSendMyVelocity) return;
    LastSendVelTime = World::current->clock.gameTime;
    _player.GetMy3rdPlayer()->SetGoalPos(place, velocity);
    _lastSendMyPos = place;
    _lastSendMyVelocity = velocity;
    _player.Mode().SendVelocityRotation(place, velocity, _player.cameraLookRotation);
}

void PlayerMovement::UpdatePosRot() {
    constexpr double kApart = 0.1;
    if (_player.GetDeadState()) return;
    const double now = World::current->clock.gameTime;
    if (now - LastSendVelTime >= kApart) SendPosition();
    if (_player.cameraLookRotation == _lastSendMyRot || now - LastSendRotTime < kApart) return;
    LastSendRotTime = now;
    _lastSendMyRot = _player.cameraLookRotation;
    _player.GetMy3rdPlayer()->SetLookRot(_player.cameraLookRotation, false);
    _player.Mode().SendVelocityRotation(Body().Position(), Body()._Velocity, _player.cameraLookRotation);
}

// ---- footsteps ----

void PlayerMovement::PlaySound(float dt) {
    if (_movePower == 0 || _moveType == MOVETYPE_WALK || _moveType == MOVETYPE_DUCKWALK) return;
    if (glm::length(Body()._Velocity) <= 0.05f) return;
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    const float gap = 0.35f * (1 + (weapon ? weapon->fMoveSpeedPenalty : 0));
    _curMoveSoundTime += dt;
    if (_curMoveSoundTime < gap) return;
    _curMoveSoundTime = 0;
    _isLeftFoot = !_isLeftFoot;
    PlayFootSound(_isLeftFoot);
}

void PlayerMovement::PlayFootSound(bool isLeft) {
    const WEAPONINFO* weapon = _player.CurWeaponInfo();
    const float speed = glm::distance(Body().Position(), _prevPos) / std::max(FrameTime(), 1e-4f);
    const bool climbs = m_eLadderState == PLAYER_LADDER_AIR_STATE;
    if (!climbs && speed < (1 - (weapon ? weapon->fMoveSpeedPenalty : 0)) * Game3rdPlayer::MIN_MOVE_VELOCITY)
        return;
    const std::string sound = climbs ? FootSoundOn("metal", isLeft) : FootSoundAt(Body().Position(), isLeft);
    constexpr float kOwn = 0.5f;  // those of others matter more
    if (const auto step = Define::SoundMgr().PlaySound(sound, Body().Position())) step->ScaleVolume(kOwn);
}
