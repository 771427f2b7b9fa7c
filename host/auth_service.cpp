#include "host/auth_service.h"

#include "client/net/protocol/room_protocol.h"
#include "engine/core/text.h"
#include "host/room.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;

namespace host {

namespace {

constexpr int kMinNameLength = 4, kMaxNameLength = 16;  // see IsValidName()
constexpr std::size_t kMaxInputLength = 200;            // bytes of an email address, password or device id
constexpr int kTokenLifetime = 24 * 3600;               // seconds

// Limits for wrong passwords: per account, per IP address, and per device that has signed in to the account
// before. Several people may share an IP address, so that its limit is higher than that of an account. Known
// devices have a limit of their own, so that others who guess the password can't lock the owner out.
constexpr RateLimit kPasswordTriesForAccount{.burst = 10, .secondsPerUse = 60};
constexpr RateLimit kPasswordTriesFromAddress{.burst = 100, .secondsPerUse = 2};
constexpr RateLimit kPasswordTriesFromKnownDevice{.burst = 100, .secondsPerUse = 10};
constexpr std::size_t kMaxKnownDevices = 5;

// Limits for each IP address.
constexpr RateLimit kPasswordWorkLimit{.burst = 30, .secondsPerUse = 1};  // checking a password takes long
constexpr RateLimit kNewAccountLimit{.burst = 30, .secondsPerUse = 10};
// Higher than kNewAccountLimit, because a guest has no password, whose hash would take long to compute.
constexpr RateLimit kNewGuestLimit{.burst = 1000, .secondsPerUse = 5};

// Result codes of signing in by email. The general result code tells clients that the detailed one, for
// example kWrongPassword, is in the field XjCode.
constexpr auto kSeeDetailedResult = eRtn_Velmarsh_Error;
constexpr auto kWrongPassword = INVALID_EMAIL_OR_PASSWORD;

// The letters of nicknames: those that players of all languages can type. Others are forbidden, because most
// of them look like one of these, and could be used to imitate another player's name.
constexpr struct {
    char32_t first, last;
} kNameLetters[] = {{'0', '9'},       {'A', 'Z'},       {'a', 'z'},        {0xac00, 0xd7af},
                    {0x3400, 0x4dbf}, {0x4e00, 0x9fbf}, {0x20000, 0x2a6df}};

bool IsNameLetter(char32_t letter) {
    const auto contains = [letter](const auto& range) {
        return range.first <= letter && letter <= range.last;
    };
    return CharacterClassOf(letter) != CharacterClass::Other && std::ranges::any_of(kNameLetters, contains);
}

// Whether a nickname has a valid length, and only letters that are allowed. Wide letters, like Chinese ones,
// count twice.
bool IsValidName(const std::string& name) {
    constexpr char32_t kLastNarrowLetter = 255;
    int length = 0;
    for (std::size_t position = 0; position < name.size();) {
        const char32_t letter = ReadCodePoint(name, position);
        if (!IsNameLetter(letter)) return false;
        length += letter > kLastNarrowLetter ? 2 : 1;
    }
    return length >= kMinNameLength && length <= kMaxNameLength;
}

// Gives the client new tokens for its next steps: one to enter the lobby, and one to return from there to the
// list of channels.
template <class Answer>
void GiveNewTokens(Player& player, Answer& answer) {
    player.lobbyToken = RandomSecret();
    player.returnToken = RandomSecret();
    answer.HashKey = player.lobbyToken;
    answer.SetSessionKey(player.returnToken);
}

// Returns the device id from the connection's URL, or "". This id only tells devices apart, for the limits
// of wrong passwords. It is not the secret id with which a guest signs in.
std::string DeviceIdOf(const Connection& connection) {
    const auto device = connection.query.find("udid");
    if (device == connection.query.end() || device->second.size() > kMaxInputLength) return "";
    return device->second;
}

// How often a password may be guessed. Wrong passwords with the same `key` are counted together.
struct GuessLimit {
    RateLimit rate;
    std::string key;
};

// Returns the limits for a client that signs in to this account: see kPasswordTriesForAccount.
std::vector<GuessLimit> GuessLimitsFor(const Connection& connection, const Account& account) {
    const std::string device = DeviceIdOf(connection), accountKey = "password of " + account.secretKey;
    const bool isKnownDevice = !device.empty() && std::ranges::count(account.knownDevices, device) > 0;
    if (isKnownDevice) return {GuessLimit{kPasswordTriesFromKnownDevice, accountKey + " on " + device}};
    return {GuessLimit{kPasswordTriesForAccount, accountKey},
            GuessLimit{kPasswordTriesFromAddress, "password from " + connection.address}};
}

// Adds to an answer the key and the token, which the client has to send when it enters the lobby.
template <class Answer>
void AddLobbyCredentials(Answer& answer, const Player& player) {
    answer.SetUserKey(player.account.secretKey);
    answer.XjToken = player.sessionToken;
    answer.XjExpire = kTokenLifetime;  // seconds
}

void CheckDeviceId(const std::string& device) {
    if (IsBlank(device) || device.size() > kMaxInputLength) throw RequestError{eRtn_Req_Not_Exist_UDID};
}

}  // namespace

// Registers the methods that clients can call. A new player chooses his first name with SetName(). Players
// in the lobby, who have a name already, change it with Rename(), which is a method of the lobby hub.
AuthService::AuthService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Auth, *this, &AuthService::CheckGuest, &AuthService::CreateGuest,
                &AuthService::SignInGuest, &AuthService::SignInByEmail, &AuthService::Register,
                &AuthService::SignInBySocial, &AuthService::SignInByApple, &AuthService::VerifyApple,
                &AuthService::BindUserInfo, &AuthService::HasProviderAccount,
                &AuthService::CreateByProviderId, &AuthService::SetNameByProviderId,
                &AuthService::SignInByProviderId, &AuthService::Enter, &AuthService::SetName,
                &AuthService::ListChannels, &AuthService::ReturnToChannelList);
    methods.AddAs(Hub::Lobby, *this, "ANS_XJ_SET_NICKNAME", &AuthService::Rename);
}

