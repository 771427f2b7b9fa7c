// The auth hub: accounts, signing in, the list of channels.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::AuthProtocol {

using namespace BaseProtocol;

// ---- accounts by device ----

struct REQ_IS_EXISTED_ACCOUNT : REQ_BASE {
    std::string UUID, ScID;
    HAS_FIELDS(REQ_IS_EXISTED_ACCOUNT)
};

struct ANS_IS_EXISTED_ACCOUNT : ANS_BASE {
    std::uint8_t existed = 0;
    HAS_FIELDS(ANS_IS_EXISTED_ACCOUNT)
};

struct REQ_SET_NICK : REQ_BASE {
    std::string UUID, NN;
    HAS_FIELDS(REQ_SET_NICK)
};

struct ANS_SET_NICK : ANS_BASE {
    bool RC = true;
    HAS_FIELDS(ANS_SET_NICK)
};

struct SOCIAL_INFO {
    std::string UserName, Email;
    HAS_FIELDS(SOCIAL_INFO)
};

struct REQ_AUTH_CREATE_ACCOUNT : REQ_BASE {
    std::string UUID;
    std::uint8_t StoreType = 0;
    SOCIAL_INFO SI;
    HAS_FIELDS(REQ_AUTH_CREATE_ACCOUNT)
};

struct ANS_AUTH_CREATE_ACCOUNT : ANS_BASE {
    std::string UKey;
    int StoreType = 0;
    std::int64_t SPT = 0;
    HAS_FIELDS(ANS_AUTH_CREATE_ACCOUNT)
};

struct REQ_CHECK_DEVICE_USER : REQ_BASE {
    std::string UDID, NICID, Ver, UUID;
    HAS_FIELDS(REQ_CHECK_DEVICE_USER)
};

struct ANS_CHECK_DEVICE_USER : ANS_BASE {
    std::string UKey;
    std::uint8_t IsNewDevice = 0;
    int SPT = 0;
    HAS_FIELDS(ANS_CHECK_DEVICE_USER)
};

struct USER_DEVICE_INFO {
    std::string UDID, OSBuildID, BOARD, BOOTLOADER, BRAND, PRODUCT, DEVICE, HARDWARE, MODEL, RadioVersion,
        OSVersion, BuildVersionCode, Country, Language, IP;
    HAS_FIELDS(USER_DEVICE_INFO)
};

struct REQ_LOGIN_AUTH : REQ_BASE {
    std::string UUID;
    USER_DEVICE_INFO DI;
    HAS_FIELDS(REQ_LOGIN_AUTH)
};

struct ANS_LOGIN_AUTH : ANS_BASE {
    std::string UKey, NN, BT, SKey, DecKey;
    std::int64_t SPT = 0;
    std::string HashKey;
    HAS_FIELDS(ANS_LOGIN_AUTH)
};

struct UPDATE_PUSH_NIGHT_PERMISSION : UPDATE_BASE {
    std::string UUID;
    bool AP = false;
    HAS_FIELDS(UPDATE_PUSH_NIGHT_PERMISSION)
};

struct SYNC_DUPLICATE_AUTH : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_AUTH)
};

// ---- channels ----

struct ChannelInfo {
    int SvrGroup = 0, ChNum = 0;
    std::string ChName, LobbyURL, GameURL, ChatURL;
    int MU = 0;   // how many fit
    int CCU = 0;  // how many are there
    int State = 0;
    HAS_FIELDS(ChannelInfo)
};

struct REQ_CHANNEL_MOVER_ENTRY : REQ_BASE {
    std::string SKey;
    int ChNum = 0;
    HAS_FIELDS(REQ_CHANNEL_MOVER_ENTRY)
};

struct ANS_CHANNEL_MOVER_ENTRY : ANS_BASE {
    std::string SKey;
    std::vector<ChannelInfo> ChList;
    std::int64_t SPT = 0;
    std::string HashKey;
    HAS_FIELDS(ANS_CHANNEL_MOVER_ENTRY)
};

struct REQ_GAME_CHANNEL_LIST : REQ_BASE {
    HAS_FIELDS(REQ_GAME_CHANNEL_LIST)
};

struct ANS_GAME_CHANNEL_LIST : ANS_BASE {
    std::vector<ChannelInfo> ChList;
    HAS_FIELDS(ANS_GAME_CHANNEL_LIST)
};

// ---- the publisher's accounts, and outside providers ----

enum ePlatformType : int { WEB = 0, ANDROID = 1, IOS = 2 };

enum eProviderType : int { GUEST = 0, FACEBOOK = 1, GOOGLE = 2, XJ = 3, APPLE = 4 };

