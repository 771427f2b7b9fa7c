#include "client/hud/nhud_score_board.h"

#include "client/core/qiv_client.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_tab_board.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDScoreBoard, NHUDBase, MyScore, EnemyScore, _gameTimeText, _goalValueText, _goalText, LeftTeamUnit,
       RightTeamUnit)
REGISTER_COMPONENT(NHUDScoreBoard)

namespace {

constexpr int kRoundsToWin = 2110102, kKillsToWin = 583;

// Shows an icon for each player of the team: the living first, then the dead in black. The icons of the
// player's own team have the team's colour, and the icons of the other team are grey.
void ShowTeamIcons(const std::vector<Ref<Sprite>>& icons, int team) {
    constexpr Colour kDeadColour{0.098f, 0.098f, 0.098f, 1}, kOtherTeamColour{0.392f, 0.396f, 0.392f, 1};
    std::size_t playerCount = 0, livingCount = 0;
    for (const auto& [index, player] : hud::Players()) {
        if (!player || player->team != team) continue;
        ++playerCount;
        if (!player->IsDead) ++livingCount;
    }
    const Colour& teamColour = team == hud::kRedTeam ? hud::kRedTeamColour : hud::kBlueTeamColour;
    const Colour& livingColour = team == hud::MyTeam() ? teamColour : kOtherTeamColour;
    for (std::size_t i = 0; i < icons.size(); ++i) {
        SetActive(icons[i], i < playerCount);
        hud::SetColour(icons[i], i < livingCount ? livingColour : kDeadColour);
    }
}

// Returns the colour of the local player's team. In a deathmatch, which has no teams, all players see yellow.
const Colour& OwnScoreColour() {
    static constexpr Colour kDeathmatchYellow{0.957f, 0.722f, 0.176f, 1};
    if (hud::IsDeathmatch()) return kDeathmatchYellow;
    return hud::MyTeam() == hud::kRedTeam ? hud::kRedTeamColour : hud::kBlueTeamColour;
}

void SetOutline(const Ref<Label>& label, Colour colour) {
    constexpr float kOutlineAlpha = 0.784f;
    colour.a = kOutlineAlpha;
    if (label) label->outlineColour = colour;
}

}  // namespace

// Subscribes to the server's messages about the clock of the round and the goal of the match.
void NHUDScoreBoard::AddPacketListner() {
    Subscribe<SYNC_ROUND_START>("SYNC_ROUND_START", [this](const auto&) { StartClock(); });
    Subscribe<SYNC_ROUND_START_READY>("SYNC_ROUND_START_READY", [this](const auto& push) {
        const int roundsToWin = push.goalRoundWin, killsToWin = push.goalKill;
        SetGameInfo(roundsToWin, /*roundSeconds=*/push.goalTime, killsToWin);
    });
    Subscribe<SYNC_WAIT_OTHER_PLAYER>("SYNC_WAIT_OTHER_PLAYER", [this](const auto&) { PauseClock(); });
    Subscribe<SYNC_ROUND_TIME>("SYNC_ROUND_TIME", [this](const auto& push) { SyncTimeLeft(push.roundTime); });
}

// A new round begins, or an interrupted one continues.
void NHUDScoreBoard::StartClock() {
    const float secondsOnClock = GoalTime;
    GameStarted = true;
    CountDown(secondsOnClock);
}

// Stops the clock while the match waits for a player. When the match continues, the clock goes on from the
// time at which it was stopped.
void NHUDScoreBoard::PauseClock() {
    if (!GameStarted) return;
    GameStarted = false;
    GoalTime = static_cast<float>(GameEndTime - hud::Now());  // the seconds that are left
}

// The server sends the time left in the round. A message that was delayed on its way would move the end of
// the round to a later time, so only earlier ends are accepted.
void NHUDScoreBoard::SyncTimeLeft(int secondsLeft) {
    if (GameStarted)
        GameEndTime = std::min(GameEndTime, hud::Now() + secondsLeft);
    else
        GoalTime = static_cast<float>(secondsLeft);
}