// ---- guests: the account belongs to a device, and needs no password ----

// Returns the account of a device. Throws if the device has none.
Account AuthService::FindGuestOrRefuse(const std::string& device) {
    CheckDeviceId(device);
    auto account = server_.accounts.FindByDevice(device);
    if (!account) throw RequestError{eRtn_DB_Failed_Not_Exist_UDID};
    return std::move(*account);
}

Account AuthService::CreateGuestAccount(const Connection& connection, const std::string& device) {
    if (!server_.rateLimiter.TryConsume(kNewGuestLimit, "new guests from " + connection.address))
        throw RequestError{eRtn_DB_Too_Many_Request};
    return server_.accounts.CreateForDevice(device).value();
}

// Tells a client whether its device has an account.
ANS_CHECK_EXIST_GUEST AuthService::CheckGuest(Connection&, const REQ_CHECK_EXIST_GUEST& request) {
    const std::string& device = request.DeviceId();
    CheckDeviceId(device);
    ANS_CHECK_EXIST_GUEST answer;
    if (const auto account = server_.accounts.FindByDevice(device))
        answer.SetUserKey(account->secretKey);
    else
        answer.SetResultCode(eRtn_DB_Failed_Not_Exist_UDID);
    return answer;
}

// Creates an account for a device. If it has one already, the answer contains that, so that a repeated
// request does no harm.
ANS_CREATE_GUEST AuthService::CreateGuest(Connection& connection, const REQ_CREATE_GUEST& request) {
    const std::string& device = request.DeviceId();
    CheckDeviceId(device);
    auto account = server_.accounts.FindByDevice(device);
    if (!account) account = CreateGuestAccount(connection, device);
    ANS_CREATE_GUEST answer;
    answer.SetUserKey(account->secretKey);
    answer.Token = RandomSecret();
    return answer;
}

// Signs a guest in. The answer contains his key and a token, which his client has to send when it enters the
// lobby.
ANS_GUEST_LOGIN AuthService::SignInGuest(Connection& connection, const REQ_GUEST_LOGIN& request) {
    const PlayerPtr player = server_.players.SignIn(connection, FindGuestOrRefuse(request.DeviceId()));
    ANS_GUEST_LOGIN answer;
    answer.SetUserKey(player->account.secretKey);
    answer.Token = player->sessionToken;
    return answer;
}

// ---- guests whose id comes from an app store or another provider ----

ANS_IS_EXISTED_ACCOUNT AuthService::HasProviderAccount(Connection&, const REQ_IS_EXISTED_ACCOUNT& request) {
    const std::string& providerId = request.DeviceId();
    CheckDeviceId(providerId);
    ANS_IS_EXISTED_ACCOUNT answer;
    answer.existed = server_.accounts.FindByDevice(providerId).has_value();
    return answer;
}

