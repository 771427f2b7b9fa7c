#include "client/hud/nhud_util.h"

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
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

}  // namespace

Ref<NHUDUtil> NHUDUtil::instance() { return ProcessState::Of<Aim>().util; }
void NHUDUtil::OnCreated() { ProcessState::Of<Aim>().util = this; }
void NHUDUtil::Init() { _helps = true; }

void NHUDUtil::OnFrame() {
    if (!IsThumbOnFire()) _refused = false;
    GamePlayer* me = hud::Me();
    IsAiming = me && CheckIsAiming();
    if (!me) return;
    if (!IsAiming && _helps && IsThumbOnFire()) return CheckAssistAiming(*me);
    me->ClearAssistAim();  // it is for thumbs: nothing else moves the view
    _isNear = IsAiming;
}

bool NHUDUtil::CheckIsAiming() {
    HideAimedName();
    GamePlayer& me = *hud::Me();
    const WEAPONINFO* weapon = me.CurWeaponInfo();
    if (!weapon || (weapon->nWeaponClass == WEAPON_CLASS_SNIPER && me.GetZoomStep() == 0)) return false;
    me.UpdateAssistTime();
    const Hit hit = CastRay(Cameras::Eye(), Cameras::Ahead(), Dist,
                            World::now->layers.Mask({"HitBox_BL", "HitBox_GR", "WorldModel"}));
    const auto part = hit ? hit.Object().Get<HitBox>() : nullptr;
    const auto target = part ? hud::Player(part->ParentCharacterIndex) : nullptr;
    const auto mine = me.GetMy3rdPlayer();
    if (hud::IsMode(ModeIndex_AIRaid)) {
        if (!part || target) return false;
        npc = PVE::Manager::Instance().GetLiveNpc(part->ParentCharacterIndex);
        return true;  // monsters are no players
    }
    if (!target || !mine) return false;
    TargetPlayer = target;
    if (hud::Mode()->IsSameTeam(*target, *mine)) return false;
    ShowAimedName(target->playerIndex);
    return true;
}

void NHUDUtil::CheckAssistAiming(GamePlayer& me) {
    _isNear = FindAssisted(me);
    if (!_isNear || _refused) me.ClearAssistAim();
}

// False where nobody is to be followed. Whoever is followed already stays so while the new one is not near
// enough to the middle.
bool NHUDUtil::FindAssisted(GamePlayer& me) {
    if (const WEAPONINFO* weapon = me.CurWeaponInfo()) {
        const auto kind = weapon->nWeaponClass;
        if (kind == WEAPON_CLASS_STRIKE || kind == WEAPON_CLASS_THROWN ||
            (kind == WEAPON_CLASS_SNIPER && me.GetZoomStep() == 0))
            return false;
    }
    const auto& layers = World::now->layers;
    const LayerMask walls = layers.Mask({"WorldModel"}), all = layers.Mask({"AssistCollider", "WorldModel"});
    const Hits balls(all, Triggers::Hit);
    const auto isWall = [&](const Hit& hit) { return !hit || walls >> hit.Object().layer & 1; };

    const glm::vec3 eye = Cameras::Eye();
    Hit hit = CastRay(eye, Cameras::Ahead(), Dist, balls);
    if (isWall(hit)) return false;
    const glm::vec3 way = hit.Object().Global().position - eye;
    hit = CastRay(eye, way, glm::length(way), balls);
    if (isWall(hit) || CastRay(eye, way, glm::length(way), walls)) return false;
    const auto ball = hit.Object().GetAbove<AssistCollider>();
    if (!ball) return false;

    const auto flat = [](const glm::vec3& v) { return glm::vec3(v.x, 0, v.z); };
    const bool isAside = AngleBetween(flat(Cameras::Ahead()), flat(way)) >
                         Cameras::Instance().GetCameraFov(Cameras::CameraType::PvCamera);
    if (!me.CanAssist()) return true;
    if (hud::IsMode(ModeIndex_AIRaid)) {
        const auto monster = PVE::Manager::Instance().GetLiveNpc(ball->ParentCharacterIndex);
        if (!monster) return false;  // the view would sink with it
        npc = monster;
        if (monster->_modelObj && !isAside) me.SetTargetTm(*monster->_modelObj, *ball);
        return true;
    }
    const auto target = hud::Player(ball->ParentCharacterIndex);
    const auto mine = me.GetMy3rdPlayer();
    if (!target || !mine) return true;
    if (target->IsDead) return false;  // he would look down with him
    TargetPlayer = target;
    if (!isAside && !hud::Mode()->IsSameTeam(*target, *mine)) me.SetTargetTm(target, *ball);
    return true;
}

void NHUDUtil::CheckDragAssist(const glm::vec2& delta) {
    GamePlayer* me = hud::Me();
    if (!_helps || !me || !_isNear || (!TargetPlayer && !npc) || !IsThumbOnFire()) return;
    const bool isLeft = hud::OnScreen(npc ? npc->GetPos() : TargetPlayer->GetPos()).x < 0;
    if (delta.x != 0) _refused = isLeft ? delta.x > 0 : delta.x < 0;  // up and down is neither
    if (_refused)
        me->ClearAssistAim();
    else
        me->ClearUnInputTime();
}
