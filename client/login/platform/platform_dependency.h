// Services that a phone or an outside provider has and this program has not. Each may be missing: whoever
// wants one asks first.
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

class INativeProxy {
public:
    virtual ~INativeProxy() = default;
    virtual engine::Coroutine Init() = 0;
    virtual std::string GetDeviceUDID() const = 0;
    virtual std::string GetStoreName() const = 0;       // "playstore", "onestore"
    virtual std::string GetDeviceDataJson() const = 0;  // {"deviceSpec":{...}}
    virtual void LoadNetworkState(std::string& networkType, int& signalLevel) const = 0;  // -1: no level
    virtual bool IsDeviceNetworkAvailable() const = 0;
    virtual void Quit() = 0;
};

class ILogin {
public:
    virtual ~ILogin() = default;
    virtual engine::Coroutine Init(eSignInAdapterEnum adapterType) = 0;
    virtual eSignInAdapterEnum GetAdapterType() const = 0;
    virtual bool IsSignIn() const = 0;
    virtual void SignIn(engine::Handler<bool> callback) = 0;  // true once the profile is read, too
    virtual void CallME(engine::Handler<bool> callback) = 0;  // reads the profile
    virtual engine::Coroutine SignOut(engine::Handler<const std::string&> onResult) = 0;  // "success" or not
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

class IIAP {
public:
    virtual ~IIAP() = default;
    virtual engine::Coroutine Init() = 0;
    virtual std::string priceReady() const = 0;  // shown until the prices have come
    virtual std::string GetMarketPrice(int shopItemID) const = 0;
    virtual std::string GetProductName(const std::string& productID) const = 0;
    virtual int GetProductSale(const std::string& productID) const = 0;
    virtual void StartPurchase(bool isGuest, int shopItemID, engine::Handler<int> success,
                               engine::Handler<int> failure) = 0;
    virtual void StoreInit(engine::Handler<> success, engine::Handler<> failure) = 0;
    virtual void GetMarketProducts() = 0;  // fetches what is sold and the prices, once it is set up
    virtual bool hasConsumeList() const = 0;
    virtual void ConsumeProcess() = 0;
    virtual bool IsConnect() const = 0;
    virtual void IapConnect(engine::Handler<> success) = 0;
};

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

class IWebView {
public:
    virtual ~IWebView() = default;
    virtual void Init() = 0;
    virtual bool IsRunning() const = 0;
    virtual void SetMargins(int left, int top, int right, int bottom) = 0;
    virtual void CloseWebView() = 0;
    virtual void OpenTermsOfService() = 0;
    virtual void OpenPrivacyPolicy() = 0;
    virtual void OnDestroy() = 0;
};

// A community forum.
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

// Who offers which. A slot is filled by Set and empty before.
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

    static engine::Coroutine Init();  // before anything else of the client runs

    // Signing in through an outside provider; again with `isReNew`.
    static engine::Coroutine InitLogin(eSignInAdapterEnum adapterType, bool isReNew);

private:
    struct Slots;
};

}  // namespace PlatformDependency