// Creates a guest's account for the id that an app store or another sign-in provider has given the player.
// Unlike CreateGuest(), refuses an id that has an account.
ANS_AUTH_CREATE_ACCOUNT AuthService::CreateByProviderId(Connection& connection,
                                                        const REQ_AUTH_CREATE_ACCOUNT& request) {
    const std::string& providerId = request.DeviceId();
    CheckDeviceId(providerId);
    if (server_.accounts.FindByDevice(providerId)) throw RequestError{eRtn_DB_ALREADY_EXISTED_ACCOUNT};
    ANS_AUTH_CREATE_ACCOUNT answer;
    answer.SetUserKey(CreateGuestAccount(connection, providerId).secretKey);
    answer.StoreType = request.StoreType;
    return answer;
}

ANS_SET_NICK AuthService::SetNameByProviderId(Connection&, const REQ_SET_NICK& request) {
    Account account = FindGuestOrRefuse(request.DeviceId());
    SetFirstName(account, request.Nickname());
    return {};
}

// Signs a guest in by the id that an app store or another sign-in provider has given him. The answer
// contains the tokens for the next steps: one to enter the lobby, and one to return from there to the list of
// channels. A guest without a nickname is refused with a result code that makes the client ask for one.
ANS_LOGIN_AUTH AuthService::SignInByProviderId(Connection& connection, const REQ_LOGIN_AUTH& request) {
    Account account = FindGuestOrRefuse(request.DeviceId());
    if (account.name.empty()) throw RequestError{eRtn_Account_Has_No_Nick};
    const PlayerPtr player = server_.players.SignIn(connection, std::move(account));
    ANS_LOGIN_AUTH answer;
    answer.SetUserKey(player->account.secretKey);
    answer.SetNickname(player->account.name);
    GiveNewTokens(*player, answer);
    return answer;
}

// ---- accounts with an email address and a password ----

// Runs slow work with a password on another thread, and returns its result. In the first run of a call, this
// throws an exception, which interrupts the call. When the work is done, the hub server runs the call again
// from its start, and this function returns the result. Therefore a call must not change anything before it
// gets here.
std::string AuthService::RunInBackgroundAndRestartCall(Connection& connection,
                                                       std::function<std::string()> work) {
    const bool isFirstRun = !connection.backgroundResult.has_value();
    const std::string rateLimitKey = "passwords of " + connection.address;
    // Only the first run counts for the limit, because the second one only gets the result.
    if (isFirstRun && !server_.rateLimiter.TryConsume(kPasswordWorkLimit, rateLimitKey))
        throw RequestError{eRtn_DB_Too_Many_Request};
    return connection.RunInBackground(std::move(work));
}

// Compares a password with that of an account. Interrupts the client's call: see
// RunInBackgroundAndRestartCall().
bool AuthService::IsPasswordCorrect(Connection& connection, const std::string& email,
                                    const std::string& password) {
    static constexpr const char *kCorrect = "correct", *kWrong = "wrong";  // background work returns a text
    const auto verify = [password, hash = server_.accounts.PasswordHashOf(email)] {
        return std::string(VerifyPassword(password, hash) ? kCorrect : kWrong);
    };
    return RunInBackgroundAndRestartCall(connection, verify) == kCorrect;
}

// Returns false if the password is wrong, or if there were too many wrong ones: see GuessLimitsFor().
bool AuthService::CheckPassword(Connection& connection, const Account& account, const REQ_XJ_AUTH& request) {
    const std::string &password = request.Password(), &email = request.Email;
    RateLimiter& rateLimiter = server_.rateLimiter;
    const std::vector<GuessLimit> limits = GuessLimitsFor(connection, account);
    for (const GuessLimit& limit : limits)
        if (!rateLimiter.IsAllowed(limit.rate, limit.key)) return false;
    if (password.size() > kMaxInputLength) return false;
    if (IsPasswordCorrect(connection, email, password)) return true;
    for (const GuessLimit& limit : limits) rateLimiter.Consume(limit.rate, limit.key);
    return false;
}

namespace {
// Tells the client why a player couldn't sign in by email address.
ANS_XJ_AUTH SignInError(int reason) {
    ANS_XJ_AUTH answer;
    answer.SetResultCode(kSeeDetailedResult);
    answer.XjCode = reason;  // detailed result code
    return answer;
}
}  // namespace

