#include "client/login/platform/facebook_sign_in_adapter.h"

#include "client/core/qiv_log.h"
#include "engine/core/fields.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"

namespace PlatformDependency {

namespace {

struct Library {
    std::shared_ptr<FacebookLibrary> now;
};

struct Profile {
    std::string first_name, last_name, email, id;
    HAS_FIELDS(Profile)
};
FIELDS(Profile, void, first_name, last_name, email, id)

void LogError(const std::string& from, const std::string& text) {
    QivLog::LogError("[ FacebookAdapter::" + from + " ] " + text);
}

}  // namespace

FacebookLibrary* FacebookLibrary::Instance() { return engine::ProcessState::Of<Library>().now.get(); }
void FacebookLibrary::Use(std::shared_ptr<FacebookLibrary> library) {
    engine::ProcessState::Of<Library>().now = std::move(library);
}

void FacebookSignInAdapter::Init() {
    if (FacebookLibrary::Instance()->IsInitialized())
        OnInitComplete();
    else
        FacebookLibrary::Instance()->Init({this, &FacebookSignInAdapter::OnInitComplete});
}

void FacebookSignInAdapter::OnInitComplete() {
    if (FacebookLibrary::Instance()->IsInitialized())
        FacebookLibrary::Instance()->ActivateApp();
    else
        QivLog::LogError("[ FacebookAdapter::OnInitComplete] Failed to Initialize the Facebook SDK");
    _isInitialized = true;  // nobody waits for it any longer
}

bool FacebookSignInAdapter::IsLoggedIn() const {
    return _isInitialized && FacebookLibrary::Instance()->IsLoggedIn();
}

std::string FacebookSignInAdapter::Token() const {
    return IsLoggedIn() ? FacebookLibrary::Instance()->AccessToken() : "";
}

void FacebookSignInAdapter::CallLogout() { FacebookLibrary::Instance()->LogOut(); }

void FacebookSignInAdapter::CallLogin(engine::Handler<bool> callback) {
    _callbackByBoolean = std::move(callback);
    FacebookLibrary::Instance()->LogIn({"public_profile", "email"},
                                       {this, &FacebookSignInAdapter::OnLoginCallback});
}

void FacebookSignInAdapter::OnLoginCallback(const std::optional<FacebookLibrary::Result>& result) {
    if (!result) {
        LogError("OnLoginCallback", "login result is null.");
        return _callbackByBoolean(false);
    }
    if (!result->error.empty()) LogError("OnLoginCallback", "Error Response : " + result->error);
    _callbackByBoolean(IsLoggedIn());
}

void FacebookSignInAdapter::CallMe(engine::Handler<bool> callback) {
    _callbackByBoolean = std::move(callback);
    FacebookLibrary::Instance()->Get("me?fields=first_name,last_name,email",
                                     {this, &FacebookSignInAdapter::AfterCallMe});
}

void FacebookSignInAdapter::AfterCallMe(const std::optional<FacebookLibrary::Result>& result) {
    if (!result) LogError("AfterCallMe", "login result is null.");
    if (result && !result->error.empty()) LogError("AfterCallMe", "Error Response : " + result->error);
    if (!result || !result->error.empty() || result->cancelled || result->json.empty())
        return _callbackByBoolean(false);

    Profile me;
    try {
        me = engine::FromJson<Profile>(result->json);
    } catch (const engine::JsonError& error) {
        LogError("AfterCallMe", std::string("Error Response : ") + error.what());
        return _callbackByBoolean(false);
    }
    const std::pair<const char*, const std::string*> parts[] = {
        {"first name", &me.first_name}, {"last name", &me.last_name}, {"email", &me.email}, {"id", &me.id}};
    for (const auto& [what, value] : parts)
        if (value->empty()) LogError("AfterCallMe", std::string(what) + " is null.");
    DisplayName = me.first_name;
    ID = me.id;
    Mail = me.email;
    _callbackByBoolean(true);
}

}  // namespace PlatformDependency
