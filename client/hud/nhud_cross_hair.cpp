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

// Item ids of the launchers.
constexpr int kRocketLauncher = 110000215, kGrenadeRevolver = 110000216;

// Values of CrossHairState::m_nCurDetailMoveIndex.
enum MovementState : std::size_t { kStanding, kCrouching, kRunning, kWalking, kInAir };

void MoveTo(const Ref<Sprite>& sprite, float x, float y) {
    if (sprite) sprite->Owner().SetLocalPosition({x, y, 0});
}

// Returns how the player moves, which selects the column in the spread tables.
MovementState MovementStateOf(const GamePlayer& me, const WEAPONINFO& weapon) {
    const auto airState = me.movement.GetInAirState();
    if (airState == PLAYER_JUMP_STATE || airState == PLAYER_JUMPFALL_STATE) return kInAir;
    const bool isCrouching = me.movement.GetMovementType() == MOVETYPE_DUCKWALK;
    if (!me.movement.GetIsMoved()) return isCrouching ? kCrouching : kStanding;
    if (isCrouching || me.movement.GetMovementType() == MOVETYPE_WALK) return kWalking;

    // Rifles are as precise as while standing until the player has picked up speed.
    const auto& body = me.GetPlayerObject();
    const bool isSlow = body && glm::length(glm::vec2(body->_Velocity.x, body->_Velocity.z)) < 1;
    return weapon.nWeaponClass == WEAPON_CLASS_RIFLE && isSlow ? kStanding : kRunning;
}

}  // namespace

// ---- the two kinds of cross-hairs ----

// Moves the four lines to this distance from the centre, and the hit marker half as far. At 0, the lines are
// invisible.
void CrossHair_TypeA::SetCrossHairValue(float distance) {
    MoveTo(m_LineLeft, -distance, 0);
    MoveTo(m_LineRight, distance, 0);
    MoveTo(m_LineUp, 0, distance);
    MoveTo(m_LineDown, 0, -distance);
    for (const auto& line : {m_LineLeft, m_LineRight, m_LineUp, m_LineDown})
        if (line) line->alpha = distance > 0 ? 1 : 0;

    constexpr float kSmallestHitMarker = 8;
    const float hitMarkerDistance = std::max(distance / 2, kSmallestHitMarker);
    MoveTo(m_LineLeftTop, -hitMarkerDistance, hitMarkerDistance);
    MoveTo(m_LineRightTop, hitMarkerDistance, hitMarkerDistance);
    MoveTo(m_LineLeftDown, -hitMarkerDistance, -hitMarkerDistance);
    MoveTo(m_LineRightDown, hitMarkerDistance, -hitMarkerDistance);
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
    Owner().SetActive(true);
    if (weaponID != kRocketLauncher && weaponID != kGrenadeRevolver) return;
    SetActive(_aimRPG7, weaponID == kRocketLauncher);
    SetActive(_aimGML_Revolver, weaponID == kGrenadeRevolver);
}

// ---- showing the cross-hair and hits ----

void NHUDCrossHair::OnInit() {
    m_isCombate = false;
    if (_TypeA) _TypeA->ShowHit(false, hud::kWhite);
    SetActive(_TypeB, false);
}

// Shows the cross-hair that fits the weapon, or hides both. _TypeA consists of four lines that move apart
// with the spread of the shots; _TypeB contains the sights of the launchers.
void NHUDCrossHair::OnShow(bool isShow, int weaponID) {
    constexpr float kOpeningOfNewWeapon = 0.2f;
    const WEAPONINFO* weapon = isShow ? WeaponButeManager::GetWeaponInfo(weaponID) : nullptr;
    if (isShow && !weapon) return;
    const bool isLauncher = weapon && weapon->nWeaponClass == WEAPON_CLASS_LAUNCHER;
    if (_TypeA) _TypeA->ShowLines(isShow && !isLauncher);
    if (_TypeB) isLauncher ? _TypeB->ShowFor(weaponID) : _TypeB->Owner().SetActive(false);
    if (isShow && !isLauncher) m_fCircleRealSize = kOpeningOfNewWeapon;
}

// Shows the hit marker for a moment: white for a hit, red for a kill. A hit right after a kill leaves it red.
void NHUDCrossHair::CombateState(bool targetIsDead) {
    auto& isHitMarkerShown = m_isCombate;
    constexpr double kMarkerSeconds = 0.2;
    if (_TypeA && (targetIsDead || !isHitMarkerShown))
        _TypeA->ShowHit(true, targetIsDead ? hud::kRed : hud::kWhite);
    isHitMarkerShown = true;
    Coroutine_ReleaseCombate.Stop();
    Coroutine_ReleaseCombate = CallLater(kMarkerSeconds, {this, &NHUDCrossHair::HideHitMarker});
}

void NHUDCrossHair::HideHitMarker() {
    m_isCombate = false;
    if (_TypeA) _TypeA->ShowHit(false, hud::kWhite);
}

// ---- how far the cross-hair opens ----

