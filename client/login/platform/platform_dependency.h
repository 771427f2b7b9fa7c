// Interfaces of services that a phone or an outside provider offers: push messages, purchases, web pages and
// so on. On a platform without a service, its function in Elements returns null.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/core/coroutine.h"
#include "engine/core/signal.h"

namespace PlatformDependency {

using EventParameters = std::vector<std::pair<std::string, std::string>>;

enum class eSignInAdapterEnum : int { guest, facebook, google, xj, apple, none };

// The operating system of the phone.
class INativeProxy {
public:
    virtual ~INativeProxy() = default;
    virtual engine::Coroutine Init() = 0;
    virtual std::string GetDeviceUDID() const = 0;
    virtual std::string GetStoreName() const = 0;       // "playstore", "onestore"
    virtual std::string GetDeviceDataJson() const = 0;  // {"deviceSpec":{...}}
    // Writes the kind of network and the signal's strength, or -1 if it is unknown.
    virtual void LoadNetworkState(std::string& networkType, int& signalLevel) const = 0;
    virtual bool IsDeviceNetworkAvailable() const = 0;
    virtual void Quit() = 0;
};

// Signing in with the account of an outside provider.
class ILogin {
public:
    virtual ~ILogin() = default;
    virtual engine::Coroutine Init(eSignInAdapterEnum adapterType) = 0;
    virtual eSignInAdapterEnum GetAdapterType() const = 0;
    virtual bool IsSignIn() const = 0;
    // Signs in and reads the player's profile. The callback receives whether both have succeeded.
    virtual void SignIn(engine::Handler<bool> callback) = 0;
    virtual void CallME(engine::Handler<bool> callback) = 0;  // reads the player's profile
    // The handler receives "success", or another text if the player is still signed in.
    virtual engine::Coroutine SignOut(engine::Handler<const std::string&> onResult) = 0;
    virtual std::string GetAccountUUID() const = 0;
    virtual std::string GetUserName() const = 0;
    virtual std::string GetEmail() const = 0;
    virtual void SetEmail(const std::string& email) = 0;
    virtual std::string GetAccessToken() const = 0;
    virtual std::string GetBirthDay() const = 0;
};

class AbstractAnalytics {
public:
    virtual ~AbstractAnalytics() = default;
    virtual void SendEventMessage(const std::string& eventName, const EventParameters& parameters) = 0;
};

// Purchases for real money in the phone's app store.
class IIAP {
public:
    virtual ~IIAP() = default;
    virtual engine::Coroutine Init() = 0;
    virtual std::string priceReady() const = 0;  // text that is shown until the prices are loaded
    virtual std::string GetMarketPrice(int shopItemID) const = 0;
    virtual std::string GetProductName(const std::string& productID) const = 0;
    virtual int GetProductSale(const std::string& productID) const = 0;
    virtual void StartPurchase(bool isGuest, int shopItemID, engine::Handler<int> success,
                               engine::Handler<int> failure) = 0;
    virtual void StoreInit(engine::Handler<> success, engine::Handler<> failure) = 0;
    virtual void GetMarketProducts() = 0;  // loads the products and prices; call it after StoreInit()
    virtual bool hasConsumeList() const = 0;
    virtual void ConsumeProcess() = 0;
    virtual bool IsConnect() const = 0;
    virtual void IapConnect(engine::Handler<> success) = 0;
};

// Push messages with news, and the player's consent to them.
class IPushMessage {
public:
    virtual ~IPushMessage() = default;
    virtual void SetupUserData() = 0;
    virtual void SetAgreeToProvide(bool agreed) = 0;
    virtual void SetNightAgreeToProvide(bool agreed) = 0;
    virtual bool GetAgreeToProvide() const = 0;
    virtual bool GetNightAgreeToProvide() const = 0;
    virtual void SendPushReward() = 0;
};

// Shows web pages above the game.
class IWebView {
public:
    virtual ~IWebView() = default;
    virtual void Init() = 0;
    virtual bool IsRunning() const = 0;
    virtual void SetMargins(int left, int top, int right, int bottom) = 0;  // pixels
    virtual void CloseWebView() = 0;
    virtual void OpenTermsOfService() = 0;
    virtual void OpenPrivacyPolicy() = 0;
    virtual void OnDestroy() = 0;
};

// A community forum of the game.
class NaverCafe {
public:
    virtual ~NaverCafe() = default;
    virtual void Init() = 0;
    virtual void OnClickGlinkButton() = 0;
    virtual void Login() = 0;
    virtual void Logout() = 0;
    virtual void SyncGameUserID(const std::string& userNickName) = 0;
    virtual void ArticlePostWithImage(const std::string& filePath) = 0;
};

// The services of this platform. Each function returns null until Set() has registered the service.
class Elements {
public:
    static INativeProxy* nativeProxy();
    static ILogin* login();
    static AbstractAnalytics* analytics();
    static IIAP* iap();
    static IPushMessage* pushMessage();
    static IWebView* webView();
    static NaverCafe* naverCafe();

    static void Set(std::shared_ptr<INativeProxy> service);
    static void Set(std::shared_ptr<ILogin> service);
    static void Set(std::shared_ptr<AbstractAnalytics> service);
    static void Set(std::shared_ptr<IIAP> service);
    static void Set(std::shared_ptr<IPushMessage> service);
    static void Set(std::shared_ptr<IWebView> service);
    static void Set(std::shared_ptr<NaverCafe> service);

    static engine::Coroutine Init();  // called when the client starts

    // Prepares login() for an outside provider. An existing service is replaced only with `isReNew`.
    static engine::Coroutine InitLogin(eSignInAdapterEnum adapterType, bool isReNew);

private:
    struct Slots;
};

}  // namespace PlatformDependency
