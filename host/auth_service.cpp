#include "host/auth_service.h"

#include "client/net/protocol/room_protocol.h"
#include "engine/core/text.h"
#include "host/room.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;

namespace host {

namespace {

constexpr int kShortestName = 4, kLongestName = 16, kWide = 2;
// Wrong passwords for one account, and from one machine, where several people may play. They don't count
// against devices that the account knows: those have mistakes of their own, more than anybody makes.
constexpr RateLimit kOfAccount{.burst = 10, .interval = 60}, kFromMachine{.burst = 100, .interval = 2};
constexpr RateLimit kOfDevice{.burst = 100, .interval = 10};
constexpr std::size_t kKnownDevices = 5;
constexpr RateLimit kPasswords{.burst = 30, .interval = 1};  // right ones, too: each takes the servers' time
constexpr RateLimit kNewAccounts{.burst = 30, .interval = 10};  // from one machine
constexpr RateLimit kNewGuests{.burst = 1000, .interval = 5};   // they cost nothing but room on the disk
constexpr int kTokenSeconds = 24 * 3600;
constexpr std::size_t kLongestInput = 200;

// What players of all languages can type. Other letters look like one of these.
constexpr struct {
    char32_t first, last;
} kLetters[] = {{'0', '9'},       {'A', 'Z'},       {'a', 'z'},        {0xac00, 0xd7af},
                {0x3400, 0x4dbf}, {0x4e00, 0x9fbf}, {0x20000, 0x2a6df}};

// Those that take up more room count twice.
bool IsName(const std::string& name) {
    int length = 0;
    for (std::size_t at = 0; at < name.size();) {
        const char32_t letter = NextLetter(name, at);
        const auto holds = [&](const auto& range) { return range.first <= letter && letter <= range.last; };
        if (ClassOf(letter) == LetterClass::Other || std::ranges::none_of(kLetters, holds)) return false;
        length += letter > 255 ? kWide : 1;
    }
    return length >= kShortestName && length <= kLongestName;
}

// As the client names it when it connects: not by the id that opens a guest's account.
std::string DeviceOf(const Connection& from) {
    const auto said = from.query.find("udid");
    return said == from.query.end() || said->second.size() > kLongestInput ? "" : said->second;
}

void CheckDevice(const std::string& device) {
    if (IsBlank(device) || device.size() > kLongestInput) throw Refusal{eRtn_Req_Not_Exist_UDID};
}

}  // namespace

AuthService::AuthService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Auth, *this, &AuthService::CheckGuest, &AuthService::MakeGuest,
                &AuthService::SignInGuest, &AuthService::SignInByMail, &AuthService::Register,
                &AuthService::SignInBySocial, &AuthService::SignInByApple, &AuthService::VerifyApple,
                &AuthService::BindUserInfo, &AuthService::IsKnown, &AuthService::MakeById,
                &AuthService::SetNameById, &AuthService::SignInById, &AuthService::Enter,
                &AuthService::SetName, &AuthService::ListChannels, &AuthService::ComeBack);
    methods.AddAs(Hub::Lobby, *this, "ANS_XJ_SET_NICKNAME", &AuthService::Rename);
}

// ---- guests: whoever has the device has the account ----

Account AuthService::OfDevice(const std::string& device) {
    CheckDevice(device);
    auto account = realm_.accounts.FindByDevice(device);
    if (!account) throw Refusal{eRtn_DB_Failed_Not_Exist_UDID};
    return std::move(*account);
}

ANS_CHECK_EXIST_GUEST AuthService::CheckGuest(Connection&, const REQ_CHECK_EXIST_GUEST& asked) {
    CheckDevice(asked.UDID);
    ANS_CHECK_EXIST_GUEST answer;
    if (const auto account = realm_.accounts.FindByDevice(asked.UDID))
        answer.UKey = account->key;
    else
        answer.RS = eRtn_DB_Failed_Not_Exist_UDID;
    return answer;
}