// Updates the colour and size of the cross-hair for the watched player's weapon. Sniper rifles show none, but
// their spread is updated like that of other weapons, because the shots follow it.
void NHUDCrossHair::OnUpdate() {
    auto& previousWeaponID = privWeaponIndex;
    constexpr float kFixedSize = 4;  // for weapons without spread
    const GamePlayer* me = hud::LocalPlayer();
    const auto watched = hud::WatchedPlayer();
    const WEAPONINFO* weapon = watched ? watched->curWeaponInfo : nullptr;
    if (!me || !weapon || !_TypeA) return;
    if (weapon->weaponItemID != previousWeaponID) {
        previousWeaponID = weapon->weaponItemID;
        _TypeA->SetCrossHairValue(0);
    }
    UpdateColour();
    UpdateRecoilDirectionRow(*me, *weapon);
    const bool hasSpread = weapon->fDetailPerturbShotRatio[0][0] != 0;
    if (hasSpread)
        UpdateSpread(*me, *weapon);
    else
        SetCrossHairSize(kFixedSize);
    constexpr float kInvisible = 0;
    if (weapon->nWeaponClass == WEAPON_CLASS_SNIPER) _TypeA->SetCrossHairValue(kInvisible);
}

// The cross-hair is red while it is on an enemy, and after a hit.
void NHUDCrossHair::UpdateColour() {
    const auto& isHitMarkerShown = m_isCombate;
    const auto aim = NHUDUtil::instance();
    const bool isRed = isHitMarkerShown || (aim && aim->IsAiming);
    _TypeA->SetColour(isRed ? hud::kRed : hud::kGreen);
    if (!_TypeB) return;
    for (const auto& sight : {_TypeB->_aimRPG7, _TypeB->_aimGML_Revolver})
        hud::SetColour(sight, isRed ? hud::kRed : hud::kWhite);
}

// Finds the row of the weapon's recoil directions that applies to the number of shots in the current burst.
void NHUDCrossHair::UpdateRecoilDirectionRow(const GamePlayer& me, const WEAPONINFO& weapon) {
    const int shots = me.ShotsInBurst();
    const auto& rows = weapon.uSideReactDirect;  // each row begins with the last shot that it applies to
    for (std::size_t row = 1; row < rows.size(); ++row) {
        const bool isAfterPreviousRow = row == 1 || shots > rows[row - 1][0];
        if (!isAfterPreviousRow || shots > rows[row][0]) continue;
        m_nCurSideDirectState = static_cast<int>(row);  // read when the next shot kicks
        return;
    }
}

// Sets the size of the cross-hair by the spread of the weapon's shots. Spread depends on the zoom step, on
// how the player moves, and on how far earlier shots have opened the cross-hair.
void NHUDCrossHair::UpdateSpread(const GamePlayer& me, const WEAPONINFO& weapon) {
    const auto& opening = m_fCircleRealSize;     // how far earlier shots have opened the cross-hair
    constexpr float kUnitsPerSpread = 1361.92f;  // converts the table's spread into screen units
    const std::size_t row = weapon.ZoomTableRow(me.GetZoomStep());
    const std::size_t column = MovementStateOf(me, weapon);
    m_nCurDetailMoveIndex = column;  // the shots use the same column

    // What shows now, and what the next shot spreads by, is the opening before this update.
    m_fLastTargetSize = opening;
    const float smallestSpread = weapon.fMinPerturb[row][column];
    const float largestSpread = weapon.fMaxPerturb[row][column];
    const float size = Lerp(smallestSpread, largestSpread, opening) * kUnitsPerSpread;

    // Only sniper rifles open differently at each zoom step. Other weapons always open as in the normal view.
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    const std::size_t openingRow = isSniper ? row : WEAPONINFO::kNormalView;
    // The table says how far the cross-hair can close: 0 not at all, 1 completely.
    const float smallestOpening = 1 - weapon.fDetailPerturbShotRatio[openingRow][column];
    UpdateOpening(me, weapon, smallestOpening);
    SetCrossHairSize(size * weapon.fCrossHairSizeRatioPerRealSize[column] / 2);
}

// Opens the cross-hair with each shot, and otherwise lets it close again. Each shot doubles the opening and
// adds the weapon's own value, so that long bursts become inaccurate quickly.
void NHUDCrossHair::UpdateOpening(const GamePlayer& me, const WEAPONINFO& weapon, float smallestOpening) {
    auto& opening = m_fCircleRealSize;
    auto& previousShots = m_nTempShotCount;
    constexpr float kSecondsPerUpdate = 1 / 60.0f;  // fixed, so that the frame rate doesn't change the spread
    opening = std::max(opening, smallestOpening);
    const int shots = me.GetShotRepeatCount();
    const bool hasFired = shots >= 1 && shots != previousShots;
    if (hasFired)
        opening = 2 * opening + weapon.fChangeMovingRealSizeIncrease[0];
    else if (opening != smallestOpening)
        opening -= kSecondsPerUpdate * weapon.fChangeMovingRealSizeDecrease;
    previousShots = shots;
    opening = std::max(opening, 0.0f);

    const float largestOpening = weapon.fChangeMovingRealSizeMin;  // a maximum, in spite of its name
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    if (opening > largestOpening) opening = isSniper ? smallestOpening : largestOpening;
}

void NHUDCrossHair::SetCrossHairSize(float size) {
    constexpr float _CROSSHAIR_RATIO1 = 0.8f;
    _TypeA->SetCrossHairValue(std::max(size * _CROSSHAIR_RATIO1, 1.0f));
}
