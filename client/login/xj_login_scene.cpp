#include "client/login/xj_login_scene.h"

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/events/notification_manager.h"
#include "client/login/login_checks.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/net/auth_hub.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "engine/application/application.h"
#include "engine/core/cipher.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;
using QivSignalR::AuthHub;

FIELDS(XJLoginScene, void, _LoginUI, _xjLoginPopup, _xjRegisterPopup, _twLoading, _lbVersion, _lbPercent,
       _notificationManager)
REGISTER_COMPONENT(XJLoginScene)

namespace {

template <class Request>
Request DeviceRequest() {
    Request request;
    request.Platform = ANDROID;
    request.UDID = Application::Instance().DeviceId();
    return request;
}

}  // namespace

// ---- before signing in ----

void XJLoginScene::OnStart() {
    NotificationManager::SetCurrent(_notificationManager);
    const auto& config = ServiceManager::Instance().platformConfig;
    _lbVersion->text = "Ver : " + config.Version + "_" + config.BuildVersion;
    _lbPercent->text = "";
    _tweenLoading = _twLoading->Get<AlphaTween>();
    if (!LoginChecks::ShowUpdatePopupIfOutdated({this, &XJLoginScene::CheckTerms})) CheckTerms();
}

void XJLoginScene::CheckTerms() {
    _termsAndConditionsPopUp = World::current->Find<TermsAndConditionsPopUp>();
    if (TermsAndConditionsPopUp::IsAccepted() || !_termsAndConditionsPopUp) return ConnectAuthHub();
    _termsAndConditionsPopUp->Hide();
    _termsAndConditionsPopUp->Show({this, &XJLoginScene::ConnectAuthHub});
}

void XJLoginScene::ConnectAuthHub() {
    ShowLoadingUI(true, false);
    if (QivSignalR::Manager::IsAlive(QivSignalR::eConnectAddressType::auth))
        QivSignalR::Manager::Close(QivSignalR::eConnectAddressType::auth);  // of another session
    const auto connected = [this] {
        BundlePatcher::RestartIfOutdated({this, &XJLoginScene::OnAuthHubConnected});
    };
    AuthHub::Connecting({this, connected});
}

void XJLoginScene::OnAuthHubConnected() {
    ShowLoadingUI(false, false);
    MyInfo::Instance().Initialize();
    _loginUIImpl = Owned<LoginUIImpl>(new LoginUIImpl);
    _loginUIImpl->Init(this, _LoginUI);
    _xjLoginPopupUIImpl = Owned<XJLoginPopupImpl>(new XJLoginPopupImpl);
    _xjLoginPopupUIImpl->Init(this, _xjLoginPopup);
    _xjRegisterPopupUIImpl = Owned<XJRegisterPopupImpl>(new XJRegisterPopupImpl);
    _xjRegisterPopupUIImpl->Init(this, _xjRegisterPopup);

    const bool hasLoggedOut = Blackboard::Instance().FromOption;
    const bool cameByMail = !hasLoggedOut && !XJLoginPopupImpl::LastEmail().empty();
    const bool chooses = hasLoggedOut || cameByMail;  // a guest's account on this device is another one
    SetLoginUIActivate(chooses);
    if (cameByMail) OnClickXJLogin();
    ReplaceCoroutine(chooses ? IninLoginAdap(eSignInAdapterEnum::facebook, false) : CheckFacebookSignin({}));
}

void XJLoginScene::OnFrame() {
    if (_xjLoginPopupUIImpl) _xjLoginPopupUIImpl->Update();
    if (_xjRegisterPopupUIImpl) _xjRegisterPopupUIImpl->Update();
    LoginChecks::UpdateEscapeKeyDown();
}

void XJLoginScene::ShowLoadingUI(bool show, bool isAutoClose) {
    _twLoading->SetActive(show);
    if (!show || !_tweenLoading) return;
    _tweenLoading->finished.Clear();
    if (isAutoClose) _tweenLoading->finished.Set({this, [this] { _twLoading->SetActive(false); }});
    _tweenLoading->Restart();
}

