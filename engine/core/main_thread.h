// Lets the main thread sleep between two frames, and other threads wake it early, for example when an answer
// from the network has arrived that the player waits for.
#pragma once

#include <chrono>

namespace engine {

class MainThread {
public:
    using Clock = std::chrono::steady_clock;

    static void Wake();  // may be called by any thread
    // Sleeps until this time, or until Wake() is called. Returns whether Wake() has ended the sleep early. A
    // call since the last sleep counts, too.
    static bool SleepUntil(Clock::time_point time);
};

}  // namespace engine
