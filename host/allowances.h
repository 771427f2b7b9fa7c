// What somebody may do a few times at once, and then only so often: guess a password, write to strangers.
//
//     constexpr Allowance kGuesses{.atOnce = 10, .pause = 60};
//     if (!realm.allowances.Has(kGuesses, "password of " + name)) throw Refusal{eRtn_DB_Too_Many_Request};
#pragma once

#include <string>
#include <unordered_map>

#include "host/timers.h"

namespace host {

struct Allowance {
    double atOnce;
    double pause;  // seconds, until one more is granted
};

class Allowances {
public:
    explicit Allowances(const Timers& timers) : timers_(timers) {}

    // `what` says whose it is and what for.
    bool Has(const Allowance& rule, const std::string& what) const {
        constexpr double kRounding = 0.001;  // seconds
        const auto known = freeAgain_.find(what);
        return known == freeAgain_.end() ||
               known->second - timers_.Now() <= (rule.atOnce - 1) * rule.pause + kRounding;
    }
    void Use(const Allowance& rule, const std::string& what) {
        constexpr std::size_t kKnown = 10'000;
        if (freeAgain_.size() > kKnown)
            std::erase_if(freeAgain_, [&](const auto& one) { return one.second <= timers_.Now(); });
        double& free = freeAgain_[what];
        free = std::max(free, timers_.Now()) + rule.pause;
    }
    // Both in one. Answers false if nothing was left.
    bool Take(const Allowance& rule, const std::string& what) {
        const bool had = Has(rule, what);
        if (had) Use(rule, what);
        return had;
    }

private:
    const Timers& timers_;
    std::unordered_map<std::string, double> freeAgain_;  // when all of it is there again
};

}  // namespace host