enum eXjCode : int {
    INIT_VALUE = -1,
    SUCCESS = 0,
    LOGIN_FAILURE = 1,
    SYSTEM_ERROR = 4,
    NOT_EXIST_USER = 5,
    ACCESS_TOKEN_ERROR = 6,
    BIND_BIRTHDAY = 7,
    INVALID_EMAIL_OR_PASSWORD = 100,
    INVALID_TOKEN = 101,
    EXPIRED_TOKEN = 102,
    INVALID_REFRESHTOKEN = 103,
    INVALID_EMAIL = 104,
    INVALID_PLATFORM = 105,
    PARAMETER_TYPE_ERROR = 108,
    INVALID_SIGNATURE = 200,
    ALREADY_USED_EMAIL = 201,
    ALREADY_REGISTERED_NICKNAME = 202,
    INSUFFICIENT_BALANCE = 204,
    INVALID_PRODUCT = 205,
    INVALID_APPID = 206
};

struct REQ_XJ_SOCIAL_AUTH : REQ_BASE {
    int Platform = 0, Provider = 0;
    std::string AccessToken, Email, UID;
    HAS_FIELDS(REQ_XJ_SOCIAL_AUTH)
};

struct ANS_XJ_SOCIAL_AUTH : ANS_BASE {
    std::string UKey;
    int XjCode = 0;
    std::string XjToken;
    int XjExpire = 0;
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_SOCIAL_AUTH)
};

struct REQ_XJ_APPLE_AUTH : REQ_BASE {
    int Platform = 0;
    std::string AppleUid, Email;
    HAS_FIELDS(REQ_XJ_APPLE_AUTH)
};

struct ANS_XJ_APPLE_AUTH : ANS_BASE {
    std::string UKey;
    int XjCode = 0;
    std::string XjToken;
    int XjExpire = 0;
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_APPLE_AUTH)
};

struct REQ_XJ_APPLE_VERIFY : REQ_BASE {
    std::string AccessToken;
    HAS_FIELDS(REQ_XJ_APPLE_VERIFY)
};

struct ANS_XJ_APPLE_VERIFY : ANS_BASE {
    std::string Email;
    HAS_FIELDS(ANS_XJ_APPLE_VERIFY)
};

struct REQ_XJ_BIND_USER_INFO : REQ_BASE {
    std::string XjToken, Birthday;
    int Newsletter = 0;
    HAS_FIELDS(REQ_XJ_BIND_USER_INFO)
};

struct ANS_XJ_BIND_USER_INFO : ANS_BASE {
    int XjCode = 0;
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_BIND_USER_INFO)
};

struct REQ_XJ_AUTH_ENTER : REQ_BASE {
    HAS_FIELDS(REQ_XJ_AUTH_ENTER)
};

struct ANS_XJ_AUTH_ENTER : ANS_BASE {
    std::string NN, HashKey, BT, DebugMsg;
    HAS_FIELDS(ANS_XJ_AUTH_ENTER)
};

struct REQ_XJ_SET_NICKNAME : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_XJ_SET_NICKNAME)
};

struct ANS_XJ_SET_NICKNAME : ANS_BASE {
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_SET_NICKNAME)
};

// To the lobby hub, like another name.
struct UPDATE_LANGUAGE : UPDATE_BASE {
    std::string lang;  // "ENG", as when he signed in
    HAS_FIELDS(UPDATE_LANGUAGE)
};

struct REQ_XJ_AUTH : REQ_BASE {
    int Platform = 0;
    std::string Email, PW;
    HAS_FIELDS(REQ_XJ_AUTH)
};

struct ANS_XJ_AUTH : ANS_BASE {
    std::string UKey;
    int XjCode = 0;
    std::string XjToken;
    int XjExpire = 0;
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_AUTH)
};

struct REQ_XJ_REGISTER : REQ_BASE {
    std::string Email, PW, NN, Birthday;
    int Newsletter = 0, Platform = 0;
    HAS_FIELDS(REQ_XJ_REGISTER)
};

struct ANS_XJ_REGISTER : ANS_BASE {
    std::string UKey;
    int XjCode = 0;
    std::string XjToken;
    int XjExpire = 0;
    std::string DebugMsg;
    HAS_FIELDS(ANS_XJ_REGISTER)
};

// ---- guests ----

struct REQ_CHECK_EXIST_GUEST : REQ_BASE {
    int Platform = 0;
    std::string UDID;
    HAS_FIELDS(REQ_CHECK_EXIST_GUEST)
};

struct ANS_CHECK_EXIST_GUEST : ANS_BASE {
    std::string UKey;
    HAS_FIELDS(ANS_CHECK_EXIST_GUEST)
};

struct REQ_CREATE_GUEST : REQ_BASE {
    int Platform = 0;
    std::string UDID;
    HAS_FIELDS(REQ_CREATE_GUEST)
};

struct ANS_CREATE_GUEST : ANS_BASE {
    std::string UKey, Token;
    HAS_FIELDS(ANS_CREATE_GUEST)
};

struct REQ_GUEST_LOGIN : REQ_BASE {
    int Platform = 0;
    std::string UDID;
    HAS_FIELDS(REQ_GUEST_LOGIN)
};

struct ANS_GUEST_LOGIN : ANS_BASE {
    std::string UKey, Token;
    HAS_FIELDS(ANS_GUEST_LOGIN)
};

}  // namespace QivServerCommon::AuthProtocol
