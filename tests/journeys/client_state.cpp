/*
 * Turns the client's singletons, its current room and its match into text with a fixed layout, so
 * that states can be compared as strings. Account data comes from small helpers whose parts
 * DescribeAccount joins; DescribeRoom fills a RoomSimpleInfo and passes it to SummariseRoom, so
 * its first line has the same form as any other room summary. Items, friends and the players in a
 * room are put in order first, because the order in which the client holds them must not count as
 * a difference. The functions keep no state of their own and read whatever the client holds at
 * that moment.
 */
#include "tests/journeys/client_state.h"

#include <algorithm>
#include <set>
#include <vector>

#include "client/items/events/mission_ui.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/protocol/room_info.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/social/buddy/buddy_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "client/world/map/breakables.h"
#include "engine/core/text.h"
#include "tools/visible_widgets.h"

using namespace engine;
using QivServerCommon::LobbyProtocol::RoomSimpleInfo;

namespace {

std::string DescribeItems() {
    const ItemManager& manager = ItemManager::Instance();
    std::vector<std::string> items;
    for (const auto& item : manager.All())
        if (item->ItemCount > 0)  // the others are placeholders for items that the player may get
            items.push_back(std::to_string(item->itemID) + " x" + std::to_string(item->ItemCount));
    // Sorted as text, so "10 x1" comes before "9 x1"; it only has to be the same order each time.
    // The equipped items below keep the manager's order, so a different order there is a
    // difference.
    std::ranges::sort(items);
    std::string text;
    for (const auto& item : items) text += "\n  " + item;
    text += "\n  equipped:";
    for (const int item : manager.GetAllEqupItemIDs()) text += " " + std::to_string(item);
    return text;
}

// Each mission reads id:progress/state. " 12:3/1" is mission 12 with progress 3 in state 1; the
// last number is not a goal.
std::string DescribeMissions() {
    std::string text = "\n  missions:";
    for (const auto type : {MissionUI::Daily, MissionUI::Weekly, MissionUI::Special})
        for (const auto& mission : MissionUI::DisplayedMissions(type)) {
            const int progress = mission->_data.V;
            text += Format(" {0}:{1}/{2}", mission->_id, progress, int{mission->_state});
        }
    return text;
}

std::string DescribeFriends() {
    std::string text;
    for (const auto state :
         {eBuddyState::Friend, eBuddyState::Temp, eBuddyState::Request, eBuddyState::BlockList}) {
        // The set sorts the names and drops repeated ones within a state. A name in two lists
        // still gets a line for each.
        std::set<std::string> names;
        for (const auto& buddy : Buddy_Interwork::GetList(state).list()) names.insert(buddy.NN);
        for (const auto& name : names) text += Format("\n  friend {0}, state {1}", name, int(state));
    }
    return text;
}

// Everybody gets the line with the score; the dead and the observers get no more than that. Name,
// index and team start each line, so that a line can be understood and compared by itself.
std::string DescribePlayer(int index, const Game3rdPlayer& player) {
    const auto& statistics = player.replicationData;
    const std::string name = Format("{0} {1} in team {2}", index, player.strUserName, player.team);
    std::string text = Format("{0}: {1} {2} {3} {4}\n", name, statistics._kill, statistics._death,
                              statistics._assist, statistics._score);
    if (player.IsDead || player.team == Game3rdPlayer::OBSERVER_TEAM) return text;
    const glm::vec3 position = player.GetPos();
    text += Format("{0}: health {1}, weapon {2}, pose {3}\n", name, statistics._hp, player.curWeaponItemID,
                   int(player.PoseState));
    // The height is left out, and one decimal is kept: 12.31 and 12.34 both read 12.3, but 12.34
    // and 12.36 differ.
    text += Format("{0}: at {1:F1} {2:F1}\n", name, position.x, position.z);
    return text;
}

}  // namespace

std::string DescribeAccount() {
    const MyInfo& player = MyInfo::Instance();
    const MyClanInfo& clan = MyClanInfo::Instance();
    return player.NickName + ", " + std::to_string(player.CurExp) + DescribeItems() + DescribeMissions() +
           DescribeFriends() +
           Format("\n  clan '{0}' of {1}, state {2}, grade {3}", clan.ClanName, clan.MasterName,
                  int(clan.State), int(clan.Grade));
}

// The password and watching fields are reduced to yes or no, so different values other than zero
// read the same.
std::string SummariseRoom(const RoomSimpleInfo& room) {
    return Format("{0} {1}: mode {2} on map {3}, {4} play and {5} watch, locked: {6}, watching: {7}", room.RN,
                  room.RT, room.Mode, room.Map, room.MC, room.OC, room.HasPW != 0, room.AO != 0);
}

std::string DescribeRoom() {
    constexpr int kObservers = 2;  // the number of their team in a room
    const auto& room = GameRoom::currentRoomInfo();
    const bool isInRoom = tools::FindVisible("gameroom_new") && room.RN > 0;  // not in the room for training
    // While a match runs, the servers reserve places in its room for players whom this one doesn't see.
    if (!isInRoom || room.S == eRoom_Playing) return "";
    auto players = GameRoom::sData().ToArrayValue();
    std::ranges::sort(players, {}, &GameRoom::User::NN);
    // Set takes over the room's data, then both counts are replaced by counts from the player
    // list, so that they agree with the lines below. Of five players with two in team 2, OC
    // becomes 2 and MC 3. OC has to be set first, as MC is computed from it.
    RoomSimpleInfo summary;
    summary.Set(room);
    summary.OC = static_cast<int>(std::ranges::count(players, kObservers, &GameRoom::User::TI));
    summary.MC = static_cast<int>(players.size()) - summary.OC;
    std::string text = SummariseRoom(summary);
    text += Format("\n  {0}, late: {1}, password '{2}'", ToJson(room.RO), int{room.AI}, room.PW);
    for (const auto& player : players)
        text += Format("\n  {0} in team {1}, place {2}{3}, experience {4}, dressed {5}", player.NN,
                       int{player.TI}, player.SI, player.RM ? ", the owner" : "", player.TE, int{player.VIP});
    if (!GameRoom::me()) text += "\n  without this player";
    return text;
}

std::string DescribeMatch() {
    const GameMode* const match = GameModeAdapter::Instance().GameMode();
    const bool isAgainstBots = GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo;
    // The pointer is tested first, as a match object may be absent; one that exists still doesn't
    // count until the screen shows it.
    if (!match || !IsInMatch() || isAgainstBots) return "";
    std::string text =
        Format("phase {0}, {1} to {2}\n", int(match->phase), match->RedTeamScore, match->BlueTeamScore);
    for (const auto& [index, player] : match->Get3rdPlayerDictionary())
        text += DescribePlayer(index, *player);
    constexpr int kMaxBreakables = 60;  // no map has more of them
    // Only intact objects get a line, so a broken one and an id that the map doesn't have look
    // alike.
    for (int id = 0; id < kMaxBreakables; ++id)
        if (QivBreakableObject::FindIntact(id)) text += Format("object {0} is intact\n", id);
    if (const auto* bomb = BombGameMode::Current())
        text += Format("bomb: carried by {0}, on the ground: {1}, planted at site {2}\n",
                       bomb->c4HavePlayerIndex, bomb->DroppedC4ActiveSelf(), int(bomb->_curBombSite));
    return text;
}

// Goes by the screen alone; either widget is enough.
bool IsInMatch() { return tools::FindVisible("weapons/slot0") || tools::FindVisible("watching/all"); }
