// Popups and messages for lost connections and failed requests.
#pragma once

#include "client/net/signal_r.h"

namespace QivSignalR {

void EndSessionAfterConnectionLoss(bool stoppedByClient, SignalR::Reason reason);
void ShowConnectionError(SignalR::Reason reason);

// Returns the text for a request that has failed with the result code `result`. `refusal` is the text to show
// if the server has refused the request, and neither the connection nor the server's database is to blame.
int ErrorTextId(int result, int refusal);

}  // namespace QivSignalR
