// Limits how often something may be done: guessing a password, or writing to strangers. A few attempts are
// allowed at once, further ones only at an interval.
//
//     constexpr RateLimit kGuesses{.burst = 10, .secondsPerUse = 60};
//     if (!server.rateLimiter.TryConsume(kGuesses, "password of " + name))
//         throw RequestError{eRtn_DB_Too_Many_Request};
#pragma once

#include <string>
#include <unordered_map>

#include "host/timers.h"

namespace host {

struct RateLimit {
    double burst;          // how often the action may be done at once
    double secondsPerUse;  // seconds until the action may be done once more
};

// Counts actions. `key` names the action and who does it, and each key has a count of its own.
class RateLimiter {
public:
    explicit RateLimiter(const Timers& timers) : timers_(timers) {}

    bool IsAllowed(const RateLimit& limit, const std::string& key) const {
        constexpr double kRounding = 0.001;  // seconds
        const auto entry = fullBurstAt_.find(key);
        if (entry == fullBurstAt_.end()) return true;
        return entry->second - timers_.Now() <= (limit.burst - 1) * limit.secondsPerUse + kRounding;
    }
    void Consume(const RateLimit& limit, const std::string& key) {
        constexpr std::size_t kMaxEntries = 10'000;
        if (fullBurstAt_.size() > kMaxEntries)
            std::erase_if(fullBurstAt_, [&](const auto& entry) { return entry.second <= timers_.Now(); });
        double& fullBurstAt = fullBurstAt_[key];
        fullBurstAt = std::max(fullBurstAt, timers_.Now()) + limit.secondsPerUse;
    }
    // Returns false, and consumes nothing, if the limit is reached.
    bool TryConsume(const RateLimit& limit, const std::string& key) {
        const bool isAllowed = IsAllowed(limit, key);
        if (isAllowed) Consume(limit, key);
        return isAllowed;
    }

private:
    const Timers& timers_;
    std::unordered_map<std::string, double> fullBurstAt_;  // by key: when the whole burst is allowed again
};

}  // namespace host
