// The steps by which the generic login scene signs the player in: as a guest by the device's id, or with the
// account of an outside provider.
#pragma once

#include <string>

#include "engine/core/coroutine.h"
#include "engine/core/signal.h"

namespace QivServerCommon::AuthProtocol {
struct ANS_LOGIN_AUTH;
}

class LoginUI;

enum class eExistsAccount : int { notExisted, existed };

// What all kinds of login have in common. A login finds or creates the account. `_loginUI` asks the player
// for what is needed, such as the nickname.
class Login : public engine::Object {
public:
    using OnResponse = engine::Handler<const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH&>;

    engine::Ref<LoginUI> _loginUI;
    std::string CurrUUID;   // id of the account that signs in
    bool _isGuest = false;  // whether a new guest account is about to be created

    virtual engine::Coroutine StartProcess(std::string UDID) = 0;
    virtual engine::Coroutine CreateAccountAsGuest(std::string UDID) = 0;
    virtual engine::Coroutine CreateAccountAsSocial() = 0;

    void SetLoginResponseCallback(OnResponse callback) { _onLoginResponse = std::move(callback); }
    void LoginToAuth();

protected:
    // Asks the server whether an account exists. If the server can't answer, `onAnswer` isn't called, and the
    // login screen is shown again.
    engine::Coroutine CheckAccountExists(std::string accountId, engine::Handler<eExistsAccount> onAnswer);
    engine::Coroutine IsExistsAccount(std::string accountId, engine::Handler<eExistsAccount> onAnswer) {
        return CheckAccountExists(std::move(accountId), std::move(onAnswer));
    }

    // Would verify the account of an outside provider and pass its id to `next`. Not implemented yet.
    virtual engine::Coroutine CertFirebase(engine::Handler<bool, const std::string&> next);
    engine::Coroutine VerifyProviderAccount(engine::Handler<bool, const std::string&> next) {
        return CertFirebase(std::move(next));
    }

    // Both functions sign the player in, and create the account first if it is new. `newAccountEvent` names
    // the event that the analytics service receives for a new account; null sends no event.
    engine::Coroutine LoginWithProvider(const char* newAccountEvent);
    engine::Coroutine LoginOrCreateAccount(std::string uuid, const char* newAccountEvent);
    void OnCreatedAccount(const std::string& uuid, int resultCode);

private:
    void ShowErrorAndLoginScreen();

    OnResponse _onLoginResponse;
};

// The login on a device where nobody has signed in yet.
class FirstLogin : public Login {
public:
    engine::Coroutine StartProcess(std::string UDID) override;
    engine::Coroutine CreateAccountAsGuest(std::string UDID) override;
    engine::Coroutine CreateAccountAsSocial() override;

private:
    engine::Coroutine StartProcessSocialLogin();
    engine::Coroutine StartProcessGuestLogin(std::string UDID);
};

// The login of a player who has signed in on this device before.
class ReturnLogin : public Login {
public:
    engine::Coroutine StartProcess(std::string UDID) override;
    // The account's id is CurrUUID; the device's id `UDID` is ignored.
    engine::Coroutine CreateAccountAsGuest(std::string UDID) override;
    engine::Coroutine CreateAccountAsSocial() override;
};
