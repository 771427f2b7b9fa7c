// The local player's eyes: turning by touch and mouse, help with aiming, recoil.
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

// ---- turning ----

// The drag of a frame that took too long waits for the next one, so that the view doesn't jump. No two wait
// in a row: from then on all may take as long.
void GamePlayer::UpdatePlayerCameraRoatation(float frameTime) {
    if (_bDead) return;
    TurnByMouse();
    _frameTimes.push_back(frameTime);
    if (_frameTimes.size() > 10) _frameTimes.pop_front();
    const float average = std::accumulate(_frameTimes.begin(), _frameTimes.end(), 0.0f) /
                          static_cast<float>(_frameTimes.size());
    const bool waits = frameTime > 2 * average;
    if (waits) _frameTimes = {frameTime};
    const auto thumbs = MatchEvents::Instance().touchInput;
    if (!thumbs || waits) return UpdateRotation(0, 0, 0);

    const glm::vec2 drag = std::exchange(thumbs->AngleDelta, {0, 0});
    if (drag != glm::vec2(0)) ClearAssistAim();
    const bool zoomed = m_uCurZoomStep != 0;
    const float sensitivity =
        zoomed ? QivInputManager::ZoomMouseSensitivity() : QivInputManager::MouseSensitivity();
    const float slower = zoomed ? 0.5f : 1;
    constexpr float kFrame = 1.0f / 60;  // the same way of a thumb is the same turn on a slow phone
    UpdateRotation(drag.x * (sensitivity * 0.135f + kFrame) * slower, -drag.y * slower, 0);
}

// A mouse is exact: the same way of it is the same angle at any frame rate, in any window and to all sides.
// Through a scope the picture moves under the cross-hair as fast as without one.
void GamePlayer::TurnByMouse() {
    const Controls& hands = Controls::Instance();
    const WEAPONINFO* weapon = CurWeaponInfo();
    const glm::vec2 way(hands.Axis("Mouse X"), hands.Axis("Mouse Y"));
    if (!hands.isCursorLocked || way == glm::vec2(0)) return;
    float angle = QivInputManager::RadiansPerMouseStep(QivInputManager::MouseSensitivity());
    const float factor = weapon ? weapon->fZoomFOV.at(static_cast<std::size_t>(m_uCurZoomStep)) : 0;
    if (m_uCurZoomStep != 0 && factor > 0)
        angle = QivInputManager::RadiansPerMouseStep(QivInputManager::ZoomMouseSensitivity()) *
                std::tan(Define::_DEFAULT_FOV / factor / 2) / std::tan(Define::_DEFAULT_FOV / 2);
    m_fMouseYaw = std::remainder(m_fMouseYaw + way.x * angle, glm::two_pi<float>());
    m_fMousePitch = std::clamp(m_fMousePitch - way.y * angle, -GUNDIR_MAXPITCH, GUNDIR_MAXPITCH);
}

void GamePlayer::UpdateRotation(float yaw, float pitch, float roll) {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    const float factor = weapon->fZoomFOV.at(static_cast<std::size_t>(m_uCurZoomStep));
    const float scale = m_uCurZoomStep != 0 && factor > 0 ? Define::_DEFAULT_FOV / factor * 0.5f : 1;
    if (std::isnan(yaw) || std::isnan(pitch) ||
        std::isnan(roll)) {  // one bad touch must not blind him for good
        QivLog::LogError("isNan");
        yaw = pitch = roll = 0;
    }
    m_fMouseYaw += yaw * scale;
    m_fMouseRoll += roll * scale;
    m_fMousePitch = std::clamp(m_fMousePitch + pitch * scale, -GUNDIR_MAXPITCH, GUNDIR_MAXPITCH);
    UpdateAddAngles();
    _recoilCompensation = ClampToRecoil(_recoilCompensation);

    cameraLookRotation = FromEuler(glm::degrees(glm::vec3(
        glm::vec2(m_fMousePitch, m_fMouseYaw) + CameraRecoil() + _recoilCompensation + _AddRotCamera,
        m_fAddRoll)));
    const bool lifts = IsRecoilReduced() && (m_fAddPitch != 0 || m_fAddYaw != 0);
    if (std::exchange(_hasSightOffset, lifts) || lifts)
        Mode().GetPvPlayerViewer().SetSightOffset(
            lifts ? glm::vec2(m_fAddPitch, m_fAddYaw) * (GunRate2 - GunRate) : glm::vec2(0));
}

// Through sights that aren't a sniper's.
bool GamePlayer::IsRecoilReduced() const {
    return m_uCurZoomStep != 0 && CurWeaponInfo()->nWeaponClass != WEAPON_CLASS_SNIPER;
}

glm::vec2 GamePlayer::CameraRecoil() const {
    const CAMERAYAWPITCH& kick = CurWeaponInfo()->CameraYawPitch[CameraKickRow()];
    return glm::vec2(m_fAddPitch * kick.fCameraPitch, m_fAddYaw * kick.fCameraYaw) *
           (IsRecoilReduced() ? GunRate : 1);
}

std::size_t GamePlayer::CameraKickRow() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    int from = -1;
    for (std::size_t row = 0; weapon && row < weapon->CameraYawPitch.size(); ++row) {
        const int until = weapon->CameraYawPitch[row].nShotRepeatNum;
        if (from < m_nShotRepeatCount && m_nShotRepeatCount <= until) return row;
        from = until;
    }
    return 0;
}

// ---- help with aiming ----

