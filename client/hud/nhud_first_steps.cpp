#include "client/hud/nhud_first_steps.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/data/text_ids.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(NHUDFirstSteps, NHUDBase, Text)
REGISTER_COMPONENT(NHUDFirstSteps)

namespace {

// Returns the name of the setting that stores which steps of this tutorial the player has learned. Touch
// controls have a setting of their own, because a player who can play with keys doesn't know the touch
// controls yet.
const char* LearnedStepsSettingName(bool withTouch) {
    return withTouch ? "firstStepsThumbs" : "firstStepsKeys";
}

// Ids of texts that say what to touch, or with which thumb.
constexpr int kLeftThumbText = 111261, kRightThumbText = 111262, kFireButtonText = 111263,
              kReloadButtonText = 111264;
constexpr int kWeaponSlotsText = 111265, kJumpButtonText = 111266, kCrouchButtonText = 111267,
              kZoomButtonText = 111268;
constexpr int kGrenadeAndFireText = 111269, kMinimapText = 111270;
// Ids of texts that name the action.
constexpr int kLookAroundText = 111202, kChangeWeaponsText = 111203, kUseSightsText = 111226;
constexpr int kThrowGrenadeText = 111227, kFollowArrowsText = 111228;

struct Hint {
    std::array<int, 4> keys;  // codes of the keys for the action; unused elements are 0
    int controlText;          // text id of what to touch; with a keyboard, only shown if `keys` is empty
    int actionText;           // text id of what the control does
};
// The index is NHUDFirstSteps::Step.
constexpr Hint kHints[] = {{{'w', 'a', 's', 'd'}, kLeftThumbText, text_id::kKeyWalk},
                           {{kMouseMovement}, kRightThumbText, kLookAroundText},
                           {{keys::Mouse0}, kFireButtonText, text_id::kKeyFire},
                           {{'r'}, kReloadButtonText, text_id::kKeyReload},
                           {{'1', '2', '3'}, kWeaponSlotsText, kChangeWeaponsText},
                           {{keys::Space}, kJumpButtonText, text_id::kKeyJump},
                           {{keys::LeftShift}, kCrouchButtonText, text_id::kKeyDuck},
                           {{keys::Mouse1}, kZoomButtonText, kUseSightsText},
                           {{'4', keys::Mouse0}, kGrenadeAndFireText, kThrowGrenadeText},
                           {{}, kMinimapText, kFollowArrowsText}};

// Returns the names of the keys to press, like "W A S D", or what to touch.
std::string ControlNames(const Hint& hint, bool withTouch) {
    const bool hasKeys = hint.keys[0] != 0;
    if (withTouch || !hasKeys) return UILabelEx::GetString(hint.controlText);
    std::string names;
    for (const int key : hint.keys)
        if (key != 0) names += (names.empty() ? "" : " ") + KeyName(key);
    return names;
}

bool IsWaitingForRoundStart(const GamePlayer& me) { return me.isRoundReady(); }

bool IsLivingEnemy(const GamePlayer& me, int index, const Ref<Game3rdPlayer>& player) {
    return player && !player->IsDead && player->isParticipate && !hud::IsLocalPlayer(index) &&
           !hud::Mode()->IsSameTeam(me, *player);
}

// Returns whether a point is near the centre of the view, and not behind a wall.
bool IsVisible(const glm::vec3& point) {
    constexpr float kMinCosine = 0.8f;  // cosine of the largest angle to the view direction
    const glm::vec3 eyes = GameCameraManager::ViewPosition();
    const glm::vec3 offset = point - eyes;
    const float distance = glm::length(offset);
    const bool isInView = glm::dot(offset, GameCameraManager::ViewDirection()) > kMinCosine * distance;
    if (!isInView) return false;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    return !CastRay(eyes, offset, distance, walls);
}

// Calls `visit` with the position of each living enemy's eyes. In a raid, the enemies are monsters.
template <class Visit>
void VisitEnemyEyes(const GamePlayer& me, const Visit& visit) {
    constexpr glm::vec3 kMonsterEyeOffset(0, 3, 0);  // from the monster's position
    for (const auto& [index, player] : hud::Players())
        if (IsLivingEnemy(me, index, player)) visit(player->GetEyePos());
    if (!hud::IsMode(ModeIndex_AIRaid)) return;
    for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList())
        if (monster && !monster->_isDead) visit(monster->GetPos() + kMonsterEyeOffset);
}