Account AuthService::NewGuest(const Connection& from, const std::string& device) {
    if (!realm_.rateLimiter.TryConsume(kNewGuests, "new guests from " + from.address))
        throw Refusal{eRtn_DB_Too_Many_Request};
    return realm_.accounts.MakeForDevice(device).value();
}

ANS_CREATE_GUEST AuthService::MakeGuest(Connection& from, const REQ_CREATE_GUEST& asked) {
    CheckDevice(asked.UDID);
    auto account = realm_.accounts.FindByDevice(asked.UDID);
    if (!account) account = NewGuest(from, asked.UDID);
    ANS_CREATE_GUEST answer;
    answer.UKey = account->key;
    answer.Token = NewSecret();
    return answer;
}

ANS_GUEST_LOGIN AuthService::SignInGuest(Connection& from, const REQ_GUEST_LOGIN& asked) {
    const PlayerPtr player = realm_.players.Enter(from, OfDevice(asked.UDID));
    ANS_GUEST_LOGIN answer;
    answer.UKey = player->account.key;
    answer.Token = player->token;
    return answer;
}

// The same by the id that stores and providers know.

ANS_IS_EXISTED_ACCOUNT AuthService::IsKnown(Connection&, const REQ_IS_EXISTED_ACCOUNT& asked) {
    CheckDevice(asked.UUID);
    ANS_IS_EXISTED_ACCOUNT answer;
    answer.existed = realm_.accounts.FindByDevice(asked.UUID).has_value();
    return answer;
}

ANS_AUTH_CREATE_ACCOUNT AuthService::MakeById(Connection& from, const REQ_AUTH_CREATE_ACCOUNT& asked) {
    CheckDevice(asked.UUID);
    if (realm_.accounts.FindByDevice(asked.UUID)) throw Refusal{eRtn_DB_ALREADY_EXISTED_ACCOUNT};
    ANS_AUTH_CREATE_ACCOUNT answer;
    answer.UKey = NewGuest(from, asked.UUID).key;
    answer.StoreType = asked.StoreType;
    return answer;
}

ANS_SET_NICK AuthService::SetNameById(Connection&, const REQ_SET_NICK& asked) {
    Account account = OfDevice(asked.UUID);
    GiveFirstName(account, asked.NN);
    return {};
}

ANS_LOGIN_AUTH AuthService::SignInById(Connection& from, const REQ_LOGIN_AUTH& asked) {
    Account account = OfDevice(asked.UUID);
    if (account.name.empty()) throw Refusal{eRtn_Account_Has_No_Nick};
    const PlayerPtr player = realm_.players.Enter(from, std::move(account));
    player->lobbyKey = NewSecret();
    player->moveKey = NewSecret();
    ANS_LOGIN_AUTH answer;
    answer.UKey = player->account.key;
    answer.NN = player->account.name;
    answer.SKey = player->moveKey;
    answer.HashKey = player->lobbyKey;
    return answer;
}

// ---- accounts with an address and a password ----

std::string AuthService::WorkOut(Connection& from, std::function<std::string()> work) {
    if (!from.workedOut && !realm_.rateLimiter.TryConsume(kPasswords, "passwords of " + from.address))
        throw Refusal{eRtn_DB_Too_Many_Request};
    return from.RunInBackground(std::move(work));
}

