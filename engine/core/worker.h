// A thread that executes tasks one after the other, while the main thread goes on.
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
    // Adds a task to the queue. The future receives its result, or the error that it throws.
    template <class Task>
    auto Enqueue(Task task) {
        std::packaged_task<std::invoke_result_t<Task&>()> packagedTask(std::move(task));
        auto result = packagedTask.get_future();
        {
            const std::lock_guard lock(mutex_);
            tasks_.emplace_back(std::move(packagedTask));
        }
        taskAdded_.notify_one();
        return result;
    }

private:
    // Executes tasks until the worker is destroyed.
    void Run(const std::stop_token& stop) {
        const auto hasTask = [this] { return !tasks_.empty(); };
        std::unique_lock lock(mutex_);
        while (taskAdded_.wait(lock, stop, hasTask)) {
            auto task = std::move(tasks_.front());
            tasks_.pop_front();
            lock.unlock();
            task();
            lock.lock();
        }
    }

    std::mutex mutex_;  // protects the following members
    std::condition_variable_any taskAdded_;
    std::deque<std::packaged_task<void()>> tasks_;
    std::jthread thread_{[this](const std::stop_token& stop) { Run(stop); }};
};

}  // namespace engine
