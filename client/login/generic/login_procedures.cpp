#include "client/login/generic/login_procedures.h"

#include <optional>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
#include "client/login/generic/login_ui.h"
#include "client/login/login_checks.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/auth_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/date.h"
#include "engine/core/text.h"

using namespace engine;
using PlatformDependency::Elements;

namespace {

// Reports a new account to the analytics service, if the platform has one.
void SendNewAccountEvent(const char* eventName) {
    if (auto* analytics = Elements::analytics())
        analytics->SendEventMessage(eventName, {{"NickName", MyInfo::Instance().NickName},
                                                {"Time", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss")}});
}

// The server's answer to the question whether an account exists.
struct AccountAnswer {
    eExistsAccount exists = eExistsAccount::notExisted;
    std::optional<int> resultCode;  // empty until the request has succeeded (0) or failed

    bool HasArrived() const { return resultCode.has_value(); }
    bool IsError() const { return HasArrived() && *resultCode != 0; }
};

// Asks the server whether an account exists. The answer is filled in later. It is shared, because the server
// may answer after the caller was stopped.
std::shared_ptr<const AccountAnswer> RequestAccountExists(Login& login, const std::string& accountId) {
    const auto answer = std::make_shared<AccountAnswer>();
    const auto onExists = [answer](bool exists) {
        answer->exists = exists ? eExistsAccount::existed : eExistsAccount::notExisted;
    };
    const auto onResultCode = [answer](int resultCode) { answer->resultCode = resultCode; };
    QivSignalR::AuthHub::Instance().RequestIsExistsAccount(accountId, {&login, onResultCode},
                                                           {&login, onExists});
    return answer;
}

}  // namespace

// ---- steps that all logins share ----

// Signs in at the auth server. The answer goes to the handler of SetLoginResponseCallback().
void Login::LoginToAuth() {
    const std::string& accountId = CurrUUID;
    QivSignalR::AuthHub::Instance().ReqLogin(accountId, _onLoginResponse);
}

// Would verify the account of an outside provider. Not implemented: it ends without calling the handler, so
// that the logins with an outside provider do nothing.
Coroutine Login::CertFirebase(Handler<bool, const std::string&>) { co_return; }

// Asks the server whether an account exists, and passes the answer to `onAnswer`. If the server can't answer
// or the connection is lost, the player gets an error message and the login screen.
Coroutine Login::CheckAccountExists(std::string accountId, Handler<eExistsAccount> onAnswer) {
    const auto answer = RequestAccountExists(*this, accountId);
    while (!answer->HasArrived()) co_await NextFrame();
    if (answer->IsError())
        ShowErrorAndLoginScreen();
    else
        onAnswer(answer->exists);
}

// Tells the player that the server can't be reached, and shows the login screen again.
void Login::ShowErrorAndLoginScreen() {
    MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
    if (_loginUI) _loginUI->Show();
}

// Signs in with the account of an outside provider, once it is verified. At present nothing happens, because
// VerifyProviderAccount() verifies no account. For `newAccountEvent` see LoginOrCreateAccount().
Coroutine Login::LoginWithProvider(const char* newAccountEvent) {
    const auto accountId = std::make_shared<std::string>();  // stays empty if the account can't be verified
    const auto onVerified = [accountId](bool isDone, const std::string& uuid) {
        *accountId = isDone ? uuid : "";
    };
    co_await VerifyProviderAccount({this, onVerified});
    if (!accountId->empty()) co_await LoginOrCreateAccount(*accountId, newAccountEvent);
}

// Signs in with an account, or creates it if the server doesn't know it yet. Does nothing more if the server
// can't answer, because CheckAccountExists() shows the error. `newAccountEvent` is the name under which
// the analytics service counts a new account, or null.
Coroutine Login::LoginOrCreateAccount(std::string uuid, const char* newAccountEvent) {
    CurrUUID = uuid;
    std::optional<eExistsAccount> account;  // empty if the server can't answer
    co_await CheckAccountExists(uuid, {this, [&account](eExistsAccount exists) { account = exists; }});
    if (account == eExistsAccount::existed) {
        LoginToAuth();
    } else if (account == eExistsAccount::notExisted) {
        if (newAccountEvent) SendNewAccountEvent(newAccountEvent);
        co_await QivSignalR::AuthHub::Instance().CreateAccount(CurrUUID, {this, &Login::OnCreatedAccount});
    }
}

// Asks the player for a nickname once the account exists. If it couldn't be created, the game ends.
void Login::OnCreatedAccount(const std::string&, int resultCode) {
    if (resultCode == 0) {
        if (_loginUI) _loginUI->SpawnNickNameUI();
    } else if (resultCode == eRtn_Server_Closed_For_Check) {
        Define::QivClient()->MoveToServerCheckScene();
    } else {
        PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kLoginTitle,
                                      Format("Create account error : {0}", resultCode),
                                      &LoginChecks::QuitGame, {});
    }
}

// ---- the first login on a device ----

Coroutine FirstLogin::StartProcess(std::string UDID) {
    const auto* provider = Elements::login();
    const bool hasProviderAccount = provider && provider->IsSignIn();
    return hasProviderAccount ? StartProcessSocialLogin() : StartProcessGuestLogin(std::move(UDID));
}

// Signs in with the account of an outside provider. If the provider can't verify the account, the login
// screen signs the player out at the provider and in again. At present nothing happens, because
// VerifyProviderAccount() never calls `onVerified`.
Coroutine FirstLogin::StartProcessSocialLogin() {
    const auto onVerified = [this](bool isDone, const std::string& uuid) {
        if (!isDone) return _loginUI->FirebaseFaultedResignGoogle();
        CurrUUID = uuid;
        _isGuest = false;
        LoginToAuth();
    };
    co_await VerifyProviderAccount({this, onVerified});
}

// Signs in with the guest account of the device that has the id `UDID`. If there is none, the player chooses
// which account to create.
Coroutine FirstLogin::StartProcessGuestLogin(std::string UDID) {
    const auto onAnswer = [this, UDID](eExistsAccount exists) {
        if (exists == eExistsAccount::existed) {
            CurrUUID = UDID;
            LoginToAuth();
        } else {
            _loginUI->CreateAccountSequence();
            _isGuest = true;
        }
    };
    co_await IsExistsAccount(UDID, {this, onAnswer});
}

Coroutine FirstLogin::CreateAccountAsGuest(std::string UDID) {
    CurrUUID = UDID;
    co_await QivSignalR::AuthHub::Instance().CreateAccount(CurrUUID, {this, &FirstLogin::OnCreatedAccount});
}

Coroutine FirstLogin::CreateAccountAsSocial() { return LoginWithProvider("NewGoogleAccount"); }

// ---- later logins ----

// Shows the login screen, where the player chooses an account.
Coroutine ReturnLogin::StartProcess(std::string) {
    _loginUI->CreateAccountSequence();
    co_await NextFrame();
}

Coroutine ReturnLogin::CreateAccountAsGuest(std::string) {
    SendNewAccountEvent("NewGuestAccount");
    co_await LoginOrCreateAccount(CurrUUID, nullptr);
}

Coroutine ReturnLogin::CreateAccountAsSocial() { return LoginWithProvider(nullptr); }
