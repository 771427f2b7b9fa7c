// Messages of the buddy hub, which keeps the players' lists of friends.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::BuddyProtocol {

using namespace BaseProtocol;

// What one player is to another. Only one of these holds at a time.
enum class eBuddyState : std::uint8_t {
    None,
    Friend,
    Temp,       // has played with the player lately
    Recommend,  // suggested by the server
    Request,    // wants to become a friend
    BlockList
};

// What a friend is doing.
enum class eUserState : std::uint8_t { LogOut, Lobby, Waiting /*in a room*/, Playing };

// The client enters the buddy server.
struct REQ_LOGIN : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_LOGIN)
};

struct ANS_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOGIN)
};

// A player in one of the lists of friends.
struct QivBuddyInfo {
    std::string UKey;                    // the player's key
    std::string NN;                      // nickname
    eBuddyState BS = eBuddyState::None;  // in which list the player stands
    eUserState US = eUserState::LogOut;  // what the player is doing
    int E = 0;                           // level
    std::string LS;                      // unused
    HAS_FIELDS(QivBuddyInfo)
};

// The client asks for all lists of friends.
struct REQ_BUDDY_LIST : REQ_BASE {
    HAS_FIELDS(REQ_BUDDY_LIST)
};

struct ANS_BUDDY_LIST : ANS_BASE {
    std::vector<QivBuddyInfo> bi;  // the players in all lists
    HAS_FIELDS(ANS_BUDDY_LIST)
};

// The player asks another player to become a friend.
struct REQ_REQUEST_BUDDY : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_REQUEST_BUDDY)
};

struct ANS_REQUEST_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_REQUEST_BUDDY)
};

// The player accepts or declines another player's friend request.
struct REQ_PROCESS_BUDDY_REQUEST : REQ_BASE {
    std::string NN;      // nickname
    std::uint8_t R = 0;  // 1 to accept, 0 to decline
    HAS_FIELDS(REQ_PROCESS_BUDDY_REQUEST)
};

struct ANS_PROCESS_BUDDY_REQUEST : ANS_BASE {
    HAS_FIELDS(ANS_PROCESS_BUDDY_REQUEST)
};

// The player blocks another player.
struct REQ_REGISTER_BLOCKLIST : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_REGISTER_BLOCKLIST)
};

struct ANS_REGISTER_BLOCKLIST : ANS_BASE {
    HAS_FIELDS(ANS_REGISTER_BLOCKLIST)
};

// The player searches for another player.
struct REQ_FIND_BUDDY : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_FIND_BUDDY)
};

struct ANS_FIND_BUDDY : ANS_BASE {
    QivBuddyInfo bi;  // the player
    HAS_FIELDS(ANS_FIND_BUDDY)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_INVITE_GAME : UPDATE_BASE {
    std::string inn;
    HAS_FIELDS(UPDATE_INVITE_GAME)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_INVITE_GAME : SYNC_BASE {
    std::string inn;
    int eMI = 0, MI = 0;
    HAS_FIELDS(SYNC_INVITE_GAME)
};

// The player removes another player from the lists.
struct REQ_DELETE_BUDDY : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_DELETE_BUDDY)
};

struct ANS_DELETE_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_DELETE_BUDDY)
};

// A friend's state has changed, for example from the lobby to a match.
struct SYNC_CHANGE_USER_STATE : SYNC_BASE {
    std::string NN;                      // nickname
    eUserState US = eUserState::LogOut;  // what the friend is doing
    HAS_FIELDS(SYNC_CHANGE_USER_STATE)
};

// The player asks all recommended players to become friends.
struct REQ_INVITE_ALL_RECOMMEND_BUDDY : REQ_BASE {
    HAS_FIELDS(REQ_INVITE_ALL_RECOMMEND_BUDDY)
};

struct ANS_INVITE_ALL_RECOMMEND_BUDDY : ANS_BASE {
    std::vector<std::string> isn;  // nicknames of the players who were asked
    HAS_FIELDS(ANS_INVITE_ALL_RECOMMEND_BUDDY)
};

// The client asks for another player's profile.
struct REQ_BUDDY_PROFILE_INFO : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_BUDDY_PROFILE_INFO)
};

struct ANS_BUDDY_PROFILE_INFO : ANS_BASE {
    USER_PROFILE userlog;
    HAS_FIELDS(ANS_BUDDY_PROFILE_INFO)
};

// The list of recent fellow players is empty now.
struct SYNC_DELETE_ALL_TEMP_BUDDY {
    HAS_FIELDS(SYNC_DELETE_ALL_TEMP_BUDDY)
};

// A player wants to become a friend.
struct SYNC_NEW_REQUEST_BUDDY {
    QivBuddyInfo bi;  // the player
    HAS_FIELDS(SYNC_NEW_REQUEST_BUDDY)
};

// The client asks for other recommended players.
struct REQ_REFRESH_RECOMMEND_FRIEND : REQ_BASE {
    HAS_FIELDS(REQ_REFRESH_RECOMMEND_FRIEND)
};

struct ANS_REFRESH_RECOMMEND_FRIEND : ANS_BASE {
    std::vector<QivBuddyInfo> bi;  // the players
    HAS_FIELDS(ANS_REFRESH_RECOMMEND_FRIEND)
};

}  // namespace QivServerCommon::BuddyProtocol
