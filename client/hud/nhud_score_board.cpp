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

// The living first. The player's own team has its colour, the other one is grey.
void ShowUnits(const std::vector<Ref<Sprite>>& units, int team) {
    constexpr Colour kDead{0.098f, 0.098f, 0.098f, 1}, kOthers{0.392f, 0.396f, 0.392f, 1};
    std::size_t players = 0, living = 0;
    for (const auto& [index, player] : hud::Mode()->Get3rdPlayerDictionary())
        if (player && player->team == team) ++players, living += !player->IsDead;
    const Colour& own = team == 0 ? hud::kRedTeam : hud::kBlueTeam;
    for (std::size_t i = 0; i < units.size(); ++i) {
        SetActive(units[i], i < players);
        hud::SetColour(units[i], i >= living ? kDead : team == hud::MyTeam() ? own : kOthers);
    }
}

}  // namespace

void NHUDScoreBoard::AddPacketListner() {
    AddListner("SYNC_ROUND_START",
               hud::MakePushHandler<SYNC_ROUND_START>(this, [this](const SYNC_ROUND_START&) {
                   GameStarted = true;
                   CountDown(GoalTime);
               }));
    AddListner("SYNC_ROUND_START_READY",
               hud::MakePushHandler<SYNC_ROUND_START_READY>(this, [this](const SYNC_ROUND_START_READY& push) {
                   SetGameInfo(push.goalRoundWin, push.goalTime, push.goalKill);
               }));
    AddListner("SYNC_WAIT_OTHER_PLAYER",
               hud::MakePushHandler<SYNC_WAIT_OTHER_PLAYER>(this, [this](const SYNC_WAIT_OTHER_PLAYER&) {
                   if (std::exchange(GameStarted, false))
                       GoalTime = static_cast<float>(GameEndTime - hud::Now());
               }));
    AddListner("SYNC_ROUND_TIME",
               hud::MakePushHandler<SYNC_ROUND_TIME>(this, [this](const SYNC_ROUND_TIME& push) {
                   if (GameStarted)
                       GameEndTime = std::min(GameEndTime, hud::Now() + push.roundTime);  // it is never early
                   else
                       GoalTime = static_cast<float>(push.roundTime);
               }));
}

void NHUDScoreBoard::SetGameInfo(int goalRoundWin, int goalTime, int goalKill) {
    constexpr int kRoundsToWin = 2110102, kKillsToWin = 583;
    GameStarted = false;
    if (goalTime > 0) GoalTime = static_cast<float>(goalTime);
    const bool isRounds = hud::IsMode(ModeIndex_Eliminate) || hud::IsMode(ModeIndex_BombMatch);
    hud::SetStringID(_goalText, isRounds ? kRoundsToWin : kKillsToWin);
    SetText(_goalValueText, std::to_string(isRounds ? goalRoundWin : goalKill));

    constexpr Colour kNobody{0.392f, 0.392f, 0.392f, 0.784f}, kAlone{0.957f, 0.722f, 0.176f, 0.784f};
    const auto rim = [](const Ref<Label>& score, Colour colour) {
        colour.a = 0.784f;
        if (score) score->outlineColour = colour;
    };
    const bool isRed = hud::MyTeam() == 0, isAlone = hud::DeathmatchMode();
    rim(MyScore, isAlone ? kAlone : isRed ? hud::kRedTeam : kNobody);
    rim(EnemyScore, isAlone || isRed ? kNobody : hud::kBlueTeam);
}

void NHUDScoreBoard::OnLateJoin() {
    const auto& rules = GameRoom::currentRoomInfo().RO;
    SetGameInfo(rules.GRW, rules.GT, rules.GK);
    GameStarted = hud::Mode() && hud::Mode()->phase == GameMode::Phase::Playing;
    CountDown(GoalTime);
}

void NHUDScoreBoard::CountDown(float seconds) { GameEndTime = hud::Now() + seconds; }

void NHUDScoreBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !IsShown()) return;                // a raid counts its last seconds itself
    if (!IsRoundOver(mode->phase) || !GameStarted)  // it stands once the match is over
        hud::ShowTime(_gameTimeText, GameStarted ? GameEndTime - hud::Now() : GoalTime);
    if (const auto* alone = hud::DeathmatchMode()) {
        const auto mine =
            hud::MyTeam() == Game3rdPlayer::OBSERVER_TEAM ? hud::WatchedPlayer() : hud::My3rdPlayer();
        const auto& ranked = alone->GetUserRank();
        SetText(MyScore, std::to_string(mine ? mine->replicationData._kill : 0));
        if (!ranked.empty() && ranked[0])
            SetText(EnemyScore, std::to_string(ranked[0]->replicationData._kill));
        return;
    }
    SetText(MyScore, std::to_string(mode->RedTeamScore));
    SetText(EnemyScore, std::to_string(mode->BlueTeamScore));
    ShowUnits(LeftTeamUnit, 0);
    ShowUnits(RightTeamUnit, 1);
}
