// Wakes the main thread where it waits for its next frame: there is something to do that the player waits
// for.
#pragma once

#include <chrono>

namespace engine {

class MainThread {
public:
    using Clock = std::chrono::steady_clock;

    static void Wake();  // from any thread
    static bool SleepUntil(
        Clock::time_point due);  // answers whether it rang meanwhile, or since the last sleep
};

}  // namespace engine
