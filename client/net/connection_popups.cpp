#include "client/net/connection_popups.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"

namespace QivSignalR {

namespace {

using Reason = SignalR::Reason;

constexpr int kServerClosedMessage = 100915;
constexpr int kNoNetworkMessage = 100948;
constexpr int kReconnectFailedMessage = 100954;
constexpr int kWaitForNetworkMessage = 100950;

void ShowReconnecting() {
    if (const auto client = ::Define::QivClient()) client->ShowReconnecting();
}

}  // namespace

// Tells the player why the connection is lost, and returns to the login.
void EndSessionAfterConnectionLoss(bool /*stoppedByClient, always false*/, Reason reason) {
    const auto client = ::Define::QivClient();
    if (!client) return;
    switch (reason) {
        case Reason::UnknwonServerError:  // the server has closed the connection, or can't be reached
            return client->EndSession(text_id::kConnectionLost, kServerClosedMessage);
        case Reason::DeviceNetworkDisabled:
            return client->EndSession(text_id::kConnectionNotice, kNoNetworkMessage);
        case Reason::ReconnectFail:
            return client->EndSession(text_id::kConnectionNotice, kReconnectFailedMessage);
        case Reason::None:  // isn't used for lost connections
            return;
    }
}

// Tells the player that the connection has a problem. Returns to the login if the server can't be reached; if
// the device has no network, the player can wait for it.
void ShowConnectionError(Reason reason) {
    const auto client = ::Define::QivClient();
    if (client && reason == Reason::UnknwonServerError)
        client->EndSession(text_id::kConnectionNotice, text_id::kServerUnreachable);
    if (reason == Reason::DeviceNetworkDisabled)
        PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kConnectionNotice,
                                      kWaitForNetworkMessage, &ShowReconnecting, {});
}

// Returns the text for a failed request. `refusal` is the text for the case that the server has answered, but
// has refused the request.
int ErrorTextId(int result, int refusal) {
    switch (result) {
        case kNoAnswer:
            return text_id::kConnectionFailed;
        case eRtn_Server_Exception:
            return text_id::kNotSaved;
        default:
            return refusal;
    }
}

}  // namespace QivSignalR
