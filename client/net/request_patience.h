// How long requests wait while their connection is being mended. It still brings the answer, or says that it
// is lost: who gave up before would do a second time what is done already.
#pragma once

namespace QivSignalR {

class SignalR;

void WaitForLine(const SignalR& connection, bool isMended);

}  // namespace QivSignalR
