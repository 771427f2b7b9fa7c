// Checks that every login scene makes before the player signs in.
#pragma once

#include "engine/core/signal.h"

struct LoginChecks {
    // Shows a popup if a newer version of the app is out, and returns whether it did. If the installed
    // version can still play, the player may decline the update, and `onDeclined` runs.
    static bool ShowUpdatePopupIfOutdated(engine::Handler<> onDeclined);

    static void QuitGame();

    static void UpdateEscapeKeyDown();  // called in each frame: the back key asks whether to quit the game
};
