#include "client/net/connection_popups.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/lobby/lobby_scene.h"
#include "engine/ui/ui.h"

namespace QivSignalR {

namespace {

using Reason = SignalR::Reason;

void ShowOverlay(bool show, const std::string& text = "") {
    if (const auto client = ::Define::QivClient()) client->SpawnSubLoading(show, text);
}
void ShowReconnecting() { ShowOverlay(true, "Reconnecting!!!"); }
// The login connects anew, as often as the player likes.
void ToLogin() {
    if (const auto client = ::Define::QivClient()) client->ReturnToLogin();
}

void Popup(int title, int text, void (*button)()) {
    PopupManager::ShowCommonPopup(ePopupType::OneButton, title, text, button, {});
}

// Whatever keeps the player from pressing the popup's button.
void FreeInput() {
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    if (engine::Ui::now) engine::Ui::now->only.clear();
    IgnoreUiEventManager::Clear();
    ShowOverlay(false);
}

}  // namespace

void ShowConnectionClosed(bool stoppedByClient, Reason reason) {
    if (stoppedByClient) return;
    switch (reason) {
        case Reason::UnknwonServerError:
            return Popup(100914, 100915, &ToLogin);
        case Reason::DeviceNetworkDisabled:
            return Popup(100420, 100948, &ToLogin);
        case Reason::ReconnectFail:
            ShowOverlay(false);
            return Popup(100420, 100954, &ToLogin);
        case Reason::None:
            return;
    }
}

void ShowConnectionError(Reason reason) {
    if (reason == Reason::UnknwonServerError) {
        FreeInput();
        Popup(100420, 100951, &ToLogin);
    } else if (reason == Reason::DeviceNetworkDisabled) {
        Popup(100420, 100950, &ShowReconnecting);
    }
}

}  // namespace QivSignalR
