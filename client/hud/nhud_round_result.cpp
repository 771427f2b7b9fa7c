#include "client/hud/nhud_round_result.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/text_ids.h"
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

namespace {

constexpr int kPlayerWins = 110680;  // "{0} wins"

}  // namespace

void NHUDRoundResult::AddPacketListner() {
    Subscribe<SYNC_GAME_END>("SYNC_GAME_END", [this](const auto& push) { SetResult(push.winTeam); });
}

// The match is over. Once the change to the scene with the results has begun, a repeated call has no effect.
void NHUDRoundResult::SetResult(int winningTeam) {
    const bool isLeavingMatch = _sceneChange.IsRunning();
    if (hud::Mode() && !isLeavingMatch) ShowResultBanner(winningTeam);
}

// Returns the banner for victory, defeat or a draw. Observers see the victory banner with the winner's name.
const Ref<SceneObject>& NHUDRoundResult::BannerFor(int winningTeam) const {
    constexpr int kDrawnMatch = -1;
    if (winningTeam == kDrawnMatch) return gameDraw;
    return hud::IsVictory(winningTeam) ? gameWin : gameLose;
}

// Shows the banner for victory, defeat or a draw.
void NHUDRoundResult::ShowResultBanner(int winningTeam) {
    const auto& banner = BannerFor(winningTeam);
    for (const auto& each : {gameWin, gameLose, gameDraw}) SetActive(each, each == banner);
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    if (isObserver && banner && banner == gameWin) ShowWinnerName(winningTeam);
    HideOtherElements();
    Show();
    PlayBanner(banner);
}

// Plays the banner's animation. After it, the scene with the results of the match is loaded.
void NHUDRoundResult::PlayBanner(const Ref<SceneObject>& banner) {
    const auto animation = banner ? banner->Get<TweenPlayer>() : nullptr;
    if (!animation) return OnTweenFinished();
    animation->finished.Set({this, &NHUDRoundResult::OnTweenFinished});
    animation->Play();
}

// Hides the countdowns and progress bars, which mean nothing after the match, and closes the open window. The
// scores and the chat stay open, so that the player can go on reading or writing.
void NHUDRoundResult::HideOtherElements() {
    const Ref<NHUDBase> others[] = {NHUDManager::Find<NHUDRespawn>(), NHUDManager::Find<NHUDRoundStart>(),
                                    NHUDManager::Find<NHUDMatchInfo>(), NHUDManager::Find<NHUDProgressBar>(),
                                    NHUDManager::Find<NHUDBombTimer>()};
    for (const auto& other : others)
        if (other) other->Hide();
    const auto front = NHUDManager::instance()->FrontWindow();
    if (!front) return;
    const bool isScoreBoard =
        front == NHUDManager::Find<NHUDTabBoard>() || front == NHUDManager::Find<NHUDZombieTabBoard>();
    if (!isScoreBoard && front->kind != NHUDWindow::Kind::TextEntry) front->Close();
}

// Replaces the word "Victory" by the name of the winner, because an observer hasn't won. In a deathmatch,
// that is the best player, otherwise the team.
void NHUDRoundResult::ShowWinnerName(int team) {
    const auto label = gameWin->FindInDescendants<UILabelEx>();
    if (!label) return;
    const auto* deathmatch = hud::DeathmatchMode();
    const bool hasRanking = deathmatch && !deathmatch->GetUserRank().empty();
    const auto bestPlayer = hasRanking ? deathmatch->GetUserRank()[0] : nullptr;
    const int teamName = team == hud::kRedTeam ? text_id::kTeamRed : text_id::kTeamBlue;
    label->SetText(Format(UILabelEx::GetString(kPlayerWins),
                          bestPlayer ? bestPlayer->strUserName : UILabelEx::GetString(teamName)));
}

// The banner's animation has ended.
void NHUDRoundResult::OnTweenFinished() {
    if (!_sceneChange.IsRunning()) _sceneChange = RunCoroutine(_waitForChangeScene());
}

// Covers the screen with black when the match ends, because the HUD disappears before the next scene is
// loaded, and the empty map would be visible. The cover moves to the scene's root, so that it outlives the
// HUD.
void NHUDRoundResult::ExitWorld() {
    const auto& fadeToBlack = endGameSceneBG;
    constexpr float kFadeSeconds = 0.2f;
    if (!fadeToBlack) return;
    SceneObject& blackCover = fadeToBlack->Owner();
    blackCover.SetParent(&World::current->Scene());
    blackCover.SetActive(true);
    const bool isBlackAlready = blackCover.Get<Widget>()->alpha == 1;
    if (isBlackAlready) return;
    fadeToBlack->duration = kFadeSeconds;
    fadeToBlack->Restart();
}

// Leaves the banner on the screen for some seconds, fades to black, and loads the scene with the results.
Coroutine NHUDRoundResult::FadeToResults() {
    constexpr double kBannerSeconds = 3;
    const auto& fadeToBlack = endGameSceneBG;
    co_await Seconds(kBannerSeconds);
    SetActive(fadeToBlack, true);
    co_await Seconds(hud::PlayTween(fadeToBlack));
    Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Result);
}
