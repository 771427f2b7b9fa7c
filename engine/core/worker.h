// A thread that does one thing after another beside the frames.
#pragma once

#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>
#include <thread>
#include <type_traits>

namespace engine {

class Worker {
public:
    template <class Task>
    auto Do(Task task) {
        std::packaged_task<std::invoke_result_t<Task&>()> whole(std::move(task));
        auto result = whole.get_future();
        {
            const std::lock_guard lock(mutex_);
            tasks_.emplace_back(std::move(whole));
        }
        more_.notify_one();
        return result;
    }

private:
    void Work(const std::stop_token& end) {
        for (std::unique_lock lock(mutex_); more_.wait(lock, end, [this] { return !tasks_.empty(); });) {
            auto task = std::move(tasks_.front());
            tasks_.pop_front();
            lock.unlock();
            task();
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any more_;
    std::deque<std::packaged_task<void()>> tasks_;
    std::jthread thread_{[this](const std::stop_token& end) { Work(end); }};
};

}  // namespace engine
