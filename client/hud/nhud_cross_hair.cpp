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

    // A player who has just begun to run still shoots a rifle as precisely as a standing player.
    const auto& body = me.GetPlayerObject();
    const bool isSlow = body && glm::length(glm::vec2(body->_Velocity.x, body->_Velocity.z)) < 1;
    return weapon.nWeaponClass == WEAPON_CLASS_RIFLE && isSlow ? kStanding : kRunning;
}

}  // namespace

// ---- the two kinds of cross-hairs ----

// Moves the lines and the hit marker apart, so that they show the spread of the shots.
void CrossHair_TypeA::SetCrossHairValue(float gap) {
    constexpr float kMinHitMarkerGap = 8;
    MoveLines(gap);
    MoveHitMarker(std::max(gap / 2, kMinHitMarkerGap));
}

// Moves the four lines to this distance from the centre. At distance 0, the lines are invisible.
void CrossHair_TypeA::MoveLines(float gap) {
    MoveTo(m_LineLeft, -gap, 0);
    MoveTo(m_LineRight, gap, 0);
    MoveTo(m_LineUp, 0, gap);
    MoveTo(m_LineDown, 0, -gap);
    for (const auto& line : {m_LineLeft, m_LineRight, m_LineUp, m_LineDown})
        if (line) line->alpha = gap > 0 ? 1 : 0;
}

// The hit marker consists of four diagonal lines.
void CrossHair_TypeA::MoveHitMarker(float gap) {
    MoveTo(m_LineLeftTop, -gap, gap);
    MoveTo(m_LineRightTop, gap, gap);
    MoveTo(m_LineLeftDown, -gap, -gap);
    MoveTo(m_LineRightDown, gap, -gap);
}

void CrossHair_TypeA::SetColour(const Colour& colour) {
    for (const auto& line : {m_LineLeft, m_LineRight, m_LineUp, m_LineDown}) hud::SetColour(line, colour);
}

void CrossHair_TypeA::ShowLines(bool isVisible) {
    for (const auto& line : {m_CenterDot, m_LineLeft, m_LineRight, m_LineUp, m_LineDown})
        SetActive(line, isVisible);
}