// Signs a player in by email address and password. The answer says which of them is wrong. The player's
// device is remembered, so that he can still sign in from it while others guess his password.
ANS_XJ_AUTH AuthService::SignInByEmail(Connection& connection, const REQ_XJ_AUTH& request) {
    const std::string& email = request.Email;
    std::optional<Account> account = server_.accounts.FindByEmail(email);
    if (!account) return SignInError(NOT_EXIST_USER);
    const bool isPasswordCorrect = CheckPassword(connection, *account, request);
    if (!isPasswordCorrect) return SignInError(kWrongPassword);
    const PlayerPtr player = server_.players.SignIn(connection, std::move(*account));
    RememberDevice(*player, DeviceIdOf(connection));
    ANS_XJ_AUTH answer;
    AddLobbyCredentials(answer, *player);
    return answer;
}

// Adds a device to those that the account knows. Known devices may try more passwords than others: see
// kPasswordTriesFromKnownDevice.
void AuthService::RememberDevice(Player& player, const std::string& device) {
    if (device.empty()) return;                        // the client hasn't sent a valid id
    auto& knownDevices = player.account.knownDevices;  // the one that was used last is at the end
    const bool isMostRecentDevice = !knownDevices.empty() && knownDevices.back() == device;
    if (isMostRecentDevice) return;
    server_.TryChangeAccount(player, "can't save the device of an account", [&] {
        std::erase(knownDevices, device);
        knownDevices.push_back(device);
        if (knownDevices.size() > kMaxKnownDevices) knownDevices.erase(knownDevices.begin());
    });
}

// Throws if a new account can't have this email address, password or nickname.
void AuthService::RequireValidNewAccount(const std::string& email, const std::string& password,
                                         const std::string& name) {
    const std::size_t atSign = email.find('@');
    const bool isEmail = atSign > 0 && atSign < email.size() - 1;
    if (!isEmail || email.size() > kMaxInputLength) throw RequestError{eRtn_Req_Not_Exist_Email};
    if (password.empty() || password.size() > kMaxInputLength) throw RequestError{eRtn_Req_Invalid_Password};
    if (server_.accounts.FindByEmail(email)) throw RequestError{eRtn_DB_ALREADY_EXISTED_ACCOUNT};
    if (!IsValidName(name) || server_.tables.IsForbiddenName(name)) throw RequestError{eRtn_NameInvalid};
    if (server_.accounts.IsNameTaken(name)) throw RequestError{eRtn_DB_NickName_is_Duplicate};
}

// Creates an account with an email address, a password and a nickname, and signs the player in.
ANS_XJ_REGISTER AuthService::Register(Connection& connection, const REQ_XJ_REGISTER& request) {
    const std::string &email = request.Email, &password = request.Password(), &name = request.Nickname();
    const std::string rateLimitKey = "new accounts from " + connection.address;
    RequireValidNewAccount(email, password, name);
    if (!server_.rateLimiter.IsAllowed(kNewAccountLimit, rateLimitKey))
        throw RequestError{eRtn_DB_Too_Many_Request};
    // Throws at first. When the hash is ready, Register() runs again from the top, and this returns the hash.
    // So nothing may be changed above this line.
    const std::string passwordHash =
        RunInBackgroundAndRestartCall(connection, [password] { return HashPassword(password); });
    server_.rateLimiter.Consume(kNewAccountLimit, rateLimitKey);
    Account account = server_.accounts.CreateForEmail(email, passwordHash, name).value();
    const PlayerPtr player = server_.players.SignIn(connection, std::move(account));
    RememberDevice(*player, DeviceIdOf(connection));
    ANS_XJ_REGISTER answer;
    AddLobbyCredentials(answer, *player);
    return answer;
}

// ---- accounts of other providers, which the local servers don't support ----

namespace {
template <class Answer>
Answer NotSupported() {
    Answer answer;
    answer.SetResultCode(eRtn_Not_Support_Contents);
    if constexpr (requires { answer.XjCode; }) answer.XjCode = LOGIN_FAILURE;
    return answer;
}
}  // namespace

ANS_XJ_SOCIAL_AUTH AuthService::SignInBySocial(Connection&, const REQ_XJ_SOCIAL_AUTH&) {
    return NotSupported<ANS_XJ_SOCIAL_AUTH>();
}
ANS_XJ_APPLE_AUTH AuthService::SignInByApple(Connection&, const REQ_XJ_APPLE_AUTH&) {
    return NotSupported<ANS_XJ_APPLE_AUTH>();
}
ANS_XJ_APPLE_VERIFY AuthService::VerifyApple(Connection&, const REQ_XJ_APPLE_VERIFY&) {
    return NotSupported<ANS_XJ_APPLE_VERIFY>();
}
ANS_XJ_BIND_USER_INFO AuthService::BindUserInfo(Connection&, const REQ_XJ_BIND_USER_INFO&) {
    return NotSupported<ANS_XJ_BIND_USER_INFO>();
}

