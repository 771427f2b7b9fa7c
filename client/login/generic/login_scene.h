// A login scene without the publisher's accounts: the player signs in as a guest by the device's id, or with
// the account of an outside provider.
#pragma once

#include "client/login/generic/login_ui.h"
#include "client/login/login_checks.h"
#include "client/net/channel_list_manager.h"

class NotificationManager;

class LoginScene : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _pcLoginUIRoot, _mobileLoginUIRoot, _webLoginUIRoot, _waitConnectUi;
    engine::Ref<engine::Label> _versionText, _loginUiState;
    engine::Ref<NotificationManager> _notificationManager;
    HAS_FIELDS(LoginScene)

    static Login& LoginObject();  // finds or creates the player's account; kept when the scene changes

private:
    void OnStart() override;
    void OnFrame() override { LoginChecks::UpdateEscapeKeyDown(); }
    void SetUp();
    void ConnectingToAuthHub();
    void ShowUIwaitForConnectingToAuthHub(bool isAutoClose);
    void OnAuthHubConnected();
    void OnLoginProcessSuccess();
    void ResponseChannelList(const std::vector<ChannelListManager::ChannelInfo>& channelList);
    engine::Coroutine WaitforDownload();

    engine::CoroutineHandle _coWaitFor;
    engine::Owned<LoginUI> _targetLoginUI;
};
