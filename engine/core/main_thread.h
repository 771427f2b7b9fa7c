// Lets the main thread sleep between two frames, and other threads wake it early, for example when an answer
// from the network has arrived that the player waits for.
#pragma once

#include <chrono>

namespace engine {

class MainThread {
public:
    using Clock = std::chrono::steady_clock;

    static void Wake();  // may be called by any thread
    // Returns whether Wake was called since the last sleep. In that case the sleep ends early.
    static bool SleepUntil(Clock::time_point time);
};

}  // namespace engine
