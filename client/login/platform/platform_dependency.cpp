/*
 * Keeps one slot for each platform service in a shared Slots object and hands out plain pointers
 * to the contents. The Set() overloads fill the slots that the getters read, so a service has to
 * be registered before callers can use it. InitLogin() uses both sides: it checks the login slot,
 * fills it and then waits for the new service.
 */
#include "client/login/platform/platform_dependency.h"

#include "client/login/platform/login_elem.h"
#include "engine/application/application.h"
#include "engine/core/global_objects.h"

namespace PlatformDependency {

struct Elements::Slots {
    std::shared_ptr<INativeProxy> nativeProxy;
    std::shared_ptr<ILogin> login;
    std::shared_ptr<AbstractAnalytics> analytics;
    std::shared_ptr<IIAP> iap;
    std::shared_ptr<IPushMessage> pushMessage;
    std::shared_ptr<IWebView> webView;
    std::shared_ptr<NaverCafe> naverCafe;

    static Slots& Instance() { return engine::GlobalObjects::GetPersistent<Slots>(); }
};

// The slot keeps ownership, so a pointer from a getter can dangle once Set() replaces that
// service.
INativeProxy* Elements::nativeProxy() { return Slots::Instance().nativeProxy.get(); }
ILogin* Elements::login() { return Slots::Instance().login.get(); }
AbstractAnalytics* Elements::analytics() { return Slots::Instance().analytics.get(); }
IIAP* Elements::iap() { return Slots::Instance().iap.get(); }
IPushMessage* Elements::pushMessage() { return Slots::Instance().pushMessage.get(); }
IWebView* Elements::webView() { return Slots::Instance().webView.get(); }
NaverCafe* Elements::naverCafe() { return Slots::Instance().naverCafe.get(); }

// The argument's type picks the overload and so the slot; a null pointer empties it.
void Elements::Set(std::shared_ptr<INativeProxy> service) {
    Slots::Instance().nativeProxy = std::move(service);
}
void Elements::Set(std::shared_ptr<ILogin> service) { Slots::Instance().login = std::move(service); }
void Elements::Set(std::shared_ptr<AbstractAnalytics> service) {
    Slots::Instance().analytics = std::move(service);
}
void Elements::Set(std::shared_ptr<IIAP> service) { Slots::Instance().iap = std::move(service); }
void Elements::Set(std::shared_ptr<IPushMessage> service) {
    Slots::Instance().pushMessage = std::move(service);
}
void Elements::Set(std::shared_ptr<IWebView> service) { Slots::Instance().webView = std::move(service); }
void Elements::Set(std::shared_ptr<NaverCafe> service) { Slots::Instance().naverCafe = std::move(service); }

// Keeps the phone's screen on while the game runs.
engine::Coroutine Elements::Init() {
    engine::Application::Instance().keepsScreenOn = true;
    co_await engine::EndOfFrame();
}

// Prepares the sign-in service of an outside provider. An existing service, which may belong to another
// provider, stays unless `isReNew` is true.
engine::Coroutine Elements::InitLogin(eSignInAdapterEnum adapterType, bool isReNew) {
    if (!isReNew && login()) co_return;
    // This local pointer keeps the object alive during the wait below, even if another call
    // replaces the slot meanwhile.
    const auto loginService = std::make_shared<LoginElem>();
    // Registered before it is ready: during the wait login() is already non-null, and a second
    // call without `isReNew` returns at once.
    Set(std::shared_ptr<ILogin>(loginService));
    co_await loginService->Init(adapterType);
}

}  // namespace PlatformDependency
