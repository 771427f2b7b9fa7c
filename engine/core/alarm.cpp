/*
 * Lets a thread sleep until a deadline or an earlier ring, which one process-wide flag remembers.
 */
#include "engine/core/alarm.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace engine {

namespace {

std::mutex mutex;
std::condition_variable rings;
bool rang = false;

}  // namespace

void Alarm::Ring() {
    {
        const std::lock_guard lock(mutex);
        rang = true;
    }
    rings.notify_one();
}

bool Alarm::SleepUntil(Clock::time_point due) {
    std::unique_lock lock(mutex);
    rings.wait_until(lock, due, [] { return rang; });
    // Resets the flag, so two rings before a sleep cut short only that one.
    return std::exchange(rang, false);
}

}  // namespace engine
