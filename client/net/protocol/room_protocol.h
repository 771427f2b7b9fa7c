// Rooms before a match, on the game hub.
#pragma once

#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// ---- rooms ----

struct REQ_ROOM_LIST : REQ_BASE {
    HAS_FIELDS(REQ_ROOM_LIST)
};

struct ANS_ROOM_LIST : ANS_BASE {
    int RC = 0;
    std::vector<RoomSimpleInfo> RIL;
    HAS_FIELDS(ANS_ROOM_LIST)
};

struct REQ_MAKE_ROOM : REQ_BASE {
    std::string PW;
    std::uint8_t AO = 0;
    HAS_FIELDS(REQ_MAKE_ROOM)
};

struct ANS_MAKE_ROOM : ANS_BASE {
    QivRoomInfo RI;
    RoomUserInfo RUI;
    HAS_FIELDS(ANS_MAKE_ROOM)
};

struct REQ_JOIN_ROOM : REQ_BASE {
    int RN = 0;
    std::string PW;
    HAS_FIELDS(REQ_JOIN_ROOM)
};

struct ANS_JOIN_ROOM : ANS_BASE {
    QivRoomInfo RI;
    std::vector<RoomUserInfo> UL;
    HAS_FIELDS(ANS_JOIN_ROOM)
};

struct REQ_QUICK_JOIN : REQ_BASE {
    HAS_FIELDS(REQ_QUICK_JOIN)
};

struct ANS_QUICK_JOIN : ANS_BASE {
    QivRoomInfo RI;
    std::vector<RoomUserInfo> UL;
    HAS_FIELDS(ANS_QUICK_JOIN)
};

struct REQ_INVITE_ROOM {
    std::vector<std::string> IUL;
    HAS_FIELDS(REQ_INVITE_ROOM)
};

struct SYNC_REMOVE_WATING_ROOM {
    int roomID = 0;
    HAS_FIELDS(SYNC_REMOVE_WATING_ROOM)
};

struct SYNC_FORCED_EXIT {
    HAS_FIELDS(SYNC_FORCED_EXIT)
};

// ---- the waiting room ----

struct REQ_CHANGE_WAITING_ROOM_INFO : REQ_BASE {
    int RN = 0, eMI = 0, MI = 0;
    RoomRuleOption RO;
    HAS_FIELDS(REQ_CHANGE_WAITING_ROOM_INFO)
};

struct ANS_CHANGE_WAITING_ROOM_INFO : ANS_BASE {
    HAS_FIELDS(ANS_CHANGE_WAITING_ROOM_INFO)
};

struct SYNC_CHANGE_WAITING_ROOM_INFO {
    int RN = 0;
    std::string RT;
    int eMI = 0, MI = 0;
    RoomRuleOption RO;
    std::uint8_t AO = 0;
    HAS_FIELDS(SYNC_CHANGE_WAITING_ROOM_INFO)
};

struct REQ_CHANGE_WAITING_ROOM_PASSWORD : REQ_BASE {
    int RN = 0;
    std::string PW;
    HAS_FIELDS(REQ_CHANGE_WAITING_ROOM_PASSWORD)
};

struct ANS_CHANGE_WAITING_ROOM_PASSWORD : ANS_BASE {
    std::string PW;
    HAS_FIELDS(ANS_CHANGE_WAITING_ROOM_PASSWORD)
};

struct SYNC_CHANGE_WAITING_ROOM_PASSWORD : SYNC_BASE {
    std::string PW;
    HAS_FIELDS(SYNC_CHANGE_WAITING_ROOM_PASSWORD)
};

struct REQ_CHANGE_ROOM_ALLOW_TYPE : REQ_BASE {
    int RN = 0;
    std::uint8_t RAT = 0, AF = 0;
    HAS_FIELDS(REQ_CHANGE_ROOM_ALLOW_TYPE)
};

struct ANS_CHANGE_ROOM_ALLOW_TYPE : ANS_BASE {
    std::uint8_t RAT = 0, AF = 0;
    HAS_FIELDS(ANS_CHANGE_ROOM_ALLOW_TYPE)
};

struct SYNC_CHANGE_ROOM_ALLOW_TYPE : SYNC_BASE {
    std::uint8_t RAT = 0, AF = 0;
    HAS_FIELDS(SYNC_CHANGE_ROOM_ALLOW_TYPE)
};

struct SYNC_WATING_ROOM_USER_INFO {
    int RN = 0;
    std::vector<RoomUserInfo> RUI;
    HAS_FIELDS(SYNC_WATING_ROOM_USER_INFO)
};

struct UPDATE_CHANGE_TEAM : UPDATE_BASE {
    int RN = 0;
    std::uint8_t TI = 0;
    HAS_FIELDS(UPDATE_CHANGE_TEAM)
};

struct SYNC_CHANGE_TEAM {
    int RN = 0;
    std::uint8_t TI = 0;
    std::string UKey;
    HAS_FIELDS(SYNC_CHANGE_TEAM)
};

struct UPDATE_LEAVE_WAITING_ROOM : UPDATE_BASE {
    int RN = 0;
    HAS_FIELDS(UPDATE_LEAVE_WAITING_ROOM)
};

struct SYNC_LEAVE_WAITING_ROOM {
    int RN = 0;
    std::string UKey, RMU;
    HAS_FIELDS(SYNC_LEAVE_WAITING_ROOM)
};

struct UPDATE_GAME_START_COUNT : UPDATE_BASE {
    int RN = 0;
    HAS_FIELDS(UPDATE_GAME_START_COUNT)
};

struct SYNC_GAME_START_GAME_COUNT {
    HAS_FIELDS(SYNC_GAME_START_GAME_COUNT)
};

struct UPDATE_GAME_START : UPDATE_BASE {
    int RN = 0;
    HAS_FIELDS(UPDATE_GAME_START)
};

struct SYNC_GAME_START {
    int MI = 0, eMI = 0;
    std::uint8_t T = 0;
    std::int16_t GI = 0, GCI = 0;
    std::vector<UserEquipData> UED;
    HAS_FIELDS(SYNC_GAME_START)
};

struct UPDATE_GAME_START_CANCEL : UPDATE_BASE {
    int RN = 0;
    HAS_FIELDS(UPDATE_GAME_START_CANCEL)
};

struct SYNC_GAME_START_CANCEL {
    int Reason = 0;
    HAS_FIELDS(SYNC_GAME_START_CANCEL)
};

struct UPDATE_ROOM_USER_VIP_STATE : UPDATE_BASE {
    std::uint8_t VIP = 0;
    HAS_FIELDS(UPDATE_ROOM_USER_VIP_STATE)
};

struct SYNC_ROOM_USER_VIP_STATE : SYNC_BASE {
    std::string UKey;
    std::uint8_t VIP = 0;
    HAS_FIELDS(SYNC_ROOM_USER_VIP_STATE)
};

struct UPDATE_CLIENT_GAME_MODE : UPDATE_BASE {
    std::uint8_t ST = 0, GM = 0;
    HAS_FIELDS(UPDATE_CLIENT_GAME_MODE)
};

// What REQ_CHANGE_ROOM_ALLOW_TYPE switches: its field RAT.
enum eRoomAllowType : int { Observer = 0, Intrusion = 1 };

}  // namespace QivServerCommon::LobbyProtocol
