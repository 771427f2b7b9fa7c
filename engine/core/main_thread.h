// Lets the main thread sleep between two frames. Other threads can wake it early, for example when an answer
// from the network has arrived that the player is waiting for.
#pragma once

#include <chrono>

namespace engine {

class MainThread {
public:
    using Clock = std::chrono::steady_clock;

    static void Wake();  // may be called by any thread
    // Sleeps until this time, or until Wake() is called. If Wake() was called since the last sleep, returns
    // at once. The result is true if Wake() has ended the sleep.
    static bool SleepUntil(Clock::time_point time);
};

}  // namespace engine
