// Messages of the game hub before a match: finding, making and changing rooms.
#pragma once

#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// ---- finding and making rooms ----

// The client asks for all rooms of the channel.
struct REQ_ROOM_LIST : REQ_BASE {
    HAS_FIELDS(REQ_ROOM_LIST)
};

struct ANS_ROOM_LIST : ANS_BASE {
    int RC = 0;                       // number of rooms
    std::vector<RoomSimpleInfo> RIL;  // the rooms
    HAS_FIELDS(ANS_ROOM_LIST)

    const std::vector<RoomSimpleInfo>& Rooms() const { return RIL; }
    void SetRooms(std::vector<RoomSimpleInfo> rooms) {
        RC = static_cast<int>(rooms.size());
        RIL = std::move(rooms);
    }
};

// The player opens a new room.
struct REQ_MAKE_ROOM : REQ_BASE {
    std::string PW;       // password, empty for none
    std::uint8_t AO = 0;  // 1 if observers may join
    HAS_FIELDS(REQ_MAKE_ROOM)

    const std::string& Password() const { return PW; }
    bool AllowsObservers() const { return AO != 0; }

    void SetPassword(const std::string& password) { PW = password; }
    void SetAllowsObservers(bool isAllowed) { AO = isAllowed; }
};

struct ANS_MAKE_ROOM : ANS_BASE {
    QivRoomInfo RI;    // the new room
    RoomUserInfo RUI;  // the player as its owner
    HAS_FIELDS(ANS_MAKE_ROOM)

    const QivRoomInfo& Room() const { return RI; }
    const RoomUserInfo& Owner() const { return RUI; }

    void SetRoom(const QivRoomInfo& room) { RI = room; }
    void SetOwner(const RoomUserInfo& owner) { RUI = owner; }
};

// The player joins a room.
struct REQ_JOIN_ROOM : REQ_BASE {
    int RN = 0;      // room number
    std::string PW;  // password
    HAS_FIELDS(REQ_JOIN_ROOM)

    int RoomNumber() const { return RN; }
    const std::string& Password() const { return PW; }

    void SetRoomNumber(int number) { RN = number; }
    void SetPassword(const std::string& password) { PW = password; }
};

struct ANS_JOIN_ROOM : ANS_BASE {
    QivRoomInfo RI;                // the room
    std::vector<RoomUserInfo> UL;  // the players in the room
    HAS_FIELDS(ANS_JOIN_ROOM)

    const QivRoomInfo& Room() const { return RI; }
    const std::vector<RoomUserInfo>& Users() const { return UL; }

    void SetRoom(const QivRoomInfo& room) { RI = room; }
    void SetUsers(std::vector<RoomUserInfo> users) { UL = std::move(users); }
};

// The player joins any suitable room.
struct REQ_QUICK_JOIN : REQ_BASE {
    HAS_FIELDS(REQ_QUICK_JOIN)
};

struct ANS_QUICK_JOIN : ANS_BASE {
    QivRoomInfo RI;                // the room that was found
    std::vector<RoomUserInfo> UL;  // the players in the room
    HAS_FIELDS(ANS_QUICK_JOIN)

    const QivRoomInfo& Room() const { return RI; }
    const std::vector<RoomUserInfo>& Users() const { return UL; }

