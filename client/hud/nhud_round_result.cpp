#include "client/hud/nhud_round_result.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_round_start.h"
#include "client/hud/nhud_tab_board.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/tween_player.h"
#include "engine/ui/tweens.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive;

FIELDS(NHUDRoundResult, NHUDBase, gameWin, gameLose, gameDraw, endGameSceneBG)
REGISTER_COMPONENT(NHUDRoundResult)

void NHUDRoundResult::AddPacketListner() {
    AddListner("SYNC_GAME_END", hud::MakePushHandler<SYNC_GAME_END>(
                                    this, [this](const SYNC_GAME_END& push) { SetResult(push.winTeam); }));
}

void NHUDRoundResult::SetResult(int winTeam) {
    if (!hud::Mode() || _leaving.IsRunning()) return;
    const auto& banner = winTeam == -1 ? gameDraw : hud::IsVictory(winTeam) ? gameWin : gameLose;
    for (const auto& each : {gameWin, gameLose, gameDraw}) SetActive(each, each == banner);
    if (hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM && banner && banner == gameWin) ShowWinnerName(winTeam);
    HideOtherElements();
    Show();
    const auto player = banner ? banner->Get<TweenPlayer>() : nullptr;
    if (!player) return OnTweenFinished();
    player->finished.Set({this, &NHUDRoundResult::OnTweenFinished});
    player->Play();
}

// Nobody comes back, is waited for or works any more, and no bomb ticks on. Who reads the scores or writes
// goes on.
void NHUDRoundResult::HideOtherElements() {
    const Ref<NHUDBase> others[] = {NHUDManager::Find<NHUDRespawn>(), NHUDManager::Find<NHUDRoundStart>(),
                                    NHUDManager::Find<NHUDMatchInfo>(), NHUDManager::Find<NHUDProgressBar>(),
                                    NHUDManager::Find<NHUDBombTimer>()};
    for (const auto& other : others)
        if (other) other->Hide();
    const auto front = NHUDManager::instance()->FrontWindow();
    const bool isRead =
        front == NHUDManager::Find<NHUDTabBoard>() || front == NHUDManager::Find<NHUDZombieTabBoard>();
    if (front && !isRead && front->kind != NHUDWindow::Kind::TextEntry) front->Close();
}

// For one who has only watched.
void NHUDRoundResult::ShowWinnerName(int team) {
    constexpr int kBlue = 589, kRed = 590, kWins = 110680;
    const auto text = gameWin->FindInDescendants<UILabelEx>();
    if (!text) return;
    const auto* alone = hud::DeathmatchMode();
    const auto best = alone && !alone->GetUserRank().empty() ? alone->GetUserRank()[0] : nullptr;
    text->SetText(Format(UILabelEx::GetString(kWins),
                         best ? best->strUserName : UILabelEx::GetString(team == 0 ? kRed : kBlue)));
}

void NHUDRoundResult::OnTweenFinished() {
    if (!_leaving.IsRunning()) _leaving = RunCoroutine(_waitForChangeScene());
}

// The HUD goes before the next scene has been fetched, and the empty map is no sight.
void NHUDRoundResult::ExitWorld() {
    constexpr float kQuick = 0.2f;
    if (!endGameSceneBG) return;
    SceneObject& curtain = endGameSceneBG->Owner();
    curtain.SetParent(&World::current->Scene());
    curtain.SetActive(true);
    if (curtain.Get<Widget>()->alpha == 1) return;
    endGameSceneBG->duration = kQuick;
    endGameSceneBG->Restart();
}

Coroutine NHUDRoundResult::_waitForChangeScene() {
    co_await Seconds(3);
    SetActive(endGameSceneBG, true);
    if (endGameSceneBG) endGameSceneBG->Restart();
    co_await Seconds(endGameSceneBG ? endGameSceneBG->duration : 0);  // nobody looks at black for longer
    Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Result);
}
