#include "client/login/platform/login_elem.h"

#include "client/core/qiv_log.h"
#include "client/login/platform/facebook_sign_in_adapter.h"

namespace PlatformDependency {

namespace {

constexpr int kProviderTimeout = 10;  // seconds until a provider is given up

}  // namespace

std::unique_ptr<abSocialSignInAdapter> SignInAdapterFactory::Create(eSignInAdapterEnum type) {
    if (type == eSignInAdapterEnum::google || type == eSignInAdapterEnum::none)
        QivLog::LogError("[ LoginElem::Init ] invalid adapter type.");
    const bool known = type == eSignInAdapterEnum::facebook && FacebookLibrary::Instance();
    return known ? std::make_unique<FacebookSignInAdapter>() : nullptr;
}

engine::Coroutine LoginElem::Init(eSignInAdapterEnum adapterType) {
    _adapterType = adapterType;
    _adapter = SignInAdapterFactory::Create(adapterType);
    if (!_adapter) co_return;
    _adapter->Init();
    for (int tries = 0; !_adapter->IsInitialized() && tries < kProviderTimeout * 10; ++tries)
        co_await engine::Seconds(0.1);
}

void LoginElem::SignIn(engine::Handler<bool> callback) {
    if (!_adapter) return callback(false);
    const auto signedIn = [this, callback](bool isSignin) {
        if (isSignin)
            _adapter->CallMe(callback);
        else
            callback(false);
    };
    _adapter->CallLogin({this, signedIn});
}

void LoginElem::CallME(engine::Handler<bool> callback) {
    if (_adapter)
        _adapter->CallMe(std::move(callback));
    else
        callback(false);
}

engine::Coroutine LoginElem::SignOut(engine::Handler<const std::string&> onResult) {
    if (_adapter) _adapter->CallLogout();
    for (int tries = 0; IsSignIn() && tries < kProviderTimeout * 10; ++tries) co_await engine::Seconds(0.1);
    onResult(IsSignIn() ? "still signed in" : "success");
}

void LoginElem::SetEmail(const std::string& email) {
    if (_adapter) _adapter->Mail = email;
}

}  // namespace PlatformDependency
