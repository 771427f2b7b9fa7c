#include "client/hud/nhud_hit_effect.h"

#include <algorithm>
#include <optional>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_util.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive;

FIELDS(NHUDHitEffect, NHUDBase, HitEffectWidget, OriginHitOriMark, ShowTime)
REGISTER_COMPONENT(NHUDHitEffect)

namespace {

// None if he has left.
std::optional<glm::vec3> PlaceOfAttacker(int index) {
    if (hud::IsMode(ModeIndex_AIRaid)) {
        const auto monster = PVE::Manager::Instance().GetLiveNpc(index);
        return monster ? std::optional(monster->GetPos()) : std::nullopt;
    }
    const auto player = hud::Player(index);
    return player ? std::optional(player->GetPos()) : std::nullopt;
}

}  // namespace

void NHUDHitEffect::OnInit() {
    if (HitEffectWidget) HitEffectWidget->alpha = 0;
    SetActive(OriginHitOriMark, false);
}

void NHUDHitEffect::AddPacketListner() {
    AddListner("SYNC_RESPAWN", hud::MakePushHandler<SYNC_RESPAWN>(this, [this](const SYNC_RESPAWN& push) {
                   if (hud::IsWatched(push.charIndex)) Hide();
               }));
    AddListner("SYNC_DIE", hud::MakePushHandler<SYNC_DIE>(this, [this](const SYNC_DIE& push) {
                   if (hud::IsWatched(push.charIndex)) Hide();  // the dead see clearly who did it
               }));
    AddListner("SYNC_DAMAGE", hud::MakePushHandler<SYNC_DAMAGE>(this, [this](const SYNC_DAMAGE& push) {
                   OnDamage(push.victimCharIndex, push.damage, push.attackerIndex);
               }));
}

void NHUDHitEffect::Show() {
    for (Arrow& arrow : _arrows) SetActive(arrow.mark, false), arrow.attacker = -1;
}
void NHUDHitEffect::Hide() {
    if (HitEffectWidget) HitEffectWidget->alpha = 0;
}

void NHUDHitEffect::ClearEffects() {
    Show();  // without arrows
    Hide();  // and without red
}

void NHUDHitEffect::OnDamage(int victim, int damage, int attacker) {
    if (!hud::IsWatched(victim)) return;
    ShowHitScreen(victim, damage);
    ShowDamageArrow(attacker);
}

void NHUDHitEffect::ShowHitScreen(int victimCharIndex, int damage) {
    if (!HitEffectWidget || !hud::IsWatched(victimCharIndex)) return;
    SetActive(HitEffectWidget, true);
    HitEffectWidget->alpha = std::min(HitEffectWidget->alpha + static_cast<float>(damage) * 0.03f, 1.0f);
    EffectCoroutine.Stop();
    EffectCoroutine = RunCoroutine(FadeOut());
}

Coroutine NHUDHitEffect::FadeOut() {
    constexpr float kFades = 0.6f;  // a second
    co_await Seconds(ShowTime);
    while (HitEffectWidget->alpha > 0) {
        const float less = kFades * static_cast<float>(World::current->clock.delta);
        HitEffectWidget->alpha = std::max(HitEffectWidget->alpha - less, 0.0f);
        co_await NextFrame();
    }
}

void NHUDHitEffect::ShowDamageArrow(int attackerIndex) {
    if (!OriginHitOriMark || hud::IsLocalPlayer(attackerIndex) || !PlaceOfAttacker(attackerIndex)) return;
    auto arrow = std::ranges::find(_arrows, attackerIndex, &Arrow::attacker);
    if (arrow == _arrows.end()) arrow = std::ranges::find(_arrows, -1, &Arrow::attacker);
    if (arrow == _arrows.end()) {
        const auto copy = Copy(&OriginHitOriMark->Owner(), UiRoot);
        arrow = _arrows.insert(_arrows.end(), Arrow{copy->Get<Widget>()});
    }
    arrow->attacker = attackerIndex;
    arrow->hitAt = World::current->clock.realTime;
    arrow->mark->alpha = 1;
    arrow->mark->Owner().SetActive(true);
    PointAtAttacker(*arrow);
}

// False if the attacker has left.
bool NHUDHitEffect::PointAtAttacker(const Arrow& arrow) {
    const auto attacker = PlaceOfAttacker(arrow.attacker);
    if (!attacker) return false;
    using Cameras = GameCameraManager;
    const float angle =
        QivHudUtility::GetRidianAngle(*attacker - Cameras::ViewPosition(), Cameras::ViewDirection());
    arrow.mark->Owner().SetLocalRotation(AxisAngle({0, 0, 1}, -angle));
    return true;
}

void NHUDHitEffect::OnUpdate() {
    const auto watched = hud::WatchedPlayer();
    const bool falls = watched && watched->IsDead;  // and his view with him: the arrows stay as they were
    for (Arrow& arrow : _arrows) {
        if (arrow.attacker == -1) continue;
        const auto shown = static_cast<float>(World::current->clock.realTime - arrow.hitAt);
        arrow.mark->alpha = 1 - Clamp01(shown);
        if (shown < 1 && (falls || PointAtAttacker(arrow))) continue;
        SetActive(arrow.mark, false);
        arrow.attacker = -1;
    }
}
