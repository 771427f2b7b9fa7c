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
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/physics/casts.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

REGISTER_COMPONENT(NHUDUtil)

namespace {

struct Aim {
    Ref<NHUDUtil> util;
};

using Cameras = GameCameraManager;

bool IsThumbOnFire() {
    const auto thumbs = NHUDManager::Find<NHUDMobileInputUI>();
    return thumbs && thumbs->IsFire;
}

LayerMask Walls() { return World::current->layers.Mask({"WorldModel"}); }

bool IsWall(const Hit& hit) { return Walls() >> hit.Object().layer & 1; }

}  // namespace

Ref<NHUDUtil> NHUDUtil::instance() { return ProcessState::Of<Aim>().util; }
void NHUDUtil::OnCreated() { ProcessState::Of<Aim>().util = this; }
void NHUDUtil::Init() { _isAssistEnabled = true; }

void NHUDUtil::OnFrame() {
    if (!IsThumbOnFire()) _isAssistRefused = false;
    if (!IsThumbOnFire() || _isAssistRefused || !IsTargetVisible()) _assistTarget = {};
    GamePlayer* me = hud::LocalPlayer();
    IsAiming = me && CheckIsAiming();
    if (!me) return;
    if (!IsAiming && _isAssistEnabled && IsThumbOnFire()) return CheckAssistAiming(*me);
    me->ClearAssistAim();  // it is for thumbs: nothing else moves the view
    _hasAssistTarget = IsAiming;
}

bool NHUDUtil::CheckIsAiming() {
    HideAimedName();
    GamePlayer& me = *hud::LocalPlayer();
    const WEAPONINFO* weapon = me.CurWeaponInfo();
    if (!weapon || (weapon->nWeaponClass == WEAPON_CLASS_SNIPER && me.GetZoomStep() == 0)) return false;
    me.UpdateAssistTime();
    const Hit hit = CastRay(Cameras::ViewPosition(), Cameras::ViewDirection(), Dist,
                            World::current->layers.Mask({"HitBox_BL", "HitBox_GR", "WorldModel"}));
    const auto part = hit ? hit.Object().Get<HitBox>() : nullptr;
    const auto target = part ? hud::Player(part->ParentCharacterIndex) : nullptr;
    const auto mine = me.GetMy3rdPlayer();
    if (hud::IsMode(ModeIndex_AIRaid)) {
        if (!part || target) return false;  // monsters are no players
    } else {
        if (!target || !mine) return false;
        TargetPlayer = target;
        if (hud::Mode()->IsSameTeam(*target, *mine)) return false;
        ShowAimedName(target->playerIndex);
    }
    if (!_assistTarget.part || _assistTarget.part->ParentCharacterIndex == part->ParentCharacterIndex ||
        !CastForAssistCollider(Cameras::ViewDirection(), Dist))  // whom he fired at before is no longer near
        _assistTarget = {part, part->Owner().Global().ToLocal(hit.point)};
    return true;
}

// He lives, and no wall hides what was last seen of him: of whoever stands behind a crate that isn't all.
bool NHUDUtil::IsTargetVisible() const {
    const auto body = _assistTarget.part ? _assistTarget.part->Owner().Get<Collider>() : nullptr;
    if (!body || !body->IsEnabled() || !body->Owner().IsActive()) return false;
    const glm::vec3 way = body->Owner().Global().FromLocal(_assistTarget.seenAt) - Cameras::ViewPosition();
    return !CastRay(Cameras::ViewPosition(), way, glm::length(way), Walls());
}

void NHUDUtil::CheckAssistAiming(GamePlayer& me) {
    _hasAssistTarget = FindAssistTarget(me);
    if (!_hasAssistTarget || _isAssistRefused) me.ClearAssistAim();
}

// The first ball on the way. Once he fires at somebody it is only that one's: recoil and whoever runs past
// would turn him to others.
Hit NHUDUtil::CastForAssistCollider(const glm::vec3& way, float length) const {
    constexpr float kInside = 0.01f;  // from there on a ball is in nobody's way
    const CastFilter balls(Walls() | World::current->layers.Mask({"AssistCollider"}), Triggers::Hit);
    const glm::vec3 ahead = glm::normalize(way);
    for (float gone = 0; gone < length;) {
        const Hit hit = CastRay(Cameras::ViewPosition() + ahead * gone, ahead, length - gone, balls);
        if (!hit || IsWall(hit)) return {};
        const auto ball = hit.Object().FindInAncestors<AssistCollider>();
        if (ball &&
            (!_assistTarget.part || ball->ParentCharacterIndex == _assistTarget.part->ParentCharacterIndex))
            return hit;
        gone += hit.distance + kInside;
    }
    return {};
}

// False where nobody is to be followed. Whoever is followed already stays so while the new one is not near
// enough to the middle.
bool NHUDUtil::FindAssistTarget(GamePlayer& me) {
    if (const WEAPONINFO* weapon = me.CurWeaponInfo()) {
        const auto kind = weapon->nWeaponClass;
        if (kind == WEAPON_CLASS_STRIKE || kind == WEAPON_CLASS_THROWN ||
            (kind == WEAPON_CLASS_SNIPER && me.GetZoomStep() == 0))
            return false;
    }
    Hit hit = CastForAssistCollider(Cameras::ViewDirection(), Dist);
    if (!hit) return false;
    const glm::vec3 way = hit.Object().Global().position - Cameras::ViewPosition();
    hit = CastForAssistCollider(way, glm::length(way));
    if (!hit || CastRay(Cameras::ViewPosition(), way, glm::length(way), Walls())) return false;
    const auto ball = hit.Object().FindInAncestors<AssistCollider>();

    const auto flat = [](const glm::vec3& v) { return glm::vec3(v.x, 0, v.z); };
    const bool isAside = AngleBetween(flat(Cameras::ViewDirection()), flat(way)) >
                         Cameras::Instance().GetCameraFov(Cameras::CameraType::PvCamera);
    if (hud::IsMode(ModeIndex_AIRaid)) {
        const auto monster = PVE::Manager::Instance().GetLiveNpc(ball->ParentCharacterIndex);
        if (!monster) return false;  // the view would sink with it
        _assistTarget = {ball->Owner().Get<HitBox>()};
        if (monster->_modelObj && !isAside && me.CanAssist()) me.SetTargetTm(*monster->_modelObj, *ball);
        return true;
    }
    const auto target = hud::Player(ball->ParentCharacterIndex);
    const auto mine = me.GetMy3rdPlayer();
    if (!target || !mine) return true;
    if (target->IsDead) return false;  // he would look down with him
    if (hud::Mode()->IsSameTeam(*target, *mine)) return true;
    TargetPlayer = target;
    _assistTarget = {ball->Owner().Get<HitBox>()};
    if (!isAside && me.CanAssist()) me.SetTargetTm(target, *ball);
    return true;
}

void NHUDUtil::CheckDragAssist(const glm::vec2& delta) {
    GamePlayer* me = hud::LocalPlayer();
    if (!_isAssistEnabled || !me || !IsThumbOnFire()) return;
    if (!_hasAssistTarget) _assistTarget = {};  // he has gone, and the thumb looks for another one
    if (!_assistTarget.part) return;
    const bool isLeft = hud::WorldToScreen(_assistTarget.part->Owner().Global().position).x < 0;
    if (delta.x != 0) _isAssistRefused = isLeft ? delta.x > 0 : delta.x < 0;  // up and down is neither
    if (_isAssistRefused)
        me->ClearAssistAim();
    else
        me->ClearUnInputTime();
}