void CrossHair_TypeA::ShowHit(bool isVisible, const Colour& colour) {
    SetActive(HitCrossHair, isVisible);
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

// Shows the cross-hair that fits the weapon, or hides both cross-hairs. _TypeA consists of four lines that
// move apart with the spread of the shots, and _TypeB contains the sights of the launchers.
void NHUDCrossHair::OnShow(bool isVisible, int weaponID) {
    constexpr float kBloomOfNewWeapon = 0.2f;
    const WEAPONINFO* weapon = isVisible ? WeaponButeManager::GetWeaponInfo(weaponID) : nullptr;
    if (isVisible && !weapon) return;
    const bool isLauncher = weapon && weapon->nWeaponClass == WEAPON_CLASS_LAUNCHER;
    if (_TypeA) _TypeA->ShowLines(isVisible && !isLauncher);
    if (_TypeB) isLauncher ? _TypeB->ShowFor(weaponID) : _TypeB->Owner().SetActive(false);
    if (isVisible && !isLauncher) m_fCircleRealSize = kBloomOfNewWeapon;
}

// Shows the hit marker for a moment: white for a hit, red for a kill. After a kill, the marker stays red even
// if another shot hits.
void NHUDCrossHair::ShowHitMarker(bool isKill) {
    auto& isHitMarkerShown = m_isCombate;
    constexpr double kMarkerSeconds = 0.2;
    if (_TypeA && (isKill || !isHitMarkerShown)) _TypeA->ShowHit(true, isKill ? hud::kRed : hud::kWhite);
    isHitMarkerShown = true;
    Coroutine_ReleaseCombate.Stop();
    Coroutine_ReleaseCombate = CallLater(kMarkerSeconds, {this, &NHUDCrossHair::HideHitMarker});
}

void NHUDCrossHair::HideHitMarker() {
    m_isCombate = false;
    if (_TypeA) _TypeA->ShowHit(false, hud::kWhite);
}

// ---- spread: how far shots miss the centre of the cross-hair ----
// Bloom is the part of the spread that grows with each shot of a burst and recovers after the burst.

static bool IsSniperRifle(const WEAPONINFO& weapon) { return weapon.nWeaponClass == WEAPON_CLASS_SNIPER; }

// Updates the cross-hair's colour and size. The size also determines how far the local player's next shot can
// miss.
void NHUDCrossHair::OnUpdate() {
    const GamePlayer* me = hud::LocalPlayer();
    const auto watched = hud::WatchedPlayer();
    const WEAPONINFO* weapon = watched ? watched->curWeaponInfo : nullptr;
    if (!me || !weapon || !_TypeA) return;
    HideLinesAfterWeaponChange(*weapon);
    UpdateColour();
    UpdateSpreadAndRecoil(*me, *weapon);
    if (IsSniperRifle(*weapon)) _TypeA->HideSpreadLines();  // the shots spread all the same
}

// Calculates the spread and the recoil of the next shot, and moves the lines of the cross-hair apart to show
// how far the shot can miss. The weapons read both values from this class, so that shots land inside the
// cross-hair.
void NHUDCrossHair::UpdateSpreadAndRecoil(const GamePlayer& me, const WEAPONINFO& weapon) {
    constexpr float kFixedSize = 4;  // for weapons without spread
    UpdateSidewaysRecoil(me, weapon);
    if (HasSpread(weapon))
        UpdateSpread(me, weapon);
    else
        SetCrossHairSize(kFixedSize);
}

// When the weapon has changed, hides the lines of the cross-hair until the new weapon's spread is set.
void NHUDCrossHair::HideLinesAfterWeaponChange(const WEAPONINFO& weapon) {
    if (weapon.weaponItemID == privWeaponIndex) return;
    privWeaponIndex = weapon.weaponItemID;
    _TypeA->HideSpreadLines();
}

bool NHUDCrossHair::HasSpread(const WEAPONINFO& weapon) { return weapon.fDetailPerturbShotRatio[0][0] != 0; }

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

// The weapon's table of sideways recoil has one row for each part of a burst. Selects the row for the next
// shot.
void NHUDCrossHair::UpdateSidewaysRecoil(const GamePlayer& me, const WEAPONINFO& weapon) {
    const int shots = me.ShotsInBurst();
    // The first value of a row is the number of the last shot in a burst to which the row applies.
    const auto& rows = weapon.uSideReactDirect;
    for (std::size_t row = 1; row < rows.size(); ++row) {
        const bool isAfterPreviousRow = row == 1 || shots > rows[row - 1][0];
        if (!isAfterPreviousRow || shots > rows[row][0]) continue;
        m_nCurSideDirectState = static_cast<int>(row);  // read when the next shot is fired
        return;
    }
}

namespace {

// Returns how far the lines of the cross-hair are from its centre, in units of the HUD's layout. `tableRow`
// stands for the zoom step, `tableColumn` for the player's movement.
float SpreadOnScreen(const WEAPONINFO& weapon, std::size_t tableRow, std::size_t tableColumn, float bloom) {
    constexpr float kUnitsPerSpread = 1361.92f;  // converts the table's spread into units of the layout
    const float minSpread = weapon.fMinPerturb[tableRow][tableColumn];
    const float maxSpread = weapon.fMaxPerturb[tableRow][tableColumn];
    const float spread = Lerp(minSpread, maxSpread, bloom) * kUnitsPerSpread;
    const float crossHairWidth = spread * weapon.fCrossHairSizeRatioPerRealSize[tableColumn];
    return crossHairWidth / 2;
}

// Returns the smallest bloom, at which it stops shrinking between shots. For sniper rifles, this minimum
// depends on the zoom step. All other weapons use the minimum of the view without zoom.
float MinBloom(const WEAPONINFO& weapon, std::size_t tableRow, std::size_t tableColumn) {
    const std::size_t row = IsSniperRifle(weapon) ? tableRow : WEAPONINFO::kNormalView;
    const float recoverableFraction = weapon.fDetailPerturbShotRatio[row][tableColumn];
    return 1 - recoverableFraction;
}

// How the bloom of a weapon, the spread that earlier shots have caused, grows and shrinks.
struct BloomRules {
    float perShot, max, recovery;
};

BloomRules BloomRulesOf(const WEAPONINFO& weapon) {
    return {.perShot = weapon.fChangeMovingRealSizeIncrease[0],  // the other values aren't used
            .max = weapon.fChangeMovingRealSizeMin,              // a maximum, in spite of its name
            .recovery = weapon.fChangeMovingRealSizeDecrease};
}

}  // namespace

// Shows how far the weapon's next shot can miss. That depends on the zoom step, on how the player moves, and
// on the bloom of earlier shots.
void NHUDCrossHair::UpdateSpread(const GamePlayer& me, const WEAPONINFO& weapon) {
    const std::size_t tableRow = weapon.ZoomTableRow(me.GetZoomStep());
    const std::size_t tableColumn = MovementStateOf(me, weapon);
    const float shownBloom = m_fCircleRealSize;
    // The next shot uses the same values as the cross-hair, so that it lands inside.
    m_nCurDetailMoveIndex = tableColumn;
    m_fLastTargetSize = shownBloom;
    SetCrossHairSize(SpreadOnScreen(weapon, tableRow, tableColumn, shownBloom));
    UpdateBloom(me, weapon, MinBloom(weapon, tableRow, tableColumn));
}

namespace {

// Returns the bloom after a shot, which more than doubles it, so that long bursts become inaccurate quickly.
float BloomAfterShot(float bloom, const BloomRules& rules) { return 2 * bloom + rules.perShot; }

// Returns the bloom after it has shrunk for the duration of one update. Updates come at a fixed rate, so the
// recovery doesn't depend on the frame rate.
float BloomAfterRecovery(float bloom, const BloomRules& rules) {
    constexpr float kUpdateInterval = 1 / 60.0f;  // seconds
    return bloom - kUpdateInterval * rules.recovery;
}

// Limits the bloom to the weapon's maximum. If the bloom of a sniper rifle exceeds the maximum, it returns to
// the minimum instead.
float LimitBloom(float bloom, float minBloom, const WEAPONINFO& weapon) {
    const float maxBloom = BloomRulesOf(weapon).max;
    const float positiveBloom = std::max(bloom, 0.0f);
    if (positiveBloom > maxBloom) return IsSniperRifle(weapon) ? minBloom : maxBloom;
    return positiveBloom;
}

}  // namespace

// Updates the bloom, the spread that earlier shots have caused. It grows with each shot and recovers between
// shots.
void NHUDCrossHair::UpdateBloom(const GamePlayer& me, const WEAPONINFO& weapon, float minBloom) {
    const BloomRules rules = BloomRulesOf(weapon);
    const int shots = me.GetShotRepeatCount();
    const bool hasFired = shots >= 1 && shots != m_nTempShotCount;
    m_nTempShotCount = shots;

    float bloom = std::max(m_fCircleRealSize, minBloom);  // the minimum changes with the player's movement
    const bool hasRecovered = bloom == minBloom;
    if (hasFired)
        bloom = BloomAfterShot(bloom, rules);
    else if (!hasRecovered)
        bloom = BloomAfterRecovery(bloom, rules);
    m_fCircleRealSize = LimitBloom(bloom, minBloom, weapon);
}

void NHUDCrossHair::SetCrossHairSize(float size) {
    constexpr float _CROSSHAIR_RATIO1 = 0.8f;
    _TypeA->SetCrossHairValue(std::max(size * _CROSSHAIR_RATIO1, 1.0f));
}
