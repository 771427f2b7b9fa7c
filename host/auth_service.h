// Signing in, names, and the way to a channel.
#pragma once

#include "client/net/protocol/auth_protocol.h"
#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace auth = QivServerCommon::AuthProtocol;

class AuthService {
public:
    AuthService(Realm& realm, Methods& methods);

private:
    auth::ANS_CHECK_EXIST_GUEST CheckGuest(Connection& from, const auth::REQ_CHECK_EXIST_GUEST& asked);
    auth::ANS_CREATE_GUEST MakeGuest(Connection& from, const auth::REQ_CREATE_GUEST& asked);
    auth::ANS_GUEST_LOGIN SignInGuest(Connection& from, const auth::REQ_GUEST_LOGIN& asked);

    auth::ANS_XJ_AUTH SignInByMail(Connection& from, const auth::REQ_XJ_AUTH& asked);
    auth::ANS_XJ_REGISTER Register(Connection& from, const auth::REQ_XJ_REGISTER& asked);
    auth::ANS_XJ_SOCIAL_AUTH SignInBySocial(Connection& from, const auth::REQ_XJ_SOCIAL_AUTH& asked);
    auth::ANS_XJ_APPLE_AUTH SignInByApple(Connection& from, const auth::REQ_XJ_APPLE_AUTH& asked);
    auth::ANS_XJ_APPLE_VERIFY VerifyApple(Connection& from, const auth::REQ_XJ_APPLE_VERIFY& asked);
    auth::ANS_XJ_BIND_USER_INFO BindUserInfo(Connection& from, const auth::REQ_XJ_BIND_USER_INFO& asked);

    auth::ANS_IS_EXISTED_ACCOUNT IsKnown(Connection& from, const auth::REQ_IS_EXISTED_ACCOUNT& asked);
    auth::ANS_AUTH_CREATE_ACCOUNT MakeById(Connection& from, const auth::REQ_AUTH_CREATE_ACCOUNT& asked);
    auth::ANS_SET_NICK SetNameById(Connection& from, const auth::REQ_SET_NICK& asked);
    auth::ANS_LOGIN_AUTH SignInById(Connection& from, const auth::REQ_LOGIN_AUTH& asked);

    auth::ANS_XJ_AUTH_ENTER Enter(Player& player, const auth::REQ_XJ_AUTH_ENTER& asked);
    auth::ANS_XJ_SET_NICKNAME SetName(Player& player, const auth::REQ_XJ_SET_NICKNAME& asked);
    auth::ANS_XJ_SET_NICKNAME Rename(Player& player, const auth::REQ_XJ_SET_NICKNAME& asked);  // in the lobby
    auth::ANS_GAME_CHANNEL_LIST ListChannels(Player& player, const auth::REQ_GAME_CHANNEL_LIST& asked);
    auth::ANS_CHANNEL_MOVER_ENTRY ComeBack(Connection& from, const auth::REQ_CHANNEL_MOVER_ENTRY& asked);

    std::string WorkOut(Connection& from, std::function<std::string()> work);
    PlayerPtr EnterKnown(Connection& from, Account account);
    Account OfDevice(const std::string& device);
    Account NewGuest(const Connection& from, const std::string& device);
    void GiveFirstName(Account& account, const std::string& name);
    void GiveName(Account& account, const std::string& name);
    std::vector<auth::ChannelInfo> Channels(const Player& player) const;

    Realm& realm_;
};

}  // namespace host
