// What the player reads when the connection to the auth or the lobby server is lost, or a request fails.
#pragma once

#include "client/net/signal_r.h"

namespace QivSignalR {

void ShowConnectionClosed(bool stoppedByClient, SignalR::Reason reason);
void ShowConnectionError(SignalR::Reason reason);

// The text that says why: no answer came, or nothing could be saved. Otherwise it is `refusal`.
int ErrorTextId(int result, int refusal);

}  // namespace QivSignalR
