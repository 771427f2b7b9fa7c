// What the player reads when the connection to the auth or the lobby server is lost.
#pragma once

#include "client/net/signal_r.h"

namespace QivSignalR {

void ShowConnectionClosed(bool stoppedByClient, SignalR::Reason reason);
void ShowConnectionError(SignalR::Reason reason);

}  // namespace QivSignalR
