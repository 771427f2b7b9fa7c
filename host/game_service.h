// Rooms: who waits with whom, for which match, and the start of it. A match's messages pass through here.
#pragma once

#include <map>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/room_protocol.h"
#include "host/match/messages.h"
#include "host/methods.h"
#include "host/realm.h"
#include "host/room.h"

namespace host {

struct Fighter;

namespace lobby = QivServerCommon::LobbyProtocol;

class GameService {
public:
    GameService(Realm& realm, Methods& methods);

private:
    // ---- finding, making and leaving rooms ----
    lobby::ANS_ROOM_LIST List(Player& player, const lobby::REQ_ROOM_LIST& asked);
    lobby::ANS_MAKE_ROOM Make(Player& player, const lobby::REQ_MAKE_ROOM& asked);
    lobby::ANS_JOIN_ROOM Join(Player& player, const lobby::REQ_JOIN_ROOM& asked);
    lobby::ANS_QUICK_JOIN QuickJoin(Player& player, const lobby::REQ_QUICK_JOIN& asked);
    void Leave(Player& player, const lobby::UPDATE_LEAVE_WAITING_ROOM& notice);

    // ---- the room's rules ----
    lobby::ANS_CHANGE_WAITING_ROOM_INFO Change(Player& player,
                                               const lobby::REQ_CHANGE_WAITING_ROOM_INFO& asked);
    lobby::ANS_CHANGE_WAITING_ROOM_PASSWORD Lock(Player& player,
                                                 const lobby::REQ_CHANGE_WAITING_ROOM_PASSWORD& asked);
    lobby::ANS_CHANGE_ROOM_ALLOW_TYPE Allow(Player& player, const lobby::REQ_CHANGE_ROOM_ALLOW_TYPE& asked);
    void ChangeTeam(Player& player, const lobby::UPDATE_CHANGE_TEAM& notice);
    void ShowDress(Player& player, const lobby::UPDATE_ROOM_USER_VIP_STATE& notice);

    // ---- the count before a match ----
    void StartCount(Player& player, const lobby::UPDATE_GAME_START_COUNT& notice);
    void CancelCount(Player& player, const lobby::UPDATE_GAME_START_CANCEL& notice);
    void EndCount(Player& player, const lobby::UPDATE_GAME_START& notice);
    game::ANS_LOGIN LogIn(Player& player, const game::REQ_LOGIN& asked);

    // ---- matches ----
    game::ANS_TRAINING_GAME_END EndTraining(Player& player, const game::REQ_TRAINING_GAME_END& asked);
    game::ANS_INTRUSION_START StartLate(Player& player, const game::REQ_INTRUSION_START& asked);
    game::ANS_INTRUSION_LOADING_END ComeLate(Player& player, const game::REQ_INTRUSION_LOADING_END& asked);
    game::ANS_USE_SUPPLY_ITEM UseSupply(Player& player, const game::REQ_USE_SUPPLY_ITEM& asked);
    void EnterMatch(Player& player, const game::UPDATE_ENTER_WORLD& notice);
    void LeaveMatch(Player& player, const game::UPDATE_EXIT_WORLD& notice);
    template <class... Handlers>
    void AddMatch(Methods& methods, Handlers... handlers);
    template <class Answer, class Kind, class Message>
    void AddToMatch(Methods& methods, Answer (Kind::*handler)(Fighter&, const Message&));

    bool StaysOut(const Player& player, const Room& room) const;
    bool IsOpenTo(const Player& player, const Room& room) const;
    void CheckPassword(const Player& player, const Room& room, const std::string& password);
    Room& Enter(Player& player, Room& room);
    void Remove(Player& player, bool mayReturn = false);
    bool IsWith(const Player& player, const Player& other) const;
    Room* RoomToReturnTo(const Player& player);
    Room* BestRoomFor(const Player& player);
    void ForgetMatches(Player& player, const Room* except = nullptr);
    Room& OwnRoom(const Player& player, int number) const;
    Room& Mastered(const Player& player, int number) const;
    void StopCount(Room& room, int reason);
    void Start(Room& room);
    void End(Room& room);
    void CheckLateJoin(const Player& player, const Room& room) const;
    void Remember(Player& player, const Room& room) const;
    void SetMode(lobby::QivRoomInfo& info, int mode) const;
    void SetGame(lobby::QivRoomInfo& info, const Player::Game& game) const;

    Realm& realm_;
    std::map<int, Room> rooms_;  // by number
    int companies_ = 0;
    std::map<const Player*, double> searching_;  // for a quick match, until then
    std::map<Player*, double> warmingUp_;        // found nobody; until then he comes to whoever searches next
};

}  // namespace host
