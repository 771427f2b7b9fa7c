// Messages of the lobby hub: entering the lobby, and the player's account.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// Where a player is. Unused.
enum eUser_State : int {
    eLogin_State = 1,
    eLobby_State = 2,
    eWaitingRoom_State = 3,
    eGameRoom_State = 4,
    eGame_Result_State = 5
};

// The client enters the lobby with the token and the key that the auth server has sent.
struct REQ_XJ_LOBBY_ENTER : REQ_BASE {
    std::string XjToken;  // token of the login
    std::string HashKey;  // key for entering the lobby
    HAS_FIELDS(REQ_XJ_LOBBY_ENTER)
};

// The login's token was renewed.
struct SYNC_XJ_REFRESH_TOKEN : SYNC_BASE {
    std::string XjToken;  // replaces the old token
    HAS_FIELDS(SYNC_XJ_REFRESH_TOKEN)
};

// Unused: an older form of REQ_XJ_LOBBY_ENTER.
struct REQ_LOGIN : REQ_BASE {
    std::string ID, PD, FID, DI, DIOS, OSL, BI, UDID;
    HAS_FIELDS(REQ_LOGIN)
};

// Unused: an older form of REQ_XJ_LOBBY_ENTER.
struct REQ_LOGIN_V2 : REQ_BASE {
    std::string ID, NN, SKey, HashKey;
    HAS_FIELDS(REQ_LOGIN_V2)
};

// The player leaves the lobby to change to another channel.
struct REQ_CHANNEL_LEAVE : REQ_BASE {
    HAS_FIELDS(REQ_CHANNEL_LEAVE)
};

struct ANS_CHANNEL_LEAVE : ANS_BASE {
    HAS_FIELDS(ANS_CHANNEL_LEAVE)
};

// The same account was used to log in elsewhere, so this client is logged out.
struct SYNC_DUPLICATE_LOGIN : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_LOGIN)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_USER_KICK : SYNC_BASE {
    HAS_FIELDS(SYNC_USER_KICK)
};

// All players of the channel.
struct SYNC_CHANNEL_USERLIST {
    std::vector<QivUserInfo> UIL;  // the players
    HAS_FIELDS(SYNC_CHANNEL_USERLIST)

    const std::vector<QivUserInfo>& Players() const { return UIL; }
};

// A player has entered the channel, or the player's data have changed.
struct SYNC_CHANNEL_USERINFO {
    QivUserInfo UI;  // the player
    HAS_FIELDS(SYNC_CHANNEL_USERINFO)

    const QivUserInfo& Player() const { return UI; }
};

// The client asks for the server's time. The client also measures the latency with this request, see
// LatencyListener.
struct REQ_SERVER_TIME : REQ_BASE {
    HAS_FIELDS(REQ_SERVER_TIME)
};

struct ANS_SERVER_TIME : ANS_BASE {
    std::string dt;  // local time of the server, as in "2026-01-31 12:00:00"
    HAS_FIELDS(ANS_SERVER_TIME)

    const std::string& TimeText() const { return dt; }
    void SetTimeText(std::string text) { dt = std::move(text); }
};

// The client asks for the player's own profile.
struct REQ_USER_PROFILE : REQ_BASE {
    HAS_FIELDS(REQ_USER_PROFILE)
};

struct ANS_USER_PROFILE : ANS_BASE {
    USER_PROFILE userlog;
    HAS_FIELDS(ANS_USER_PROFILE)

    const USER_PROFILE& Profile() const { return userlog; }
    void SetProfile(USER_PROFILE profile) { userlog = std::move(profile); }
};

// The client asks which pages the lobby should open without the player's doing, for example a daily reward.
struct REQ_USER_BLOB_DATA : REQ_BASE {
    HAS_FIELDS(REQ_USER_BLOB_DATA)
};

// Two sets of bits, see OpenEventManager::ParseEventBlobData.
struct ANS_USER_BLOB_DATA : ANS_BASE {
    // What the account has done already, for example taken the first gift.
    std::vector<std::uint8_t> BSB = std::vector<std::uint8_t>(64);
    // What is waiting for the player, for example a daily reward.
    std::vector<std::uint8_t> BPB = std::vector<std::uint8_t>(64);
    HAS_FIELDS(ANS_USER_BLOB_DATA)

    const std::vector<std::uint8_t>& AccountFlags() const { return BSB; }
    const std::vector<std::uint8_t>& PendingEvents() const { return BPB; }
    void SetAccountFlags(std::vector<std::uint8_t> flags) { BSB = std::move(flags); }
    void SetPendingEvents(std::vector<std::uint8_t> events) { BPB = std::move(events); }
};

// The client sets one bit of ANS_USER_BLOB_DATA::BSB.
struct REQ_CHANGE_USER_BLOB_DATA : REQ_BASE {
    std::uint8_t blobIndex = 0;  // number of the bit
    HAS_FIELDS(REQ_CHANGE_USER_BLOB_DATA)
};