// Prepares the next round. Until the round starts, the clock shows the length of a round.
void NHUDScoreBoard::SetGameInfo(int roundsToWin, int roundSeconds, int killsToWin) {
    GameStarted = false;
    if (roundSeconds > 0) GoalTime = static_cast<float>(roundSeconds);
    ShowGoal(roundsToWin, killsToWin);
    HighlightOwnScore();
}

void NHUDScoreBoard::ShowGoal(int roundsToWin, int killsToWin) {
    const bool countsRounds = hud::IsMode(ModeIndex_Eliminate) || hud::IsMode(ModeIndex_BombMatch);
    hud::SetStringID(_goalText, countsRounds ? kRoundsToWin : kKillsToWin);
    SetText(_goalValueText, std::to_string(countsRounds ? roundsToWin : killsToWin));
}

// Gives the player's own score a coloured outline, and the other score a grey one.
void NHUDScoreBoard::HighlightOwnScore() {
    constexpr Colour kGrey{0.392f, 0.392f, 0.392f, 1};
    const auto &leftScore = MyScore, &rightScore = EnemyScore;
    const bool isOwnScoreLeft = hud::IsDeathmatch() || hud::MyTeam() == hud::kRedTeam;
    SetOutline(isOwnScoreLeft ? leftScore : rightScore, OwnScoreColour());
    SetOutline(isOwnScoreLeft ? rightScore : leftScore, kGrey);
}

// A player who joins a running match has missed the message with the goal, so the goal is taken from the
// room's rules.
void NHUDScoreBoard::OnLateJoin() {
    const auto& rules = GameRoom::currentRoomInfo().Rules();
    SetGameInfo(rules.RoundsToWin(), rules.TimeLimit(), rules.KillsToWin());
    GameStarted = hud::Mode() && hud::Mode()->phase == GameMode::Phase::Playing;
    CountDown(GoalTime);
}

void NHUDScoreBoard::CountDown(float seconds) { GameEndTime = hud::Now() + seconds; }

void NHUDScoreBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !IsShown()) return;  // hidden in raids, which show and announce the time themselves
    UpdateClock(*mode);
    if (const auto* deathmatch = hud::DeathmatchMode())
        ShowDeathmatchScores(*deathmatch);
    else
        ShowTeamScores(*mode);
}

// Shows the time left in the round. After the round, the clock keeps the time at which the round ended.
void NHUDScoreBoard::UpdateClock(const GameMode& mode) {
    const bool isRunning = GameStarted;
    if (isRunning && IsRoundOver(mode.phase)) return;
    const double secondsLeft = isRunning ? GameEndTime - hud::Now() : GoalTime;
    hud::ShowTime(_gameTimeText, secondsLeft);
}

// Shows the scores and the living players of both teams: always red on the left and blue on the right.
void NHUDScoreBoard::ShowTeamScores(const GameMode& mode) {
    const auto& redScore = MyScore;
    const auto& blueScore = EnemyScore;
    SetText(redScore, std::to_string(mode.RedTeamScore));
    SetText(blueScore, std::to_string(mode.BlueTeamScore));
    ShowTeamIcons(LeftTeamUnit, hud::kRedTeam);
    ShowTeamIcons(RightTeamUnit, hud::kBlueTeam);
}

// Shows the kills of the player, or of the player whom an observer watches, beside those of the best player.
void NHUDScoreBoard::ShowDeathmatchScores(const DMGameMode& deathmatch) {
    const bool isObserver = hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    const auto player = isObserver ? hud::WatchedPlayer() : hud::MyCharacter();
    const auto& ranking = deathmatch.GetUserRank();
    const auto& ownKills = MyScore;
    const auto& mostKills = EnemyScore;
    SetText(ownKills, std::to_string(player ? player->replicationData._kill : 0));
    if (!ranking.empty() && ranking[0]) SetText(mostKills, std::to_string(ranking[0]->replicationData._kill));
}
