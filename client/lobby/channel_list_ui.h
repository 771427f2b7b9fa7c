// The screen with the list of channels, from which the player enters a lobby.
//
// The screen opens after the login, which has fetched the channels, and when the player has left a channel.
// In the second case the connection to the login server is closed, so the screen connects again.
#pragma once

#include <vector>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/sub_loading.h"
#include "client/net/channel_list_manager.h"
#include "engine/ui/tweens.h"

namespace QivServerCommon {
namespace AuthProtocol {
struct ANS_CHANNEL_MOVER_ENTRY;
}
namespace LobbyProtocol {
struct ANS_XJ_LOBBY_ENTER;
}
}  // namespace QivServerCommon
class NotificationManager;

// A row of the channel list: shows one channel.
class ChannelElement : public engine::Component {
public:
    engine::Ref<engine::Label> _channelName, _channelState;
    HAS_FIELDS(ChannelElement)

    void SetChannelInfo(const ChannelListManager::ChannelInfo& info);
    void OnClick_ConnectBtn();

private:
    int _chNum = -1;  // number of the channel in this row
};

class ChannelListUi : public engine::Component {
public:
    engine::Ref<engine::SceneObject> goRoot;                  // the list, with the tweens that open it
    engine::Ref<engine::AlphaTween> tweenWaitforConnectRoot;  // covers the screen until there is a list
    engine::Ref<NotificationManager> notificationManager;
    engine::Ref<PageButtons> _pages;
    std::vector<engine::Ref<ChannelElement>> channelElements;  // the rows of one page
    HAS_FIELDS(ChannelListUi)

    static engine::Ref<ChannelListUi> instance();  // null outside the channel scene

    void EnterChannel(int channelNumber);
    void OnClickRefresh();

private:
    using LobbyEnter = QivServerCommon::LobbyProtocol::ANS_XJ_LOBBY_ENTER;

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;

    void ShowList();
    void ShowPage(int page);
    void CoverScreen();
    void UncoverScreen();

    void Reconnect();
    void ReqMoverEntry();
    void OnSessionResumed(const QivServerCommon::AuthProtocol::ANS_CHANNEL_MOVER_ENTRY& answer);
    void OnAuthHubError();
    void ReconnectOrReturnToLogin();

    void ConnectToLobby(int channelNumber);
    void ReqLobbyEnter();
    void ResLobbyEnter(const LobbyEnter& answer);
    static void StorePlayerData(const LobbyEnter& answer);
    void OnSuccessLogin();
    void OnFailLogin(int code) { ReturnToLogin(code); }
    void ReturnToLogin(int resultCode);
    engine::Coroutine WaitforDownload();
    void ConnectingGameHub();
    void SetButtonsEnabled(bool enabled);

    bool enableInput = false;     // false while the list opens, and while the player enters a channel
    int failedReconnects = 0;     // attempts in a row that the login server has refused
    int sendingMessageID = -1;    // the message about the last refused attempt
    SubLoading::Handle _loading;  // covers the screen until the lobby has loaded
};
