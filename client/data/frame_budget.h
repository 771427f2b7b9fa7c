// Long work in slices that no frame suffers from.
//
//     for (FrameBudget budget; More(); Next())
//         if (budget.Spent()) { co_await engine::NextFrame(); budget = {}; }
#pragma once

#include <chrono>

class FrameBudget {
public:
    bool IsSpent() const { return std::chrono::steady_clock::now() > _end; }

private:
    std::chrono::steady_clock::time_point _end =
        std::chrono::steady_clock::now() + std::chrono::milliseconds(10);
};
