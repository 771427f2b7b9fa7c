// Who leads, and by how much.
#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/rank_ui.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_score_board.h"
#include "client/hud/nhud_tab_board.h"
#include "client/match/qiv_scene_manager.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/grid.h"
#include "engine/ui/sprite.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch, hud::Write;

FIELDS(NHUDScoreBoard, NHUDBase, MyScore, EnemyScore, _gameTimeText, _goalValueText, _goalText, LeftTeamUnit,
       RightTeamUnit)
FIELDS(NHUDTabPlayerSlot, void, UserName, KDA, Score, isMe, Rank)
FIELDS(NHUDTabBoard, NHUDBase, TMTDRoot, DMRoot, RedslotRoot, BlueslotRoot, DMslotRoot, MapNameText,
       OriginSlot, Map)
FIELDS(NHUDDMRank, NHUDBase, Origin, Num, SlotRoot)
FIELDS(NHUDRemainPlayer, NHUDBase, hearts, MyteamScore, OtherteamScore)
REGISTER_COMPONENT(NHUDScoreBoard)
REGISTER_COMPONENT(NHUDTabPlayerSlot)
REGISTER_COMPONENT(NHUDTabBoard)
REGISTER_COMPONENT(NHUDDMRank)
REGISTER_COMPONENT(NHUDRemainPlayer)

namespace {

// Null both without a mode and in any mode other than DMGameMode, so callers use the result as a
// yes-or-no test as well as a pointer.
const DMGameMode* Deathmatch() { return dynamic_cast<const DMGameMode*>(hud::Mode()); }

// The living first. The player's own team has its colour, the other one is grey.
void ShowUnits(const std::vector<Ref<Sprite>>& units, int team) {
    constexpr Colour kDead{0.098f, 0.098f, 0.098f, 1}, kOthers{0.392f, 0.396f, 0.392f, 1};
    std::size_t players = 0, living = 0;
    // The mode is used without a null check, so callers must have checked it, as
    // NHUDScoreBoard::OnUpdate does. Empty entries in the dictionary aren't counted.
    for (const auto& [index, player] : hud::Mode()->Get3rdPlayerDictionary())
        if (player && player->team == team) ++players, living += !player->IsDead;
    const Colour& own = team == 0 ? hud::kRedTeam : hud::kBlueTeam;
    // Units stand for numbers, not for particular players. With 5 units, 4 players and 3 living,
    // units 0 to 2 get the team's colour or grey, unit 3 is dark and unit 4 is hidden. Players
    // beyond the number of units aren't shown.
    for (std::size_t i = 0; i < units.size(); ++i) {
        Switch(units[i], i < players);
        hud::Paint(units[i], i >= living ? kDead : team == hud::MyTeam() ? own : kOthers);
    }
}

}  // namespace

// ---- at the top ----

void NHUDScoreBoard::AddPacketListner() {
    AddListner("SYNC_ROUND_START",
               hud::Reads<SYNC_ROUND_START>(this, [this](const SYNC_ROUND_START&) { OnMsgSCRoundStart(); }));
    AddListner("SYNC_ROUND_START_READY",
               hud::Reads<SYNC_ROUND_START_READY>(this, [this](const SYNC_ROUND_START_READY& push) {
                   // The round begins only after the waiting time, so that is part of the end
                   // time: a goal of 120 and a wait of 5 end 125 seconds from now.
                   GameEndTime = hud::Now() + push.goalTime + push.waitingTime;
                   SetGameInfo(push.goalRoundWin, push.goalTime, push.goalKill);
               }));
    AddListner("SYNC_ROUND_TIME", hud::Reads<SYNC_ROUND_TIME>(this, [this](const SYNC_ROUND_TIME& push) {
                   // The message carries the time that is left, so the end is set anew from the
                   // current clock and replaces the earlier estimate.
                   GameEndTime = hud::Now() + push.roundTime;
               }));
}