    void SetRoom(const QivRoomInfo& room) { RI = room; }
    void SetUsers(std::vector<RoomUserInfo> users) { UL = std::move(users); }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_INVITE_ROOM {
    std::vector<std::string> IUL;
    HAS_FIELDS(REQ_INVITE_ROOM)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_REMOVE_WATING_ROOM {
    int roomID = 0;
    HAS_FIELDS(SYNC_REMOVE_WATING_ROOM)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_FORCED_EXIT {
    HAS_FIELDS(SYNC_FORCED_EXIT)
};

// ---- inside a room ----

// The room's owner changes mode, map or rules.
struct REQ_CHANGE_WAITING_ROOM_INFO : REQ_BASE {
    int RN = 0;         // room number
    int eMI = 0;        // game mode, an eModeIndex
    int MI = 0;         // map id
    RoomRuleOption RO;  // rules of the match
    HAS_FIELDS(REQ_CHANGE_WAITING_ROOM_INFO)

    int RoomNumber() const { return RN; }
    int Mode() const { return eMI; }
    int MapID() const { return MI; }
    const RoomRuleOption& Rules() const { return RO; }
    RoomRuleOption& Rules() { return RO; }

    void SetRoomNumber(int number) { RN = number; }
    void SetMode(int mode) { eMI = mode; }
    void SetMap(int mapID) { MI = mapID; }
};

struct ANS_CHANGE_WAITING_ROOM_INFO : ANS_BASE {
    HAS_FIELDS(ANS_CHANGE_WAITING_ROOM_INFO)
};

// Mode, map or rules of the room have changed.
struct SYNC_CHANGE_WAITING_ROOM_INFO {
    int RN = 0;           // room number
    std::string RT;       // title
    int eMI = 0;          // game mode, an eModeIndex
    int MI = 0;           // map id
    RoomRuleOption RO;    // rules of the match
    std::uint8_t AO = 0;  // 1 if observers may join
    HAS_FIELDS(SYNC_CHANGE_WAITING_ROOM_INFO)

    const std::string& Title() const { return RT; }
    int Mode() const { return eMI; }
    int MapID() const { return MI; }
    const RoomRuleOption& Rules() const { return RO; }
    bool AllowsObservers() const { return AO == 1; }

    void SetRoomNumber(int number) { RN = number; }
    void SetTitle(const std::string& title) { RT = title; }
    void SetMode(int mode) { eMI = mode; }
    void SetMap(int mapID) { MI = mapID; }
    void SetRules(const RoomRuleOption& rules) { RO = rules; }
    void SetAllowsObservers(bool isAllowed) { AO = isAllowed; }
};

// The room's owner sets or removes the password.
struct REQ_CHANGE_WAITING_ROOM_PASSWORD : REQ_BASE {
    int RN = 0;      // room number
    std::string PW;  // password, empty for none
    HAS_FIELDS(REQ_CHANGE_WAITING_ROOM_PASSWORD)

    int RoomNumber() const { return RN; }
    const std::string& Password() const { return PW; }

    void SetRoomNumber(int number) { RN = number; }
    void SetPassword(const std::string& password) { PW = password; }
};

struct ANS_CHANGE_WAITING_ROOM_PASSWORD : ANS_BASE {
    std::string PW;  // password, empty for none
    HAS_FIELDS(ANS_CHANGE_WAITING_ROOM_PASSWORD)

    const std::string& Password() const { return PW; }
    void SetPassword(const std::string& password) { PW = password; }
};

// The room's owner has set or removed the password.
struct SYNC_CHANGE_WAITING_ROOM_PASSWORD : SYNC_BASE {
    std::string PW;  // password, empty for none
    HAS_FIELDS(SYNC_CHANGE_WAITING_ROOM_PASSWORD)

    const std::string& Password() const { return PW; }
    void SetPassword(const std::string& password) { PW = password; }
};

// The room's owner allows or forbids observers, or joining a running match.
struct REQ_CHANGE_ROOM_ALLOW_TYPE : REQ_BASE {
    int RN = 0;            // room number
    std::uint8_t RAT = 0;  // what is changed, an eRoomAllowType
    std::uint8_t AF = 0;   // 1 allows what RAT names, 0 forbids it
    HAS_FIELDS(REQ_CHANGE_ROOM_ALLOW_TYPE)

    int RoomNumber() const { return RN; }
    std::uint8_t PermissionType() const { return RAT; }
    bool IsAllowed() const { return AF != 0; }

    void SetRoomNumber(int number) { RN = number; }
    void SetPermission(int type, bool isAllowed) {
        RAT = static_cast<std::uint8_t>(type);
        AF = isAllowed;
    }
};

struct ANS_CHANGE_ROOM_ALLOW_TYPE : ANS_BASE {
    std::uint8_t RAT = 0;  // what has changed, an eRoomAllowType
    std::uint8_t AF = 0;   // 1 if what RAT names is allowed now
    HAS_FIELDS(ANS_CHANGE_ROOM_ALLOW_TYPE)

    std::uint8_t PermissionType() const { return RAT; }
    bool IsAllowed() const { return AF == 1; }
    void SetPermission(int type, bool isAllowed) {
        RAT = static_cast<std::uint8_t>(type);
        AF = isAllowed;
    }
};

// Observers, or joining a running match, were allowed or forbidden.
struct SYNC_CHANGE_ROOM_ALLOW_TYPE : SYNC_BASE {
    std::uint8_t RAT = 0;  // what has changed, an eRoomAllowType
    std::uint8_t AF = 0;   // 1 if what RAT names is allowed now
    HAS_FIELDS(SYNC_CHANGE_ROOM_ALLOW_TYPE)

    std::uint8_t PermissionType() const { return RAT; }
    bool IsAllowed() const { return AF == 1; }
    void SetPermission(int type, bool isAllowed) {
        RAT = static_cast<std::uint8_t>(type);
        AF = isAllowed;
    }
};

// Players have joined the room, or their data have changed.
struct SYNC_WATING_ROOM_USER_INFO {
    int RN = 0;                     // room number
    std::vector<RoomUserInfo> RUI;  // the players
    HAS_FIELDS(SYNC_WATING_ROOM_USER_INFO)

    int RoomNumber() const { return RN; }
    const std::vector<RoomUserInfo>& Users() const { return RUI; }

    void SetRoomNumber(int number) { RN = number; }
    void AddUser(const RoomUserInfo& user) { RUI.push_back(user); }
};

// The player changes the team.
struct UPDATE_CHANGE_TEAM : UPDATE_BASE {
    int RN = 0;           // room number
    std::uint8_t TI = 0;  // the new team
    HAS_FIELDS(UPDATE_CHANGE_TEAM)

    int RoomNumber() const { return RN; }
    std::uint8_t Team() const { return TI; }

    void SetRoomNumber(int number) { RN = number; }
    void SetTeam(int team) { TI = static_cast<std::uint8_t>(team); }
};

// A player has changed the team.
struct SYNC_CHANGE_TEAM {
    int RN = 0;           // room number
    std::uint8_t TI = 0;  // the new team
    std::string UKey;     // the player's key
    HAS_FIELDS(SYNC_CHANGE_TEAM)

    int RoomNumber() const { return RN; }
    std::uint8_t Team() const { return TI; }

    void SetRoomNumber(int number) { RN = number; }
    void SetTeam(int team) { TI = static_cast<std::uint8_t>(team); }
};

// The player leaves the room.
struct UPDATE_LEAVE_WAITING_ROOM : UPDATE_BASE {
    int RN = 0;  // room number
    HAS_FIELDS(UPDATE_LEAVE_WAITING_ROOM)

    int RoomNumber() const { return RN; }
    void SetRoomNumber(int number) { RN = number; }
};

// A player has left the room.
struct SYNC_LEAVE_WAITING_ROOM {
    int RN = 0;        // room number
    std::string UKey;  // key of the player who left
    std::string RMU;   // key of the player who owns the room now
    HAS_FIELDS(SYNC_LEAVE_WAITING_ROOM)

    int RoomNumber() const { return RN; }
    const std::string& OwnerKey() const { return RMU; }

    void SetRoomNumber(int number) { RN = number; }
    void SetOwnerKey(const std::string& key) { RMU = key; }
};

// The room's owner starts the countdown to the match.
struct UPDATE_GAME_START_COUNT : UPDATE_BASE {
    int RN = 0;  // room number
    HAS_FIELDS(UPDATE_GAME_START_COUNT)

    int RoomNumber() const { return RN; }
    void SetRoomNumber(int number) { RN = number; }
};

// The countdown to the match has started.
struct SYNC_GAME_START_GAME_COUNT {
    HAS_FIELDS(SYNC_GAME_START_GAME_COUNT)
};

// The countdown has ended: the match can start.
struct UPDATE_GAME_START : UPDATE_BASE {
    int RN = 0;  // room number
    HAS_FIELDS(UPDATE_GAME_START)

    int RoomNumber() const { return RN; }
    void SetRoomNumber(int number) { RN = number; }
};

// The match starts: clients load the map and the players' equipment.
struct SYNC_GAME_START {
    int MI = 0;                      // map id
    int eMI = 0;                     // game mode, an eModeIndex
    std::uint8_t T = 0;              // unused
    std::int16_t GI = 0;             // unused
    std::int16_t GCI = 0;            // unused
    std::vector<UserEquipData> UED;  // equipment of all players
    HAS_FIELDS(SYNC_GAME_START)

    std::vector<UserEquipData>& Equipment() { return UED; }

    void SetMap(int mapID) { MI = mapID; }
    void SetMode(int mode) { eMI = mode; }
    void SetEquipment(std::vector<UserEquipData> equipment) { UED = std::move(equipment); }
};

// The room's owner stops the countdown.
struct UPDATE_GAME_START_CANCEL : UPDATE_BASE {
    int RN = 0;  // room number
    HAS_FIELDS(UPDATE_GAME_START_CANCEL)

    int RoomNumber() const { return RN; }
    void SetRoomNumber(int number) { RN = number; }
};

// The countdown was stopped.
struct SYNC_GAME_START_CANCEL {
    int Reason = 0;  // 0: by the owner, 1: a player has left, 3: there are too few players
    HAS_FIELDS(SYNC_GAME_START_CANCEL)
};

// The player has put on the first premium item, or taken off the last one.
struct UPDATE_ROOM_USER_VIP_STATE : UPDATE_BASE {
    std::uint8_t VIP = 0;  // 1 if the player wears a premium item
    HAS_FIELDS(UPDATE_ROOM_USER_VIP_STATE)

    void SetWearsPremiumItem(bool wearsPremium) { VIP = wearsPremium; }
};

// A player in the room has put on the first premium item, or taken off the last one.
struct SYNC_ROOM_USER_VIP_STATE : SYNC_BASE {
    std::string UKey;      // the player's key
    std::uint8_t VIP = 0;  // 1 if the player wears a premium item
    HAS_FIELDS(SYNC_ROOM_USER_VIP_STATE)

    bool WearsPremiumItem() const { return VIP == 1; }
    void SetWearsPremiumItem(bool wearsPremium) { VIP = wearsPremium; }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CLIENT_GAME_MODE : UPDATE_BASE {
    std::uint8_t ST = 0, GM = 0;
    HAS_FIELDS(UPDATE_CLIENT_GAME_MODE)
};

// What the owner of a room can allow or forbid, in the field RAT of messages.
enum eRoomAllowType : int { Observer = 0, Intrusion = 1 };

}  // namespace QivServerCommon::LobbyProtocol
