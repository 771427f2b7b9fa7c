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

void NHUDMatchInfo::OnRecRoundStartReady(int WinTeam, bool UseTeamChange) {
    const bool isWon = hud::IsVictory(WinTeam);
    SetActive(SucceseLabel, isWon);
    SetActive(DrawLabel, !isWon && WinTeam == -1);
    SetActive(FailedLabel, !isWon && WinTeam != -1);
    for (const auto& text : {SucceseLabel, DrawLabel, FailedLabel})
        if (text) text->alpha = 0;
    if (hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM)  // the colour tells who
        hud::SetColour(SucceseLabel, WinTeam == 0 ? hud::kRedTeam : hud::kBlueTeam);
    for (const auto& part : {BackGround, RuleChangeRoot})
        if (part) part->alpha = 0;
    SetActive(RuleChangeRoot, false);
    SetActive(StartSecondRoundText, false);
    Show();
    AnimaCo.Stop();
    AnimaCo = RunCoroutine(Anima(WinTeam, UseTeamChange));
}

void NHUDMatchInfo::Fade(const Ref<Widget>& widget, float alpha, float time) {
    if (widget) QivHudUtility::StartFadeOut(*this, widget, alpha, time);
}

Coroutine NHUDMatchInfo::Anima(int winTeam, bool UseTeamChange) {
    const Ref<Label> text = hud::IsVictory(winTeam) ? SucceseLabel : winTeam == -1 ? DrawLabel : FailedLabel;
    const double ended = Now();
    Fade(BackGround, 0.7f, 0.5f);
    co_await hud::UntilRealTime(ended + 0.7);
    Fade(text, 1, 0.5f);
    co_await hud::UntilRealTime(ended + 1.4);
    if (UseTeamChange) {
        co_await ChangeSides(ended + 1.4);
        for (const Ref<Widget>& part : {RuleChangeRoot, BackGround, Ref<Widget>(text)}) Fade(part, 0, 0.5f);
        co_await hud::UntilRealTime(ended + 4.4);
        SetActive(StartSecondRoundText, true);
        co_await hud::UntilRealTime(ended + 5.4);
    } else {
        Fade(BackGround, 0, 1.5f);
        co_await hud::UntilRealTime(ended + 2.9);
        Fade(text, 0, 1.5f);
        co_await hud::UntilRealTime(ended + 4.4);
    }
    Hide();
}

// The mode has changed them already: the panel shows who attacked, then who does.
Coroutine NHUDMatchInfo::ChangeSides(double begins) {
    if (const auto start = NHUDManager::Find<NHUDRoundStart>()) start->IsFirstRoundByRule = true;
    const BombGameMode* bomb = BombGameMode::Current();
    const float before = bomb && bomb->currentAttackTeam == 0 ? 1 : 0;
    if (RotationTweener) RotationTweener->SetValue(RotationTweener->from);
    PaintSides(before);
    SetActive(RuleChangeRoot, true);
    Fade(RuleChangeRoot, 1, 0.5f);
    co_await hud::UntilRealTime(begins + 1);
    if (RotationTweener) RotationTweener->Restart();
    for (float part = 0; part < 1;) {
        co_await NextFrame();
        part = Clamp01(static_cast<float>(Now() - begins - 1));
        PaintSides(std::lerp(before, 1 - before, part));
    }
    co_await hud::UntilRealTime(begins + 2.5);
}

void NHUDMatchInfo::PaintSides(float attackIsBlue) {
    const auto mix = [](float blue) {
        const Colour &a = hud::kRedTeam, &b = hud::kBlueTeam;
        return Colour{std::lerp(a.r, b.r, blue), std::lerp(a.g, b.g, blue), std::lerp(a.b, b.b, blue), 1};
    };
    for (const auto& part : {AttackIcon, AttackLabel}) hud::SetColour(part, mix(attackIsBlue));
    for (const auto& part : {DeffendIcon, DeffendLabel}) hud::SetColour(part, mix(1 - attackIsBlue));
}
