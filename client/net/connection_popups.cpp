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

void ShowReconnecting() {
    if (const auto client = ::Define::QivClient()) client->ShowReconnecting();
}

}  // namespace

// The login connects anew, as often as the player likes.
void ShowConnectionClosed(bool stoppedByClient, Reason reason) {
    const auto client = ::Define::QivClient();
    if (stoppedByClient || !client) return;
    switch (reason) {
        case Reason::UnknwonServerError:
            return client->EndSession(text_id::kConnectionLost, 100915);
        case Reason::DeviceNetworkDisabled:
            return client->EndSession(text_id::kConnectionNotice, 100948);
        case Reason::ReconnectFail:
            return client->EndSession(text_id::kConnectionNotice, 100954);
        case Reason::None:
            return;
    }
}

void ShowConnectionError(Reason reason) {
    const auto client = ::Define::QivClient();
    if (client && reason == Reason::UnknwonServerError)
        client->EndSession(text_id::kConnectionNotice, text_id::kServerUnreachable);
    if (reason == Reason::DeviceNetworkDisabled)
        PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kConnectionNotice, 100950,
                                      &ShowReconnecting, {});
}

int ErrorTextId(int result, int refusal) {
    constexpr int kNoConnection = 100459, kNotSaved = 110145;
    return result == kNoAnswer ? kNoConnection : result == eRtn_Server_Exception ? kNotSaved : refusal;
}

}  // namespace QivSignalR
