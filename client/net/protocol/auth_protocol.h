// Messages of the auth hub: accounts, logging in, and the list of channels.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::AuthProtocol {

using namespace BaseProtocol;

// ---- accounts that belong to a device ----

// The client asks whether there is an account for this device.
struct REQ_IS_EXISTED_ACCOUNT : REQ_BASE {
    std::string UUID;  // id of the device
    std::string ScID;  // unused
    HAS_FIELDS(REQ_IS_EXISTED_ACCOUNT)

    const std::string& DeviceId() const { return UUID; }
    void SetDeviceId(const std::string& id) { UUID = id; }
};

struct ANS_IS_EXISTED_ACCOUNT : ANS_BASE {
    std::uint8_t existed = 0;  // 1 if there is an account
    HAS_FIELDS(ANS_IS_EXISTED_ACCOUNT)
};

// The player chooses the nickname of the device's new account.
struct REQ_SET_NICK : REQ_BASE {
    std::string UUID;  // id of the device
    std::string NN;    // nickname
    HAS_FIELDS(REQ_SET_NICK)

    const std::string& DeviceId() const { return UUID; }
    const std::string& Nickname() const { return NN; }
    void SetDeviceId(const std::string& id) { UUID = id; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_SET_NICK : ANS_BASE {
    bool RC = true;  // false if the nickname was refused
    HAS_FIELDS(ANS_SET_NICK)

    bool IsAccepted() const { return RC; }
};

// The player's identity at the store or login provider.
struct SOCIAL_INFO {
    std::string UserName, Email;
    HAS_FIELDS(SOCIAL_INFO)
};

// The client creates an account for this device.
struct REQ_AUTH_CREATE_ACCOUNT : REQ_BASE {
    std::string UUID;            // id of the device
    std::uint8_t StoreType = 0;  // the app store: 1 is ONE store, 3 the Play Store, 0 any other
    SOCIAL_INFO SI;              // the player's name and e-mail address at the login provider
    HAS_FIELDS(REQ_AUTH_CREATE_ACCOUNT)

    const std::string& DeviceId() const { return UUID; }
    void SetDeviceId(const std::string& id) { UUID = id; }
    void SetSocialInfo(const std::string& userName, const std::string& email) {
        SI.UserName = userName;
        SI.Email = email;
    }
};

struct ANS_AUTH_CREATE_ACCOUNT : ANS_BASE {
    std::string UKey;      // key of the new account
    int StoreType = 0;     // as in the request
    std::int64_t SPT = 0;  // unused
    HAS_FIELDS(ANS_AUTH_CREATE_ACCOUNT)

    void SetUserKey(const std::string& key) { UKey = key; }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_CHECK_DEVICE_USER : REQ_BASE {
    std::string UDID, NICID, Ver, UUID;
    HAS_FIELDS(REQ_CHECK_DEVICE_USER)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_CHECK_DEVICE_USER : ANS_BASE {
    std::string UKey;
    std::uint8_t IsNewDevice = 0;
    int SPT = 0;
    HAS_FIELDS(ANS_CHECK_DEVICE_USER)
};

// Describes the device. OSBuildID, RadioVersion and IP stay empty.
struct USER_DEVICE_INFO {
    std::string UDID, OSBuildID, BOARD, BOOTLOADER, BRAND, PRODUCT, DEVICE, HARDWARE, MODEL, RadioVersion,
        OSVersion, BuildVersionCode, Country, Language, IP;
    HAS_FIELDS(USER_DEVICE_INFO)

    void SetDeviceId(const std::string& id) { UDID = id; }
};

// The player logs in to the account of this device.
struct REQ_LOGIN_AUTH : REQ_BASE {
    std::string UUID;     // id of the device
    USER_DEVICE_INFO DI;  // the device
    HAS_FIELDS(REQ_LOGIN_AUTH)

    const std::string& DeviceId() const { return UUID; }
    void SetDeviceId(const std::string& id) { UUID = id; }
    void SetDevice(USER_DEVICE_INFO device) { DI = std::move(device); }
};

struct ANS_LOGIN_AUTH : ANS_BASE {
    std::string UKey;      // key of the account
    std::string NN;        // nickname
    std::string BT;        // unused
    std::string SKey;      // needed to change to another channel, see REQ_CHANNEL_MOVER_ENTRY
    std::string DecKey;    // stored by the client, but not used for anything
    std::int64_t SPT = 0;  // unused
    std::string HashKey;   // needed to enter the lobby, see REQ_XJ_LOBBY_ENTER
    HAS_FIELDS(ANS_LOGIN_AUTH)

    const std::string& UserKey() const { return UKey; }
    const std::string& Nickname() const { return NN; }
    const std::string& SessionKey() const { return SKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetSessionKey(const std::string& key) { SKey = key; }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_PUSH_NIGHT_PERMISSION : UPDATE_BASE {
    std::string UUID;
    bool AP = false;
    HAS_FIELDS(UPDATE_PUSH_NIGHT_PERMISSION)
};

// The same account was used to log in elsewhere, so this client is logged out.
struct SYNC_DUPLICATE_AUTH : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_AUTH)
};

// ---- channels ----

// A channel: a group of servers whose players can meet each other.
struct ChannelInfo {
    int SvrGroup = 0;  // number of the server group; the client doesn't read it
    int ChNum = 0;     // number of the channel
    std::string ChName, LobbyURL, GameURL, ChatURL;
    int MU = 0;     // number of players that fit, 0 for no limit
    int CCU = 0;    // number of players in the channel
    int State = 0;  // unused
    HAS_FIELDS(ChannelInfo)

    int Number() const { return ChNum; }
    const std::string& Name() const { return ChName; }
    int MaxPlayers() const { return MU; }
    int PlayerCount() const { return CCU; }

    void SetNumber(int number) { ChNum = number; }
    void SetName(std::string name) { ChName = std::move(name); }
    void SetPlayerCount(int count) { CCU = count; }
};

// The client asks to change to another channel.
struct REQ_CHANNEL_MOVER_ENTRY : REQ_BASE {
    std::string SKey;  // from the login, or from the last change of the channel
    int ChNum = 0;     // number of the new channel
    HAS_FIELDS(REQ_CHANNEL_MOVER_ENTRY)

    const std::string& SessionKey() const { return SKey; }
    void SetSessionKey(const std::string& key) { SKey = key; }
};

struct ANS_CHANNEL_MOVER_ENTRY : ANS_BASE {
    std::string SKey;  // needed for the next change of the channel
    std::vector<ChannelInfo> ChList;
    std::int64_t SPT = 0;  // unused
    std::string HashKey;   // needed to enter the lobby, see REQ_XJ_LOBBY_ENTER
    HAS_FIELDS(ANS_CHANNEL_MOVER_ENTRY)

    const std::string& SessionKey() const { return SKey; }
    const std::vector<ChannelInfo>& Channels() const { return ChList; }
    void SetSessionKey(const std::string& key) { SKey = key; }
    void SetChannels(std::vector<ChannelInfo> channels) { ChList = std::move(channels); }
};

struct REQ_GAME_CHANNEL_LIST : REQ_BASE {
    HAS_FIELDS(REQ_GAME_CHANNEL_LIST)
};

struct ANS_GAME_CHANNEL_LIST : ANS_BASE {
    std::vector<ChannelInfo> ChList;
    HAS_FIELDS(ANS_GAME_CHANNEL_LIST)

    const std::vector<ChannelInfo>& Channels() const { return ChList; }
    void SetChannels(std::vector<ChannelInfo> channels) { ChList = std::move(channels); }
};

// ---- accounts at the publisher, and at social networks ----

// The field Platform of requests.
enum ePlatformType : int { WEB = 0, ANDROID = 1, IOS = 2 };

// The field Provider of REQ_XJ_SOCIAL_AUTH.
enum eProviderType : int { GUEST = 0, FACEBOOK = 1, GOOGLE = 2, XJ = 3, APPLE = 4 };

// Result code of the publisher's account service. Answers contain the code in the field XjCode.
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

// The player logs in with an account of a social network.
struct REQ_XJ_SOCIAL_AUTH : REQ_BASE {
    int Platform = 0;         // ePlatformType
    int Provider = 0;         // eProviderType
    std::string AccessToken;  // the provider's proof of the login
    std::string Email;
    std::string UID;  // the player's id at the provider
    HAS_FIELDS(REQ_XJ_SOCIAL_AUTH)
};

struct ANS_XJ_SOCIAL_AUTH : ANS_BASE {
    std::string UKey;      // key of the account
    int XjCode = 0;        // eXjCode
    std::string XjToken;   // proves the login to the other servers
    int XjExpire = 0;      // seconds for which the token is valid
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_SOCIAL_AUTH)

    const std::string& UserKey() const { return UKey; }
};

// The player logs in with an Apple account.
struct REQ_XJ_APPLE_AUTH : REQ_BASE {
    int Platform = 0;      // ePlatformType
    std::string AppleUid;  // the player's id at Apple
    std::string Email;
    HAS_FIELDS(REQ_XJ_APPLE_AUTH)
};

struct ANS_XJ_APPLE_AUTH : ANS_BASE {
    std::string UKey;      // key of the account
    int XjCode = 0;        // eXjCode
    std::string XjToken;   // proves the login to the other servers
    int XjExpire = 0;      // seconds for which the token is valid
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_APPLE_AUTH)

    const std::string& UserKey() const { return UKey; }
};

// The client asks for the email address that belongs to an Apple login.
struct REQ_XJ_APPLE_VERIFY : REQ_BASE {
    std::string AccessToken;
    HAS_FIELDS(REQ_XJ_APPLE_VERIFY)
};

struct ANS_XJ_APPLE_VERIFY : ANS_BASE {
    std::string Email;
    HAS_FIELDS(ANS_XJ_APPLE_VERIFY)
};

// The client adds missing data to an account.
struct REQ_XJ_BIND_USER_INFO : REQ_BASE {
    std::string XjToken;  // from the login
    std::string Birthday;
    int Newsletter = 0;  // 1 if the player wants the newsletter
    HAS_FIELDS(REQ_XJ_BIND_USER_INFO)
};

struct ANS_XJ_BIND_USER_INFO : ANS_BASE {
    int XjCode = 0;        // eXjCode
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_BIND_USER_INFO)
};

// The client completes the login, before the player chooses a channel.
struct REQ_XJ_AUTH_ENTER : REQ_BASE {
    HAS_FIELDS(REQ_XJ_AUTH_ENTER)
};

struct ANS_XJ_AUTH_ENTER : ANS_BASE {
    std::string NN;        // nickname, empty if the player has none yet
    std::string HashKey;   // needed to enter the lobby, see REQ_XJ_LOBBY_ENTER
    std::string BT;        // unused
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_AUTH_ENTER)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

// The player chooses the nickname of a new account.
struct REQ_XJ_SET_NICKNAME : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_XJ_SET_NICKNAME)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_XJ_SET_NICKNAME : ANS_BASE {
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_SET_NICKNAME)
};

