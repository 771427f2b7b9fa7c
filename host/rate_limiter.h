// What somebody may do a few times at once, and then only so often: guess a password, write to strangers.
//
//     constexpr RateLimit kGuesses{.burst = 10, .interval = 60};
//     if (!realm.rateLimiter.IsAllowed(kGuesses, "password of " + name)) throw
//     Refusal{eRtn_DB_Too_Many_Request};
#pragma once

#include <string>
#include <unordered_map>

#include "host/timers.h"

namespace host {

struct RateLimit {
    double burst;
    double interval;  // seconds, until one more is granted
};

class RateLimiter {
public:
    explicit RateLimiter(const Timers& timers) : timers_(timers) {}

    // `what` says whose it is and what for.
    bool IsAllowed(const RateLimit& rule, const std::string& what) const {
        constexpr double kRounding = 0.001;  // seconds
        const auto known = freeAgain_.find(what);
        return known == freeAgain_.end() ||
               known->second - timers_.Now() <= (rule.burst - 1) * rule.interval + kRounding;
    }
    void Consume(const RateLimit& rule, const std::string& what) {
        constexpr std::size_t kKnown = 10'000;
        if (freeAgain_.size() > kKnown)
            std::erase_if(freeAgain_, [&](const auto& one) { return one.second <= timers_.Now(); });
        double& free = freeAgain_[what];
        free = std::max(free, timers_.Now()) + rule.interval;
    }
    // Both in one. Answers false if nothing was left.
    bool TryConsume(const RateLimit& rule, const std::string& what) {
        const bool had = IsAllowed(rule, what);
        if (had) Consume(rule, what);
        return had;
    }

private:
    const Timers& timers_;
    std::unordered_map<std::string, double> freeAgain_;  // when all of it is there again
};

}  // namespace host
