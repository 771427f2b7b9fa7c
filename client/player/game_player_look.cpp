// How the local player looks around: by touch and mouse, with aim assist, and moved by the recoil of his gun.
#include <cmath>
#include <glm/gtc/constants.hpp>
#include <numeric>

#include "client/ai/monsters/display_attribute.h"
#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/assist_collider.h"
#include "client/player/game_player.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/input/touch_input.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/cross_hair_state.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/core/maths.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

// The magnification of the weapon's scope at a zoom step. A magnification of 0 or 1 means the normal view.
float Magnification(const WEAPONINFO& weapon, int zoomStep) {
    return weapon.fZoomFOV.at(static_cast<std::size_t>(zoomStep));
}

// The factor by which touch and aim assist turn the view more slowly through a scope. The less of the world
// the scope shows, the smaller the factor, so that the player can aim at small targets.
float ScopeTurnFactor(const WEAPONINFO& weapon, int zoomStep) {
    constexpr float kFactorPerRadian = 0.5f;  // per radian of the scope's field of view
    const float magnification = Magnification(weapon, zoomStep);
    const bool isMagnified = zoomStep != 0 && magnification > 0;
    return isMagnified ? Define::_DEFAULT_FOV / magnification * kFactorPerRadian : 1;
}

}  // namespace

// ---- turning the view ----

// Turns the view by mouse and touch. If a frame took much longer than the previous ones, the drag of the
// finger is only applied in the next frame.
void GamePlayer::UpdatePlayerCameraRoatation(float frameTime) {
    if (_bDead) return;
    TurnByMouse();
    const bool isFrameTooLong = IsFrameTooLong(frameTime);
    const auto touchInput = MatchEvents::Instance().touchInput;
    if (!touchInput || isFrameTooLong) return UpdateRotation(0, 0, 0);
    TurnByTouch(std::exchange(touchInput->AngleDelta, {0, 0}));
}

// Whether this frame took more than twice as long as the average of the last ten, itself included. After a
// long frame the average starts again, so that a lasting low frame rate counts as normal from the next frame
// on.
bool GamePlayer::IsFrameTooLong(float frameTime) {
    constexpr std::size_t kFrameCount = 10;
    _frameTimes.push_back(frameTime);
    if (_frameTimes.size() > kFrameCount) _frameTimes.pop_front();
    const float sum = std::accumulate(_frameTimes.begin(), _frameTimes.end(), 0.0f);
    const bool isTooLong = frameTime > 2 * (sum / static_cast<float>(_frameTimes.size()));
    if (isTooLong) _frameTimes = {frameTime};
    return isTooLong;
}

// Turns the view by touch, by the same angle at any frame rate. `drag` is how far the player has dragged his
// fingers, see TouchInput::AngleDelta for its units.
void GamePlayer::TurnByTouch(const glm::vec2& drag) {
    // Radians per unit of drag.x: kSlowestYaw at the lowest sensitivity, kSlowestYaw + kYawRange at the
    // highest.
    constexpr float kSlowestYaw = 1.0f / 60, kYawRange = 0.135f;
    if (drag != glm::vec2(0)) ClearAssistAim();
    const bool isZoomed = m_uCurZoomStep != 0;
    const float sensitivity =
        isZoomed ? QivInputManager::ZoomMouseSensitivity() : QivInputManager::MouseSensitivity();
    const float zoomFactor = isZoomed ? 0.5f : 1;
    UpdateRotation(drag.x * (sensitivity * kYawRange + kSlowestYaw) * zoomFactor, -drag.y * zoomFactor, 0);
}

// Turns the view by as much as the mouse has moved in this frame.
void GamePlayer::TurnByMouse() {
    const Controls& controls = Controls::Instance();
    const glm::vec2 mouseMovement(controls.Axis("Mouse X"), controls.Axis("Mouse Y"));
    if (!controls.isCursorLocked || mouseMovement == glm::vec2(0)) return;
    const float radiansPerStep = RadiansPerMouseStep();
    m_fMouseYaw = std::remainder(m_fMouseYaw + mouseMovement.x * radiansPerStep, glm::two_pi<float>());
    m_fMousePitch =
        std::clamp(m_fMousePitch - mouseMovement.y * radiansPerStep, -GUNDIR_MAXPITCH, GUNDIR_MAXPITCH);
}