// Against the recoil it steadies the gun, and turns him by the rest only: the view comes to rest where he
// aims.
void GamePlayer::UpdatePlayerCameraAssistRoatation(float frameTime) {
    if (_bDead || !IsAsissted || !CurWeaponInfo()) return;
    const glm::vec2 turn = glm::vec2(-moveAssistPos.y, moveAssistPos.x) * (frameTime * 0.015f * 0.5f);
    const glm::vec2 left = turn + _recoilCompensation;
    _recoilCompensation = ClampToRecoil(left);
    UpdateRotation(left.y - _recoilCompensation.y, left.x - _recoilCompensation.x, 0);
}

// So much of a turn as takes back what the recoil does to the view.
glm::vec2 GamePlayer::ClampToRecoil(const glm::vec2& turn) const {
    const glm::vec2 back = -CameraRecoil(), none(0);
    return glm::clamp(turn, glm::min(back, none), glm::max(back, none));
}

// He turns to the body, also when the cross-hair has found the head.
void GamePlayer::SetTargetTm(const Ref<Game3rdPlayer>& enemy, const AssistCollider& hit) {
    if (!enemy || (hit.type != eHitBoxType::Head && hit.type != eHitBoxType::Body)) return;
    const auto body = enemy->GetGvHitBox(hit.type) ? enemy->GetGvHitBox(eHitBoxType::Body) : nullptr;
    const Ref<SceneObject> target = body ? Ref<SceneObject>(&body->Owner()) : enemy->GetTrans();
    if (target) SetTargetTm(target->Global().position);
}

void GamePlayer::SetTargetTm(const DisplayAttribute& monster, const AssistCollider& hit) {
    if (hit.type != eHitBoxType::Head && hit.type != eHitBoxType::Body) return;
    const auto body = monster.GetHitBox(hit.type) ? monster.GetHitBox(eHitBoxType::Body) : nullptr;
    SetTargetTm((body ? body->Owner() : monster.Owner()).Global().position);
}

void GamePlayer::SetTargetTm(const glm::vec3& place) {
    const glm::vec3 pixels =
        GameCameraManager::Instance().GetWorldToScreenPoint(GameCameraManager::CameraType::GameCamera, place);
    IsAsissted = true;
    moveAssistPos =  // as the layout counts: a sharper screen pulls no harder
        (glm::vec2(pixels) - glm::floor(Screen::Instance().size / 2.0f)) / Screen::Instance().PixelsPerUnit();
}

void GamePlayer::ClearAssistAim() { IsAsissted = false; }

void GamePlayer::UpdateAssistTime() {
    unInputTime += static_cast<float>(World::current->clock.delta);
    if (unInputTime > 1) IsAsissted = CanAssistAcivated = false;
}

void GamePlayer::ClearUnInputTime() {
    unInputTime = 0;
    CanAssistAcivated = true;
}

// ---- recoil ----

namespace {

// The offset goes to its goal, and without one back to zero.
void Advance(float& offset, float& goal, bool pastLimit, float towards, float back) {
    if (pastLimit) goal = 0;
    if (goal == 0) {
        offset = offset > 0 ? std::max(0.0f, offset - back) : std::min(0.0f, offset + back);
        return;
    }
    const bool falls = offset >= goal;
    offset += falls ? -towards : towards;
    if (falls ? offset <= goal : offset >= goal) offset = std::exchange(goal, 0.0f);
}

const SHOTREACT& ReactTo(int shot, const std::array<SHOTREACT, 13>& rows, float stretch) {
    float from = -1;
    for (const SHOTREACT& row : rows) {
        const float until = stretch * static_cast<float>(row.nShotRepeatNum) + 1;
        if (from < static_cast<float>(shot) && static_cast<float>(shot) <= until) return row;
        from = until;
    }
    return rows[0];
}

}  // namespace

void GamePlayer::UpdateAddAngles() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    const auto cross = MatchEvents::Instance().crossHair;
    if (!weapon) return;
    constexpr float kRate = 100, kRollBack = 0.7853982f;
    const float share = weapon->_zoomReactRate[weapon->ZoomTableRow(m_uCurZoomStep)];
    const float speed = 2 - share;
    const std::size_t column = cross ? cross->m_nCurDetailMoveIndex : 0;
    const double now = World::current->clock.realTime;
    const auto sinceYaw = static_cast<float>(now - std::exchange(m_dwUpdateAnglesYawTime, now));
    const auto frame = static_cast<float>(World::current->clock.delta);

    const SHOTREACT& yaw = ReactTo(m_nShotRepeatCount, weapon->ShotReactYaw[0], speed);
    Advance(m_fAddYaw, m_fAddGoalYaw, -std::abs(m_fAddYaw) < share * weapon->fFullReactYaw[0][column],
            speed * sinceYaw * yaw.fIncrease * kRate, speed * sinceYaw * yaw.fDecrease * kRate);
    const SHOTREACT& pitch = ReactTo(m_nShotRepeatCount, weapon->ShotReactPitch[0], speed);
    Advance(m_fAddPitch, m_fAddGoalPitch, m_fAddPitch < share * weapon->fFullReactPitch[0][column],
            speed * frame * pitch.fIncrease * kRate, speed * frame * pitch.fDecrease * kRate);
    if (m_fAddGoalRoll != 0)
        m_fAddRoll = std::exchange(m_fAddGoalRoll, 0.0f);
    else
        Advance(m_fAddRoll, m_fAddGoalRoll, false, 0, kRollBack * frame);
}