// The player has changed the language. The client sends this message to the lobby server, not to the auth
// server.
struct UPDATE_LANGUAGE : UPDATE_BASE {
    std::string lang;  // for example "ENG", as in the query of the auth connection
    HAS_FIELDS(UPDATE_LANGUAGE)
};

// The player logs in with an email address and a password.
struct REQ_XJ_AUTH : REQ_BASE {
    int Platform = 0;  // ePlatformType
    std::string Email;
    std::string PW;  // password
    HAS_FIELDS(REQ_XJ_AUTH)

    const std::string& Password() const { return PW; }
    void SetPassword(const std::string& password) { PW = password; }
};

struct ANS_XJ_AUTH : ANS_BASE {
    std::string UKey;      // key of the account
    int XjCode = 0;        // eXjCode
    std::string XjToken;   // proves the login to the other servers
    int XjExpire = 0;      // seconds for which the token is valid
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_AUTH)

    const std::string& UserKey() const { return UKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
};

// The player creates an account with an email address and a password.
struct REQ_XJ_REGISTER : REQ_BASE {
    std::string Email;
    std::string PW;  // password
    std::string NN;  // nickname
    std::string Birthday;
    int Newsletter = 0;  // 1 if the player wants the newsletter
    int Platform = 0;    // ePlatformType
    HAS_FIELDS(REQ_XJ_REGISTER)

