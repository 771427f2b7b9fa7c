#include "engine/core/main_thread.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace engine {

namespace {

std::mutex mutex;
std::condition_variable wakeUp;
bool isWakeRequested = false;  // protected by the mutex

}  // namespace

void MainThread::Wake() {
    {
        const std::lock_guard lock(mutex);
        isWakeRequested = true;
    }
    wakeUp.notify_one();
}

bool MainThread::SleepUntil(Clock::time_point time) {
    std::unique_lock lock(mutex);
    wakeUp.wait_until(lock, time, [] { return isWakeRequested; });
    return std::exchange(isWakeRequested, false);
}

}  // namespace engine