// ---- nicknames and channels ----

// Gives the client the token for the lobby. If the player has no nickname yet, the result code asks for it.
ANS_XJ_AUTH_ENTER AuthService::Enter(Player& player, const REQ_XJ_AUTH_ENTER&) {
    player.lobbyToken = RandomSecret();
    ANS_XJ_AUTH_ENTER answer;
    answer.SetNickname(player.account.name);
    answer.HashKey = player.lobbyToken;  // needed to enter the lobby
    const bool hasName = !player.account.name.empty();
    if (!hasName) answer.SetResultCode(eRtn_Account_Has_No_Nick);
    return answer;
}

ANS_XJ_SET_NICKNAME AuthService::SetName(Player& player, const REQ_XJ_SET_NICKNAME& request) {
    SetFirstName(player.account, request.Nickname());
    return {};
}

// Changes the name of a player who is in the lobby, and tells friends and the other players in his room.
ANS_XJ_SET_NICKNAME AuthService::Rename(Player& player, const REQ_XJ_SET_NICKNAME& request) {
    ChangeName(player.account, request.Nickname());
    server_.players.onRenamed(player);
    if (Room* const room = player.room) {
        room->BroadcastUserInfo(player);
        if (room->owner == &player) room->SetOwner(player);  // the room's title is its owner's name
        room->Broadcast(room->RoomSettingsMessage());
    }
    server_.missions.AddProgress(player, {{eMissionConditionType::eChangNickName}});
    return {};
}

void AuthService::SetFirstName(Account& account, const std::string& name) {
    if (!account.name.empty()) throw RequestError{eRtn_NameInvalid};
    ChangeName(account, name);
}

void AuthService::ChangeName(Account& account, const std::string& name) {
    if (!IsValidName(name) || server_.tables.IsForbiddenName(name)) throw RequestError{eRtn_NameInvalid};
    if (!server_.accounts.TryRename(account, name)) throw RequestError{eRtn_NameAlreadyUse};
}

ANS_GAME_CHANNEL_LIST AuthService::ListChannels(Player& player, const REQ_GAME_CHANNEL_LIST&) {
    ANS_GAME_CHANNEL_LIST answer;
    answer.SetChannels(Channels(player));
    return answer;
}

namespace {
// SignInByProviderId() and each return give the client a new return token, and older ones are refused. A
// client that has signed in otherwise has none at its first return. It has already proved with the secret
// player key who the player is.
bool IsReturnTokenValid(const Player& player, const std::string& returnToken) {
    return returnToken.empty() || returnToken == player.returnToken;
}
}  // namespace

// Finds the player who wants to return from the lobby to the list of channels. Refuses if the time for that
// is over, or if the key or the token is wrong.
PlayerPtr AuthService::FindReturningPlayerOrRefuse(const std::string& playerKey,
                                                   const std::string& returnToken) {
    const PlayerPtr player = server_.players.FindByKey(playerKey);
    const bool isInTime = player && server_.timers.Now() < player->returnDeadline;
    if (!isInTime || !IsReturnTokenValid(*player, returnToken)) throw RequestError{eRtn_User_Invalid_Session};
    return player;
}

// Lets a player who has left the lobby return to the list of channels. His client has opened a new
// connection, but he needn't sign in again. The answer contains the channels, and new tokens for the next
// steps of his client.
ANS_CHANNEL_MOVER_ENTRY AuthService::ReturnToChannelList(Connection& connection,
                                                         const REQ_CHANNEL_MOVER_ENTRY& request) {
    const std::string &playerKey = request.UKey, &returnToken = request.SessionKey();
    const PlayerPtr player = FindReturningPlayerOrRefuse(playerKey, returnToken);
    player->returnDeadline = 0;  // the player can't return again before his next visit of the lobby
    server_.players.SetConnection(connection, Hub::Auth, player);
    ANS_CHANNEL_MOVER_ENTRY answer;
    answer.SetChannels(Channels(*player));
    GiveNewTokens(*player, answer);
    return answer;
}

// Returns the channels that the player can choose: the local servers have a single one, which is the lobby.
std::vector<ChannelInfo> AuthService::Channels(const Player& player) const {
    ChannelInfo channel;
    channel.SvrGroup = 1;
    channel.SetNumber(1);
    channel.SetName(server_.tables.LocalisedText(text_id::kChannelName, player.language));
    channel.LobbyURL = channel.GameURL = channel.ChatURL = server_.hubUrl;
    channel.SetPlayerCount(server_.players.CountInLobby());
    return {channel};
}

}  // namespace host