// How far one step of the mouse turns the view, at any frame rate and window size. Through a scope the image
// moves under the cross-hair as fast as without one.
float GamePlayer::RadiansPerMouseStep() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    const float magnification = weapon ? Magnification(*weapon, m_uCurZoomStep) : 0;
    const bool isMagnified = m_uCurZoomStep != 0 && magnification > 0;
    if (!isMagnified) return QivInputManager::RadiansPerMouseStep(QivInputManager::MouseSensitivity());
    // The scope enlarges the image by tan(normal FOV / 2) / tan(scope FOV / 2), so the view has to turn more
    // slowly by the same factor.
    const float scopeFov = Define::_DEFAULT_FOV / magnification;
    return QivInputManager::RadiansPerMouseStep(QivInputManager::ZoomMouseSensitivity()) *
           std::tan(scopeFov / 2) / std::tan(Define::_DEFAULT_FOV / 2);
}

// Turns the view by these angles, and adds the recoil of the gun. Has to be called in every frame, even with
// zeros, because it also updates the recoil.
void GamePlayer::UpdateRotation(float yaw, float pitch, float roll) {
    if (!CurWeaponInfo()) return;
    TurnView(yaw, pitch, roll);
    UpdateAddAngles();  // moves the recoil on by one frame
    _recoilCompensation = ClampToRecoil(_recoilCompensation);
    PointCamera();
    PointSightAtShots();
}

// Turns the view by these angles, in radians.
void GamePlayer::TurnView(float yaw, float pitch, float roll) {
    const bool isInvalid = std::isnan(yaw) || std::isnan(pitch) || std::isnan(roll);
    if (isInvalid) {  // the view would stay invalid for the rest of the match
        QivLog::LogError("The view can't turn by an angle that is not a number");
        yaw = pitch = roll = 0;
    }
    const float factor = ScopeTurnFactor(*CurWeaponInfo(), m_uCurZoomStep);
    // In spite of their names, these members also hold what touch and aim assist have turned.
    m_fMouseYaw += yaw * factor;
    m_fMousePitch = std::clamp(m_fMousePitch + pitch * factor, -GUNDIR_MAXPITCH, GUNDIR_MAXPITCH);
    m_fMouseRoll += roll * factor;
}

// Points the camera to where the player looks, with recoil and with the swing of a knife attack.
void GamePlayer::PointCamera() {
    const glm::vec2 view(m_fMousePitch, m_fMouseYaw), knifeSwing = _AddRotCamera;
    const float recoilRoll = m_fAddRoll;
    const glm::vec2 pitchAndYaw = view + CameraRecoil() + _recoilCompensation + knifeSwing;
    cameraLookRotation = FromEuler(glm::degrees(glm::vec3(pitchAndYaw, recoilRoll)));
}

// While the player aims, recoil moves his shots further than the camera. The weapon is turned by the
// difference, so that its sight points to where the shots go.
void GamePlayer::PointSightAtShots() {
    const bool hadOffset = _hasSightOffset;
    _hasSightOffset = IsRecoilReduced() && (m_fAddPitch != 0 || m_fAddYaw != 0);
    if (!hadOffset && !_hasSightOffset) return;
    const glm::vec2 offset =
        _hasSightOffset ? glm::vec2(m_fAddPitch, m_fAddYaw) * (GunRate2 - GunRate) : glm::vec2(0);
    Mode().GetPvPlayerViewer().TurnWeapon(offset);
}

// Whether aiming reduces the recoil now. Aiming steadies all guns except for sniper rifles.
bool GamePlayer::IsRecoilReduced() const {
    return m_uCurZoomStep != 0 && CurWeaponInfo()->nWeaponClass != WEAPON_CLASS_SNIPER;
}

// How much of the recoil moves the shots. Aiming steadies the gun, so that aimed shots land closer together.
float GamePlayer::ShotRecoilFraction() const { return IsRecoilReduced() ? GunRate2 : 1; }

// How far recoil turns the camera now: by a fraction of the angle by which it turns the gun. The fraction
// depends on the weapon and on the length of the burst.
glm::vec2 GamePlayer::CameraRecoil() const {
    const CAMERAYAWPITCH& fraction = CurWeaponInfo()->CameraYawPitch[CameraRecoilRow()];
    return glm::vec2(m_fAddPitch * fraction.fCameraPitch, m_fAddYaw * fraction.fCameraYaw) *
           (IsRecoilReduced() ? GunRate : 1);
}

// The entry of WEAPONINFO::CameraYawPitch for the current number of shots in the burst.
std::size_t GamePlayer::CameraRecoilRow() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return 0;
    int previousLastShot = -1;
    for (std::size_t row = 0; row < weapon->CameraYawPitch.size(); ++row) {
        const int lastShot = weapon->CameraYawPitch[row].nShotRepeatNum;
        if (previousLastShot < m_nShotRepeatCount && m_nShotRepeatCount <= lastShot) return row;
        previousLastShot = lastShot;
    }
    return 0;
}

// ---- aim assist ----

