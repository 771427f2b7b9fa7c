// Signs in with Facebook, over Facebook's own client library. That is no part of this program: whoever builds
// it in says so with FacebookLibrary::Use. Without it nobody is signed in.
#pragma once

#include <optional>

#include "client/login/platform/login_elem.h"

namespace PlatformDependency {

class FacebookLibrary {
public:
    struct Result {
        std::string error = {};  // empty is none
        bool cancelled = false;
        std::string json = {};  // of a query
    };
    using OnResult = engine::Handler<const std::optional<Result>&>;  // none: it had nothing to say

    static FacebookLibrary* Instance();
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
    void CallMe(engine::Handler<bool> callback) override;

private:
    void OnInitComplete();
    void OnLoginCallback(const std::optional<FacebookLibrary::Result>& result);
    void AfterCallMe(const std::optional<FacebookLibrary::Result>& result);

    bool _isInitialized = false;
    engine::Handler<bool> _callbackByBoolean;  // of the last call
};

}  // namespace PlatformDependency
