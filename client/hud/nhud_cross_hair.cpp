#include "client/hud/nhud_cross_hair.h"

#include <algorithm>

#include "client/ai/raid/manager.h"
#include "client/data/json_loader.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_flash_bang.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_util.h"
#include "client/player/game_player.h"
#include "client/player/game_player_object.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;
using hud::SetActive;

FIELDS(CrossHair_TypeA, void, m_CenterDot, m_LineLeft, m_LineRight, m_LineUp, m_LineDown, HitCrossHair,
       m_LineLeftTop, m_LineRightTop, m_LineLeftDown, m_LineRightDown)
FIELDS(CrossHair_TypeB, void, _aimRPG7, _aimGML_Revolver)
FIELDS(NHUDCrossHair, NHUDBase, _TypeA, _TypeB)
REGISTER_COMPONENT(CrossHair_TypeA)
REGISTER_COMPONENT(CrossHair_TypeB)
REGISTER_COMPONENT(NHUDCrossHair)

namespace {

void Place(const Ref<Sprite>& sprite, float x, float y) {
    if (sprite) sprite->Owner().SetLocalPosition({x, y, 0});
}

}  // namespace

// ---- the two cross-hairs ----

void CrossHair_TypeA::SetCrossHairValue(float pos) {
    Place(m_LineLeft, -pos, 0);
    Place(m_LineRight, pos, 0);
    Place(m_LineUp, 0, pos);
    Place(m_LineDown, 0, -pos);
    for (const auto& line : {m_LineLeft, m_LineRight, m_LineUp, m_LineDown})
        if (line) line->alpha = pos > 0 ? 1 : 0;
    const float half = std::max(pos / 2, 8.0f);
    Place(m_LineLeftTop, -half, half);
    Place(m_LineRightTop, half, half);
    Place(m_LineLeftDown, -half, -half);
    Place(m_LineRightDown, half, -half);
}

void CrossHair_TypeA::SetColour(const Colour& colour) {
    for (const auto& line : {m_LineLeft, m_LineRight, m_LineUp, m_LineDown}) hud::SetColour(line, colour);
}

void CrossHair_TypeA::ShowLines(bool isShow) {
    for (const auto& line : {m_CenterDot, m_LineLeft, m_LineRight, m_LineUp, m_LineDown})
        SetActive(line, isShow);
}

void CrossHair_TypeA::ShowHit(bool isShow, const Colour& colour) {
    SetActive(HitCrossHair, isShow);
    for (const auto& line : {m_LineLeftTop, m_LineRightTop, m_LineLeftDown, m_LineRightDown})
        hud::SetColour(line, colour);
}

void CrossHair_TypeB::ShowFor(int weaponID) {
    constexpr int kRpg = 110000215, kRevolver = 110000216;
    Owner().SetActive(true);
    if (weaponID != kRpg && weaponID != kRevolver) return;
    SetActive(_aimRPG7, weaponID == kRpg);
    SetActive(_aimGML_Revolver, weaponID == kRevolver);
}

// ---- what the player sees of it ----

void NHUDCrossHair::OnInit() {
    m_isCombate = false;
    if (_TypeA) _TypeA->ShowHit(false, hud::kWhite);
    SetActive(_TypeB, false);
}

void NHUDCrossHair::OnShow(bool isShow, int weaponID) {
    const WEAPONINFO* weapon = isShow ? WeaponButeManager::GetWeaponInfo(weaponID) : nullptr;
    if (isShow && !weapon) return;
    const bool isLauncher = weapon && weapon->nWeaponClass == WEAPON_CLASS_LAUNCHER;
    if (_TypeA) _TypeA->ShowLines(isShow && !isLauncher);
    if (_TypeB) isLauncher ? _TypeB->ShowFor(weaponID) : _TypeB->Owner().SetActive(false);
    if (isShow && !isLauncher) m_fCircleRealSize = 0.2f;
}

void NHUDCrossHair::CombateState(bool targetIsDead) {
    if (_TypeA && (targetIsDead || !m_isCombate))
        _TypeA->ShowHit(true, targetIsDead ? hud::kRed : hud::kWhite);
    m_isCombate = true;
    Coroutine_ReleaseCombate.Stop();
    Coroutine_ReleaseCombate = CallLater(0.2, {this, &NHUDCrossHair::HideHitMarker});
}

void NHUDCrossHair::HideHitMarker() {
    m_isCombate = false;
    if (_TypeA) _TypeA->ShowHit(false, hud::kWhite);
}

