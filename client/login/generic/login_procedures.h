// How the generic login scene signs a device in: by its own id as a guest, or with an outside provider.
#pragma once

#include <string>

#include "engine/core/routine.h"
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

    virtual engine::Routine StartProcess(std::string UDID) = 0;
    virtual engine::Routine CreateAccountAsGuest(std::string UDID) = 0;
    virtual engine::Routine CreateAccountAsSocial() = 0;

    void SetLoginResponseCallback(OnResponse callback) { _onLoginResponse = std::move(callback); }
    void LoginToAuth();

protected:
    // If the server can't say, the player gets the screen back and `result` isn't called.
    engine::Routine IsExistsAccount(std::string uuid, engine::Handler<eExistsAccount> result);

    // Whoever certifies a provider's account calls `next` with it. Nobody does so far.
    virtual engine::Routine CertFirebase(engine::Handler<bool, const std::string&> next);

    engine::Routine LoginOrCreateAccount(std::string uuid, const char* newAccountEvent);
    void OnCreatedAccount(const std::string& uuid, int resultCode);

private:
    OnResponse _onLoginResponse;
};

class FirstLogin : public Login {
public:
    engine::Routine StartProcess(std::string UDID) override;
    engine::Routine CreateAccountAsGuest(std::string UDID) override;
    engine::Routine CreateAccountAsSocial() override;

private:
    engine::Routine StartProcessSocialLogin();
    engine::Routine StartProcessGuestLogin(std::string UDID);
};

// For whoever was signed in before.
class ReturnLogin : public Login {
public:
    engine::Routine StartProcess(std::string UDID) override;
    engine::Routine CreateAccountAsGuest(std::string UDID) override;  // for the current id
    engine::Routine CreateAccountAsSocial() override;
};
