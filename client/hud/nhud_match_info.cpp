#include "client/hud/nhud_match_info.h"

#include "client/core/qiv_client.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_round_start.h"
#include "client/match/bomb_game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/ui/tweens.h"

using namespace engine;
using hud::Now, hud::SetActive;

FIELDS(NHUDMatchInfo, NHUDBase, SucceseLabel, FailedLabel, DrawLabel, BackGround, RuleChangeRoot, AttackIcon,
       DeffendIcon, AttackLabel, DeffendLabel, RotationTweener, StartSecondRoundText)
REGISTER_COMPONENT(NHUDMatchInfo)

namespace {

constexpr int kNoTeamHasWon = -1;  // in place of the winning team, when a round ends in a draw

}  // namespace

const Ref<Label>& NHUDMatchInfo::ResultLabel(int winTeam) const {
    const auto& victory = SucceseLabel;
    const auto& defeat = FailedLabel;
    if (hud::IsVictory(winTeam)) return victory;
    return winTeam == kNoTeamHasWon ? DrawLabel : defeat;
}

// Shows the result of the round that has just ended: victory, defeat or a draw.
void NHUDMatchInfo::ShowRoundResult(int winTeam, bool isSideChange) {
    const Ref<Label> result = ResultLabel(winTeam);
    for (const auto& label : {SucceseLabel, DrawLabel, FailedLabel}) SetActive(label, label == result);
    MakeInvisible();
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    if (isObserver)  // the colour says which team has won
        hud::SetColour(SucceseLabel, winTeam == 0 ? hud::kRedTeam : hud::kBlueTeam);
    Show();
    AnimaCo.Stop();
    AnimaCo = RunCoroutine(Anima(winTeam, isSideChange));
}

// Prepares the fade-in of PlayResult.
void NHUDMatchInfo::MakeInvisible() {
    const auto& sideChangePanel = RuleChangeRoot;
    for (const auto& label : {SucceseLabel, DrawLabel, FailedLabel})
        if (label) label->alpha = 0;
    for (const auto& panel : {BackGround, sideChangePanel})
        if (panel) panel->alpha = 0;
    SetActive(sideChangePanel, false);
    SetActive(StartSecondRoundText, false);
}

void NHUDMatchInfo::Fade(const Ref<Widget>& widget, float alpha, float seconds) {
    if (widget) QivHudUtility::StartFadeOut(*this, widget, alpha, seconds);
}

// Fades the result in and out again. If the teams change sides, that is shown before the result disappears,
// and a text announces the second half of the match after it.
Coroutine NHUDMatchInfo::PlayResult(int winTeam, bool isSideChange) {
    const auto& sideChangePanel = RuleChangeRoot;
    constexpr float kBackgroundAlpha = 0.7f, kQuickFade = 0.5f, kSlowFade = 1.5f;  // fades in seconds
    // Seconds since the start of the animation.
    constexpr double kResultAppears = 0.7, kResultIsVisible = 1.4, kResultDisappears = 2.9;
    constexpr double kResultIsGone = 4.4, kSecondRoundTextIsGone = 5.4;
    const Ref<Label> result = ResultLabel(winTeam);
    const double startTime = Now();
    Fade(BackGround, kBackgroundAlpha, kQuickFade);
    co_await hud::UntilRealTime(startTime + kResultAppears);
    Fade(result, 1, kQuickFade);
    co_await hud::UntilRealTime(startTime + kResultIsVisible);
    if (isSideChange) {
        co_await ChangeSides(startTime + kResultIsVisible);
        for (const Ref<Widget>& widget : {sideChangePanel, BackGround, Ref<Widget>(result)})
            Fade(widget, 0, kQuickFade);
        co_await hud::UntilRealTime(startTime + kResultIsGone);
        SetActive(StartSecondRoundText, true);
        co_await hud::UntilRealTime(startTime + kSecondRoundTextIsGone);
    } else {
        Fade(BackGround, 0, kSlowFade);
        co_await hud::UntilRealTime(startTime + kResultDisappears);
        Fade(result, 0, kSlowFade);
        co_await hud::UntilRealTime(startTime + kResultIsGone);
    }
    Hide();
}

// Shows a panel with the icons of attack and defence, and swaps their team colours, because the teams change
// sides. The game mode already has the new sides, so the animation begins with the opposite.
Coroutine NHUDMatchInfo::ChangeSides(double startTime) {
    constexpr double kSwapStart = 1, kEnd = 2.5;  // seconds after startTime; the swap takes one second
    constexpr float kFadeInSeconds = 0.5f;
    const auto& sideChangePanel = RuleChangeRoot;
    // The next round explains the goal again, because the players have another one on their new side.
    if (const auto roundStart = NHUDManager::Find<NHUDRoundStart>()) roundStart->IsFirstRoundByRule = true;
    const BombGameMode* bombMode = BombGameMode::Current();
    const bool isRedAttackingNow = bombMode && bombMode->currentAttackTeam == 0;
    const float oldFraction = isRedAttackingNow ? 1 : 0, newFraction = 1 - oldFraction;  // see SetSideColours
    if (RotationTweener) RotationTweener->SetValue(RotationTweener->from);
    SetSideColours(oldFraction);
    SetActive(sideChangePanel, true);
    Fade(sideChangePanel, 1, kFadeInSeconds);
    co_await hud::UntilRealTime(startTime + kSwapStart);
    if (RotationTweener) RotationTweener->Restart();
    for (float progress = 0; progress < 1;) {
        co_await NextFrame();
        progress = Clamp01(static_cast<float>(Now() - startTime - kSwapStart));
        SetSideColours(std::lerp(oldFraction, newFraction, progress));
    }
    co_await hud::UntilRealTime(startTime + kEnd);
}

// Gives the icons of attack and defence their teams' colours. At 0 the red team attacks, at 1 the blue team;
// in between, the colours are mixed.
void NHUDMatchInfo::SetSideColours(float blueAttackFraction) {
    const auto mixTeamColours = [](float blueFraction) {
        const Colour &red = hud::kRedTeam, &blue = hud::kBlueTeam;
        return Colour{std::lerp(red.r, blue.r, blueFraction), std::lerp(red.g, blue.g, blueFraction),
                      std::lerp(red.b, blue.b, blueFraction), 1};
    };
    for (const auto& widget : {AttackIcon, AttackLabel})
        hud::SetColour(widget, mixTeamColours(blueAttackFraction));
    for (const auto& widget : {DeffendIcon, DeffendLabel})
        hud::SetColour(widget, mixTeamColours(1 - blueAttackFraction));
}
