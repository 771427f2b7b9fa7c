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

constexpr int kNoAttacker = -1;

// Returns nothing if the attacker has left the match.
std::optional<glm::vec3> AttackerPosition(int index) {
    if (hud::IsMode(ModeIndex_AIRaid)) {
        const auto monster = PVE::Manager::Instance().GetLiveNpc(index);
        return monster ? std::optional(monster->GetPos()) : std::nullopt;
    }
    const auto player = hud::FindPlayer(index);
    return player ? std::optional(player->GetPos()) : std::nullopt;
}

}  // namespace

void NHUDHitEffect::OnInit() {
    if (HitEffectWidget) HitEffectWidget->alpha = 0;
    SetActive(OriginHitOriMark, false);
}

// Subscribes to the server's messages about damage, to show red edges and arrows for each hit. The red edges
// disappear when the watched player dies or respawns.
void NHUDHitEffect::AddPacketListner() {
    Subscribe<SYNC_RESPAWN>("SYNC_RESPAWN", [this](const auto& push) {
        if (hud::IsWatched(push.charIndex)) Hide();
    });
    Subscribe<SYNC_DIE>("SYNC_DIE", [this](const auto& push) {
        if (hud::IsWatched(push.charIndex)) Hide();  // a dead player should see the killer clearly
    });
    Subscribe<SYNC_DAMAGE>("SYNC_DAMAGE", [this](const auto& push) {
        OnDamage(push.victimCharIndex, push.damage, push.attackerIndex);
    });
}

// Prepares the element for new hits: hides the arrows of earlier hits.
void NHUDHitEffect::Show() {
    for (Arrow& arrow : _arrows) HideArrow(arrow);
}
void NHUDHitEffect::Hide() {
    if (HitEffectWidget) HitEffectWidget->alpha = 0;
}

void NHUDHitEffect::ClearEffects() {
    Show();  // hides the arrows
    Hide();  // hides the red edges
}

void NHUDHitEffect::OnDamage(int victim, int damage, int attacker) {
    if (!hud::IsWatched(victim)) return;
    ShowHitScreen(victim, damage);
    ShowDamageArrow(attacker);
}

// Makes the edges of the screen redder. Greater damage adds more red.
void NHUDHitEffect::ShowHitScreen(int victimCharIndex, int damage) {
    constexpr float kAlphaPerDamage = 0.03f;
    if (!HitEffectWidget || !hud::IsWatched(victimCharIndex)) return;
    SetActive(HitEffectWidget, true);
    HitEffectWidget->alpha =
        std::min(HitEffectWidget->alpha + static_cast<float>(damage) * kAlphaPerDamage, 1.0f);
    EffectCoroutine.Stop();
    EffectCoroutine = RunCoroutine(FadeOut());
}

// Lets the red edges of the screen stay for ShowTime seconds and then disappear slowly.
Coroutine NHUDHitEffect::FadeOut() {
    constexpr float kAlphaPerSecond = 0.6f;
    co_await Seconds(ShowTime);
    while (HitEffectWidget->alpha > 0) {
        const float step = kAlphaPerSecond * static_cast<float>(World::current->clock.deltaTime);
        HitEffectWidget->alpha = std::max(HitEffectWidget->alpha - step, 0.0f);
        co_await NextFrame();
    }
}

// Returns the arrow that already points to this attacker, or else an arrow that is no longer in use. Creates
// a new arrow only if all are in use.
NHUDHitEffect::Arrow& NHUDHitEffect::FindArrowFor(int attacker) {
    const auto& arrowTemplate = OriginHitOriMark;
    for (const int owner : {attacker, kNoAttacker}) {
        const auto arrow = std::ranges::find(_arrows, owner, &Arrow::attacker);
        if (arrow != _arrows.end()) return *arrow;
    }
    const auto copy = Copy(&arrowTemplate->Owner(), UiRoot);
    return _arrows.emplace_back(Arrow{copy->Get<Widget>()});
}

// Shows an arrow that points to this attacker.
void NHUDHitEffect::ShowDamageArrow(int attackerIndex) {
    const auto& arrowTemplate = OriginHitOriMark;
    if (!arrowTemplate || hud::IsLocalPlayer(attackerIndex) || !AttackerPosition(attackerIndex)) return;
    Arrow& arrow = FindArrowFor(attackerIndex);
    arrow.attacker = attackerIndex;
    arrow.hitTime = World::current->clock.realTime;
    arrow.widget->alpha = 1;
    arrow.widget->Owner().SetActive(true);
    PointAtAttacker(arrow);
}

// Hides the arrow, so that the next attacker can get it.
void NHUDHitEffect::HideArrow(Arrow& arrow) {
    SetActive(arrow.widget, false);
    arrow.attacker = kNoAttacker;
}

// Turns the arrow towards its attacker. Removes it if the attacker has left the match.
void NHUDHitEffect::PointAtAttacker(Arrow& arrow) {
    const auto attackerPosition = AttackerPosition(arrow.attacker);
    if (!attackerPosition) return HideArrow(arrow);
    using Cameras = GameCameraManager;
    const float angle =  // in degrees, clockwise from the view direction
        QivHudUtility::GetRidianAngle(*attackerPosition - Cameras::ViewPosition(), Cameras::ViewDirection());
    arrow.widget->Owner().SetLocalRotation(AxisAngle({0, 0, 1}, -angle));
}

// Keeps the arrows pointing to their attackers, and fades each arrow out within a second.
void NHUDHitEffect::OnUpdate() {
    const auto watched = hud::WatchedPlayer();
    // The view of a dead player falls to the ground, which would turn the arrows. So the arrows keep their
    // direction.
    const bool keepsDirection = watched && watched->IsDead;
    for (Arrow& arrow : _arrows) {
        if (arrow.attacker == kNoAttacker) continue;
        const auto secondsShown = static_cast<float>(World::current->clock.realTime - arrow.hitTime);
        arrow.widget->alpha = 1 - Clamp01(secondsShown);
        const bool isExpired = secondsShown >= 1;
        if (isExpired)
            HideArrow(arrow);
        else if (!keepsDirection)
            PointAtAttacker(arrow);
    }
}
