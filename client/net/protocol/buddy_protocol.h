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

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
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

    const std::string& PlayerKey() const { return UKey; }
    const std::string& Nickname() const { return NN; }
    eBuddyState List() const { return BS; }
    eUserState OnlineState() const { return US; }
    int Level() const { return E; }

    void SetPlayerKey(std::string key) { UKey = std::move(key); }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetList(eBuddyState list) { BS = list; }
    void SetOnlineState(eUserState state) { US = state; }
    void SetLevel(int level) { E = level; }
};

// The client asks for all lists of friends.
struct REQ_BUDDY_LIST : REQ_BASE {
    HAS_FIELDS(REQ_BUDDY_LIST)
};

struct ANS_BUDDY_LIST : ANS_BASE {
    std::vector<QivBuddyInfo> bi;  // the players in all lists
    HAS_FIELDS(ANS_BUDDY_LIST)

    const std::vector<QivBuddyInfo>& Players() const { return bi; }
    void SetPlayers(std::vector<QivBuddyInfo> players) { bi = std::move(players); }
};

// The player asks another player to become a friend.
struct REQ_REQUEST_BUDDY : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_REQUEST_BUDDY)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_REQUEST_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_REQUEST_BUDDY)
};

// The player accepts or declines another player's friend request.
struct REQ_PROCESS_BUDDY_REQUEST : REQ_BASE {
    std::string NN;      // nickname
    std::uint8_t R = 0;  // 1 to accept, 0 to decline
    HAS_FIELDS(REQ_PROCESS_BUDDY_REQUEST)

    const std::string& Nickname() const { return NN; }
    bool IsAccepted() const { return R != 0; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetAccepted(bool isAccepted) { R = isAccepted; }
};

struct ANS_PROCESS_BUDDY_REQUEST : ANS_BASE {
    HAS_FIELDS(ANS_PROCESS_BUDDY_REQUEST)
};

// The player blocks another player.
struct REQ_REGISTER_BLOCKLIST : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_REGISTER_BLOCKLIST)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_REGISTER_BLOCKLIST : ANS_BASE {
    HAS_FIELDS(ANS_REGISTER_BLOCKLIST)
};

// The player searches for another player.
struct REQ_FIND_BUDDY : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_FIND_BUDDY)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_FIND_BUDDY : ANS_BASE {
    QivBuddyInfo bi;  // the player
    HAS_FIELDS(ANS_FIND_BUDDY)

    const QivBuddyInfo& Player() const { return bi; }
    void SetPlayer(QivBuddyInfo player) { bi = std::move(player); }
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

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_DELETE_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_DELETE_BUDDY)
};

// A friend's state has changed, for example from the lobby to a match.
struct SYNC_CHANGE_USER_STATE : SYNC_BASE {
    std::string NN;                      // nickname
    eUserState US = eUserState::LogOut;  // what the friend is doing
    HAS_FIELDS(SYNC_CHANGE_USER_STATE)

    const std::string& Nickname() const { return NN; }
    eUserState OnlineState() const { return US; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetOnlineState(eUserState state) { US = state; }
};

// The player asks all recommended players to become friends.
struct REQ_INVITE_ALL_RECOMMEND_BUDDY : REQ_BASE {
    HAS_FIELDS(REQ_INVITE_ALL_RECOMMEND_BUDDY)
};

struct ANS_INVITE_ALL_RECOMMEND_BUDDY : ANS_BASE {
    std::vector<std::string> isn;  // nicknames of the players who were asked
    HAS_FIELDS(ANS_INVITE_ALL_RECOMMEND_BUDDY)

    const std::vector<std::string>& InvitedNames() const { return isn; }
    void AddInvitedName(const std::string& nickname) { isn.push_back(nickname); }
};

// The client asks for another player's profile.
struct REQ_BUDDY_PROFILE_INFO : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_BUDDY_PROFILE_INFO)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_BUDDY_PROFILE_INFO : ANS_BASE {
    USER_PROFILE userlog;
    HAS_FIELDS(ANS_BUDDY_PROFILE_INFO)

    const USER_PROFILE& Profile() const { return userlog; }
    void SetProfile(USER_PROFILE profile) { userlog = std::move(profile); }
};

// The list of recent fellow players is empty now.
struct SYNC_DELETE_ALL_TEMP_BUDDY {
    HAS_FIELDS(SYNC_DELETE_ALL_TEMP_BUDDY)
};

// A player wants to become a friend.
struct SYNC_NEW_REQUEST_BUDDY {
    QivBuddyInfo bi;  // the player
    HAS_FIELDS(SYNC_NEW_REQUEST_BUDDY)

    const QivBuddyInfo& Player() const { return bi; }
    void SetPlayer(const QivBuddyInfo& player) { bi = player; }
};

// The client asks for other recommended players.
struct REQ_REFRESH_RECOMMEND_FRIEND : REQ_BASE {
    HAS_FIELDS(REQ_REFRESH_RECOMMEND_FRIEND)
};

struct ANS_REFRESH_RECOMMEND_FRIEND : ANS_BASE {
    std::vector<QivBuddyInfo> bi;  // the players
    HAS_FIELDS(ANS_REFRESH_RECOMMEND_FRIEND)

    const std::vector<QivBuddyInfo>& Players() const { return bi; }
    void SetPlayers(std::vector<QivBuddyInfo> players) { bi = std::move(players); }
};

}  // namespace QivServerCommon::BuddyProtocol