void NHUDCrossHair::OnUpdate() {
    const GamePlayer* me = hud::LocalPlayer();
    const auto watched = hud::WatchedPlayer();
    const WEAPONINFO* weapon = watched ? watched->curWeaponInfo : nullptr;
    if (!me || !weapon || !_TypeA) return;
    if (std::exchange(privWeaponIndex, weapon->weaponItemID) != weapon->weaponItemID)
        _TypeA->SetCrossHairValue(0);
    const auto aim = NHUDUtil::instance();
    const bool isRed = m_isCombate || (aim && aim->IsAiming);
    _TypeA->SetColour(isRed ? hud::kRed : hud::kGreen);
    if (_TypeB)
        for (const auto& sight : {_TypeB->_aimRPG7, _TypeB->_aimGML_Revolver})
            hud::SetColour(sight, isRed ? hud::kRed : hud::kWhite);

    const int shots = me->ShotsInBurst();
    const auto& steps = weapon->uSideReactDirect;
    for (std::size_t i = 1; i < steps.size(); ++i)
        if (shots <= steps[i][0] && (i == 1 || shots > steps[i - 1][0])) {
            m_nCurSideDirectState = static_cast<int>(i);
            break;
        }
    if (weapon->fDetailPerturbShotRatio[0][0] == 0)
        SetCrossHairSize(4);
    else
        Open(*me, *weapon);
    if (weapon->nWeaponClass == WEAPON_CLASS_SNIPER) _TypeA->SetCrossHairValue(0);
}

// Standing, ducking, running, walking, in the air.
std::size_t NHUDCrossHair::MovementColumn(const GamePlayer& me, const WEAPONINFO& weapon) const {
    const auto air = me.movement.GetInAirState();
    if (air == PLAYER_JUMP_STATE || air == PLAYER_JUMPFALL_STATE) return 4;
    const bool ducks = me.movement.GetMovementType() == MOVETYPE_DUCKWALK;
    if (!me.movement.GetIsMoved()) return ducks ? 1 : 0;
    if (ducks || me.movement.GetMovementType() == MOVETYPE_WALK) return 3;
    const auto& body = me.GetPlayerObject();
    const bool isSlow = body && glm::length(glm::vec2(body->_Velocity.x, body->_Velocity.z)) < 1;
    return weapon.nWeaponClass == WEAPON_CLASS_RIFLE && isSlow ? 0 : 2;
}

void NHUDCrossHair::Open(const GamePlayer& me, const WEAPONINFO& weapon) {
    const std::size_t row = weapon.ZoomTableRow(me.GetZoomStep()), column = MovementColumn(me, weapon);
    m_nCurDetailMoveIndex = column;

    // The sizes of the last update count for the next shot and are drawn.
    m_fLastTargetSize = m_fCircleRealSize;
    constexpr float kUnits = 1361.92f;  // of the HUD in one of the tables
    const float low = weapon.fMinPerturb[row][column], high = weapon.fMaxPerturb[row][column];
    const float size = Lerp(low, high, m_fCircleRealSize) * kUnits;

    constexpr float kSettles = 1 / 60.0f;  // by each update, however many frames this machine draws
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    const float least = 1 - weapon.fDetailPerturbShotRatio[isSniper ? row : 0][column];
    m_fCircleRealSize = std::max(m_fCircleRealSize, least);
    const int shots = me.GetShotRepeatCount();
    const bool isShot = shots >= 1 && shots != m_nTempShotCount;
    if (isShot)
        m_fCircleRealSize = 2 * m_fCircleRealSize + weapon.fChangeMovingRealSizeIncrease[0];
    else if (m_fCircleRealSize != least)
        m_fCircleRealSize -= kSettles * weapon.fChangeMovingRealSizeDecrease;
    m_nTempShotCount = shots;
    m_fCircleRealSize = std::max(m_fCircleRealSize, 0.0f);
    if (m_fCircleRealSize > weapon.fChangeMovingRealSizeMin)
        m_fCircleRealSize = isSniper ? least : weapon.fChangeMovingRealSizeMin;
    SetCrossHairSize(size * weapon.fCrossHairSizeRatioPerRealSize[column] / 2);
}

void NHUDCrossHair::SetCrossHairSize(float size) {
    constexpr float _CROSSHAIR_RATIO1 = 0.8f;
    _TypeA->SetCrossHairValue(std::max(size * _CROSSHAIR_RATIO1, 1.0f));
}
