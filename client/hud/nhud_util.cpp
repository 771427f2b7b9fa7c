#include "client/hud/nhud_util.h"

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/assist_collider.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

REGISTER_COMPONENT(NHUDUtil)

namespace {

struct CurrentUtil {
    Ref<NHUDUtil> util;
};

using Cameras = GameCameraManager;

bool IsFingerOnFireButton() {
    const auto touchControls = NHUDManager::Find<NHUDMobileInputUI>();
    return touchControls && touchControls->IsFire;
}

LayerMask Walls() { return World::current->layers.Mask({"WorldModel"}); }

bool IsWall(const Hit& hit) {
    const LayerMask hitLayer = LayerMask{1} << hit.Object().layer;
    return (Walls() & hitLayer) != 0;
}

bool IsHiddenByWall(const glm::vec3& offsetFromCamera) {
    return bool(CastRay(Cameras::ViewPosition(), offsetFromCamera, glm::length(offsetFromCamera), Walls()));
}

bool IsUnscopedSniperRifle(const GamePlayer& me, const WEAPONINFO& weapon) {
    return weapon.nWeaponClass == WEAPON_CLASS_SNIPER && me.GetZoomStep() == 0;
}

// Aim assist helps only with guns, and with sniper rifles only through the scope.
bool CanWeaponUseAssist(const GamePlayer& me) {
    const WEAPONINFO* weapon = me.CurWeaponInfo();
    if (!weapon) return true;
    const bool isGun =
        weapon->nWeaponClass != WEAPON_CLASS_STRIKE && weapon->nWeaponClass != WEAPON_CLASS_THROWN;
    return isGun && !IsUnscopedSniperRifle(me, *weapon);
}

bool IsOutsideFieldOfView(const glm::vec3& offsetFromCamera) {
    const auto horizontal = [](const glm::vec3& v) { return glm::vec3(v.x, 0, v.z); };
    return AngleBetween(horizontal(Cameras::ViewDirection()), horizontal(offsetFromCamera)) >
           Cameras::Instance().GetCameraFov(Cameras::CameraType::PvCamera);
}

// Returns what is under the cross-hair: an enemy's or a teammate's hit box, or a wall that hides them.
Hit CastRayThroughCrossHair(float maxDistance) {
    const LayerMask hitBoxesOfBothTeams = World::current->layers.Mask({"HitBox_BL", "HitBox_GR"});
    return CastRay(Cameras::ViewPosition(), Cameras::ViewDirection(), maxDistance,
                   hitBoxesOfBothTeams | Walls());
}

}  // namespace

Ref<NHUDUtil> NHUDUtil::instance() { return GlobalObjects::Get<CurrentUtil>().util; }
void NHUDUtil::OnCreated() { GlobalObjects::Get<CurrentUtil>().util = this; }
void NHUDUtil::Init() { _isAssistEnabled = true; }

// Sniper rifles have no cross-hair until the player looks through the scope.
static bool HasCrossHair(const GamePlayer& me) {
    const WEAPONINFO* weapon = me.CurWeaponInfo();
    return weapon && !IsUnscopedSniperRifle(me, *weapon);
}

// Finds out in each frame whether the cross-hair is on an enemy, and updates aim assist.
void NHUDUtil::OnFrame() {
    ForgetLostTarget();
    IsAiming = false;
    GamePlayer* me = hud::LocalPlayer();
    if (!me) return;
    HideAimedName();  // the name of the previous target
    if (HasCrossHair(*me)) {
        me->UpdateAssistTime();  // pauses aim assist a second after the last press or drag
        IsAiming = CheckIsAiming();
    }
    UpdateAssist(*me, /*isCrossHairOnEnemy=*/IsAiming);
}

// While a finger holds the fire button and the cross-hair is near an enemy, but not on the enemy, aim assist
// turns the view to that enemy.
void NHUDUtil::UpdateAssist(GamePlayer& me, bool isCrossHairOnEnemy) {
    const bool needsAssist = !isCrossHairOnEnemy && _isAssistEnabled && IsFingerOnFireButton();
    if (needsAssist) {
        CheckAssistAiming(me);
    } else {
        me.ClearAssistAim();
        _isEnemyNearCrossHair = isCrossHairOnEnemy;
    }
}

// Aim assist lets go of its target when the player stops firing or drags away from the enemy, and when the
// enemy dies or disappears behind a wall.
void NHUDUtil::ForgetLostTarget() {
    const bool isFiring = IsFingerOnFireButton();
    if (!isFiring) _hasDraggedAway = false;
    if (!isFiring || _hasDraggedAway || !IsTargetVisible()) _assistTarget = {};
}

