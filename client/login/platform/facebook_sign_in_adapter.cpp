#include "client/login/platform/facebook_sign_in_adapter.h"

#include "client/core/qiv_log.h"
#include "engine/core/fields.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"

namespace PlatformDependency {

namespace {

struct RegisteredLibrary {
    std::shared_ptr<FacebookLibrary> library;
};

// The player's profile, with the field names of Facebook.
struct Profile {
    std::string first_name, last_name, email, id;
    HAS_FIELDS(Profile)
};
FIELDS(Profile, void, first_name, last_name, email, id)

constexpr const char* kReadingProfile = "AfterCallMe";  // the log's name for this step

void LogError(const std::string& caller, const std::string& text) {
    QivLog::LogError("[ FacebookAdapter::" + caller + " ] " + text);
}

// Reads the profile from the answer to RequestProfile(). Returns nothing if there is none, and logs errors. A
// query that the player has cancelled isn't an error.
std::optional<Profile> ParseProfile(const std::optional<FacebookLibrary::Result>& result) {
    if (!result) {
        LogError(kReadingProfile, "login result is null.");
        return std::nullopt;
    }
    if (!result->error.empty()) {
        LogError(kReadingProfile, "Error Response : " + result->error);
        return std::nullopt;
    }
    if (result->cancelled || result->json.empty()) return std::nullopt;
    try {
        return engine::FromJson<Profile>(result->json);
    } catch (const engine::JsonError& error) {
        LogError(kReadingProfile, std::string("Error Response : ") + error.what());
        return std::nullopt;
    }
}

void LogIfEmpty(const std::string& value, const std::string& name) {
    if (value.empty()) LogError(kReadingProfile, name + " is null.");
}

}  // namespace

FacebookLibrary* FacebookLibrary::Instance() {
    return engine::GlobalObjects::Get<RegisteredLibrary>().library.get();
}
void FacebookLibrary::Use(std::shared_ptr<FacebookLibrary> library) {
    engine::GlobalObjects::Get<RegisteredLibrary>().library = std::move(library);
}

void FacebookSignInAdapter::Init() {
    if (FacebookLibrary::Instance()->IsInitialized())
        OnInitComplete();
    else
        FacebookLibrary::Instance()->Init({this, &FacebookSignInAdapter::OnInitComplete});
}

// Reports the start of the app to Facebook. The adapter counts as initialised even after a failure, so that
// nobody waits for it any longer.
void FacebookSignInAdapter::OnInitComplete() {
    if (FacebookLibrary::Instance()->IsInitialized())
        FacebookLibrary::Instance()->ActivateApp();
    else
        QivLog::LogError("[ FacebookAdapter::OnInitComplete] Failed to Initialize the Facebook SDK");
    _isInitialized = true;
}

bool FacebookSignInAdapter::IsLoggedIn() const {
    return _isInitialized && FacebookLibrary::Instance()->IsLoggedIn();
}

std::string FacebookSignInAdapter::Token() const {
    return IsLoggedIn() ? FacebookLibrary::Instance()->AccessToken() : "";
}

void FacebookSignInAdapter::CallLogout() { FacebookLibrary::Instance()->LogOut(); }

// Lets the player sign in on Facebook's page. The callback receives whether that has succeeded.
void FacebookSignInAdapter::CallLogin(engine::Handler<bool> callback) {
    _callbackByBoolean = std::move(callback);
    FacebookLibrary::Instance()->LogIn({"public_profile", "email"},
                                       {this, &FacebookSignInAdapter::OnLoginCallback});
}

// The player has signed in on Facebook's page, or has closed it. The callback receives whether there is a
// session now, so an error doesn't matter if an older session still exists.
void FacebookSignInAdapter::OnLoginCallback(const std::optional<FacebookLibrary::Result>& result) {
    if (!result) {
        LogError("OnLoginCallback", "login result is null.");
        return _callbackByBoolean(false);
    }
    if (!result->error.empty()) LogError("OnLoginCallback", "Error Response : " + result->error);
    _callbackByBoolean(IsLoggedIn());
}

// Reads the player's name, id and e-mail address. The callback receives whether that has succeeded.
void FacebookSignInAdapter::RequestProfile(engine::Handler<bool> callback) {
    _callbackByBoolean = std::move(callback);
    FacebookLibrary::Instance()->Get("me?fields=first_name,last_name,email",
                                     {this, &FacebookSignInAdapter::OnProfile});
}

// Facebook has answered the request for the player's profile: stores the player's name, id and e-mail
// address. An empty field is only logged, and doesn't count as a failure.
void FacebookSignInAdapter::OnProfile(const std::optional<FacebookLibrary::Result>& result) {
    const std::optional<Profile> profile = ParseProfile(result);
    if (!profile) return _callbackByBoolean(false);
    LogIfEmpty(profile->first_name, "first name");
    LogIfEmpty(profile->last_name, "last name");
    LogIfEmpty(profile->email, "email");
    LogIfEmpty(profile->id, "id");
    DisplayName = profile->first_name;
    ID = profile->id;
    Mail = profile->email;
    _callbackByBoolean(true);
}

}  // namespace PlatformDependency
