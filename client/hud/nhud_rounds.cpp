// What is said before, between and after rounds.
#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_round_result.h"
#include "client/hud/nhud_round_start.h"
#include "client/match/bomb_game_mode.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/markup.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/tween_player.h"
#include "engine/ui/tweens.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Now, hud::Switch, hud::Write;

// Runs the panels around a round as coroutines and per-frame checks against one clock, hud::Now().
// Each sequence notes a start or end time and waits for absolute moments derived from it, so a
// slow frame shortens the next wait instead of delaying all that follows. The panels depend on
// each other: the countdown holds its goal back while the result of the last round is visible, and
// a change of sides sets the flag that lets the goal appear again. Starting a sequence first stops
// the one it replaces, so two never drive the same widgets.
FIELDS(NHUDRoundStart, NHUDBase, Filter, ModeGoalPanel, ModeGoalInfoTweenAlpha, ModeIcon, ModeGoalDescription,
       CountDownText, WaitMessage, CountDownScaleTween)
FIELDS(NHUDMatchInfo, NHUDBase, SucceseLabel, FailedLabel, DrawLabel, BackGround, RuleChangeRoot, AttackIcon,
       DeffendIcon, AttackLabel, DeffendLabel, RotationTweener, StartSecondRoundText)
FIELDS(NHUDRoundResult, NHUDBase, gameWin, gameLose, gameDraw, endGameSceneBG)
FIELDS(NHUDRespawn, NHUDBase, DieReson, Respawn_ing)
FIELDS(NHUDBombTimer, NHUDBase, TimeText)
FIELDS(NHUDProgressBar, NHUDBase, MessageLabel, Bar)
REGISTER_COMPONENT(NHUDRoundStart)
REGISTER_COMPONENT(NHUDMatchInfo)
REGISTER_COMPONENT(NHUDRoundResult)
REGISTER_COMPONENT(NHUDRespawn)
REGISTER_COMPONENT(NHUDBombTimer)
REGISTER_COMPONENT(NHUDProgressBar)

namespace {

// The server doesn't wait for slow machines: what stands between rounds goes by the real time.
Wait RealTime(double when) {
    // The moment is absolute, so a time that has already passed ends the wait at its first check.
    return Until([when] { return Now() >= when; });
}

// From where he stands: who watches has lost nothing.
bool IsWonBy(int team) {
    // For an observer every real winner counts as won, while a draw (-1) fails the test for team
    // >= 0 and stays a draw.
    return team == hud::MyTeam() || (team >= 0 && hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM);
}

}  // namespace

// ---- before a round ----

void NHUDRoundStart::OnInit() {
    IsFirstRoundByRule = true;
    Hide();
    // The parts are switched apart from the panel itself, so they start switched off and each
    // later step turns on just what it needs.
    for (const auto& part : {Filter, ModeGoalPanel}) Switch(part, false);
    for (const auto& text : {CountDownText, WaitMessage}) Switch(text, false);
}

void NHUDRoundStart::AddPacketListner() {
    // The round can begin by this message or by the end of the local countdown. Both lead to
    // OnRoundStart, which may therefore run twice for a round.
    AddListner("SYNC_ROUND_START",
               hud::Reads<SYNC_ROUND_START>(this, [this](const SYNC_ROUND_START&) { OnRoundStart(); }));
    AddListner("SYNC_WAIT_OTHER_PLAYER",
               hud::Reads<SYNC_WAIT_OTHER_PLAYER>(
                   this, [this](const SYNC_WAIT_OTHER_PLAYER&) { OnMsgSCWaitOtherPlayer(); }));
}

void NHUDRoundStart::OnMsgSCWaitOtherPlayer() {
    Show();
    Switch(ModeGoalPanel, false);
    Switch(WaitMessage, true);
    Switch(Filter, true);
}

void NHUDRoundStart::OnRoundStartReady(float waitTime) {
    Switch(WaitMessage, false);
    Show();
    // A second announcement replaces the running countdown, otherwise both would write their
    // numbers into the same label.
    _coRoundStart.Stop();
    _coRoundStart = StartRoutine(RoundStart(waitTime));
}