// Returns the distance of the nearest visible enemy, or nothing if none is visible.
std::optional<float> NearestVisibleEnemyDistance(const GamePlayer& me) {
    const glm::vec3 myEyes = GameCameraManager::ViewPosition();
    std::optional<float> nearest;
    VisitEnemyEyes(me, [&](const glm::vec3& enemyEyes) {
        const float distance = glm::distance(myEyes, enemyEyes);
        const bool isNearest = !nearest || distance < *nearest;
        if (isNearest && IsVisible(enemyEyes)) nearest = distance;
    });
    return nearest;
}

bool HasLivingTeammates(const GamePlayer& me) {
    return std::ranges::any_of(hud::Players(), [&](const auto& entry) {
        const auto& [index, player] = entry;
        return player && !player->IsDead && !hud::IsLocalPlayer(index) &&
               hud::Mode()->IsSameTeam(me, *player);
    });
}

// Kill marks and the progress bar appear in the same area as hints, and are more important.
bool IsHintAreaInUse() {
    const auto killMarks = NHUDManager::Find<NHUDKillMarkShower>();
    const bool hasKillMark = killMarks && killMarks->KillMarkWidget && killMarks->KillMarkWidget->IsRunning();
    const auto progressBar = NHUDManager::Find<NHUDProgressBar>();
    return hasKillMark || (progressBar && progressBar->IsShown());
}

}  // namespace

static bool HasLearnedAnything(bool withTouch) {
    return Settings::Instance().GetInt(LearnedStepsSettingName(withTouch)) != 0;
}

bool NHUDFirstSteps::HasPlayedWithTouch() { return HasLearnedAnything(/*withTouch=*/true); }
bool NHUDFirstSteps::HasPlayedWithMouse() { return HasLearnedAnything(/*withTouch=*/false); }

// Starts the tutorial again, because touch has other hints than keyboard and mouse. Steps that the player has
// learned with these controls are skipped.
void NHUDFirstSteps::RestartForCurrentControls() {
    Hide();
    _previousState.reset();
    _hintTimes = {};
    _usesTouch = Controls::Instance().usesTouch;
    _learnedSteps = static_cast<unsigned>(Settings::Instance().GetInt(LearnedStepsSettingName(_usesTouch)));
}

// Answers whether the local player is alive in a match.
static bool IsLocalPlayerAlive() {
    const bool hasJoined = bool(hud::MyCharacter());
    return hasJoined && hud::LocalPlayer()->weaponSlotMgr() && !hud::IsLocalPlayerDead();
}

// Finds out what the player has learned since the last update, and shows the next hint.
void NHUDFirstSteps::OnUpdate() {
    const bool hasChangedControls = Controls::Instance().usesTouch != _usesTouch;
    if (hasChangedControls) RestartForCurrentControls();
    if (_learnedSteps == kAllSteps) return;
    if (!IsLocalPlayerAlive()) {
        // Otherwise, the new position and weapons after a respawn would count as actions.
        _previousState.reset();
        return Hide();
    }
    const GamePlayer& me = *hud::LocalPlayer();
    const std::optional<float> enemyDistance = NearestVisibleEnemyDistance(me);
    DetectLearnedSteps(me, /*isEnemyVisible=*/enemyDistance.has_value());
    ShowOrHideHint(NextHint(me, enemyDistance));
}

void NHUDFirstSteps::ShowOrHideHint(std::optional<Step> step) {
    if (step && !IsHintAreaInUse())
        ShowHint(*step);
    else
        Hide();
}

void NHUDFirstSteps::ShowHint(Step step) {
    if (_hintTimes[step] == 0) _hintTimes[step] = hud::Now();
    const Hint& hint = kHints[step];
    hud::SetText(Text, Format("[f58603]{0}[-]  {1}", ControlNames(hint, _usesTouch),
                              UILabelEx::GetString(hint.actionText)));
    Show();
}

// ---- what the player has learned ----

