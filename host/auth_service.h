// Signing in, nicknames, and the list of channels.
#pragma once

#include "client/net/protocol/auth_protocol.h"
#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace auth = QivServerCommon::AuthProtocol;

// The handlers come in two kinds. Those that take a Connection have to do with the bare
// connection, while those that take a Player need one to exist for the caller already. They can
// stay private, because a class may form pointers to its own private methods and hand these on.
class AuthService {
public:
    AuthService(ServerContext& server, Methods& methods);

private:
    // ---- guests ----
    auth::ANS_CHECK_EXIST_GUEST CheckGuest(Connection& connection,
                                           const auth::REQ_CHECK_EXIST_GUEST& request);
    auth::ANS_CREATE_GUEST CreateGuest(Connection& connection, const auth::REQ_CREATE_GUEST& request);
    auth::ANS_GUEST_LOGIN SignInGuest(Connection& connection, const auth::REQ_GUEST_LOGIN& request);

    auth::ANS_IS_EXISTED_ACCOUNT HasProviderAccount(Connection& connection,
                                                    const auth::REQ_IS_EXISTED_ACCOUNT& request);
    auth::ANS_AUTH_CREATE_ACCOUNT CreateByProviderId(Connection& connection,
                                                     const auth::REQ_AUTH_CREATE_ACCOUNT& request);
    auth::ANS_SET_NICK SetNameByProviderId(Connection& connection, const auth::REQ_SET_NICK& request);
    auth::ANS_LOGIN_AUTH SignInByProviderId(Connection& connection, const auth::REQ_LOGIN_AUTH& request);

    // ---- accounts with a password, and those of other providers ----
    auth::ANS_XJ_AUTH SignInByEmail(Connection& connection, const auth::REQ_XJ_AUTH& request);
    auth::ANS_XJ_REGISTER Register(Connection& connection, const auth::REQ_XJ_REGISTER& request);
    auth::ANS_XJ_SOCIAL_AUTH SignInBySocial(Connection& connection, const auth::REQ_XJ_SOCIAL_AUTH& request);
    auth::ANS_XJ_APPLE_AUTH SignInByApple(Connection& connection, const auth::REQ_XJ_APPLE_AUTH& request);
    auth::ANS_XJ_APPLE_VERIFY VerifyApple(Connection& connection, const auth::REQ_XJ_APPLE_VERIFY& request);
    auth::ANS_XJ_BIND_USER_INFO BindUserInfo(Connection& connection,
                                             const auth::REQ_XJ_BIND_USER_INFO& request);

    // ---- nicknames and channels ----
    auth::ANS_XJ_AUTH_ENTER Enter(Player& player, const auth::REQ_XJ_AUTH_ENTER& request);
    auth::ANS_XJ_SET_NICKNAME SetName(Player& player, const auth::REQ_XJ_SET_NICKNAME& request);
    // Has the same signature as SetName, so the compiler can't tell the two apart. Mixing them up
    // where handlers are registered would still compile.
    auth::ANS_XJ_SET_NICKNAME Rename(Player& player, const auth::REQ_XJ_SET_NICKNAME& request);
    auth::ANS_GAME_CHANNEL_LIST ListChannels(Player& player, const auth::REQ_GAME_CHANNEL_LIST& request);
    auth::ANS_CHANNEL_MOVER_ENTRY ReturnToChannelList(Connection& connection,
                                                      const auth::REQ_CHANNEL_MOVER_ENTRY& request);

    PlayerPtr FindReturningPlayerOrRefuse(const std::string& playerKey, const std::string& returnToken);
    // The account comes back by value and not as an optional, so the return value has no way to
    // say that there is none.
    Account FindGuestOrRefuse(const std::string& device);
    Account CreateGuestAccount(const Connection& connection, const std::string& device);
    // `work` takes no arguments and gives back text. Whatever it needs must be captured in it, and
    // another kind of result, such as a yes or no, has to be written as a string.
    std::string RunInBackgroundAndRestartCall(Connection& connection, std::function<std::string()> work);
    bool IsPasswordCorrect(Connection& connection, const std::string& email, const std::string& password);
    bool CheckPassword(Connection& connection, const Account& account, const auth::REQ_XJ_AUTH& request);
    // Returns nothing, so a caller can't learn of a bad value from the result. All three
    // parameters are strings: keep their order.
    void RequireValidNewAccount(const std::string& email, const std::string& password,
                                const std::string& name);
    void RememberDevice(Player& player, const std::string& device);
    void SetFirstName(Account& account, const std::string& name);
    // Takes the account by reference to non-const, so pass the object that is used afterwards, not
    // a copy of it.
    void ChangeName(Account& account, const std::string& name);
    // `const` covers only the members of this class. It doesn't protect what `server_` refers to.
    std::vector<auth::ChannelInfo> Channels(const Player& player) const;

    // Held by reference, so the context must outlive this service.
    ServerContext& server_;
};

}  // namespace host
