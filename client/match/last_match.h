// How the last match ended. The client fills this when it leaves a match, and the result screen reads it.
#pragma once

#include "client/core/qiv_client.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/global_objects.h"

struct LastMatch {
    QivClient::ExitGameReason reason = QivClient::eReaonExit_Max;  // eReaonExit_Max: no match was played
    eModeIndex mode = ModeIndex_TeamDeath;
    int reachedStage = 0;  // the stage of a raid that the players reached
    int stageCount = 0;    // all stages of that raid

    static LastMatch& Instance() { return engine::GlobalObjects::Get<LastMatch>(); }
};
