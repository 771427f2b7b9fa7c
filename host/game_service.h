// The game hub: rooms, the countdown before a match, and joining a running one. Messages about a running
// match are passed on to it.
#pragma once

#include <map>
#include <set>
#include <tuple>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/room_protocol.h"
#include "host/match/messages.h"
#include "host/methods.h"
#include "host/room.h"
#include "host/server_context.h"

namespace host {

struct Bonus;
struct Fighter;
class Match;

namespace lobby = QivServerCommon::LobbyProtocol;

class GameService {
public:
    GameService(ServerContext& server, Methods& methods);

private:
    // ---- messages: finding, creating and leaving rooms ----
    lobby::ANS_ROOM_LIST ListRooms(Player& player, const lobby::REQ_ROOM_LIST& request);
    lobby::ANS_MAKE_ROOM CreateRoom(Player& player, const lobby::REQ_MAKE_ROOM& request);
    lobby::ANS_JOIN_ROOM JoinRoom(Player& player, const lobby::REQ_JOIN_ROOM& request);
    lobby::ANS_QUICK_JOIN QuickJoin(Player& player, const lobby::REQ_QUICK_JOIN& request);
    void LeaveRoom(Player& player, const lobby::UPDATE_LEAVE_WAITING_ROOM& report);

    // ---- messages: the room's rules and teams ----
    lobby::ANS_CHANGE_WAITING_ROOM_INFO ChangeRules(Player& player,
                                                    const lobby::REQ_CHANGE_WAITING_ROOM_INFO& request);
    lobby::ANS_CHANGE_WAITING_ROOM_PASSWORD ChangeRoomPassword(
        Player& player, const lobby::REQ_CHANGE_WAITING_ROOM_PASSWORD& request);
    lobby::ANS_CHANGE_ROOM_ALLOW_TYPE ChangeRoomPermission(Player& player,
                                                           const lobby::REQ_CHANGE_ROOM_ALLOW_TYPE& request);
    void ChangeTeam(Player& player, const lobby::UPDATE_CHANGE_TEAM& report);
    void BroadcastVipState(Player& player, const lobby::UPDATE_ROOM_USER_VIP_STATE& report);

    // ---- messages: the countdown before a match ----
    void StartCountdown(Player& player, const lobby::UPDATE_GAME_START_COUNT& report);
    void CancelCountdown(Player& player, const lobby::UPDATE_GAME_START_CANCEL& report);
    void FinishCountdown(Player& player, const lobby::UPDATE_GAME_START& report);
    game::ANS_LOGIN LogIn(Player& player, const game::REQ_LOGIN& request);

    // ---- messages: matches ----
    game::ANS_TRAINING_GAME_END EndTraining(Player& player, const game::REQ_TRAINING_GAME_END& request);
    game::ANS_INTRUSION_START StartLateJoin(Player& player, const game::REQ_INTRUSION_START& request);
    game::ANS_INTRUSION_LOADING_END FinishLateJoin(Player& player,
                                                   const game::REQ_INTRUSION_LOADING_END& request);
    game::ANS_USE_SUPPLY_ITEM UseSupplyItem(Player& player, const game::REQ_USE_SUPPLY_ITEM& request);
    void EnterMatch(Player& player, const game::UPDATE_ENTER_WORLD& report);
    void LeaveMatch(Player& player, const game::UPDATE_EXIT_WORLD& report);

    // Registers member functions of Match, or of a game mode, as handlers of messages.
    template <class... Handlers>
    void AddMatchHandlers(Methods& methods, Handlers... handlers);
    template <class Answer, class Mode, class Message>
    void AddMatchHandler(Methods& methods, Answer (Mode::*handler)(Fighter&, const Message&));