void XJLoginScene::SetLoginUIActivate(bool activate) {
    if (!_loginUIImpl) return QivLog::LogError("[ XJLoginScene::SetLoginUIActivate] login ui is null.");
    if (!activate) return _loginUIImpl->Hide();
    _loginUIImpl->Show();
    _loginUIImpl->SetInteractable(true);
}

void XJLoginScene::ShowLoginButtons(bool withMessage) {
    SetLoginUIActivate(true);
    if (withMessage) MessageManager::ShowError(text_id::kConnectionFailed, 2);
}

void XJLoginScene::ReplaceCoroutine(Coroutine routine) {
    _routine.Stop();
    _routine = RunCoroutine(std::move(routine));
}

// ---- guests ----

void XJLoginScene::OnGuestLogin() {
    _loginUIImpl->SetInteractable(false);
    // Whoever logged out, or closed the popup that asks for a name, may have an account on this device.
    const auto confirmed = [this] {
        if (Blackboard::Instance().FromOption || !MyInfo::Instance().UKey.empty())
            ReqHasGuestAcnt(true);
        else
            ReqCreateGuestAcnt();
    };
    const auto cancelled = [this] { _loginUIImpl->SetInteractable(true); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, text_id::kGuestAccountWarning,
                                  {this, confirmed}, {this, cancelled});
}

void XJLoginScene::ReqHasGuestAcnt(bool orCreate) {
    const auto answered = [this, orCreate](const ANS_CHECK_EXIST_GUEST& answer) {
        if (answer.RS == 0) {
            MyInfo::Instance().UKey = answer.UKey;
            ReqGuestLogin();
        } else if (answer.RS == eRtn_DB_Failed_Not_Exist_UDID && orCreate) {
            ReqCreateGuestAcnt();
        } else {
            ShowLoginButtons(orCreate || answer.RS == QivSignalR::kNoAnswer);
        }
    };
    AuthHub::Instance().HasGuestAcnt(DeviceRequest<REQ_CHECK_EXIST_GUEST>(), {this, answered});
}

// Who has played as a guest hears first that the new account has nothing of that one.
void XJLoginScene::OnClickXJRegister() {
    constexpr int kBeginsAnew = 110143;
    _xjLoginPopupUIImpl->SetInteractable(false);
    const auto answered = [this](const ANS_CHECK_EXIST_GUEST& answer) {
        _xjLoginPopupUIImpl->SetInteractable(true);
        if (!_xjLoginPopup->IsActive()) return;  // he has closed it meanwhile
        const bool hasNothing = _hasNoName && answer.UKey == MyInfo::Instance().UKey;
        if (answer.RS != 0 || hasNothing) return ShowRegisterPopup();
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kBeginsAnew,
                                      {this, &XJLoginScene::ShowRegisterPopup}, {});
    };
    AuthHub::Instance().HasGuestAcnt(DeviceRequest<REQ_CHECK_EXIST_GUEST>(), {this, answered});
}

namespace {

void ShowAccountServerError(int result) {
    constexpr int kUnreachable = 100951, kInTrouble = 110739;
    const int why = result == QivSignalR::kNoAnswer ? kUnreachable : kInTrouble;
    const auto again = [] { Define::QivClient()->ReturnToLogin(); };
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kLoginTitle, why,
                                  {&*Define::QivClient(), again}, {});
}

}  // namespace

void XJLoginScene::ReqCreateGuestAcnt() {
    const auto answered = [this](const ANS_CREATE_GUEST& answer) {
        if (answer.RS == eRtn_Server_Closed_For_Check) return Define::QivClient()->MoveToServerCheckScene();
        if (answer.RS != 0) return ShowAccountServerError(answer.RS);
        MyInfo::Instance().UKey = answer.UKey;
        ReqGuestLogin();
    };
    AuthHub::Instance().CreateGuestAcnt(DeviceRequest<REQ_CREATE_GUEST>(), {this, answered});
}

