// Scores, times and what is said between rounds.
#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_c4_have_ui.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_observ_info.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_round_result.h"
#include "client/hud/nhud_round_start.h"
#include "client/hud/nhud_score_board.h"
#include "client/hud/nhud_tab_board.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/progress_bar.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch, hud::Write;

FIELDS(NHUDScoreBoard, NHUDBase, MyScore, EnemyScore, _gameTimeText, _goalText)
FIELDS(NHUDTabBoard, NHUDBase, RedNames, BlueNames)
FIELDS(NHUDRespawn, NHUDBase, DieReson, Respawn_ing)
FIELDS(NHUDRoundStart, NHUDBase, CountDownText)
FIELDS(NHUDMatchInfo, NHUDBase, SucceseLabel, FailedLabel, DrawLabel)
FIELDS(NHUDBombTimer, NHUDBase, TimeText)
FIELDS(NHUDProgressBar, NHUDBase, MessageLabel, Bar)
REGISTER_COMPONENT(NHUDScoreBoard)
REGISTER_COMPONENT(NHUDTabBoard)
REGISTER_COMPONENT(NHUDRespawn)
REGISTER_COMPONENT(NHUDRoundStart)
REGISTER_COMPONENT(NHUDMatchInfo)
REGISTER_COMPONENT(NHUDRoundResult)
REGISTER_COMPONENT(NHUDBombTimer)
REGISTER_COMPONENT(NHUDProgressBar)

namespace {
double Now() { return World::now->clock.real; }
void Play(const std::string& sound) { Define::SoundMgr().PlaySound(sound, Ref<SceneObject>(), false); }
}  // namespace

void NHUDScoreBoard::AddPacketListner() {
    AddListner("SYNC_ROUND_START",
               hud::Reads<SYNC_ROUND_START>(this, [this](const SYNC_ROUND_START&) { OnMsgSCRoundStart(); }));
    AddListner("SYNC_ROUND_START_READY",
               hud::Reads<SYNC_ROUND_START_READY>(this, [this](const SYNC_ROUND_START_READY& push) {
                   GameEndTime = Now() + push.goalTime + push.waitingTime;
                   SetGameInfo(push.goalRoundWin, push.goalTime, push.goalKill);
               }));
    AddListner("SYNC_ROUND_TIME", hud::Reads<SYNC_ROUND_TIME>(this, [this](const SYNC_ROUND_TIME& push) {
                   GameEndTime = Now() + push.roundTime;
               }));
}

void NHUDScoreBoard::SetGameInfo(int goalRoundWin, int goalTime, int goalKill) {
    GameStarted = false;
    if (goalTime > 0) GoalTime = static_cast<float>(goalTime);
    const bool isRounds = hud::IsMode(ModeIndex_Eliminate) || hud::IsMode(ModeIndex_BombMatch);
    Write(_goalText, Format("{0} {1}", UILabelEx::GetString(isRounds ? 2110102 : 583),
                            isRounds ? goalRoundWin : goalKill));
}

void NHUDScoreBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode) return;
    const int left = std::max(static_cast<int>(GameStarted ? GameEndTime - Now() : GoalTime), 0);
    Write(_gameTimeText, Format("{0} : {1:00}", left / 60, left % 60));
    hud::Paint(_gameTimeText, GameStarted && left < 60 ? hud::kRed : hud::kWhite);
    Write(MyScore, std::to_string(mode->RedTeamScore));
    Write(EnemyScore, std::to_string(mode->BlueTeamScore));
}

void NHUDTabBoard::OnMsgSCPlayerIn(int, int) { OnUpdate(); }

void NHUDTabBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode) return;
    const auto lines = [&](int team) {
        std::string text;
        for (const auto& player : mode->GetUserRank(team))
            if (player)
                text += Format("{0}  {1}/{2}\n", player->strUserName, player->replicationData._kill,
                               player->replicationData._death);
        return text;
    };
    Write(RedNames, lines(0));
    Write(BlueNames, lines(1));
}

