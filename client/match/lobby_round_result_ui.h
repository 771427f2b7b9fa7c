// The screen after a match.
#pragma once

#include "client/core/qiv_client.h"

class LobbyRoundResultUI : public engine::Component {
public:
    static QivClient::ExitGameReason& CurrentExitReason();  // why the last match ended
};
