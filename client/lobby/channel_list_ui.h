// The list of channels, and the way from there into the lobby.
//
// It comes up after the login, which has fetched the channels, and again when the player has left one: then
// it connects to the login's server anew.
#pragma once

#include <vector>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/sub_loading.h"
#include "client/net/channel_list_manager.h"
#include "engine/ui/tweens.h"

namespace QivServerCommon::LobbyProtocol {
struct ANS_XJ_LOBBY_ENTER;
}
class NotificationManager;

class ChannelElement : public engine::Component {
public:
    engine::Ref<engine::Label> _channelName, _channelState;
    HAS_FIELDS(ChannelElement)

    void SetChannelInfo(const ChannelListManager::ChannelInfo& info);
    void OnClick_ConnectBtn();

private:
    int _chNum = -1;
};

class ChannelListUi : public engine::Component {
public:
    engine::Ref<engine::SceneObject> goRoot;                  // the list; it opens with the tweens below it
    engine::Ref<engine::AlphaTween> tweenWaitforConnectRoot;  // a veil while there is no list
    engine::Ref<NotificationManager> notificationManager;
    engine::Ref<PageButtons> _pages;
    std::vector<engine::Ref<ChannelElement>> channelElements;  // the rows of one page
    HAS_FIELDS(ChannelListUi)

    static engine::Ref<ChannelListUi> instance();  // none outside the channel scene

    void EnterChannel(int chNum);
    void OnClickRefresh();

private:
    using LobbyEnter = QivServerCommon::LobbyProtocol::ANS_XJ_LOBBY_ENTER;

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;

    void ShowList();
    void ShowPage(int page);
    void ShowWaiting(bool waiting);

    void Reconnect();
    void ReqMoverEntry();
    void OnAuthHubError();

    void ReqLobbyEnter();
    void ResLobbyEnter(const LobbyEnter& answer);
    static void ApplyLobbyEnter(const LobbyEnter& answer);
    void OnSuccessLogin();
    void OnFailLogin(int code);
    engine::Coroutine WaitforDownload();
    void ConnectingGameHub();
    void SetButtonsEnabled(bool enabled);

    bool enableInput = false;  // once the list has opened
    int failedTries = 0;       // to reach the login's server
    int sendingMessageID = -1;
    SubLoading::Handle _loading;  // until the lobby is there
};