void NHUDRespawn::RespawnStart(const std::string& enemyName, int weaponIndex) {
    for (const auto mode : {ModeIndex_BombMatch, ModeIndex_Eliminate, ModeIndex_AIRaid})
        if (hud::IsMode(mode)) return;
    std::string weapon = hud::ItemName(weaponIndex);
    if (weapon.empty()) weapon = UILabelEx::GetString(100385);
    Write(DieReson, Format(UILabelEx::GetString(100384), enemyName, weapon));
    diedAt_ = Now();
    Show();
}

void NHUDRespawn::OnUpdate() {
    if (!UiRoot || !UiRoot->SwitchedOn()) return;
    const auto mine = hud::MyRecord();
    if (!hud::Me() || !hud::Me()->GetDeadState()) return Hide();
    const float wait = mine && mine->respawnTime > 0 ? mine->respawnTime : 2;
    if (Respawn_ing) Respawn_ing->value = static_cast<float>(Now() - diedAt_) / wait;
}

void NHUDRoundStart::OnRoundStartReady(float /*waitTime*/) {
    Show();
    _coRoundStart.Stop();
    _coRoundStart = StartRoutine(RoundStart());
}

Routine NHUDRoundStart::RoundStart() {
    for (int n = 3; n > 0; --n) {
        Play(Format("sound_count_{0:00}", n));
        Write(CountDownText, std::to_string(n));
        co_await Seconds(1);
    }
    Write(CountDownText, "");
}

void NHUDMatchInfo::OnRecRoundStartReady(int winTeam, bool /*UseTeamChange*/) {
    Switch(SucceseLabel, winTeam == hud::MyTeam());
    Switch(DrawLabel, winTeam == -1);
    Switch(FailedLabel, winTeam != -1 && winTeam != hud::MyTeam());
    Show();
    CallLater(4, {this, &NHUDMatchInfo::Hide});
}

void NHUDBombTimer::StartCountdown(float _time, Handler<> _cll) {
    end_ = Now() + _time;
    beeped_ = 0;
    done_ = std::move(_cll);
    Show();
}

void NHUDBombTimer::OnUpdate() {
    if (!UiRoot || !UiRoot->SwitchedOn()) return;
    const double left = end_ - Now();
    Write(TimeText, Format("{0:N2}", std::max(left, 0.0)));
    const int second = left > 5 ? static_cast<int>(left) : -1;
    if (std::exchange(beeped_, second) != second) Play(second > 0 ? "sound_c4_beep_10s" : "sound_c4_beep_5s");
    if (left >= 0) return;
    Hide();
    done_();
}

void NHUDProgressBar::ShowProgress(int stringID, float _time, Handler<> _call) {
    ShowProgress(stringID == -1 ? "" : UILabelEx::GetString(stringID), _time, std::move(_call));
}

void NHUDProgressBar::ShowProgress(const std::string& Message, float _time, Handler<> _call) {
    ProgCor.Stop();
    Write(MessageLabel, Message);
    Show();
    ProgCor = StartRoutine(StartPrograss(_time, std::move(_call)));
}

Routine NHUDProgressBar::StartPrograss(float time, Handler<> done) {
    const double start = Now();
    while (Now() - start < time) {
        if (Bar) Bar->value = static_cast<float>(Now() - start) / time;
        co_await NextFrame();
    }
    NHUDBase::Hide();
    done();
}

void NHUDProgressBar::Hide() {
    ProgCor.Stop();
    NHUDBase::Hide();
}

void NHUDC4HaveUi::GetC4() {}
void NHUDC4HaveUi::SetInterectMessage(bool) {}
void NHUDObserveMenu::OnRoundStartReady() {}
void NHUDObserveMenu::DisableInteract() {}

void NHUDRoundResult::AddPacketListner() {
    AddListner("SYNC_GAME_END", hud::Reads<SYNC_GAME_END>(this, [this](const SYNC_GAME_END&) {
                   Show();
                   CallLater(6, {this, &NHUDRoundResult::Leave});
               }));
}
void NHUDRoundResult::Leave() { Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Result); }