// The watched player's, in a bomb match.
void NHUDRoundStart::ShowGoal() {
    constexpr int kAttackers = 100959, kDefenders = 100960;
    const BombGameMode* bomb = BombGameMode::Now();
    const auto watched = hud::Watched();
    // The flag is tested last, so it is used up only when the goal can really be shown. Without a
    // bomb match or a watched player it stays set for a later round.
    if (!bomb || !watched || !std::exchange(IsFirstRoundByRule, false)) return;
    const bool attacks = watched->team == bomb->currentAttackTeam;
    if (ModeIcon) ModeIcon->name = attacks ? "hud_C4" : "btn_boomcut";
    Write(ModeGoalDescription, UILabelEx::GetString(attacks ? kAttackers : kDefenders));
    // The fade of an earlier goal may have left the panel transparent.
    if (ModeGoalPanel) ModeGoalPanel->alpha = 1;
    Switch(ModeGoalPanel, true);
}

// Goal and numbers come after what is said of the round before.
Routine NHUDRoundStart::RoundStart(float waitTime) {
    constexpr int kNumbers = 3;
    // With waitTime 10 and a fade of 0.5 seconds, the goal appears at 6.5 at the latest, and its
    // fade starts then. The numbers 3, 2 and 1 follow at 7, 8 and 9, and the round begins at 10.
    const double begins = Now() + waitTime;
    const float fades = ModeGoalInfoTweenAlpha ? ModeGoalInfoTweenAlpha->duration : 0;
    const auto before = NHUDManager::Find<NHUDMatchInfo>();
    Switch(CountDownText, false);
    // The deadline keeps a result panel that stays open from delaying the countdown. The goal then
    // appears just as its fade begins.
    co_await Until([before, until = begins - kNumbers - fades] {
        return !before || !before->UiRoot || !before->UiRoot->SwitchedOn() || Now() >= until;
    });
    ShowGoal();
    co_await RealTime(begins - kNumbers - fades);
    if (ModeGoalInfoTweenAlpha) ModeGoalInfoTweenAlpha->Restart();
    co_await RealTime(begins - kNumbers);
    if (before) before->Hide();
    Switch(ModeGoalPanel, false);
    Switch(CountDownText, true);
    for (int n = kNumbers; n > 0; --n) {
        hud::PlaySound(Format("sound_count_{0:00}", n));
        Write(CountDownText, std::to_string(n));
        if (CountDownScaleTween) CountDownScaleTween->Restart();
        // Number n stays until n - 1 seconds are left: the 3 goes when 2 seconds remain. If the
        // wait was too short for all three, the late numbers are not held.
        co_await RealTime(begins - n + 1);
    }
    OnRoundStart();
}

// The last number gives way to the round.
void NHUDRoundStart::OnRoundStart() {
    // When the server's message comes before the countdown has ended, this keeps the remaining
    // numbers from appearing in the running round.
    _coRoundStart.Stop();
    for (const Ref<Widget>& part : {Filter, Ref<Widget>(CountDownText), ModeGoalPanel}) Switch(part, false);
}

// ---- after a round ----

void NHUDMatchInfo::OnRecRoundStartReady(int WinTeam, bool UseTeamChange) {
    const bool isWon = IsWonBy(WinTeam);
    Switch(SucceseLabel, isWon);
    Switch(DrawLabel, !isWon && WinTeam == -1);
    Switch(FailedLabel, !isWon && WinTeam != -1);
    // Everything starts transparent before Show(), because Anima fades the parts in one after the
    // other.
    for (const auto& text : {SucceseLabel, DrawLabel, FailedLabel})
        if (text) text->alpha = 0;
    if (hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM)  // the colour tells who
        hud::Paint(SucceseLabel, WinTeam == 0 ? hud::kRedTeam : hud::kBlueTeam);
    for (const auto& part : {BackGround, RuleChangeRoot})
        if (part) part->alpha = 0;
    Switch(RuleChangeRoot, false);
    Switch(StartSecondRoundText, false);
    Show();
    AnimaCo.Stop();
    AnimaCo = StartRoutine(Anima(WinTeam, UseTeamChange));
}

void NHUDMatchInfo::Fade(const Ref<Widget>& widget, float alpha, float time) {
    // The alpha is the value to reach, so this serves for fading in as well as out.
    if (widget) QivHudUtility::StartFadeOut(*this, widget, alpha, time);
}

