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
// Arguments of SetSideColours, by the team that attacks. Values in between blend the colours of both teams.
constexpr float kColoursIfRedAttacks = 0, kColoursIfBlueAttacks = 1;

}  // namespace

const Ref<Label>& NHUDMatchInfo::ResultLabel(int winningTeam) const {
    if (hud::IsVictory(winningTeam)) return SucceseLabel;
    return winningTeam == kNoTeamHasWon ? DrawLabel : FailedLabel;
}

// Shows the result of the round that has just ended: victory, defeat or a draw.
void NHUDMatchInfo::ShowRoundResult(int winningTeam, bool teamsSwitchSides) {
    const Ref<Label> result = ResultLabel(winningTeam);
    for (const auto& label : {SucceseLabel, DrawLabel, FailedLabel}) SetActive(label, label == result);
    MakeInvisible();
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    if (isObserver)  // the colour says which team has won
        hud::SetColour(SucceseLabel,
                       winningTeam == hud::kRedTeam ? hud::kRedTeamColour : hud::kBlueTeamColour);
    Show();
    AnimaCo.Stop();
    AnimaCo = RunCoroutine(Anima(winningTeam, teamsSwitchSides));
}

// Makes the result invisible, so that FadeRoundResultInAndOut can fade it in.
void NHUDMatchInfo::MakeInvisible() {
    for (const auto& label : {SucceseLabel, DrawLabel, FailedLabel})
        if (label) label->alpha = 0;
    for (const auto& panel : {BackGround, RuleChangeRoot})
        if (panel) panel->alpha = 0;
    SetActive(RuleChangeRoot, false);
    SetActive(StartSecondRoundText, false);
}

void NHUDMatchInfo::Fade(const Ref<Widget>& widget, float alpha, float seconds) {
    if (widget) QivHudUtility::StartFadeOut(*this, widget, alpha, seconds);
}

// How the result of a round fades in and out. The times are seconds since the start of the animation.
namespace {

constexpr float kQuickFade = 0.5f, kSlowFade = 1.5f;  // durations in seconds
constexpr double kResultFadeInStart = 0.7, kResultHoldStart = 1.4, kResultFadeOutStart = 2.9,
                 kResultEnd = 4.4;

// When the icons of attack and defence begin to swap their colours, in seconds since their panel appeared.
constexpr double kColourSwapStart = 1;

}  // namespace

// Shows for some seconds who has won the round and, if the teams switch sides, an animation of that change.
Coroutine NHUDMatchInfo::FadeRoundResultInAndOut(int winningTeam, bool teamsSwitchSides) {
    constexpr float kBackgroundAlpha = 0.7f;
    const Ref<Label> result = ResultLabel(winningTeam);
    const double startTime = Now();
    Fade(BackGround, kBackgroundAlpha, kQuickFade);
    co_await hud::UntilRealTime(startTime + kResultFadeInStart);
    Fade(result, 1, kQuickFade);
    co_await hud::UntilRealTime(startTime + kResultHoldStart);
    if (teamsSwitchSides)
        co_await ShowSideChangeAndFadeOut(startTime, result);
    else
        co_await HoldAndFadeOut(startTime, result);
    Hide();
}

Coroutine NHUDMatchInfo::HoldAndFadeOut(double startTime, Ref<Label> result) {
    Fade(BackGround, 0, kSlowFade);
    co_await hud::UntilRealTime(startTime + kResultFadeOutStart);
    Fade(result, 0, kSlowFade);
    co_await hud::UntilRealTime(startTime + kResultEnd);
}

// Lets the next round explain its goal, because the players have another goal on their new side.
static void ShowGoalInNextRound() {
    if (const auto roundStart = NHUDManager::Find<NHUDRoundStart>()) roundStart->IsFirstRoundByRule = true;
}

// Shows that the teams switch sides, fades out, and announces the second half of the match.
Coroutine NHUDMatchInfo::ShowSideChangeAndFadeOut(double startTime, Ref<Label> result) {
    constexpr double kAnnouncementEnd = 5.4;
    ShowGoalInNextRound();
    co_await ShowSideChange(startTime + kResultHoldStart);
    for (const Ref<Widget>& widget : {RuleChangeRoot, BackGround, Ref<Widget>(result)})
        Fade(widget, 0, kQuickFade);
    co_await hud::UntilRealTime(startTime + kResultEnd);
    SetActive(StartSecondRoundText, true);
    co_await hud::UntilRealTime(startTime + kAnnouncementEnd);
}

static float ColoursOfCurrentSides() {
    const BombGameMode* bombMode = BombGameMode::Current();
    const bool isRedAttacking = bombMode && bombMode->currentAttackTeam == hud::kRedTeam;
    return isRedAttacking ? kColoursIfRedAttacks : kColoursIfBlueAttacks;
}

// Fades in the panel with the icons of attack and defence.
void NHUDMatchInfo::ShowSidePanel(float sideColours) {
    SetSideColours(sideColours);
    if (RotationTweener) RotationTweener->SetValue(RotationTweener->from);  // undoes the last rotation
    SetActive(RuleChangeRoot, true);
    Fade(RuleChangeRoot, 1, kQuickFade);
}

// Shows the icons of attack and defence in the colours of the old sides. After a second, the icons turn and
// take the colours of the new sides.
Coroutine NHUDMatchInfo::ShowSideChange(double panelStartTime) {
    constexpr double kPanelSeconds = 2.5;
    const float newColours = ColoursOfCurrentSides();  // the game mode has already changed the sides
    const float oldColours =
        newColours == kColoursIfRedAttacks ? kColoursIfBlueAttacks : kColoursIfRedAttacks;
    ShowSidePanel(oldColours);
    co_await hud::UntilRealTime(panelStartTime + kColourSwapStart);
    if (RotationTweener) RotationTweener->Restart();
    co_await BlendSideColours(panelStartTime, oldColours, newColours);
    co_await hud::UntilRealTime(panelStartTime + kPanelSeconds);
}

// Blends the colours of the old sides into those of the new ones, within a second.
Coroutine NHUDMatchInfo::BlendSideColours(double panelStartTime, float oldColours, float newColours) {
    for (float progress = 0; progress < 1;) {
        co_await NextFrame();
        progress = Clamp01(static_cast<float>(Now() - panelStartTime - kColourSwapStart));
        SetSideColours(std::lerp(oldColours, newColours, progress));
    }
}

// Mixes the colours of both teams: 0 is red, 1 is blue.
static Colour MixTeamColours(float blueFraction) {
    const Colour &red = hud::kRedTeamColour, &blue = hud::kBlueTeamColour;
    return {std::lerp(red.r, blue.r, blueFraction), std::lerp(red.g, blue.g, blueFraction),
            std::lerp(red.b, blue.b, blueFraction), 1};
}

// Gives the icons of attack and defence the colours of their teams. 0 stands for an attack by the red team, 1
// for one by the blue team.
void NHUDMatchInfo::SetSideColours(float blueAttackFraction) {
    for (const auto& widget : {AttackIcon, AttackLabel})
        hud::SetColour(widget, MixTeamColours(blueAttackFraction));
    for (const auto& widget : {DeffendIcon, DeffendLabel})
        hud::SetColour(widget, MixTeamColours(1 - blueAttackFraction));
}
