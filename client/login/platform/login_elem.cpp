#include "client/login/platform/login_elem.h"

#include "client/core/qiv_log.h"
#include "client/login/platform/facebook_sign_in_adapter.h"

namespace PlatformDependency {

namespace {

// How long to wait for a provider that doesn't answer: 10 seconds.
constexpr double kPollInterval = 0.1;  // seconds
constexpr int kMaxPolls = 100;

}  // namespace

// Creates the adapter for a provider. Returns null if the provider isn't supported on this device.
std::unique_ptr<abSocialSignInAdapter> SignInAdapterFactory::Create(eSignInAdapterEnum type) {
    if (type == eSignInAdapterEnum::google || type == eSignInAdapterEnum::none)
        QivLog::LogError("[ LoginElem::Init ] invalid adapter type.");
    const bool isSupported = type == eSignInAdapterEnum::facebook && FacebookLibrary::Instance();
    return isSupported ? std::make_unique<FacebookSignInAdapter>() : nullptr;
}

// Creates the provider's adapter, and waits until it is ready or the timeout has passed.
engine::Coroutine LoginElem::Init(eSignInAdapterEnum adapterType) {
    _adapterType = adapterType;
    _adapter = SignInAdapterFactory::Create(adapterType);
    if (!_adapter) co_return;
    _adapter->Init();
    for (int polls = 0; !_adapter->IsInitialized() && polls < kMaxPolls; ++polls)
        co_await engine::Seconds(kPollInterval);
}

// Lets the player sign in at the provider, and then reads his profile, because the game's server needs the
// e-mail address in it. The callback receives whether both have succeeded.
void LoginElem::SignIn(engine::Handler<bool> callback) {
    if (!_adapter) return callback(false);
    const auto onSignedIn = [this, callback](bool isSignin) {
        if (isSignin)
            _adapter->CallMe(callback);
        else
            callback(false);
    };
    _adapter->CallLogin({this, onSignedIn});
}

void LoginElem::CallME(engine::Handler<bool> callback) {
    if (_adapter)
        _adapter->CallMe(std::move(callback));
    else
        callback(false);
}

// Signs out at the provider, and waits until that has happened or the timeout has passed.
engine::Coroutine LoginElem::SignOut(engine::Handler<const std::string&> onResult) {
    if (_adapter) _adapter->CallLogout();
    for (int polls = 0; IsSignIn() && polls < kMaxPolls; ++polls) co_await engine::Seconds(kPollInterval);
    onResult(IsSignIn() ? "still signed in" : "success");
}

void LoginElem::SetEmail(const std::string& email) {
    if (_adapter) _adapter->Mail = email;
}

}  // namespace PlatformDependency
