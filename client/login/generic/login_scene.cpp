#include "client/login/generic/login_scene.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/message_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/events/notification_manager.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/net/auth_hub.h"
#include "engine/application/application.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/tweens.h"

using namespace engine;

FIELDS(LoginScene, void, _pcLoginUIRoot, _mobileLoginUIRoot, _webLoginUIRoot, _waitConnectUi, _versionText,
       _loginUiState, _notificationManager)
REGISTER_COMPONENT(LoginScene)

Login& LoginScene::LoginObject() { return GlobalObjects::Get<FirstLogin>(); }

void LoginScene::OnStart() {
    SetUp();
    ConnectingToAuthHub();
}

// Shows the versions of the client and its content.
void LoginScene::SetUp() {
    NotificationManager::SetCurrent(_notificationManager);
    _versionText->text = Format("Client : {0}\nRes : {1}", Application::Instance().version,
                                ServiceManager::Instance().platformConfig.Version);
    _loginUiState->text = "";
}

// Connects to the auth server, and begins the login unless the client has to restart for newer content.
void LoginScene::ConnectingToAuthHub() {
    ShowUIwaitForConnectingToAuthHub(false);
    const auto onConnected = [this] {
        BundlePatcher::RestartIfOutdated({this, &LoginScene::OnAuthHubConnected});
    };
    QivSignalR::AuthHub::Connecting({this, onConnected});
}

// Shows the loading screen. With `isAutoClose` it disappears once its animation has finished.
void LoginScene::ShowUIwaitForConnectingToAuthHub(bool isAutoClose) {
    _waitConnectUi->SetActive(true);
    const auto fade = _waitConnectUi->Get<AlphaTween>();
    if (!fade) return;
    fade->finished.Clear();
    if (isAutoClose) fade->finished.Set({this, [this] { _waitConnectUi->SetActive(false); }});
    fade->Restart();
}

// Creates the login screen, connects it with the object that signs the player in, and starts the login. Every
// device gets the screen for phones.
void LoginScene::OnAuthHubConnected() {
    _coWaitFor.Stop();
    _waitConnectUi->SetActive(false);
    MyInfo::Instance().Initialize();
    Login& login = LoginObject();
    _targetLoginUI = Owned<LoginUI>(new MobileLoginUI(&login, this, _mobileLoginUIRoot));
    login.SetLoginResponseCallback({_targetLoginUI.get(), &LoginUI::OnLoginResponse});
    login._loginUI = _targetLoginUI.get();
    _targetLoginUI->Show();
    _targetLoginUI->StartLoginProcess({this, &LoginScene::OnLoginProcessSuccess});
}

void LoginScene::OnLoginProcessSuccess() {
    QivSignalR::AuthHub::Instance().ReqGameChannelList({this, &LoginScene::ResponseChannelList});
}

// Continues with the channel scene once the content is loaded. If the server has sent no channels, the player
// gets an error message and the login screen.
void LoginScene::ResponseChannelList(const std::vector<ChannelListManager::ChannelInfo>& channelList) {
    if (channelList.empty()) {
        MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
        return _targetLoginUI->Show();
    }
    ChannelListManager::Instance().SetChannelList(channelList);
    _targetLoginUI->Hide();
    _loginUiState->text = UILabelEx::GetString(text_id::kPreparing);
    _coWaitFor.Stop();
    _coWaitFor = RunCoroutine(WaitforDownload());
}

// Waits until all content is downloaded, and continues with the channel scene.
Coroutine LoginScene::WaitforDownload() {
    _loginUiState->text = UILabelEx::GetString(text_id::kLoading);
    while (Define::QivDataLoader()->IsDownloading()) co_await NextFrame();
    _loginUiState->text = UILabelEx::GetString(text_id::kEnteringLobby);
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::channelscene_new);
}
