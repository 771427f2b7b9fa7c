// Rooms, and who is in them.
#pragma once

#include "client/net/protocol/base_protocol.h"

// Of a room, and of who is in it: the match goes on without those who wait there.
enum eRoomState : int { eRoom_Waiting = 1, eRoom_Playing = 2 };

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct QivRoomInfo {
    int RN = 0;      // number
    std::string RT;  // title
    int eMI = 0;     // mode
    int S = 0;       // state
    int OC = 0;      // observers
    int MOC = 0;     // at most
    int MC = 0;      // players
    int MMC = 0;     // at most
    int MI = 0;      // map
    std::string PW;  // password
    std::uint8_t HasPW = 0;
    std::uint8_t AO = 0;  // observers may come
    std::uint8_t AI = 0;  // may be joined while the match runs
    int PV = 0;
    RoomRuleOption RO;
    HAS_FIELDS(QivRoomInfo)
};

// A room as the list shows it; see QivRoomInfo.
struct RoomSimpleInfo {
    int RN = 0;
    std::string RT;
    int Mode = 0, ST = 0, MC = 0, MMC = 0, OC = 0, MOC = 0, Map = 0;
    std::uint8_t HasPW = 0;
    bool SPW = false;
    std::uint8_t SPWT = 0;
    int GST = 0;
    std::uint8_t AO = 0, AI = 0;
    int PV = 0;

    void Set(const QivRoomInfo& room);

    HAS_FIELDS(RoomSimpleInfo)
};

struct RoomUserInfo {
    std::uint8_t TI = 0;  // team
    std::string UKey;
    int SI = 0;
    int ST = 0;       // state
    bool RM = false;  // whether he is the master
    std::string NN;   // nickname
    int TE = 0;       // experience
    std::uint8_t VIP = 0;
    HAS_FIELDS(RoomUserInfo)
};

struct UserEquipData {
    std::string UKey;
    std::vector<int> BID = std::vector<int>(9);  // items by slot
    int CID = 0;                                 // character
    HAS_FIELDS(UserEquipData)
};

}  // namespace QivServerCommon::LobbyProtocol
