// What a login scene asks before the player may sign in.
#pragma once

#include "engine/core/signal.h"

struct LoginChecks {
    // Whether a popup says that there is a newer app. If the player can do without, `next` runs when he says
    // so; otherwise the only way leads to the store.
    static bool ShowUpdatePopupIfOutdated(engine::Handler<> next);

    static void QuitGame();

    static void UpdateEscapeKeyDown();  // in each frame: the back key asks whether to end the game
};