struct ANS_CHANGE_USER_BLOB_DATA : ANS_BASE {
    std::vector<std::uint8_t> BSB = std::vector<std::uint8_t>(64);  // all bits as they are now
    HAS_FIELDS(ANS_CHANGE_USER_BLOB_DATA)

    void SetAccountFlags(const std::vector<std::uint8_t>& flags) { BSB = flags; }
};

// The player has put on the first premium item, or taken off the last one.
struct SYNC_VIP_STATE : SYNC_BASE {
    std::uint8_t VIP = 0;  // 1 if the player wears a premium item
    HAS_FIELDS(SYNC_VIP_STATE)

    void SetWearsPremiumItem(bool wearsPremium) { VIP = wearsPremium; }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_SERVER_BROADCAST : UPDATE_BASE {
    std::string TS;
    HAS_FIELDS(UPDATE_SERVER_BROADCAST)
};

// Ignored by the client, and never sent by this project's servers.
struct SYNC_SERVER_BROADCAST : SYNC_BASE {
    std::string UKey, TS;
    HAS_FIELDS(SYNC_SERVER_BROADCAST)
};

// All about the player's account that the lobby needs.
struct ANS_XJ_LOBBY_ENTER : ANS_BASE {
    std::string NN;               // nickname
    GameInfo GI;                  // selected bag and character, and statistics
    OptionData OD;                // stored game options
    std::vector<MissionData> MD;  // missions that the player is working on
    std::vector<int> CSM;         // ids of the missions that are completed for good
    std::string BT;               // unused
    // Counts of gold, experience and the like, by eFixedItem.
    std::vector<int> GD = std::vector<int>(7);
    std::vector<InventoryItem> IL;  // items that the player owns
    std::vector<BagPackItem> BPL;   // contents of the bags
    std::string SvrDT;              // unused
    std::int64_t SPT = 0;           // unused
    std::vector<EventInfo> ES;      // current events
    std::uint8_t VIP = 0;           // 1 if the player wears a premium item
    int XjCode = 0;                 // eXjCode
    std::int64_t XjBalance = 0;     // unused
    std::string XjTokenNew;         // replaces the login's token, unless it is empty
    std::string DebugMsg;           // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_LOBBY_ENTER)

    const std::string& Nickname() const { return NN; }
    const GameInfo& PlayerInfo() const { return GI; }
    GameInfo& PlayerInfo() { return GI; }
    const OptionData& Options() const { return OD; }
    const std::vector<MissionData>& Missions() const { return MD; }
    const std::vector<int>& CompletedMissions() const { return CSM; }
    const std::vector<int>& Balances() const { return GD; }
    const std::vector<InventoryItem>& Items() const { return IL; }
    const std::vector<BagPackItem>& Bags() const { return BPL; }
    const std::vector<EventInfo>& Events() const { return ES; }

    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetPlayerInfo(GameInfo info) { GI = std::move(info); }
    void SetOptions(const OptionData& options) { OD = options; }
    void AddMission(const MissionData& mission) { MD.push_back(mission); }
    void AddCompletedMission(int id) { CSM.push_back(id); }
    void SetBalances(const std::vector<int>& balances) { GD = balances; }
    void SetItems(std::vector<InventoryItem> items) { IL = std::move(items); }
    void SetBags(std::vector<BagPackItem> bags) { BPL = std::move(bags); }
    void SetEvents(const std::vector<EventInfo>& events) { ES = events; }
    void SetWearsPremiumItem(bool wearsPremium) { VIP = wearsPremium; }
};

// Unused: an older form of ANS_XJ_LOBBY_ENTER.
struct ANS_LOGIN : ANS_BASE {
    std::string NickName;
    std::int16_t IN = 0;
    std::string UKey;
    GameInfo GI;
    OptionData OD;
    std::vector<MissionData> MD;
    std::vector<int> CSM;
    std::string BT;
    std::vector<int> gd = std::vector<int>(7);
    std::vector<InventoryItem> IL;
    std::vector<BagPackItem> BPL;
    std::uint8_t IsNewDevice = 0;
    HAS_FIELDS(ANS_LOGIN)
};

// Unused: an older form of ANS_XJ_LOBBY_ENTER.
struct ANS_LOGIN_V2 : ANS_BASE {
    std::string NN;
    std::int16_t IN = 0;
    std::string UKey;
    GameInfo GI;
    OptionData OD;
    std::vector<MissionData> MD;
    std::vector<int> CSM;
    std::string BT;
    std::vector<int> GD = std::vector<int>(7);
    std::vector<InventoryItem> IL;
    std::vector<BagPackItem> BPL;
    std::string SvrDT;
    std::int64_t SPT = 0;
    std::vector<EventInfo> ES;
    std::uint8_t VIP = 0;
    HAS_FIELDS(ANS_LOGIN_V2)
};

}  // namespace QivServerCommon::LobbyProtocol
