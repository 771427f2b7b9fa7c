#include "client/hud/nhud_round_start.h"

#include "client/core/qiv_client.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_round_result.h"
#include "client/match/bomb_game_mode.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Now, hud::Switch, hud::Write;

FIELDS(NHUDRoundStart, NHUDBase, Filter, ModeGoalPanel, ModeIcon, ModeGoalDescription, CountDownText,
       WaitMessage, CountDownScaleTween)
REGISTER_COMPONENT(NHUDRoundStart)

void NHUDRoundStart::OnInit() {
    IsFirstRoundByRule = true;
    Hide();
    Switch(WaitMessage, false);
}

void NHUDRoundStart::Hide() {
    OnRoundStart();  // nothing counts down unseen
    NHUDBase::Hide();
}

void NHUDRoundStart::AddPacketListner() {
    AddListner("SYNC_ROUND_START",
               hud::Reads<SYNC_ROUND_START>(this, [this](const SYNC_ROUND_START&) { OnRoundStart(); }));
    AddListner("SYNC_WAIT_OTHER_PLAYER",
               hud::Reads<SYNC_WAIT_OTHER_PLAYER>(
                   this, [this](const SYNC_WAIT_OTHER_PLAYER&) { OnMsgSCWaitOtherPlayer(); }));
}

// Before the match for those who still load, later for one who has lost his line.
void NHUDRoundStart::OnMsgSCWaitOtherPlayer() {
    constexpr int kLoading = 110604, kOpponentLost = 110678, kPlayerLost = 110681;
    const bool isLoading = !hud::Mode() || hud::Mode()->phase == GameMode::Phase::Loading;
    const int lost = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM ? kPlayerLost : kOpponentLost;
    _coRoundStart.Stop();
    Switch(CountDownText, false);
    Switch(ModeGoalPanel, false);
    SayWhyHeWaits(isLoading ? kLoading : lost);
    Switch(Filter, true);
}

void NHUDRoundStart::SayWhyHeWaits(int text) {
    Show();
    Switch(WaitMessage, true);
    Write(WaitMessage, UILabelEx::GetString(text));
}

// Where nobody is brought back, who comes late can only look on till the next round.
void NHUDRoundStart::GoOn() {
    using enum GameMode::Phase;
    constexpr int kNextRound = 110685;
    Hide();
    const GameMode* mode = hud::Mode();
    if (mode && !mode->BringsBack() && (mode->phase == Playing || mode->phase == Between) &&
        hud::MyTeam() != Game3rdPlayer::OBSERVER_TEAM)
        SayWhyHeWaits(kNextRound);
}

void NHUDRoundStart::OnRoundStartReady(float waitTime) {
    Switch(WaitMessage, false);
    Switch(Filter, false);  // who waited sees as much as who came last
    Show();
    _coRoundStart.Stop();
    _coRoundStart = RunCoroutine(RoundStart(waitTime));
}

// The watched player's. Where kills count, the score says enough.
void NHUDRoundStart::ShowGoal() {
    constexpr int kAttackers = 100959, kDefenders = 100960, kLastOnes = 110675;
    const BombGameMode* bomb = BombGameMode::Now();
    const auto watched = hud::Watched();
    if (!watched || (!bomb && !hud::IsMode(ModeIndex_Eliminate)) || !std::exchange(IsFirstRoundByRule, false))
        return;
    const bool attacks = bomb && watched->team == bomb->currentAttackTeam;
    if (ModeIcon) ModeIcon->name = !bomb ? "icon_skull" : attacks ? "hud_C4" : "btn_boomcut";
    Write(ModeGoalDescription, UILabelEx::GetString(!bomb ? kLastOnes : attacks ? kAttackers : kDefenders));
    Switch(ModeGoalPanel, true);
}

// Goal and numbers come after what is said of the round before.
Coroutine NHUDRoundStart::RoundStart(float waitTime) {
    constexpr int kNumbers = 3;
    const double begins = Now() + waitTime, counts = begins - kNumbers;
    const auto before = NHUDManager::Find<NHUDMatchInfo>();
    Switch(CountDownText, false);
    co_await Until([before, counts] { return !before || !before->IsShown() || Now() >= counts; });
    if (before) before->Hide();
    ShowGoal();
    co_await hud::RealTime(counts);
    Switch(CountDownText, true);
    for (int n = kNumbers; n > 0; --n) {
        if (Now() >= begins - n + 1) continue;  // he has come later than that
        hud::PlaySound(Format("sound_count_{0:00}", n));
        Write(CountDownText, std::to_string(n));
        if (CountDownScaleTween) CountDownScaleTween->Restart();
        co_await hud::RealTime(begins - n + 1);
    }
    OnRoundStart();
}

// The last number gives way to the round.
void NHUDRoundStart::OnRoundStart() {
    _coRoundStart.Stop();
    for (const Ref<Widget>& part : {Filter, Ref<Widget>(CountDownText), ModeGoalPanel}) Switch(part, false);
}