Routine NHUDMatchInfo::Anima(int winTeam, bool UseTeamChange) {
    const Ref<Label> text = IsWonBy(winTeam) ? SucceseLabel : winTeam == -1 ? DrawLabel : FailedLabel;
    // All times count from here. Without a change of sides, the text comes at 0.7, the background
    // fades from 1.4 to 2.9, the text from 2.9 to 4.4, and the panel hides. With one, ChangeSides
    // lasts until 3.9, the parts are gone at 4.4, and the text for the second round stays until
    // 5.4.
    const double ended = Now();
    Fade(BackGround, 0.7f, 0.5f);
    co_await RealTime(ended + 0.7);
    Fade(text, 1, 0.5f);
    co_await RealTime(ended + 1.4);
    if (UseTeamChange) {
        co_await ChangeSides(ended + 1.4);
        for (const Ref<Widget>& part : {RuleChangeRoot, BackGround, Ref<Widget>(text)}) Fade(part, 0, 0.5f);
        co_await RealTime(ended + 4.4);
        Switch(StartSecondRoundText, true);
        co_await RealTime(ended + 5.4);
    } else {
        Fade(BackGround, 0, 1.5f);
        co_await RealTime(ended + 2.9);
        Fade(text, 0, 1.5f);
        co_await RealTime(ended + 4.4);
    }
    Hide();
}

// The mode has changed the rule already: the panel shows what it was, then what it is.
Routine NHUDMatchInfo::ChangeSides(double begins) {
    // Set while this panel is still visible, since NHUDRoundStart waits for it to close before it
    // reads the flag.
    if (const auto start = NHUDManager::Find<NHUDRoundStart>()) start->IsFirstRoundByRule = true;
    const BombGameMode* bomb = BombGameMode::Now();
    const auto me = bomb ? bomb->GetBombPlayer() : nullptr;
    const float before = me && me->PlayerRule == BombGamePlayer::BombRule::Attack ? 0 : 1;
    // The tween may still stand at the end of an earlier turn, so it goes back to its start before
    // the panel becomes visible.
    if (RotationTweener) RotationTweener->SetValue(RotationTweener->from);
    PaintSides(before);
    Switch(RuleChangeRoot, true);
    Fade(RuleChangeRoot, 1, 0.5f);
    co_await RealTime(begins + 1);
    if (RotationTweener) RotationTweener->Restart();
    for (float part = 0; part < 1;) {
        co_await NextFrame();
        // The colours change during the second after begins + 1. Going from 0 to 1, a quarter of a
        // second in gives 0.25 for attack and 0.75 for defence. The clamp makes the last pass
        // paint exactly the final colours and ends the loop.
        part = Clamp01(static_cast<float>(Now() - begins - 1));
        PaintSides(std::lerp(before, 1 - before, part));
    }
    co_await RealTime(begins + 2.5);
}

void NHUDMatchInfo::PaintSides(float attackIsBlue) {
    // 0 gives the red team's colour and 1 the blue team's. Attack and defence get opposite shares,
    // so they are never both fully one colour.
    const auto mix = [](float blue) {
        const Colour &a = hud::kRedTeam, &b = hud::kBlueTeam;
        return Colour{std::lerp(a.r, b.r, blue), std::lerp(a.g, b.g, blue), std::lerp(a.b, b.b, blue), 1};
    };
    for (const auto& part : {AttackIcon, AttackLabel}) hud::Paint(part, mix(attackIsBlue));
    for (const auto& part : {DeffendIcon, DeffendLabel}) hud::Paint(part, mix(1 - attackIsBlue));
}

// ---- the end ----

void NHUDRoundResult::AddPacketListner() {
    AddListner("SYNC_GAME_END", hud::Reads<SYNC_GAME_END>(
                                    this, [this](const SYNC_GAME_END& push) { SetResult(push.winTeam); }));
}

void NHUDRoundResult::SetResult(int winTeam) {
    const GameMode* mode = hud::Mode();
    // Once the exit has begun, a further result changes nothing.
    if (!mode || leaving_.Running()) return;
    // In this mode the scores decide instead of the message, and a tie counts for team 1: 10 to 10
    // gives 1.
    if (hud::IsMode(ModeIndex_BotMode_TD)) winTeam = mode->BlueTeamScore >= mode->RedTeamScore ? 1 : 0;
    const auto& banner = winTeam == -1 ? gameDraw : IsWonBy(winTeam) ? gameWin : gameLose;
    for (const auto& each : {gameWin, gameLose, gameDraw}) Switch(each, each == banner);
    Show();
    const auto player = banner ? banner->Get<TweenPlayer>() : nullptr;
    // Without a banner or an animation nothing would report the end, so the exit starts directly.
    if (!player) return OnTweenFinished();
    player->finished.Set({this, &NHUDRoundResult::OnTweenFinished});
    player->Play();
}

void NHUDRoundResult::OnTweenFinished() {
    // Guards against a second finished event, which would otherwise start a second exit.
    if (!leaving_.Running()) leaving_ = StartRoutine(_waitForChangeScene());
}

Routine NHUDRoundResult::_waitForChangeScene() {
    co_await Seconds(3);
    Switch(endGameSceneBG, true);
    if (endGameSceneBG) endGameSceneBG->Restart();
    co_await Seconds(endGameSceneBG ? endGameSceneBG->duration : 0);  // nobody looks at black for longer
    Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Result);
}

