// How the last match ended: whoever leaves one writes it here, and the screen with the result reads it.
#pragma once

#include "client/core/qiv_client.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/process_state.h"

struct LastMatch {
    QivClient::ExitGameReason reason = QivClient::eReaonExit_Max;  // there was none
    eModeIndex mode = ModeIndex_TeamDeath;
    int lastStage = 0, stageCount = 0;  // of a raid: the last one that was reached, and how many it has

    static LastMatch& Instance() { return engine::ProcessState::Of<LastMatch>(); }
};
