// Signs the player in with an outside provider. There is an adapter for each supported provider.
//
// For other providers the player is never signed in, and SignIn() fails at once.
#pragma once

#include "client/login/platform/platform_dependency.h"

namespace PlatformDependency {

// Signs in with one provider's client library.
class abSocialSignInAdapter {
public:
    virtual ~abSocialSignInAdapter() = default;
    std::string DisplayName, ID, Mail;      // the player's profile
    virtual std::string Token() const = 0;  // access token; empty while the player isn't signed in
    virtual bool IsInitialized() const = 0;
    virtual bool IsLoggedIn() const = 0;
    virtual void Init() = 0;
    virtual void CallLogout() = 0;
    virtual void CallLogin(engine::Handler<bool> result) = 0;
    virtual void CallMe(engine::Handler<bool> result) = 0;  // reads the player's profile
};

struct SignInAdapterFactory {
    // Returns null if the provider isn't supported on this platform.
    static std::unique_ptr<abSocialSignInAdapter> Create(eSignInAdapterEnum type);
};

class LoginElem : public ILogin, public engine::Object {
public:
    engine::Coroutine Init(eSignInAdapterEnum adapterType) override;
    eSignInAdapterEnum GetAdapterType() const override { return _adapterType; }
    bool IsSignIn() const override { return _adapter && _adapter->IsLoggedIn(); }
    void SignIn(engine::Handler<bool> callback) override;
    void CallME(engine::Handler<bool> callback) override;
    engine::Coroutine SignOut(engine::Handler<const std::string&> onResult) override;
    std::string GetAccountUUID() const override { return _adapter ? _adapter->ID : ""; }
    std::string GetUserName() const override { return _adapter ? _adapter->DisplayName : ""; }
    std::string GetEmail() const override { return _adapter ? _adapter->Mail : ""; }
    void SetEmail(const std::string& email) override;
    std::string GetAccessToken() const override { return _adapter ? _adapter->Token() : ""; }
    std::string GetBirthDay() const override { return "19700101"; }  // providers don't tell the real one

private:
    eSignInAdapterEnum _adapterType = eSignInAdapterEnum::none;
    std::unique_ptr<abSocialSignInAdapter> _adapter;  // null if the provider isn't supported
};

}  // namespace PlatformDependency