NHUDFirstSteps::PlayerState NHUDFirstSteps::CurrentState(const GamePlayer& me) {
    const GameWeaponSlotMgr& slots = *me.weaponSlotMgr();
    const auto weapon = slots.GetCurPlayerWeapon();
    const auto grenade = slots.GetPlayerWeapon(eEquipSlot::WEAPONSLOT_THROWN);
    return {.slot = slots.curSlot,
            .ammo = weapon ? weapon->CurAmmo : 0,
            .grenades = grenade ? grenade->CurAmmo : 0,
            .position = me.Owner().WorldPose().position,
            .viewRotation = me.cameraLookRotation};
}

// Compares the player's state with the last update, to find out which controls the player has learned to use.
void NHUDFirstSteps::DetectLearnedSteps(const GamePlayer& me, bool isEnemyVisible) {
    const PlayerState state = CurrentState(me);
    const bool hasJustSpawned = !_previousState;  // OnUpdate() resets the state when the player is dead
    if (hasJustSpawned) {
        ResetHintTimers();
    } else if (!IsWaitingForRoundStart(me)) {
        DetectActions(me, *_previousState, state);
        if (isEnemyVisible) OnEnemySeen();
    }
    _previousState = state;
}

// Some hints show only after the player has fired, or has seen no enemy for a long time. Only the time since
// the last respawn counts.
void NHUDFirstSteps::ResetHintTimers() {
    _lastShotTime = 0;  // not fired yet, see HasFiredSinceSpawn
    _enemyLastSeenTime = hud::Now();
}

// Finds out what the player has done since the last update. The hints for learned actions aren't shown again.
void NHUDFirstSteps::DetectActions(const GamePlayer& me, const PlayerState& before,
                                   const PlayerState& after) {
    const bool isSameSlot = after.slot == before.slot;
    const bool hasFired = isSameSlot && after.ammo < before.ammo;
    DetectWalking(before, after);
    if (hasFired) {
        MarkLearned(Fire);
        _lastShotTime = hud::Now();  // some hints wait until the fight is over
    } else {
        DetectLooking(before, after);  // not after a shot, because recoil turns the view, too
    }
    // An empty weapon reloads by itself, which doesn't count.
    const bool hasReloaded = isSameSlot && after.ammo > before.ammo && before.ammo > 0;
    if (hasReloaded) MarkLearned(Reload);
    if (!isSameSlot) MarkLearned(ChangeWeapon);
    if (me.movement.GetInAirState() == PLAYER_JUMP_STATE) MarkLearned(Jump);
    if (me.movement.GetMovementType() == MOVETYPE_DUCKWALK) MarkLearned(Crouch);
    if (me.GetZoomStep() > 0) MarkLearned(Aim);
    if (after.grenades < before.grenades) MarkLearned(Throw);
}

// Called while the player sees an enemy. If the hint how to find enemies was shown before, the player has now
// learned that step.
void NHUDFirstSteps::OnEnemySeen() {
    const bool hadHint = _hintTimes[FindEnemies] != 0;
    if (hadHint) MarkLearned(FindEnemies);
    _enemyLastSeenTime = hud::Now();
}

// Walking is learned after a few steps.
void NHUDFirstSteps::DetectWalking(const PlayerState& before, const PlayerState& after) {
    constexpr int kUpdatesToWalk = 3;  // an update comes every UpdateTime seconds
    constexpr float kMinStep = 0.1f;   // between two updates, in world units
    const glm::vec3 moved = after.position - before.position;
    const bool hasWalked = glm::length(glm::vec2(moved.x, moved.z)) > kMinStep;
    if (!hasWalked) return;
    ++_updatesWalked;
    if (_updatesWalked >= kUpdatesToWalk) MarkLearned(Walk);
}

// Looking around is learned after turning the view by about 20 degrees in all.
void NHUDFirstSteps::DetectLooking(const PlayerState& before, const PlayerState& after) {
    constexpr float kMinTurn = 0.01f, kAngleToTurn = 0.35f;  // in radians
    const float cosineOfHalfAngle = std::abs(glm::dot(after.viewRotation, before.viewRotation));
    const float angle = 2 * std::acos(std::min(cosineOfHalfAngle, 1.0f));
    const bool hasTurned = angle > kMinTurn;
    if (!hasTurned) return;
    _angleTurned += angle;
    if (_angleTurned > kAngleToTurn) MarkLearned(Look);
}

