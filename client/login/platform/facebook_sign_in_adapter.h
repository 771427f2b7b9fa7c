// Signs the player in with Facebook, through Facebook's client library.
//
// The library is not part of this program. A build that contains it implements the interface FacebookLibrary,
// and registers the object with FacebookLibrary::Use(). Without it, Facebook logins are not offered.
#pragma once

#include <optional>

#include "client/login/platform/login_elem.h"

namespace PlatformDependency {

class FacebookLibrary {
public:
    struct Result {
        std::string error = {};  // empty on success
        bool cancelled = false;  // by the player
        std::string json = {};   // answer to a query
    };
    using OnResult = engine::Handler<const std::optional<Result>&>;  // nullopt: the library gave no result

    static FacebookLibrary* Instance();  // null if no library is registered
    static void Use(std::shared_ptr<FacebookLibrary> library);

    virtual ~FacebookLibrary() = default;
    virtual bool IsInitialized() const = 0;
    virtual void Init(engine::Handler<> done) = 0;
    virtual void ActivateApp() = 0;
    virtual bool IsLoggedIn() const = 0;
    virtual std::string AccessToken() const = 0;
    virtual void LogIn(const std::vector<std::string>& permissions, OnResult result) = 0;
    virtual void Get(const std::string& query, OnResult result) = 0;
    virtual void LogOut() = 0;
};

class FacebookSignInAdapter : public abSocialSignInAdapter, public engine::Object {
public:
    bool IsInitialized() const override { return _isInitialized; }
    bool IsLoggedIn() const override;
    std::string Token() const override;
    void Init() override;
    void CallLogout() override;
    void CallLogin(engine::Handler<bool> callback) override;
    void CallMe(engine::Handler<bool> callback) override { RequestProfile(std::move(callback)); }
    void RequestProfile(engine::Handler<bool> callback);

private:
    void OnInitComplete();
    void OnLoginCallback(const std::optional<FacebookLibrary::Result>& result);
    void OnProfile(const std::optional<FacebookLibrary::Result>& result);

    bool _isInitialized = false;
    engine::Handler<bool> _callbackByBoolean;  // receives whether the last call has succeeded
};

}  // namespace PlatformDependency
