#include "engine/core/main_thread.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace engine {

namespace {

std::mutex mutex;
std::condition_variable rings;
bool rang = false;

}  // namespace

void MainThread::Wake() {
    {
        const std::lock_guard lock(mutex);
        rang = true;
    }
    rings.notify_one();
}

bool MainThread::SleepUntil(Clock::time_point due) {
    std::unique_lock lock(mutex);
    rings.wait_until(lock, due, [] { return rang; });
    return std::exchange(rang, false);
}

}  // namespace engine
