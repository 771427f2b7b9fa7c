#include "client/hud/nhud_tab_board.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/rank_ui.h"
#include "client/data/tables/game_data.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_score_board.h"
#include "client/match/qiv_scene_manager.h"
#include "client/match/team_modes.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/grid.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDTabPlayerSlot, void, UserName, KDA, Score, isMe, Rank)
FIELDS(NHUDTabBoard, NHUDWindow, TMTDRoot, DMRoot, RedslotRoot, BlueslotRoot, DMslotRoot, MapNameText,
       OriginSlot, Map)
FIELDS(NHUDDMRank, NHUDBase, Origin, Num, SlotRoot)
REGISTER_COMPONENT(NHUDTabPlayerSlot)
REGISTER_COMPONENT(NHUDTabBoard)
REGISTER_COMPONENT(NHUDDMRank)

// ---- the list of all players ----

// Shows the player's name, kills and deaths, score and rank in the row.
void NHUDTabPlayerSlot::UpdateTabUIScore(const Game3rdPlayer& player) {
    const ReplicationData& state = player.replicationData;
    const bool isLocalPlayer = hud::MyCharacter().Get() == &player;
    SetActive(isMe, isLocalPlayer);
    SetText(UserName, player.strUserName);
    SetText(KDA, Format("{0}/{1}", state._kill, state._death));
    SetText(Score, Format("{0:N0}", state._score));
    if (Rank) Rank->UpdateUI(player.exp);
}

// Prepares the list of all players for the mode and the map. A deathmatch has one ranking (DMRoot), all other
// modes have one for each team (TMTDRoot).
void NHUDTabBoard::OnInit() {
    Hide();
    const bool isDeathmatch = hud::IsDeathmatch();
    SetActive(DMRoot, isDeathmatch);
    SetActive(TMTDRoot, !isDeathmatch);
    SetActive(OriginSlot, false);  // the row that FillList copies
    const auto* maps = QivData::GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(Define::QivClient()->QivSceneManager().curMapIndex) : nullptr;
    hud::SetStringID(MapNameText, map ? map->NameStringID : -1);
}

void NHUDTabBoard::AddPacketListner() {
    using enum QivInputCommand;
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::DOWN, {this, &NHUDTabBoard::ShowOnKeyPress});
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::UP, {this, &NHUDTabBoard::Hide});
}

void NHUDTabBoard::Show() {
    NHUDWindow::Show();
    OnUpdate();
    if (Map) Map->OnUpdate();
}

void NHUDTabBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !IsShown()) return;
    if (const auto* deathmatch = hud::DeathmatchMode())
        return FillList(DMSlotPool, DMslotRoot, deathmatch->GetUserRank());
    FillList(RedSlotPool, RedslotRoot, mode->GetUserRank(hud::kRedTeam));
    FillList(BlueSlotPool, BlueslotRoot, mode->GetUserRank(hud::kBlueTeam));
}

// Shows these players in a list, and creates the rows that the list lacks.
void NHUDTabBoard::FillList(Slots& slots, const Ref<Grid>& grid, const Players& ranking) {
    if (!OriginSlot || !grid) return;
    while (slots.size() < ranking.size())
        slots.push_back(Copy(&OriginSlot->Owner(), &grid->Owner())->Get<NHUDTabPlayerSlot>());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < ranking.size() ? ranking[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (player) slots[i]->UpdateTabUIScore(*player);
    }
}

// ---- the ranking of a deathmatch ----

void NHUDDMRank::OnInit() {
    constexpr std::size_t kMaxPlayers = 15;
    SetActive(Origin, false);
    if (!hud::IsDeathmatch() || !Origin || !SlotRoot) return Hide();
    Show();
    while (OnList.size() < kMaxPlayers)
        OnList.push_back(Copy(&Origin->Owner(), &SlotRoot->Owner())->Get<Label>());
}

namespace {

// Returns the player's rank as in the results after the match, where other scores break a tie of kills.
std::ptrdiff_t RankInResults(const std::vector<Ref<Game3rdPlayer>>& players,
                             const Ref<Game3rdPlayer>& player) {
    const auto isBetter = [&](const auto& other) { return GameMode::SortUserScore(other, player); };
    return 1 + std::ranges::count_if(players, isBetter);
}

// Shows a player's rank, name and kills in a line of the ranking. The line of the local player is
// highlighted.
void ShowRankedPlayer(const Ref<Label>& line, int rank, const Game3rdPlayer& player, bool isLocalPlayer) {
    SetText(line, Format("{0}  {1}", rank, player.strUserName));
    if (const auto killsObject = line->Owner().Child("kills"))
        SetText(killsObject->Get<Label>(), std::to_string(player.replicationData._kill));
    hud::SetColour(line, isLocalPlayer ? hud::kHighlight : hud::kWhite);
}

}  // namespace

void NHUDDMRank::OnUpdate() {
    const auto* deathmatch = hud::DeathmatchMode();
    if (!deathmatch) return;
    const auto& playersByRank = deathmatch->GetUserRank();
    ShowRanking(playersByRank);
    ShowOwnRank(playersByRank);
}

// Returns the rank of the player at this index. Players with equal kills share a rank.
static int SharedRank(const std::vector<Ref<Game3rdPlayer>>& ranking, std::size_t index) {
    const auto kills = [&](std::size_t i) { return ranking[i]->replicationData._kill; };
    while (index > 0 && ranking[index - 1] && kills(index - 1) == kills(index)) --index;
    return static_cast<int>(index) + 1;
}

// Shows a line for each player, the best first.
void NHUDDMRank::ShowRanking(const std::vector<Ref<Game3rdPlayer>>& ranking) {
    constexpr std::size_t kLinesOfOneColumn = 6;
    if (SlotRoot) SlotRoot->columns = ranking.size() > kLinesOfOneColumn ? 2 : 1;
    for (std::size_t i = 0; i < OnList.size(); ++i) {
        const auto player = i < ranking.size() ? ranking[i] : nullptr;
        SetActive(OnList[i], bool(player));
        if (!player) continue;
        const bool isLocalPlayer = player == hud::MyCharacter();
        ShowRankedPlayer(OnList[i], SharedRank(ranking, i), *player, isLocalPlayer);
    }
}

// Shows the rank that the local player would have in the results after the match.
void NHUDDMRank::ShowOwnRank(const std::vector<Ref<Game3rdPlayer>>& ranking) {
    const auto& ownRankLabel = Num;
    const auto myCharacter = hud::MyCharacter();
    const bool isRanked = myCharacter && std::ranges::find(ranking, myCharacter) != ranking.end();
    if (isRanked) SetText(ownRankLabel, std::to_string(RankInResults(ranking, myCharacter)));
}