void GamePlayer::UpdatePlayerCameraAssistRoatation(float frameTime) {
    const bool hasTarget = IsAsissted;
    if (!_bDead && hasTarget && CurWeaponInfo()) ApplyAimAssist(moveAssistPos, frameTime);
}

// Turns the view a little towards the target of aim assist. `toTarget` is the target's position relative to
// the centre of the screen, in units of the HUD's layout.
//
// While recoil has moved the view, aim assist first undoes the recoil. Only what aim assist turns beyond that
// changes the direction in which the player aims. Otherwise the view would move past the target when the
// recoil fades.
void GamePlayer::ApplyAimAssist(const glm::vec2& toTarget, float frameTime) {
    // Radians per second, for each unit of the HUD's layout between the target and the centre of the screen.
    constexpr float kSpeed = 0.015f * 0.5f;
    const glm::vec2 rotation = glm::vec2(-toTarget.y, toTarget.x) * (frameTime * kSpeed);
    const glm::vec2 totalRotation = rotation + _recoilCompensation;
    _recoilCompensation = ClampToRecoil(totalRotation);
    const glm::vec2 aimRotation = totalRotation - _recoilCompensation;
    UpdateRotation(aimRotation.y, aimRotation.x, 0);
}

// The part of a rotation that takes back the camera's recoil, but doesn't go beyond it.
glm::vec2 GamePlayer::ClampToRecoil(const glm::vec2& rotation) const {
    const glm::vec2 fullCompensation = -CameraRecoil(), zero(0);
    return glm::clamp(rotation, glm::min(fullCompensation, zero), glm::max(fullCompensation, zero));
}

// Lets aim assist turn the view towards an enemy. `hit` is the sphere around his head or body that the
// cross-hair has touched. The target is his body in both cases.
void GamePlayer::SetTargetTm(const Ref<Game3rdPlayer>& enemy, const AssistCollider& hit) {
    const bool isHeadOrBody = hit.type == eHitBoxType::Head || hit.type == eHitBoxType::Body;
    if (!enemy || !isHeadOrBody) return;
    const auto body = enemy->GetGvHitBox(hit.type) ? enemy->GetGvHitBox(eHitBoxType::Body) : nullptr;
    const Ref<SceneObject> target = body ? Ref<SceneObject>(&body->Owner()) : enemy->GetTrans();
    if (target) SetTargetTm(target->WorldPose().position);
}

void GamePlayer::SetTargetTm(const DisplayAttribute& monster, const AssistCollider& hit) {
    const bool isHeadOrBody = hit.type == eHitBoxType::Head || hit.type == eHitBoxType::Body;
    if (!isHeadOrBody) return;
    const auto body = monster.GetHitBox(hit.type) ? monster.GetHitBox(eHitBoxType::Body) : nullptr;
    SetTargetTm((body ? body->Owner() : monster.Owner()).WorldPose().position);
}

// Remembers how far the target is from the centre of the screen. The distance is in units of the HUD's
// layout, which don't depend on the number of pixels, so that aim assist is equally strong on all screens.
void GamePlayer::SetTargetTm(const glm::vec3& position) {
    const Screen& screen = Screen::Instance();
    const glm::vec3 pixel = GameCameraManager::Instance().GetWorldToScreenPoint(
        GameCameraManager::CameraType::GameCamera, position);
    IsAsissted = true;
    moveAssistPos = (glm::vec2(pixel) - glm::floor(screen.size / 2.0f)) / screen.PixelsPerUnit();
}

void GamePlayer::ClearAssistAim() { IsAsissted = false; }

// Pauses aim assist when the player hasn't fired or aimed for a while, see ClearUnInputTime.
void GamePlayer::UpdateAssistTime() {
    constexpr float kTimeout = 1;  // second
    unInputTime += static_cast<float>(World::current->clock.deltaTime);
    if (unInputTime > kTimeout) IsAsissted = CanAssistAcivated = false;
}

void GamePlayer::ClearUnInputTime() {
    unInputTime = 0;
    CanAssistAcivated = true;
}

// ---- recoil ----

