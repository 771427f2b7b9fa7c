// The clock of games and servers that run faster than real time, so that tests don't have to wait for
// countdowns and pauses.
#pragma once

#include <chrono>

inline constexpr double kTimeScale = 3;  // seconds in the game for each real second

// Seconds in the game, since an arbitrary moment.
inline double GameSeconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count() *
           kTimeScale;
}