void NHUDScoreBoard::SetGameInfo(int goalRoundWin, int goalTime, int goalKill) {
    constexpr int kRoundsToWin = 2110102, kKillsToWin = 583;
    // Until this is true again, OnUpdate shows the fixed GoalTime instead of a countdown.
    GameStarted = false;
    // A goal time of 0 or less keeps the previous GoalTime on display.
    if (goalTime > 0) GoalTime = static_cast<float>(goalTime);
    // Selects the text and its number together: these two modes show the rounds needed to win, the
    // others the kills.
    const bool isRounds = hud::IsMode(ModeIndex_Eliminate) || hud::IsMode(ModeIndex_BombMatch);
    hud::WriteID(_goalText, isRounds ? kRoundsToWin : kKillsToWin);
    Write(_goalValueText, std::to_string(isRounds ? goalRoundWin : goalKill));

    constexpr Colour kNobody{0.392f, 0.392f, 0.392f, 0.784f}, kAlone{0.957f, 0.722f, 0.176f, 0.784f};
    const auto rim = [](const Ref<Label>& score, Colour colour) {
        // The team colours bring their own alpha, so it is replaced to give all outlines the same
        // one. The parameter is a copy, and the shared constants stay as they are.
        colour.a = 0.784f;
        if (score) score->outlineColour = colour;
    };
    const bool isRed = hud::MyTeam() == 0, isAlone = Deathmatch();
    // In team modes MyScore holds red's score and EnemyScore blue's, whichever team the player is
    // in. So only the outline tells him which is his: a blue player gets a grey MyScore and a blue
    // EnemyScore.
    rim(MyScore, isAlone ? kAlone : isRed ? hud::kRedTeam : kNobody);
    rim(EnemyScore, isAlone || isRed ? kNobody : hud::kBlueTeam);
}

void NHUDScoreBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode) return;
    if (mode->isGamePlaying || !GameStarted)  // it stands once the match is over
        hud::ShowTime(_gameTimeText, GameStarted ? GameEndTime - hud::Now() : GoalTime);
    if (const auto* alone = Deathmatch()) {
        const auto mine = hud::MyRecord();
        const auto& ranked = alone->GetUserRank();
        Write(MyScore, std::to_string(mine ? mine->replicationData._kill : 0));
        // The leader's kills, which are the player's own if he leads. While nobody is ranked, the
        // label keeps its text.
        if (!ranked.empty() && ranked[0]) Write(EnemyScore, std::to_string(ranked[0]->replicationData._kill));
        return;
    }
    Write(MyScore, std::to_string(mode->RedTeamScore));
    Write(EnemyScore, std::to_string(mode->BlueTeamScore));
    ShowUnits(LeftTeamUnit, 0);
    ShowUnits(RightTeamUnit, 1);
}

// ---- the table ----

void NHUDTabPlayerSlot::UpdateTabUIScore(const Game3rdPlayer& player) {
    const ReplicationData& counts = player.replicationData;
    // Compares addresses, so the caller must pass the record itself; a copy with equal values
    // wouldn't be marked as the player's own.
    const bool mine = hud::MyRecord().Get() == &player;
    Switch(isMe, mine);
    Write(UserName, player.strUserName);
    Write(KDA, Format("{0}/{1}", counts._kill, counts._death));
    Write(Score, std::to_string(counts._score));
    if (Rank) Rank->UpdateUI(player.exp);
}

void NHUDTabBoard::OnInit() {
    Hide();
    const bool isAlone = Deathmatch();
    Switch(DMRoot, isAlone);
    Switch(TMTDRoot, !isAlone);
    // This slot is only the template that Fill copies. Fill switches each copy on or off itself.
    Switch(OriginSlot, false);
    const auto* maps = QivData::GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(Define::QivClient()->QivSceneManager().curMapIndex) : nullptr;
    hud::WriteID(MapNameText, map ? map->NameStringID : -1);
}

void NHUDTabBoard::AddPacketListner() {
    using enum QivInputCommand;
    // The table is open only while the key is held.
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::DOWN, {this, &NHUDTabBoard::Show});
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::UP, {this, &NHUDTabBoard::Hide});
}

// The base class must show UiRoot first, because OnUpdate returns at once while it is off. The
// direct calls fill table and map now, not at their next regular update.
void NHUDTabBoard::Show() {
    NHUDBase::Show();
    OnUpdate();
    if (Map) Map->OnUpdate();
}

void NHUDTabBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !UiRoot || !UiRoot->SwitchedOn()) return;
    if (const auto* alone = Deathmatch()) return Fill(DMSlotPool, DMslotRoot, alone->GetUserRank());
    Fill(RedSlotPool, RedslotRoot, mode->GetUserRank(0));
    Fill(BlueSlotPool, BlueslotRoot, mode->GetUserRank(1));
}

// Slots are reused and never removed: if 6 exist and 4 players are ranked, the last 2 are switched
// off and wait for later players. Each grid needs its own pool, since copies stay in the grid they
// were made for.
void NHUDTabBoard::Fill(Slots& slots, const Ref<Grid>& grid, const Players& ranked) {
    if (!OriginSlot || !grid) return;
    while (slots.size() < ranked.size())
        slots.push_back(Copy(&OriginSlot->Owner(), &grid->Owner())->Get<NHUDTabPlayerSlot>());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < ranked.size() ? ranked[i] : nullptr;
        Switch(slots[i], bool(player));
        if (player) slots[i]->UpdateTabUIScore(*player);
    }
}

// ---- everybody alone ----

void NHUDDMRank::OnInit() {
    constexpr std::size_t kLines = 15;
    Switch(Origin, false);
    if (!Deathmatch() || !Origin || !SlotRoot) return Hide();
    Show();
    while (OnList.size() < kLines) OnList.push_back(Copy(&Origin->Owner(), &SlotRoot->Owner())->Get<Label>());
}

// Who has killed as many shares a rank; his own place counts on.
void NHUDDMRank::OnUpdate() {
    const auto* alone = Deathmatch();
    if (!alone) return;
    constexpr std::size_t kOneColumn = 6;
    const auto& ranked = alone->GetUserRank();
    // Six players still fit into one column; the seventh brings the second.
    if (SlotRoot) SlotRoot->columns = ranked.size() > kOneColumn ? 2 : 1;
    std::size_t rank = 0;
    for (std::size_t i = 0; i < OnList.size(); ++i) {
        const auto player = i < ranked.size() ? ranked[i] : nullptr;
        Switch(OnList[i], bool(player));
        if (!player) continue;
        // Compares only with the player just before, so the list must be sorted by kills. Kills of
        // 9, 7, 7 and 4 give the ranks 1, 2, 2 and 4. Testing i == 0 first keeps the index from
        // going below zero.
        if (i == 0 || !ranked[i - 1] || ranked[i - 1]->replicationData._kill != player->replicationData._kill)
            rank = i + 1;
        const bool mine = player == hud::MyRecord();
        Write(OnList[i], Format("{0}  {1}", static_cast<int>(rank), player->strUserName));
        hud::Paint(OnList[i], mine ? hud::kOwn : hud::kWhite);
        // In that example the third player reads rank 2 in his line, but 3 here.
        if (mine) Write(Num, std::to_string(i + 1));
    }
}

// ---- who is left ----

void NHUDRemainPlayer::ShowHeart(int team) {
    // The index of a heart is its team's number, so at most one is on. A number without a heart
    // switches all off.
    for (std::size_t i = 0; i < hearts.size(); ++i) Switch(hearts[i], static_cast<int>(i) == team);
}

void NHUDRemainPlayer::SetTeam() {
    if (const auto mine = hud::MyRecord()) ShowHeart(mine->team);
}

void NHUDRemainPlayer::SetTeamRemain(int red, int blue) {
    // Turns red and blue into own and other. With 3 red and 5 blue left, a blue player sees 5 as
    // his own. Any team but 0 counts as blue.
    const bool isRed = hud::MyTeam() == 0;
    Write(MyteamScore, std::to_string(isRed ? red : blue));
    Write(OtherteamScore, std::to_string(isRed ? blue : red));
}

void NHUDRemainPlayer::AddPacketListner() {
    AddListner("SYNC_ENTER_MY_INFO",
               hud::Reads<SYNC_ENTER_MY_INFO>(this, [this](const SYNC_ENTER_MY_INFO& push) {
                   // The team comes from the message, not from the player's record as in SetTeam.
                   // Other players' messages and a move to the observers leave the heart as it is.
                   if (hud::IsMe(push.charIndex) && push.team != Game3rdPlayer::OBSERVER_TEAM)
                       ShowHeart(push.team);
               }));
}