namespace {

void FadeToZero(float& angle, float step) {
    angle = angle > 0 ? std::max(0.0f, angle - step) : std::min(0.0f, angle + step);
}

float StepTowards(float angle, float goal, float step) {
    return angle >= goal ? std::max(angle - step, goal) : std::min(angle + step, goal);
}

// Moves a recoil angle towards its goal, as fast as the weapon table says. Without a goal, or beyond the
// weapon's limit, the angle fades. A goal of 0 means that there is none. `duration` is the time that has
// passed, in seconds, which callers multiply by a factor to make the recoil move faster.
void UpdateRecoilAngle(float& angle, float& goal, bool isBeyondLimit, const SHOTREACT& speeds,
                       float duration) {
    constexpr float kTableSpeed = 100;  // radians per second for a speed of 1 in the weapon table
    if (isBeyondLimit) goal = 0;
    if (goal == 0) return FadeToZero(angle, duration * speeds.fDecrease * kTableSpeed);
    angle = StepTowards(angle, goal, duration * speeds.fIncrease * kTableSpeed);
    if (angle == goal) goal = 0;
}

// Moves the roll to its goal at once, and lets it fade slowly after that. A goal of 0 means that there is
// none. At present no gun ever rolls, because each shot sets the goal to a fraction of the current roll, and
// the roll is 0 from the start.
void UpdateRecoilRoll(float& roll, float& goal, float frameTime) {
    constexpr float kFading = 0.7853982f;  // radians per second
    if (goal == 0) return FadeToZero(roll, kFading * frameTime);
    roll = goal;
    goal = 0;
}

// The entry of the weapon table with the speeds of recoil for this shot of a burst. With a `stretch` above 1,
// each entry applies to more shots than the table says.
const SHOTREACT& FindShotReact(int shot, const std::array<SHOTREACT, 13>& entries, float stretch) {
    const auto shotNumber = static_cast<float>(shot);
    float previousLastShot = -1;
    for (const SHOTREACT& entry : entries) {
        const float lastShot = stretch * static_cast<float>(entry.nShotRepeatNum) + 1;
        if (previousLastShot < shotNumber && shotNumber <= lastShot) return entry;
        previousLastShot = lastShot;
    }
    return entries[0];
}

}  // namespace

// How much of the recoil is left at the current zoom step, from 0 to 1. This scales the limits of the recoil
// and, for sniper rifles, also the recoil of each shot.
float GamePlayer::RecoilFractionAtZoom(const WEAPONINFO& weapon) const {
    return weapon._zoomReactRate[weapon.ZoomTableRow(m_uCurZoomStep)];
}

// Updates the gun's recoil for one frame: towards the goals that the last shot has set, or back to zero.
// While aim assist is active, this runs twice per frame, so pitch and roll change twice as fast. The yaw
// doesn't, because it uses the time since the last update.
void GamePlayer::UpdateAddAngles() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    const double now = World::current->clock.realTime;
    const auto sinceLastUpdate = static_cast<float>(now - m_dwUpdateAnglesYawTime);
    m_dwUpdateAnglesYawTime = now;
    const auto frameTime = static_cast<float>(World::current->clock.deltaTime);
    MoveRecoilYaw(*weapon, sinceLastUpdate);
    MoveRecoilPitch(*weapon, frameTime);
    UpdateRecoilRoll(m_fAddRoll, m_fAddGoalRoll, frameTime);
}

// Updates the horizontal recoil angle after `duration` seconds. The weapon table limits how far recoil turns
// the gun to either side, and gives that limit as a negative angle.
void GamePlayer::MoveRecoilYaw(const WEAPONINFO& weapon, float duration) {
    const float recoilFraction = RecoilFractionAtZoom(weapon);
    const float speedFactor = 2 - recoilFraction;  // recoil that zooming weakens also changes faster
    const SHOTREACT& speeds =
        FindShotReact(m_nShotRepeatCount, weapon.ShotReactYaw[WEAPONINFO::kNormalView], speedFactor);
    const float maxAngle = -recoilFraction * weapon.fFullReactYaw[WEAPONINFO::kNormalView][MovementColumn()];
    const bool isBeyondLimit = std::abs(m_fAddYaw) > maxAngle;
    UpdateRecoilAngle(m_fAddYaw, m_fAddGoalYaw, isBeyondLimit, speeds, speedFactor * duration);
}

// Updates the vertical recoil angle after `duration` seconds. Recoil only lifts the gun, and never lowers it.
// Upward angles are negative, like the limit in the weapon table.
void GamePlayer::MoveRecoilPitch(const WEAPONINFO& weapon, float duration) {
    const float recoilFraction = RecoilFractionAtZoom(weapon);
    const float speedFactor = 2 - recoilFraction;  // recoil that zooming weakens also changes faster
    const SHOTREACT& speeds =
        FindShotReact(m_nShotRepeatCount, weapon.ShotReactPitch[WEAPONINFO::kNormalView], speedFactor);
    const float highestAngle =
        recoilFraction * weapon.fFullReactPitch[WEAPONINFO::kNormalView][MovementColumn()];
    const bool isBeyondLimit = m_fAddPitch < highestAngle;
    UpdateRecoilAngle(m_fAddPitch, m_fAddGoalPitch, isBeyondLimit, speeds, speedFactor * duration);
}
