// The lobby hub, and what the game hub says of rooms before a match.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// ---- entering the lobby, and what it brings ----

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

// ---- rooms, on the game hub ----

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

// ---- the waiting room, on the game hub ----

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

// ---- items and bags ----

struct InventoryItem {
    std::int64_t UID = 0;  // this one; 0 is none
    int ID = 0;            // what it is
    int C = 1;             // how many
    int RemainTime = -1;   // seconds, -1 is for good
    bool IA = false;       // whether its time runs
    std::int16_t EH = -1;  // hours, -1 is for good
    HAS_FIELDS(InventoryItem)
};

// ---- entering the lobby, and what it brings ----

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

// ---- items and bags ----

struct BagPackEvent {
    int bagpackIndex = 0, slotIndex = 0;
    std::int64_t uid = 0;
    int itemID = 0;
    bool equip = false;
    HAS_FIELDS(BagPackEvent)
};

struct REQ_BAGPACK_EVENT : REQ_BASE {
    std::vector<BagPackEvent> EL;
    HAS_FIELDS(REQ_BAGPACK_EVENT)
};

struct ANS_BAGPACK_EVENT : ANS_BASE {
    std::vector<InventoryItem> II;
    HAS_FIELDS(ANS_BAGPACK_EVENT)
};

struct UPDATE_CHANGE_BAGPACK : UPDATE_BASE {
    int Idx = 0;
    HAS_FIELDS(UPDATE_CHANGE_BAGPACK)
};

struct REQ_CHANGE_CHARACTER : REQ_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(REQ_CHANGE_CHARACTER)
};

struct ANS_CHANGE_CHARACTER : ANS_BASE {
    InventoryItem activeCharacter;
    HAS_FIELDS(ANS_CHANGE_CHARACTER)
};

struct REQ_DELETE_EXPIRE_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_DELETE_EXPIRE_ITEM)
};

struct ANS_DELETE_EXPIRE_ITEM : ANS_BASE {
    std::vector<std::int64_t> ItemUID;
    std::vector<BagPackItem> BPL;
    std::int64_t defaultCharcterUID = 0;
    HAS_FIELDS(ANS_DELETE_EXPIRE_ITEM)
};

struct REQ_PLAYER_DEFAULT_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_PLAYER_DEFAULT_ITEM)
};

struct ANS_PLAYER_DEFAULT_ITEM : ANS_BASE {
    std::vector<InventoryItem> IL;
    std::vector<int> GD = std::vector<int>(7);
    HAS_FIELDS(ANS_PLAYER_DEFAULT_ITEM)
};

struct REQ_INVENTORY_NEW_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_INVENTORY_NEW_ITEM)
};

struct ANS_INVETORY_NEW_ITEM : ANS_BASE {
    std::vector<std::int64_t> NewItemList;
    HAS_FIELDS(ANS_INVETORY_NEW_ITEM)
};

struct UPDATE_INVENTORY_NEW_ITEM : UPDATE_BASE {
    std::vector<std::int64_t> NewItemList;
    HAS_FIELDS(UPDATE_INVENTORY_NEW_ITEM)
};

// ---- shop, boxes, packages ----

struct REQ_BUY_ITEM : REQ_BASE {
    int ID = 0;
    HAS_FIELDS(REQ_BUY_ITEM)
};

struct ANS_BUY_ITEM : ANS_BASE {
    InventoryItem ii;
    int GI = 0, C = 0, PGI = -1, PC = 0;
    HAS_FIELDS(ANS_BUY_ITEM)
};

struct REQ_ITEM_PERIOD_EXTENTION : REQ_BASE {
    std::int64_t IUID = 0;
    int SIID = 0;
    HAS_FIELDS(REQ_ITEM_PERIOD_EXTENTION)
};

struct ANS_ITEM_PERIOD_EXTENTION : ANS_BASE {
    InventoryItem ii;
    int GI = 0, C = 0;
    HAS_FIELDS(ANS_ITEM_PERIOD_EXTENTION)
};

struct REQ_USER_SHOP_INFO : REQ_BASE {
    HAS_FIELDS(REQ_USER_SHOP_INFO)
};

struct RandomboxStackInfo {
    int BID = 0, SPC = 0;
    HAS_FIELDS(RandomboxStackInfo)
};

struct ANS_USER_SHOP_INFO : ANS_BASE {
    std::vector<RandomboxStackInfo> RBS;
    HAS_FIELDS(ANS_USER_SHOP_INFO)
};