    const std::string& Password() const { return PW; }
    const std::string& Nickname() const { return NN; }
    void SetPassword(const std::string& password) { PW = password; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_XJ_REGISTER : ANS_BASE {
    std::string UKey;      // key of the new account
    int XjCode = 0;        // eXjCode
    std::string XjToken;   // proves the login to the other servers
    int XjExpire = 0;      // seconds for which the token is valid
    std::string DebugMsg;  // reason of a failure, for the log
    HAS_FIELDS(ANS_XJ_REGISTER)

    const std::string& UserKey() const { return UKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
};

// ---- guests ----

// The client asks whether this device has a guest account.
struct REQ_CHECK_EXIST_GUEST : REQ_BASE {
    int Platform = 0;  // ePlatformType
    std::string UDID;  // id of the device
    HAS_FIELDS(REQ_CHECK_EXIST_GUEST)

    const std::string& DeviceId() const { return UDID; }
    void SetDeviceId(const std::string& id) { UDID = id; }
};

struct ANS_CHECK_EXIST_GUEST : ANS_BASE {
    std::string UKey;  // key of the account, empty if there is none
    HAS_FIELDS(ANS_CHECK_EXIST_GUEST)

    const std::string& UserKey() const { return UKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
};

// The client creates a guest account for this device.
struct REQ_CREATE_GUEST : REQ_BASE {
    int Platform = 0;  // ePlatformType
    std::string UDID;  // id of the device
    HAS_FIELDS(REQ_CREATE_GUEST)

    const std::string& DeviceId() const { return UDID; }
    void SetDeviceId(const std::string& id) { UDID = id; }
};

struct ANS_CREATE_GUEST : ANS_BASE {
    std::string UKey;   // key of the new account
    std::string Token;  // proves the login to the other servers
    HAS_FIELDS(ANS_CREATE_GUEST)

    const std::string& UserKey() const { return UKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
};

// The player logs in to the guest account of this device.
struct REQ_GUEST_LOGIN : REQ_BASE {
    int Platform = 0;  // ePlatformType
    std::string UDID;  // id of the device
    HAS_FIELDS(REQ_GUEST_LOGIN)

    const std::string& DeviceId() const { return UDID; }
    void SetDeviceId(const std::string& id) { UDID = id; }
};

struct ANS_GUEST_LOGIN : ANS_BASE {
    std::string UKey;   // key of the account
    std::string Token;  // proves the login to the other servers
    HAS_FIELDS(ANS_GUEST_LOGIN)

    const std::string& UserKey() const { return UKey; }
    void SetUserKey(const std::string& key) { UKey = key; }
};

}  // namespace QivServerCommon::AuthProtocol