    // ---- rooms ----
    Room& RoomOf(const Player& player, int number) const;              // throws if he isn't in that room
    Room& RequireRoomAsOwner(const Player& player, int number) const;  // throws if he can't change its rules
    Room& EnterRoom(Player& player, Room& room);
    void RemoveFromRoom(Player& player, bool hasLostConnection = false);
    void LeaveOtherRoomsAndMatches(Player& player, const Room* newRoom = nullptr);
    static void CountUnsuccessfulWait(const Player& player, Room& room, double timeInRoom);
    void RemoveRoomUnlessPlayersCanReturn(Room& room);
    int FreeRoomNumber() const;  // throws if there are too many rooms
    void LockOutForLeaving(const Player& player, Room& room);
    bool IsLockedOutForLeaving(const Player& player, const Room& room) const;
    void CheckCanEnter(const Player& player, const Room& room, bool isRejoining, const std::string& password);
    void CheckCanJoinAsNewcomer(const Player& player, const Room& room, const std::string& password);
    void CheckRoomPassword(const Player& player, const Room& room, const std::string& password);
    bool AllowsLateJoin(const Room& room) const;
    void CheckLateJoin(const Player& player, const Room& room) const;
    static void SetMode(lobby::QivRoomInfo& info, int mode);
    void SetModeAndDefaultRules(lobby::QivRoomInfo& info, int mode) const;
    void SetObserversAllowed(Room& room, bool isAllowed) const;  // throws if that isn't possible
    void SetLateJoinAllowed(Room& room, bool isAllowed) const;   // throws if that isn't possible
    bool AreRulesValid(const lobby::REQ_CHANGE_WAITING_ROOM_INFO& request) const;
    bool CanBeObserved(int modeIndex) const;
    bool AllowsObservers(const Room& room) const;
    void RequireModeFitsPlayers(const Room& room, int newMode) const;
    void UpdateObserverPermission(Room& room) const;
    static void DistributeTeams(Room& room);
    void SetRulesOfLastMatch(const Player& player, lobby::QivRoomInfo& info) const;

    // ---- quick join ----
    void ExtendDeadlines(Player& player, Room* roomToRejoin);
    lobby::RoomSimpleInfo MakeRoomListEntry(const Player& player, Room& room, bool hasReservedSeat) const;
    bool IsOpenForQuickJoin(const Player& player, const Room& room) const;
    // Whether the player has never left the room, whether its owner is online, whether friends or members of
    // the player's party are in it, and the number of players.
    using QuickJoinRating = std::tuple<bool, bool, bool, int>;
    QuickJoinRating RateForQuickJoin(const Player& player, const Room& room,
                                     const std::set<std::int64_t>& friends) const;
    std::set<std::int64_t> FriendsOf(const Player& player) const;
    Room* FindRoomForQuickJoin(const Player& player);
    double StartOrContinueSearch(Player& player);
    bool IsAnyoneElseSearching(const Player& player) const;
    bool IsAnyoneElseWaitingInTraining(const Player& player) const;
    void StartWaitInTraining(Player& player);
    void EnterRoomWithOthers(Player& player, Room& room);
    void FindOthersToPlayWith(Player& player);
    void StopWaitingForOthers(Player& player);
    void CreateRoomForParty(Player& player);
    void CreateRoomForStrangers(Player& player);
    void RememberParty(Player& player, const Room& room) const;
    bool AreInSameParty(const Player& player, const Player& other) const;
    bool IsPartyInLobby(const Player& player) const;

    // ---- matches ----
    static void BroadcastLateJoin(const Player& player, const Room& room);
    void StopCountdown(Room& room, int reason);
    void StartMatch(Room& room);
    void CloseRoom(Room& room);                // after its match
    Room* RoomToRejoin(const Player& player);  // after a disconnect; null if there is none
    void DeclineRejoiningMatches(Player& player, const Room* except = nullptr);
    bool TryUseSupply(Player& player, int balanceIndex, int effect, int targetIndex);
    const QivData::ConsumableInfo::Info* FindSupply(int balanceIndex) const;
    std::int64_t LimitTrainingTime(const Player& player, std::int64_t reportedTime) const;
    int MaxTrainingKills(std::int64_t duration) const;
    struct TrainingReward {
        int experience = 0, gold = 0;
    };
    static TrainingReward RewardForTraining(std::int64_t duration, int kills, const Bonus& bonus);
    void GiveTrainingReward(Player& player, const TrainingReward& reward);

    ServerContext& server_;
    std::map<int, Room> rooms_;  // by number
    int lastMatchId_ = 0;        // see Room::matchId
    // Players whose quick join searches for others. Each has the time when the search ends, on the timers'
    // clock.
    std::map<const Player*, double> quickJoinDeadlines_;
    // Players whose quick join has found nobody, and who train against bots. Each has the time until which he
    // still waits for others, on the timers' clock.
    std::map<Player*, double> trainingWaitDeadlines_;
};

}  // namespace host