void XJLoginScene::ReqGuestLogin() {
    const auto answered = [this](const ANS_GUEST_LOGIN& answer) {
        if (answer.RS != 0) return ShowAccountServerError(answer.RS);
        MyInfo::Instance().UKey = answer.UKey;
        MyInfo::Instance().XjToken = answer.Token;
        ReqEnterAuth(GUEST);
    };
    AuthHub::Instance().ReqGuestLogin(DeviceRequest<REQ_GUEST_LOGIN>(), {this, answered});
}

// ---- signed in ----

void XJLoginScene::ReqEnterAuth(eProviderType loginType) {
    _loginUIImpl->SetInteractable(false);  // nobody signs in twice at once
    _xjLoginPopupUIImpl->SetInteractable(false);
    Blackboard::Instance().LastLoginType = loginType;
    AuthHub::Instance().ReqAuthEnter(REQ_XJ_AUTH_ENTER(), {this, &XJLoginScene::ResEnterAuth});
}

void XJLoginScene::ResEnterAuth(const ANS_XJ_AUTH_ENTER& answer) {
    _xjLoginPopupUIImpl->SetInteractable(true);
    MyInfo::Instance().HashKey = answer.HashKey;
    _hasNoName = answer.RS == eRtn_Account_Has_No_Nick;
    if (answer.RS == 0 || _hasNoName) {
        XJLoginPopupImpl::SaveLastEmail(Blackboard::Instance().LastLoginType == XJ ? _email : "");
        _xjLoginPopupUIImpl->SetActive(false);
        _xjRegisterPopupUIImpl->SetActive(false);
    }
    if (answer.RS == 0) {
        MyInfo::Instance().NickName = answer.NN;
        ReqChannelList();
    } else if (_hasNoName) {
        _loginUIImpl->SpawnNickNameUI({this, &XJLoginScene::ReqSetNickName});
    } else {
        QivLog::LogError(Format("[ XJLoginScene::ResEnterAuth] fail code : {0}", answer.RS));
        ShowLoginButtons(true);
    }
}

void XJLoginScene::ReqSetNickName(const std::string& nickname) {
    REQ_XJ_SET_NICKNAME request;
    request.NN = nickname;
    const auto answered = [this, nickname](const ANS_XJ_SET_NICKNAME& answer) {
        if (answer.RS != 0)
            return _loginUIImpl->SetNicknameFail(
                QivSignalR::ErrorTextId(answer.RS, text_id::kNicknameRejected));
        MyInfo::Instance().NickName = nickname;
        _hasNoName = false;
        _loginUIImpl->HideNicknameUI();
        ReqChannelList();
    };
    AuthHub::Instance().ReqSetNick(request, {this, answered});
}

void XJLoginScene::ReqChannelList() {
    AuthHub::Instance().ReqGameChannelList({this, &XJLoginScene::OnChannelList});
}

void XJLoginScene::OnChannelList(const std::vector<ChannelInfo>& list) {
    if (list.empty()) return ShowLoginButtons(true);
    const auto& service = ServiceManager::Instance();
    service.localizing.SaveUserLocalizeInfomation();
    service.SaveRegionData();
    Blackboard::Instance().FromOption = false;
    ChannelListManager::Instance().SetChannelList(list);
    SetLoginUIActivate(false);
    _lbPercent->text = UILabelEx::GetString(text_id::kPreparing);
    ReplaceCoroutine(WaitforDownload());
}

Coroutine XJLoginScene::WaitforDownload() {
    _lbPercent->text = UILabelEx::GetString(text_id::kLoading);
    while (Define::QivDataLoader()->IsDownloading()) co_await NextFrame();
    _lbPercent->text = UILabelEx::GetString(text_id::kEnteringLobby);
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::channelscene_new);
}

// ---- the cipher ----

namespace {

const std::string kStart(16, '\0');

}  // namespace

std::string XJLoginScene::AES256Enc(const std::string& Input, const std::string& key) {
    return EncryptAes(Input, key, kStart);
}
std::string XJLoginScene::AES256Dec(const std::string& Input, const std::string& key) {
    return DecryptAes(FromBase64(Input), key, kStart);
}