struct REQ_OPEN_RANDOMBOX : REQ_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(REQ_OPEN_RANDOMBOX)
};

struct ANS_OPEN_RANDOMBOX : ANS_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(ANS_OPEN_RANDOMBOX)
};

struct SelectedItem {
    int GR = 0, RA = 0, RIID = 0, RIH = 0, RIC = 0;
    HAS_FIELDS(SelectedItem)
};

struct SYNC_OPEN_RANDOMBOX : SYNC_BASE {
    int BID = 0, SPC = 0;
    std::vector<SelectedItem> SIL;
    std::vector<int> GD = std::vector<int>(7);
    std::vector<InventoryItem> IL;
    HAS_FIELDS(SYNC_OPEN_RANDOMBOX)
};

struct RewardInventoryItem {
    int ID = 0, C = 0, EH = 0, MSC = 0;
    HAS_FIELDS(RewardInventoryItem)
};

struct REQ_BUY_CASH_TOKEN : REQ_BASE {
    int storeType = 0;
    std::string productID;
    int shopTableID = 0;
    HAS_FIELDS(REQ_BUY_CASH_TOKEN)
};

struct ANS_BUY_CASH_TOKEN : ANS_BASE {
    std::int64_t token = 0;
    HAS_FIELDS(ANS_BUY_CASH_TOKEN)
};

struct REQ_RECEIPT_VERIFY : REQ_BASE {
    std::string country;
    std::int64_t buyToken = 0;
    int storeType = 0, shopTableID = 0;
    std::string receipt;
    HAS_FIELDS(REQ_RECEIPT_VERIFY)
};

struct ANS_RECEIPT_VERIFY : ANS_BASE {
    int cash = 0;
    std::int64_t LPT = 0;
    HAS_FIELDS(ANS_RECEIPT_VERIFY)
};

struct PurchasedPackageInfo {
    int GID = 0, CT = 0;
    HAS_FIELDS(PurchasedPackageInfo)
};

struct PackageInfo {
    int GID = 0;           // group
    bool IC = false;       // whether all is collected
    std::int64_t LD = 0;   // when it was collected last
    std::vector<int> LSL;  // levels whose reward was taken
    HAS_FIELDS(PackageInfo)
};

struct REQ_PACKAGE_INFO : REQ_BASE {
    HAS_FIELDS(REQ_PACKAGE_INFO)
};

struct ANS_PACKAGE_INFO : ANS_BASE {
    std::vector<PurchasedPackageInfo> PC;
    std::vector<PackageInfo> ICP;
    std::int64_t LPT = 0;
    HAS_FIELDS(ANS_PACKAGE_INFO)
};

struct REQ_PACKAGE_REWARD : REQ_BASE {
    int GID = 0, LV = 0;
    HAS_FIELDS(REQ_PACKAGE_REWARD)
};

struct ANS_PACKAGE_REWARD : ANS_BASE {
    PackageInfo PI;
    HAS_FIELDS(ANS_PACKAGE_REWARD)
};

struct SYNC_PACKAGE_REWARD : SYNC_BASE {
    PackageInfo PI;
    HAS_FIELDS(SYNC_PACKAGE_REWARD)
};

// ---- mail and notes ----

struct REQ_MAILBOX_LIST : REQ_BASE {
    int LUID = 0;
    std::uint8_t MT = 0;
    HAS_FIELDS(REQ_MAILBOX_LIST)
};

struct ANS_MAILBOX_LIST : ANS_BASE {
    std::vector<MailBox> ML;
    HAS_FIELDS(ANS_MAILBOX_LIST)
};

struct REQ_NOTEBOX_LIST : REQ_BASE {
    int LUID = 0;
    HAS_FIELDS(REQ_NOTEBOX_LIST)
};

struct ANS_NOTEBOX_LIST : ANS_BASE {
    std::vector<NoteBox> ML;
    HAS_FIELDS(ANS_NOTEBOX_LIST)
};

struct REQ_TAKE_MAILBOX : REQ_BASE {
    int UID = 0;
    std::uint8_t MT = 0;
    HAS_FIELDS(REQ_TAKE_MAILBOX)
};

struct ANS_TAKE_MAILBOX : ANS_BASE {
    InventoryItem II;
    int UID = 0, ERT = 0, GI = 0, C = 0;
    HAS_FIELDS(ANS_TAKE_MAILBOX)
};

