// Splits long work over several frames, so that the game doesn't stutter.
//
//     FrameBudget budget;
//     for (Item& item : items) {
//         Process(item);
//         if (!budget.IsSpent()) continue;
//         co_await engine::NextFrame();
//         budget = {};
//     }
#pragma once

#include <chrono>

class FrameBudget {
public:
    bool IsSpent() const { return std::chrono::steady_clock::now() > _end; }

private:
    static constexpr std::chrono::milliseconds kTimePerFrame{10};

    std::chrono::steady_clock::time_point _end = std::chrono::steady_clock::now() + kTimePerFrame;
};