ANS_XJ_AUTH AuthService::SignInByMail(Connection& from, const REQ_XJ_AUTH& asked) {
    ANS_XJ_AUTH answer;
    const auto refuse = [&answer](eXjCode why) {
        answer.RS = eRtn_Velmarsh_Error;
        answer.XjCode = why;
        return answer;
    };
    auto account = realm_.accounts.FindByEmail(asked.Email);
    if (!account) return refuse(NOT_EXIST_USER);
    const std::string device = DeviceOf(from);
    const bool isKnown = !device.empty() && std::ranges::count(account->devices, device) > 0;
    const std::string ofAccount = "password of " + account->key;
    std::vector<std::pair<RateLimit, std::string>> guesses{{kOfAccount, ofAccount},
                                                           {kFromMachine, "password from " + from.address}};
    if (isKnown) guesses = {{kOfDevice, ofAccount + " on " + device}};
    RateLimiter& allowances = realm_.rateLimiter;
    const auto isLeft = [&](const auto& guess) { return allowances.IsAllowed(guess.first, guess.second); };
    if (!std::ranges::all_of(guesses, isLeft) || asked.PW.size() > kLongestInput)
        return refuse(INVALID_EMAIL_OR_PASSWORD);
    const auto opens = [said = asked.PW, kept = realm_.accounts.PasswordHashOf(asked.Email)] {
        return std::string(VerifyPassword(said, kept) ? "yes" : "no");
    };
    if (WorkOut(from, opens) != "yes") {
        for (const auto& [rule, what] : guesses) allowances.Consume(rule, what);
        return refuse(INVALID_EMAIL_OR_PASSWORD);
    }
    const PlayerPtr player = EnterKnown(from, std::move(*account));
    answer.UKey = player->account.key;
    answer.XjToken = player->token;
    answer.XjExpire = kTokenSeconds;
    return answer;
}

// From now on the account knows his device.
PlayerPtr AuthService::EnterKnown(Connection& from, Account account) {
    const PlayerPtr player = realm_.players.Enter(from, std::move(account));
    const std::string device = DeviceOf(from);
    auto& known = player->account.devices;
    if (device.empty() || (!known.empty() && known.back() == device)) return player;
    realm_.TryChange(*player, "an account doesn't know its player's device yet", [&] {
        std::erase(known, device);
        known.push_back(device);
        if (known.size() > kKnownDevices) known.erase(known.begin());
    });
    return player;
}

ANS_XJ_REGISTER AuthService::Register(Connection& from, const REQ_XJ_REGISTER& asked) {
    const std::size_t at = asked.Email.find('@');
    if (at == 0 || at >= asked.Email.size() - 1 || asked.Email.size() > kLongestInput)
        throw Refusal{eRtn_Req_Not_Exist_Email};
    if (asked.PW.empty() || asked.PW.size() > kLongestInput) throw Refusal{eRtn_Req_Invalid_Password};
    if (realm_.accounts.FindByEmail(asked.Email)) throw Refusal{eRtn_DB_ALREADY_EXISTED_ACCOUNT};
    if (!IsName(asked.NN) || realm_.tables.IsForbiddenName(asked.NN)) throw Refusal{eRtn_NameInvalid};
    if (realm_.accounts.IsTaken(asked.NN)) throw Refusal{eRtn_DB_NickName_is_Duplicate};

    const std::string newAccounts = "new accounts from " + from.address;
    if (!realm_.rateLimiter.IsAllowed(kNewAccounts, newAccounts)) throw Refusal{eRtn_DB_Too_Many_Request};
    const std::string sealed = WorkOut(from, [said = asked.PW] { return HashPassword(said); });
    realm_.rateLimiter.Consume(kNewAccounts, newAccounts);
    auto account = realm_.accounts.MakeForMail(asked.Email, sealed, asked.NN);
    const PlayerPtr player = EnterKnown(from, std::move(*account));
    ANS_XJ_REGISTER answer;
    answer.UKey = player->account.key;
    answer.XjToken = player->token;
    answer.XjExpire = kTokenSeconds;
    return answer;
}

// ---- outside providers: there is none on this machine ----

namespace {
template <class Answer>
Answer NoProvider() {
    Answer answer;
    answer.RS = eRtn_Not_Support_Contents;
    if constexpr (requires { answer.XjCode; }) answer.XjCode = LOGIN_FAILURE;
    return answer;
}
}  // namespace

