// Entering the lobby, and what it brings.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

enum eUser_State : int {
    eLogin_State = 1,
    eLobby_State = 2,
    eWaitingRoom_State = 3,
    eGameRoom_State = 4,
    eGame_Result_State = 5
};

struct REQ_XJ_LOBBY_ENTER : REQ_BASE {
    std::string XjToken, HashKey;
    HAS_FIELDS(REQ_XJ_LOBBY_ENTER)
};

struct SYNC_XJ_REFRESH_TOKEN : SYNC_BASE {
    std::string XjToken;
    HAS_FIELDS(SYNC_XJ_REFRESH_TOKEN)
};

struct REQ_LOGIN : REQ_BASE {
    std::string ID, PD, FID, DI, DIOS, OSL, BI, UDID;
    HAS_FIELDS(REQ_LOGIN)
};

struct REQ_LOGIN_V2 : REQ_BASE {
    std::string ID, NN, SKey, HashKey;
    HAS_FIELDS(REQ_LOGIN_V2)
};

struct REQ_CHANNEL_LEAVE : REQ_BASE {
    HAS_FIELDS(REQ_CHANNEL_LEAVE)
};

struct ANS_CHANNEL_LEAVE : ANS_BASE {
    HAS_FIELDS(ANS_CHANNEL_LEAVE)
};

struct SYNC_DUPLICATE_LOGIN : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_LOGIN)
};

struct SYNC_USER_KICK : SYNC_BASE {
    HAS_FIELDS(SYNC_USER_KICK)
};

struct SYNC_CHANNEL_USERLIST {
    std::vector<QivUserInfo> UIL;
    HAS_FIELDS(SYNC_CHANNEL_USERLIST)
};

struct SYNC_CHANNEL_USERINFO {
    QivUserInfo UI;
    HAS_FIELDS(SYNC_CHANNEL_USERINFO)
};

struct REQ_SERVER_TIME : REQ_BASE {
    HAS_FIELDS(REQ_SERVER_TIME)
};

struct ANS_SERVER_TIME : ANS_BASE {
    std::string dt;
    HAS_FIELDS(ANS_SERVER_TIME)
};

struct REQ_USER_PROFILE : REQ_BASE {
    HAS_FIELDS(REQ_USER_PROFILE)
};

struct ANS_USER_PROFILE : ANS_BASE {
    USER_PROFILE userlog;
    HAS_FIELDS(ANS_USER_PROFILE)
};

struct REQ_USER_BLOB_DATA : REQ_BASE {
    HAS_FIELDS(REQ_USER_BLOB_DATA)
};

struct ANS_USER_BLOB_DATA : ANS_BASE {
    std::vector<std::uint8_t> BSB = std::vector<std::uint8_t>(64);
    std::vector<std::uint8_t> BPB = std::vector<std::uint8_t>(64);
    HAS_FIELDS(ANS_USER_BLOB_DATA)
};

struct REQ_CHANGE_USER_BLOB_DATA : REQ_BASE {
    std::uint8_t blobIndex = 0;
    HAS_FIELDS(REQ_CHANGE_USER_BLOB_DATA)
};

struct ANS_CHANGE_USER_BLOB_DATA : ANS_BASE {
    std::vector<std::uint8_t> BSB = std::vector<std::uint8_t>(64);
    HAS_FIELDS(ANS_CHANGE_USER_BLOB_DATA)
};

struct SYNC_VIP_STATE : SYNC_BASE {
    std::uint8_t VIP = 0;
    HAS_FIELDS(SYNC_VIP_STATE)
};

struct UPDATE_SERVER_BROADCAST : UPDATE_BASE {
    std::string TS;
    HAS_FIELDS(UPDATE_SERVER_BROADCAST)
};

struct SYNC_SERVER_BROADCAST : SYNC_BASE {
    std::string UKey, TS;
    HAS_FIELDS(SYNC_SERVER_BROADCAST)
};

struct ANS_XJ_LOBBY_ENTER : ANS_BASE {
    std::string NN;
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
    int XjCode = 0;
    std::int64_t XjBalance = 0;
    std::string XjTokenNew, DebugMsg;
    HAS_FIELDS(ANS_XJ_LOBBY_ENTER)
};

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
