#include "client/login/generic/login_procedures.h"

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

void SendNewAccountEvent(const char* event) {
    if (auto* analytics = Elements::analytics())
        analytics->SendEventMessage(event, {{"NickName", MyInfo::Instance().NickName},
                                            {"Time", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss")}});
}

}  // namespace

// ---- what all have in common ----

void Login::LoginToAuth() { QivSignalR::AuthHub::Instance().ReqLogin(CurrUUID, _onLoginResponse); }

Coroutine Login::CertFirebase(Handler<bool, const std::string&>) { co_return; }

Coroutine Login::IsExistsAccount(std::string uuid, Handler<eExistsAccount> result) {
    struct Answer {
        int code = -1, existed = 0;
    };
    const auto answer = std::make_shared<Answer>();
    QivSignalR::AuthHub::Instance().RequestIsExistsAccount(
        uuid, {this, [answer](int code) { answer->code = code; }},
        {this, [answer](int existed) { answer->existed = existed; }});
    while (answer->code == -1) co_await NextFrame();
    if (answer->code == 0) {
        result(answer->existed ? eExistsAccount::existed : eExistsAccount::notExisted);
    } else {
        MessageManager::ShowError(text_id::kConnectionFailed, 2);
        if (_loginUI) _loginUI->Show();
    }
}

Coroutine Login::LoginOrCreateAccount(std::string uuid, const char* newAccountEvent) {
    const auto exists = std::make_shared<int>(-1);
    CurrUUID = uuid;
    co_await IsExistsAccount(uuid, {this, [exists](eExistsAccount is) { *exists = static_cast<int>(is); }});
    if (*exists == static_cast<int>(eExistsAccount::existed)) {
        LoginToAuth();
    } else if (*exists == static_cast<int>(eExistsAccount::notExisted)) {
        if (newAccountEvent) SendNewAccountEvent(newAccountEvent);
        co_await QivSignalR::AuthHub::Instance().CreateAccount(CurrUUID, {this, &Login::OnCreatedAccount});
    }
}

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

// ---- the first time ----

Coroutine FirstLogin::StartProcess(std::string UDID) {
    const auto* login = Elements::login();
    return login && login->IsSignIn() ? StartProcessSocialLogin() : StartProcessGuestLogin(std::move(UDID));
}

Coroutine FirstLogin::StartProcessSocialLogin() {
    const auto certified = [this](bool isDone, const std::string& uuid) {
        if (!isDone) return _loginUI->FirebaseFaultedResignGoogle();
        CurrUUID = uuid;
        _isGuest = false;
        LoginToAuth();
    };
    co_await CertFirebase({this, certified});
}

Coroutine FirstLogin::StartProcessGuestLogin(std::string UDID) {
    const auto known = [this, UDID](eExistsAccount exists) {
        if (exists == eExistsAccount::existed) {
            CurrUUID = UDID;
            LoginToAuth();
        } else {
            _loginUI->CreateAccountSequence();
            _isGuest = true;
        }
    };
    co_await IsExistsAccount(UDID, {this, known});
}

Coroutine FirstLogin::CreateAccountAsGuest(std::string UDID) {
    CurrUUID = UDID;
    co_await QivSignalR::AuthHub::Instance().CreateAccount(CurrUUID, {this, &FirstLogin::OnCreatedAccount});
}

Coroutine FirstLogin::CreateAccountAsSocial() {
    const auto account = std::make_shared<std::string>();
    co_await CertFirebase(
        {this, [account](bool isDone, const std::string& uuid) { *account = isDone ? uuid : ""; }});
    if (!account->empty()) co_await LoginOrCreateAccount(*account, "NewGoogleAccount");
}

// ---- the next times ----

Coroutine ReturnLogin::StartProcess(std::string) {
    _loginUI->CreateAccountSequence();
    co_await NextFrame();
}

Coroutine ReturnLogin::CreateAccountAsGuest(std::string) {
    SendNewAccountEvent("NewGuestAccount");
    co_await LoginOrCreateAccount(CurrUUID, nullptr);
}

Coroutine ReturnLogin::CreateAccountAsSocial() {
    const auto account = std::make_shared<std::string>();
    co_await CertFirebase(
        {this, [account](bool isDone, const std::string& uuid) { *account = isDone ? uuid : ""; }});
    if (!account->empty()) co_await LoginOrCreateAccount(*account, nullptr);
}
