#include "client/hud/nhud_round_start.h"

#include "client/core/qiv_client.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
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
using hud::Now, hud::SetActive, hud::SetText;

FIELDS(NHUDRoundStart, NHUDBase, Filter, ModeGoalPanel, ModeIcon, ModeGoalDescription, CountDownText,
       WaitMessage, CountDownScaleTween)
REGISTER_COMPONENT(NHUDRoundStart)

void NHUDRoundStart::OnInit() {
    IsFirstRoundByRule = true;
    Hide();
    SetActive(WaitMessage, false);
}

void NHUDRoundStart::Hide() {
    OnRoundStart();  // nothing counts down unseen
    NHUDBase::Hide();
}

void NHUDRoundStart::AddPacketListner() {
    AddListner("SYNC_ROUND_START", hud::MakePushHandler<SYNC_ROUND_START>(
                                       this, [this](const SYNC_ROUND_START&) { OnRoundStart(); }));
    AddListner("SYNC_WAIT_OTHER_PLAYER",
               hud::MakePushHandler<SYNC_WAIT_OTHER_PLAYER>(
                   this, [this](const SYNC_WAIT_OTHER_PLAYER&) { OnMsgSCWaitOtherPlayer(); }));
}

// Before the match for those who still load, later for one who has lost his line.
void NHUDRoundStart::OnMsgSCWaitOtherPlayer() {
    constexpr int kLoading = 110604, kOpponentLost = 110678, kPlayerLost = 110681;
    const bool isLoading = !hud::Mode() || hud::Mode()->phase == GameMode::Phase::Loading;
    const int lost = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM ? kPlayerLost : kOpponentLost;
    _coRoundStart.Stop();
    SetActive(CountDownText, false);
    SetActive(ModeGoalPanel, false);
    ShowWaitReason(isLoading ? kLoading : lost);
    SetActive(Filter, true);
}

void NHUDRoundStart::ShowWaitReason(int text) {
    Show();
    SetActive(WaitMessage, true);
    SetText(WaitMessage, UILabelEx::GetString(text));
}

// Where nobody is brought back, who comes late can only look on till the next round.
void NHUDRoundStart::OnLateJoin() {
    using enum GameMode::Phase;
    constexpr int kNextRound = 110685;
    Hide();
    const GameMode* mode = hud::Mode();
    if (mode && !mode->AllowsRespawn() && (mode->phase == Playing || mode->phase == RoundEnded) &&
        hud::MyTeam() != Game3rdPlayer::OBSERVER_TEAM)
        ShowWaitReason(kNextRound);
}

void NHUDRoundStart::OnRoundStartReady(float waitTime) {
    SetActive(WaitMessage, false);
    SetActive(Filter, false);  // who waited sees as much as who came last
    Show();
    _coRoundStart.Stop();
    _coRoundStart = RunCoroutine(RoundStart(waitTime));
}

// The watched player's. Where kills count, the score says enough.
void NHUDRoundStart::ShowGoal() {
    constexpr int kAttackers = 100959, kDefenders = 100960, kLastOnes = 110675;
    const BombGameMode* bomb = BombGameMode::Current();
    const auto watched = hud::WatchedPlayer();
    if (!watched || (!bomb && !hud::IsMode(ModeIndex_Eliminate)) || !std::exchange(IsFirstRoundByRule, false))
        return;
    const bool attacks = bomb && watched->team == bomb->currentAttackTeam;
    if (ModeIcon) ModeIcon->name = !bomb ? "icon_skull" : attacks ? "hud_C4" : "btn_boomcut";
    SetText(ModeGoalDescription, UILabelEx::GetString(!bomb ? kLastOnes : attacks ? kAttackers : kDefenders));
    SetActive(ModeGoalPanel, true);
}

// Goal and numbers come after what is said of the round before.
Coroutine NHUDRoundStart::RoundStart(float waitTime) {
    constexpr int kNumbers = 3;
    const double begins = Now() + waitTime, counts = begins - kNumbers;
    const auto before = NHUDManager::Find<NHUDMatchInfo>();
    SetActive(CountDownText, false);
    co_await Until([before, counts] { return !before || !before->IsShown() || Now() >= counts; });
    if (before) before->Hide();
    ShowGoal();
    co_await hud::UntilRealTime(counts);
    SetActive(CountDownText, true);
    for (int n = kNumbers; n > 0; --n) {
        if (Now() >= begins - n + 1) continue;  // he has come later than that
        hud::PlaySound(Format("sound_count_{0:00}", n));
        SetText(CountDownText, std::to_string(n));
        if (CountDownScaleTween) CountDownScaleTween->Restart();
        co_await hud::UntilRealTime(begins - n + 1);
    }
    OnRoundStart();
}

// The last number gives way to the round.
void NHUDRoundStart::OnRoundStart() {
    _coRoundStart.Stop();
    for (const Ref<Widget>& part : {Filter, Ref<Widget>(CountDownText), ModeGoalPanel})
        SetActive(part, false);
}