ANS_XJ_SOCIAL_AUTH AuthService::SignInBySocial(Connection&, const REQ_XJ_SOCIAL_AUTH&) {
    return NoProvider<ANS_XJ_SOCIAL_AUTH>();
}
ANS_XJ_APPLE_AUTH AuthService::SignInByApple(Connection&, const REQ_XJ_APPLE_AUTH&) {
    return NoProvider<ANS_XJ_APPLE_AUTH>();
}
ANS_XJ_APPLE_VERIFY AuthService::VerifyApple(Connection&, const REQ_XJ_APPLE_VERIFY&) {
    return NoProvider<ANS_XJ_APPLE_VERIFY>();
}
ANS_XJ_BIND_USER_INFO AuthService::BindUserInfo(Connection&, const REQ_XJ_BIND_USER_INFO&) {
    return NoProvider<ANS_XJ_BIND_USER_INFO>();
}

// ---- on to the lobby ----

ANS_XJ_AUTH_ENTER AuthService::Enter(Player& player, const REQ_XJ_AUTH_ENTER&) {
    player.lobbyKey = NewSecret();
    ANS_XJ_AUTH_ENTER answer;
    answer.NN = player.account.name;
    answer.HashKey = player.lobbyKey;
    if (player.account.name.empty()) answer.RS = eRtn_Account_Has_No_Nick;
    return answer;
}

ANS_XJ_SET_NICKNAME AuthService::SetName(Player& player, const REQ_XJ_SET_NICKNAME& asked) {
    GiveFirstName(player.account, asked.NN);
    return {};
}

ANS_XJ_SET_NICKNAME AuthService::Rename(Player& player, const REQ_XJ_SET_NICKNAME& asked) {
    GiveName(player.account, asked.NN);
    realm_.players.onRenamed(player);
    if (Room* const room = player.room) {
        room->Introduce(player);
        if (room->master == &player) room->SetMaster(player);
        room->Broadcast(room->Rules());
    }
    realm_.missions.Count(player, {{eMissionConditionType::eChangNickName}});
    return {};
}

void AuthService::GiveFirstName(Account& account, const std::string& name) {
    if (!account.name.empty()) throw Refusal{eRtn_NameInvalid};
    GiveName(account, name);
}

void AuthService::GiveName(Account& account, const std::string& name) {
    if (!IsName(name) || realm_.tables.IsForbiddenName(name)) throw Refusal{eRtn_NameInvalid};
    if (!realm_.accounts.Name(account, name)) throw Refusal{eRtn_NameAlreadyUse};
}

ANS_GAME_CHANNEL_LIST AuthService::ListChannels(Player& player, const REQ_GAME_CHANNEL_LIST&) {
    ANS_GAME_CHANNEL_LIST answer;
    answer.ChList = Channels(player);
    return answer;
}

// From a channel, over a new connection: the ticket is good for one return.
ANS_CHANNEL_MOVER_ENTRY AuthService::ComeBack(Connection& from, const REQ_CHANNEL_MOVER_ENTRY& asked) {
    const PlayerPtr player = realm_.players.WithKey(asked.UKey);
    if (!player || player->mayMoveUntil <= realm_.timers.Now() ||
        (!asked.SKey.empty() && asked.SKey != player->moveKey))
        throw Refusal{eRtn_User_Invalid_Session};
    player->mayMoveUntil = 0;
    player->moveKey = NewSecret();
    player->lobbyKey = NewSecret();
    realm_.players.Bind(from, Hub::Auth, player);
    ANS_CHANNEL_MOVER_ENTRY answer;
    answer.SKey = player->moveKey;
    answer.ChList = Channels(*player);
    answer.HashKey = player->lobbyKey;
    return answer;
}

std::vector<ChannelInfo> AuthService::Channels(const Player& player) const {
    ChannelInfo channel;
    channel.SvrGroup = channel.ChNum = 1;
    channel.ChName = realm_.tables.LocalisedText("#110720", player.language);
    channel.LobbyURL = channel.GameURL = channel.ChatURL = realm_.hubs;
    channel.CCU = realm_.players.InLobby();
    return {channel};
}

}  // namespace host