// Answers whether this hit box belongs to an enemy. In a raid, all players fight together, and only monsters
// are enemies.
static bool BelongsToEnemy(const HitBox& hitBox) {
    const auto player = hud::FindPlayer(hitBox.ParentCharacterIndex);
    const bool isMonster = !player;
    if (hud::IsMode(ModeIndex_AIRaid)) return isMonster;
    const auto myCharacter = hud::MyCharacter();
    return player && myCharacter && !hud::Mode()->IsSameTeam(*player, *myCharacter);
}

// Returns the hit on the enemy under the cross-hair, or no hit if a teammate, a wall or nothing is there.
static Hit FindEnemyUnderCrossHair(float maxDistance) {
    const Hit hit = CastRayThroughCrossHair(maxDistance);
    const auto hitBox = hit ? hit.Object().Get<HitBox>() : nullptr;
    return hitBox && BelongsToEnemy(*hitBox) ? hit : Hit{};
}

// Makes the enemy whom the cross-hair's ray has hit the target of aim assist. The name of an enemy player is
// shown as well; the monsters of a raid have no names.
void NHUDUtil::TargetEnemy(const Hit& hitOnEnemy) {
    const auto hitBox = hitOnEnemy.Object().Get<HitBox>();
    const auto player = hud::FindPlayer(hitBox->ParentCharacterIndex);
    if (player) {
        TargetPlayer = player;
        ShowAimedName(player->playerIndex);
    }
    SetAssistTarget(hitBox, hitOnEnemy.point);
}

// Makes the enemy under the cross-hair the target of aim assist. Returns false if there is none.
bool NHUDUtil::TargetEnemyUnderCrossHair() {
    const Hit hitOnEnemy = FindEnemyUnderCrossHair(/*maxDistance=*/Dist);
    if (!hitOnEnemy) return false;
    TargetEnemy(hitOnEnemy);
    return true;
}

// Makes the enemy under the cross-hair the target of aim assist. An earlier target stays while near the
// cross-hair, because the new enemy may only be running past.
void NHUDUtil::SetAssistTarget(const Ref<HitBox>& hitBox, const glm::vec3& aimPoint) {
    const bool hasOtherTarget =
        _assistTarget.hitBox && _assistTarget.hitBox->ParentCharacterIndex != hitBox->ParentCharacterIndex;
    const bool keepsOtherTarget = hasOtherTarget && FindAssistTarget(Cameras::ViewDirection(), Dist);
    if (!keepsOtherTarget) _assistTarget = {hitBox, hitBox->Owner().WorldPose().ToLocal(aimPoint)};
}

// Answers whether the target is alive, and no wall hides the point that the player last aimed at. The hit
// box's centre isn't used, because it can be hidden while the rest of the enemy is visible above a crate.
bool NHUDUtil::IsTargetVisible() const {
    const auto body = _assistTarget.hitBox ? _assistTarget.hitBox->Owner().Get<Collider>() : nullptr;
    if (!body || !body->IsEnabled() || !body->Owner().IsActive()) return false;
    const glm::vec3 aimPoint = body->Owner().WorldPose().FromLocal(_assistTarget.localAimPoint);
    return !IsHiddenByWall(aimPoint - Cameras::ViewPosition());
}

// Lets aim assist turn the view towards an enemy near the cross-hair. Stops aim assist if there is no enemy,
// or if the player has dragged the view away from the enemy.
void NHUDUtil::CheckAssistAiming(GamePlayer& me) {
    _isEnemyNearCrossHair = AimAtNearbyEnemy(me);
    if (!_isEnemyNearCrossHair || _hasDraggedAway) me.ClearAssistAim();
}

// Answers whether aim assist can follow the object that a ray has hit. While the player fires at an enemy, only
// that enemy counts. Otherwise recoil, or another enemy who runs past, would turn the view to somebody else.
bool NHUDUtil::IsPossibleAssistTarget(SceneObject& object) const {
    const auto collider = object.FindInAncestors<AssistCollider>();
    if (!collider) return false;
    const auto& target = _assistTarget.hitBox;
    return !target || collider->ParentCharacterIndex == target->ParentCharacterIndex;
}

// Looks from the camera in this direction for the first character whom aim assist can follow, through all
// other characters. Returns no hit if a wall is nearer.
// Assist colliders are larger than the characters' bodies, so that aim assist also works if the player aims
// slightly past an enemy.
Hit NHUDUtil::FindAssistTarget(const glm::vec3& direction, float maxDistance) const {
    constexpr float kStepPastSurface = 0.01f;  // a ray that starts inside a collider doesn't hit it again
    const CastFilter filter(Walls() | World::current->layers.Mask({"AssistCollider"}), Triggers::Hit);
    const glm::vec3 unitDirection = glm::normalize(direction);
    for (float travelled = 0; travelled < maxDistance;) {
        const Hit hit = CastRay(Cameras::ViewPosition() + unitDirection * travelled, unitDirection,
                                maxDistance - travelled, filter);
        if (!hit || IsWall(hit)) return {};
        if (IsPossibleAssistTarget(hit.Object())) return hit;
        travelled += hit.distance + kStepPastSurface;  // the next ray starts behind the collider's surface
    }
    return {};
}