void NHUDFirstSteps::MarkLearned(Step step) {
    if (HasLearned(step)) return;
    _learnedSteps |= 1u << step;
    Settings::Instance().Set(LearnedStepsSettingName(_usesTouch), static_cast<int>(_learnedSteps));
    Settings::Instance().Save();
    if (_learnedSteps == kAllSteps) Hide();
}

// ---- which hint comes next ----

// Answers whether the hint for a less important step may show: the player hasn't learned the step yet, and the
// hint's few seconds in this match aren't over.
bool NHUDFirstSteps::NeedsBriefHint(Step step) const {
    constexpr double kHintSeconds = 7;
    const bool isExpired = _hintTimes[step] != 0 && hud::Now() - _hintTimes[step] >= kHintSeconds;
    return !HasLearned(step) && !isExpired;
}

// Answers whether the weapon can zoom. The first zoom step is the normal view.
static bool HasSights(const WEAPONINFO* weapon) {
    const int zoomStepCount = weapon ? weapon->uZoomFOVFullStep : 0;
    return zoomStepCount > 1;
}

static bool IsMagazineHalfEmpty(const GamePlayer& me) {
    const auto weapon = me.weaponSlotMgr()->GetCurPlayerWeapon();
    return weapon && weapon->CanReload() && weapon->CurAmmo * 2 <= weapon->Magazine;
}

// Returns the hint that helps the player most at this moment, if any. Walking and looking around come first,
// because nothing else works without them.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::NextHint(
    const GamePlayer& me, std::optional<float> visibleEnemyDistance) const {
    if (!HasLearned(Walk)) return Walk;
    if (!HasLearned(Look)) return Look;
    if (IsWaitingForRoundStart(me)) return {};

    const bool isEnemyVisible = visibleEnemyDistance.has_value();
    if (!HasLearned(Fire) && isEnemyVisible) return Fire;
    if (!HasLearned(Reload) && IsMagazineHalfEmpty(me)) return Reload;
    return isEnemyVisible ? NextHintInFight(me, *visibleEnemyDistance) : NextHintOutsideFight(me);
}

// Returns a hint to aim with the gun's sights if the enemy is far away.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::NextHintInFight(const GamePlayer& me,
                                                                    float enemyDistance) const {
    constexpr float kMaxHipFireDistance = 45;  // enemies farther away are hard to hit without sights
    const bool needsSights = HasSights(me.CurWeaponInfo()) && enemyDistance > kMaxHipFireDistance;
    if (needsSights && NeedsBriefHint(Aim)) return Aim;
    return {};
}

// Answers whether the player needs a hint how to find enemies: none was in sight for long, and the arrows of
// teammates on the map can lead to a fight. In a raid, no hint is needed, because the map shows the monsters.
bool NHUDFirstSteps::NeedsHelpFindingEnemies(const GamePlayer& me) const {
    constexpr double kSecondsWithoutEnemy = 20;
    const bool isLost = hud::Now() - _enemyLastSeenTime > kSecondsWithoutEnemy;
    return isLost && HasLivingTeammates(me) && !hud::IsMode(ModeIndex_AIRaid);
}

// Returns a hint for a quiet moment: how to find the enemies, or an action that the player hasn't tried yet.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::NextHintOutsideFight(const GamePlayer& me) const {
    constexpr double kSecondsAfterShot = 3;  // before that, the fight may not be over
    if (hud::Now() - _lastShotTime < kSecondsAfterShot) return {};
    if (NeedsHelpFindingEnemies(me) && NeedsBriefHint(FindEnemies)) return FindEnemies;
    if (NeedsBriefHint(Jump)) return Jump;
    if (NeedsBriefHint(Crouch)) return Crouch;
    if (!HasFiredSinceSpawn()) return {};
    if (NeedsBriefHint(ChangeWeapon)) return ChangeWeapon;
    const bool hasGrenade = _previousState && _previousState->grenades > 0;
    if (hasGrenade && NeedsBriefHint(Throw)) return Throw;
    return {};
}