// ---- death ----

void NHUDRespawn::RespawnStart(const std::string& enemyName, int weaponIndex) {
    // In these modes the panel stays closed, and the player information and the minimap stay as
    // they are.
    for (const auto mode : {ModeIndex_BombMatch, ModeIndex_Eliminate, ModeIndex_AIRaid})
        if (hud::IsMode(mode)) return;
    std::string weapon = hud::ItemName(weaponIndex);
    // A weapon without a name gets a general text, so that the sentence has no gap.
    if (weapon.empty()) weapon = UILabelEx::GetString(100385);
    Write(DieReson, Format(UILabelEx::GetString(100384), Format("[67BAFF]{0}[-]", PlainText(enemyName)),
                           Format("[67BAFF]{0}[-]", weapon)));
    diedAt_ = Now();
    Show();
    if (const auto info = NHUDManager::Find<NHUDPlayerInfomation>()) info->Hide();
    if (const auto map = NHUDManager::Find<NHUDMinimap>()) map->Hide();
}

void NHUDRespawn::OnFrame() {
    if (!UiRoot || !UiRoot->SwitchedOn()) return;
    // The dead state closes the panel, not the bar: a full bar still waits until the player lives.
    if (!hud::Me() || !hud::Me()->GetDeadState()) return RespawnComplete();
    const auto mine = hud::MyRecord();
    // Without a record or a respawn time the bar takes 2 seconds, so one second after death it
    // stands at 0.5.
    const float wait = mine && mine->respawnTime > 0 ? mine->respawnTime / 1000 : 2;
    if (Respawn_ing) Respawn_ing->value = static_cast<float>(Now() - diedAt_) / wait;
}

void NHUDRespawn::RespawnComplete() {
    Hide();
    if (const auto info = NHUDManager::Find<NHUDPlayerInfomation>()) info->Show();
    if (const auto map = NHUDManager::Find<NHUDMinimap>()) map->Show();
}

// ---- the bomb ----

void NHUDBombTimer::StartCountdown(float _time, Handler<> _cll) {
    end_ = Now() + _time;
    // The value computed in OnFrame is -1 or at least 5, so 0 always differs and the first frame
    // beeps.
    beeped_ = 0;
    done_ = std::move(_cll);
    Show();
}

void NHUDBombTimer::OnFrame() {
    if (!UiRoot || !UiRoot->SwitchedOn()) return;
    const double left = end_ - Now();
    Write(TimeText, Format("{0:N2}", std::max(left, 0.0)));
    // Above 5 seconds the value changes with each whole second, and each change beeps: 7.9 gives
    // 7, 6.9 gives 6. From 5 down it stays -1, so the other sound plays just once.
    const int second = left > 5 ? static_cast<int>(left) : -1;
    if (std::exchange(beeped_, second) != second)
        hud::PlaySound(second > 0 ? "sound_c4_beep_10s" : "sound_c4_beep_5s");
    if (left >= 0) return;
    // Hidden before the handler runs, so a handler that starts a new countdown finds its panel
    // still open afterwards. If the panel is hidden early, the time is no longer checked and the
    // handler isn't called.
    Hide();
    done_();
}

void NHUDProgressBar::ShowProgress(int stringID, float _time, Handler<> _call) {
    // -1 stands for a bar without a message.
    ShowProgress(stringID == -1 ? "" : UILabelEx::GetString(stringID), _time, std::move(_call));
}

void NHUDProgressBar::ShowProgress(const std::string& Message, float _time, Handler<> _call) {
    // Replacing a running bar drops its handler without calling it.
    ProgCor.Stop();
    Write(MessageLabel, Message);
    Show();
    ProgCor = StartRoutine(StartPrograss(_time, std::move(_call)));
}

Routine NHUDProgressBar::StartPrograss(float time, Handler<> done) {
    const double start = Now();
    // With a time of zero or less the loop is skipped, so nothing is divided by zero and the
    // handler runs at once.
    while (Now() - start < time) {
        if (Bar) Bar->value = static_cast<float>(Now() - start) / time;
        co_await NextFrame();
    }
    // The base version is called on purpose: the class's own Hide() stops ProgCor, which is this
    // very coroutine, before done() is reached.
    NHUDBase::Hide();
    done();
}

void NHUDProgressBar::Hide() {
    // Hiding from outside cancels the progress, so its handler never runs.
    ProgCor.Stop();
    NHUDBase::Hide();
}