// Finds an enemy whose assist collider is under the cross-hair and whom no wall hides.
NHUDUtil::NearbyEnemy NHUDUtil::FindEnemyNearCrossHair() const {
    const Hit hit = FindAssistTarget(Cameras::ViewDirection(), Dist);
    if (!hit) return {};
    // The edge of a collider can be visible while its centre is behind a wall or another enemy. So a second
    // ray checks the centre, to which the view would turn.
    const glm::vec3 toCentre = hit.Object().WorldPose().position - Cameras::ViewPosition();
    return {FindVisibleEnemyTowards(toCentre), toCentre};
}

// Returns the first enemy between the camera and a point, or null if a wall is in front of the point.
Ref<AssistCollider> NHUDUtil::FindVisibleEnemyTowards(const glm::vec3& offsetFromCamera) const {
    const Hit hit = FindAssistTarget(offsetFromCamera, glm::length(offsetFromCamera));
    if (!hit || IsHiddenByWall(offsetFromCamera)) return nullptr;
    return hit.Object().FindInAncestors<AssistCollider>();
}

// Looks for an enemy near the cross-hair and turns the view towards them. Answers false if there is none. If
// the enemy is outside the field of view, aim assist keeps the point that it was turning to before.
bool NHUDUtil::AimAtNearbyEnemy(GamePlayer& me) {
    if (!CanWeaponUseAssist(me)) return false;
    const auto [collider, offsetFromCamera] = FindEnemyNearCrossHair();
    if (!collider) return false;
    const bool hasTouchedLately =
        me.IsAssistTimeLeft();  // within the last second; after that, aim assist pauses
    const bool canTurnView = !IsOutsideFieldOfView(offsetFromCamera) && hasTouchedLately;
    return hud::IsMode(ModeIndex_AIRaid) ? AimAtMonster(me, *collider, canTurnView)
                                         : AimAtPlayer(me, *collider, canTurnView);
}

// Turns the view towards a monster of a raid. Answers false if the monster is dead.
bool NHUDUtil::AimAtMonster(GamePlayer& me, const AssistCollider& collider, bool canTurnView) {
    const auto monster = PVE::Manager::Instance().GetLiveNpc(collider.ParentCharacterIndex);
    if (!monster) return false;  // following a dead monster would lower the view to the ground
    _assistTarget = {collider.Owner().Get<HitBox>()};
    if (canTurnView && monster->_modelObj) me.SetTargetTm(*monster->_modelObj, collider);
    return true;
}

// Turns the view towards an enemy player. Answers false if that enemy is dead.
bool NHUDUtil::AimAtPlayer(GamePlayer& me, const AssistCollider& collider, bool canTurnView) {
    const auto target = hud::FindPlayer(collider.ParentCharacterIndex);
    const auto myCharacter = hud::MyCharacter();
    if (!target || !myCharacter) return true;
    if (target->IsDead) return false;  // following a dead player would lower the view to the ground
    if (hud::Mode()->IsSameTeam(*target, *myCharacter)) return true;
    TargetPlayer = target;
    _assistTarget = {collider.Owner().Get<HitBox>()};
    if (canTurnView) me.SetTargetTm(target, collider);  // lets aim assist turn the view to the target
    return true;
}

bool NHUDUtil::IsDragAwayFromTarget(const glm::vec2& drag) const {
    const glm::vec3 targetOnScreen = hud::WorldToScreen(_assistTarget.hitBox->Owner().WorldPose().position);
    const bool isTargetLeft = targetOnScreen.x < 0;  // 0 is the centre of the screen
    return isTargetLeft ? drag.x > 0 : drag.x < 0;
}

// Switches aim assist off when the player drags away from the enemy, and on again when they drag back.
// Vertical drags change nothing.
void NHUDUtil::UpdateAssistAfterDrag(const glm::vec2& drag) {
    GamePlayer* me = hud::LocalPlayer();
    if (!_isAssistEnabled || !me || !IsFingerOnFireButton()) return;
    if (!_isEnemyNearCrossHair) _assistTarget = {};  // the enemy is gone, and the player looks for another
    if (!_assistTarget.hitBox) return;
    const bool isVerticalDrag = drag.x == 0;
    if (!isVerticalDrag) _hasDraggedAway = IsDragAwayFromTarget(drag);
    if (_hasDraggedAway)
        me->ClearAssistAim();
    else
        me->ClearUnInputTime();  // keeps aim assist on for another second
}