struct REQ_DELETE_MAILBOX : REQ_BASE {
    int UID = 0;
    std::uint8_t MT = 0, RT = 0;
    HAS_FIELDS(REQ_DELETE_MAILBOX)
};

struct ANS_DELETE_MAILBOX : ANS_BASE {
    std::vector<int> DM;
    HAS_FIELDS(ANS_DELETE_MAILBOX)
};

struct SYNC_NEW_MAIL : SYNC_BASE {
    HAS_FIELDS(SYNC_NEW_MAIL)
};

struct REQ_SEND_NOTE : REQ_BASE {
    std::string SN, DES;
    HAS_FIELDS(REQ_SEND_NOTE)
};

struct ANS_SEND_NOTE : ANS_BASE {
    HAS_FIELDS(ANS_SEND_NOTE)
};

// ---- missions, attendance, rewards ----

struct SYNC_NEW_MISSION_DATA : SYNC_BASE {
    std::vector<MissionData> MD;
    HAS_FIELDS(SYNC_NEW_MISSION_DATA)
};

struct REQ_MISSION_REWARD : REQ_BASE {
    int MI = 0;
    HAS_FIELDS(REQ_MISSION_REWARD)
};

struct ANS_MISSION_REWARD : ANS_BASE {
    int RT = 0, GI = 0, C = 0;
    MissionData MI;
    HAS_FIELDS(ANS_MISSION_REWARD)
};

struct AttendanceData {
    int EventID = 0, CurAttendanceTurn = 0;
    HAS_FIELDS(AttendanceData)
};

struct CheckAttendanceData {
    int EventID = 0, AttendanceTurn = 0;
    HAS_FIELDS(CheckAttendanceData)
};

struct REQ_ATTENDANCE_EVENT_LIST : REQ_BASE {
    HAS_FIELDS(REQ_ATTENDANCE_EVENT_LIST)
};

struct ANS_ATTENDANCE_EVENT_LIST : ANS_BASE {
    std::vector<AttendanceData> al;
    std::vector<CheckAttendanceData> cal;
    HAS_FIELDS(ANS_ATTENDANCE_EVENT_LIST)
};

struct REQ_CHECK_ATTENDANCE_EVENT : REQ_BASE {
    std::uint8_t ReqType = 0;
    int EventID = 0, AttendanceTurn = 0;
    HAS_FIELDS(REQ_CHECK_ATTENDANCE_EVENT)
};

struct ANS_CHECK_ATTENDANCE_EVENT : ANS_BASE {
    int GI = 0, C = 0;
    HAS_FIELDS(ANS_CHECK_ATTENDANCE_EVENT)
};

struct LevelUp_Reward {
    int Level = 0;
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(LevelUp_Reward)
};

struct REQ_REFERRAL_REWARD : REQ_BASE {
    int ReferralType = 0;
    std::string ReferralStr;
    HAS_FIELDS(REQ_REFERRAL_REWARD)
};

struct ANS_REFERRAL_REWARD : ANS_BASE {
    int ReferralType = 0;
    std::uint8_t RewardType = 0;
    std::vector<LevelUp_Reward> LUR;
    HAS_FIELDS(ANS_REFERRAL_REWARD)
};

struct REQ_COUPON_REWARD : REQ_BASE {
    std::string couponNumber;
    HAS_FIELDS(REQ_COUPON_REWARD)
};

struct ANS_COUPON_REWARD : ANS_BASE {
    HAS_FIELDS(ANS_COUPON_REWARD)
};

struct REQ_KT_REWARD : REQ_BASE {
    std::string modelID, simOP;
    HAS_FIELDS(REQ_KT_REWARD)
};

struct ANS_KT_REWARD : ANS_BASE {
    bool receiveReward = false;
    HAS_FIELDS(ANS_KT_REWARD)
};

struct REQ_PRE_REGISTER_REWARD : REQ_BASE {
    HAS_FIELDS(REQ_PRE_REGISTER_REWARD)
};

struct ANS_PRE_REGISTER_REWARD : ANS_BASE {
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(ANS_PRE_REGISTER_REWARD)
};

// What REQ_CHANGE_ROOM_ALLOW_TYPE switches: its field RAT.
enum eRoomAllowType : int { Observer = 0, Intrusion = 1 };

}  // namespace QivServerCommon::LobbyProtocol
