#include "client/hud/nhud_round_start.h"

#include <optional>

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

namespace {

// Ids of texts that tell the player why they have to wait.
constexpr int kOthersAreLoading = 110604, kOpponentLostConnection = 110678, kPlayerLostConnection = 110681;
constexpr int kNextRoundSoon = 110685;  // "You play as soon as the next round begins."
// Ids of texts that tell the player what to do in the round.
constexpr int kPlantBombText = 100959, kGuardSitesText = 100960, kSurviveText = 110675;

// What a player has to do in a round.
struct Goal {
    const char* icon;  // name of a sprite
    int textID;
};
constexpr Goal kPlantBomb{"hud_C4", kPlantBombText}, kGuardSites{"btn_boomcut", kGuardSitesText},
    kSurvive{"icon_skull", kSurviveText};

// Returns the goal of the player's team. Only bomb matches and elimination have one to explain; in the other
// modes, the scores say enough.
std::optional<Goal> GoalOf(const Game3rdPlayer& player) {
    if (const BombGameMode* bombMode = BombGameMode::Current())
        return player.team == bombMode->currentAttackTeam ? kPlantBomb : kGuardSites;
    if (hud::IsMode(ModeIndex_Eliminate)) return kSurvive;
    return std::nullopt;
}

}  // namespace

void NHUDRoundStart::OnInit() {
    IsFirstRoundByRule = true;
    Hide();
    SetActive(WaitMessage, false);
}

void NHUDRoundStart::Hide() {
    EndCountdown();  // otherwise the countdown would still make sounds
    NHUDBase::Hide();
}

void NHUDRoundStart::AddPacketListner() {
    Subscribe<SYNC_ROUND_START>("SYNC_ROUND_START", [this](const auto&) { EndCountdown(); });
    Subscribe<SYNC_WAIT_OTHER_PLAYER>("SYNC_WAIT_OTHER_PLAYER",
                                      [this](const auto&) { OnMsgSCWaitOtherPlayer(); });
}

// The match waits: at its beginning for players who are still loading, later for a player who has lost the
// connection.
void NHUDRoundStart::OnMsgSCWaitOtherPlayer() {
    const bool isLoading = !hud::Mode() || hud::Mode()->phase == GameMode::Phase::Loading;
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    const int connectionLost = isObserver ? kPlayerLostConnection : kOpponentLostConnection;
    _coRoundStart.Stop();
    SetActive(CountDownText, false);
    SetActive(ModeGoalPanel, false);
    ShowWaitReason(isLoading ? kOthersAreLoading : connectionLost);
    SetActive(Filter, true);
}

void NHUDRoundStart::ShowWaitReason(int stringID) {
    Show();
    SetActive(WaitMessage, true);
    SetText(WaitMessage, UILabelEx::GetString(stringID));
}

// In modes without respawn, a player who joins during a round has to wait for the next one.
void NHUDRoundStart::OnLateJoin() {
    using enum GameMode::Phase;
    Hide();
    const GameMode* mode = hud::Mode();
    if (!mode || mode->AllowsRespawn()) return;
    const bool isRoundRunning = mode->phase == Playing || mode->phase == RoundEnded;
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    if (isRoundRunning && !isObserver) ShowWaitReason(kNextRoundSoon);
}

void NHUDRoundStart::OnRoundStartReady(float waitTime) {
    SetActive(WaitMessage, false);
    SetActive(Filter, false);  // the dark filter is only for players who wait for others
    Show();
    _coRoundStart.Stop();
    _coRoundStart = RunCoroutine(RoundStart(waitTime));
}

// Shows what the watched player's team has to do, in the first round and after each change of sides.
void NHUDRoundStart::ShowGoal() {
    const auto watched = hud::WatchedPlayer();
    const auto goal = watched ? GoalOf(*watched) : std::nullopt;
    if (!goal || !IsFirstRoundByRule) return;
    IsFirstRoundByRule = false;
    hud::SetSpriteImage(ModeIcon, goal->icon);
    SetText(ModeGoalDescription, UILabelEx::GetString(goal->textID));
    SetActive(ModeGoalPanel, true);
}

// The countdown before a round begins with this number.
static constexpr int kCountdownSeconds = 3;

// Waits until the result of the previous round has disappeared, but not longer than until `latestTime`, which
// is on the real-time clock.
static Wait UntilResultIsHidden(const Ref<NHUDMatchInfo>& result, double latestTime) {
    return Until([result, latestTime] { return !result || !result->IsShown() || Now() >= latestTime; });
}

// Shows the goal of the round after the result of the previous one, and counts down the last seconds.
Coroutine NHUDRoundStart::RunCountdown(float secondsToStart) {
    const double roundStart = Now() + secondsToStart, countdownStart = roundStart - kCountdownSeconds;
    const auto previousResult = NHUDManager::Find<NHUDMatchInfo>();
    SetActive(CountDownText, false);
    co_await UntilResultIsHidden(previousResult, countdownStart);
    if (previousResult) previousResult->Hide();
    ShowGoal();
    co_await hud::UntilRealTime(countdownStart);
    co_await CountDownLastSeconds(roundStart);
    EndCountdown();
}

// Shows the seconds until the round starts as large numbers. `roundStart` is on the real-time clock. If a
// player joins during the countdown, it begins with the number of the current second.
Coroutine NHUDRoundStart::CountDownLastSeconds(double roundStart) {
    SetActive(CountDownText, true);
    for (int secondsLeft = kCountdownSeconds; secondsLeft > 0; --secondsLeft) {
        const double nextNumberTime = roundStart - secondsLeft + 1;
        const bool isTooLate = Now() >= nextNumberTime;
        if (isTooLate) continue;
        hud::PlaySound(Format("sound_count_{0:00}", secondsLeft));
        SetText(CountDownText, std::to_string(secondsLeft));
        if (CountDownScaleTween) CountDownScaleTween->Restart();
        co_await hud::UntilRealTime(nextNumberTime);
    }
}

void NHUDRoundStart::EndCountdown() {
    _coRoundStart.Stop();
    for (const Ref<Widget>& widget : {Filter, Ref<Widget>(CountDownText), ModeGoalPanel})
        SetActive(widget, false);
}
