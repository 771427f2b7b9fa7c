// How the generic login scene signs a device in: by its own id as a guest, or with an outside provider.
#pragma once

#include <string>

#include "engine/core/coroutine.h"
#include "engine/core/signal.h"

namespace QivServerCommon::AuthProtocol {
struct ANS_LOGIN_AUTH;
}

class LoginUI;

enum class eExistsAccount : int { notExisted, existed };

class Login : public engine::Object {
public:
    using OnResponse = engine::Handler<const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH&>;

    engine::Ref<LoginUI> _loginUI;
    std::string CurrUUID;   // the account that signs in
    bool _isGuest = false;  // it is about to be made for a guest

    virtual engine::Coroutine StartProcess(std::string UDID) = 0;
    virtual engine::Coroutine CreateAccountAsGuest(std::string UDID) = 0;
    virtual engine::Coroutine CreateAccountAsSocial() = 0;

    void SetLoginResponseCallback(OnResponse callback) { _onLoginResponse = std::move(callback); }
    void LoginToAuth();

protected:
    // If the server can't say, the player gets the screen back and `result` isn't called.
    engine::Coroutine IsExistsAccount(std::string uuid, engine::Handler<eExistsAccount> result);

    // Whoever certifies a provider's account calls `next` with it. Nobody does so far.
    virtual engine::Coroutine CertFirebase(engine::Handler<bool, const std::string&> next);

    engine::Coroutine LoginOrCreateAccount(std::string uuid, const char* newAccountEvent);
    void OnCreatedAccount(const std::string& uuid, int resultCode);

private:
    OnResponse _onLoginResponse;
};

class FirstLogin : public Login {
public:
    engine::Coroutine StartProcess(std::string UDID) override;
    engine::Coroutine CreateAccountAsGuest(std::string UDID) override;
    engine::Coroutine CreateAccountAsSocial() override;

private:
    engine::Coroutine StartProcessSocialLogin();
    engine::Coroutine StartProcessGuestLogin(std::string UDID);
};

// For whoever was signed in before.
class ReturnLogin : public Login {
public:
    engine::Coroutine StartProcess(std::string UDID) override;
    engine::Coroutine CreateAccountAsGuest(std::string UDID) override;  // for the current id
    engine::Coroutine CreateAccountAsSocial() override;
};
