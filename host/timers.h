// Runs callbacks after a delay. The servers have a clock of their own, which tests advance by hand.
#pragma once

#include <functional>
#include <map>

namespace host {

class Timers {
public:
    using Id = std::pair<double, std::uint64_t>;  // the due time, and a number that makes the id unique

    // How many seconds the system's date has moved ahead of this clock, because the machine has slept or its
    // date was changed.
    double calendarOffset = 0;

    double Now() const { return now_; }  // seconds since the servers started

    Id After(double seconds, std::function<void()> action) {
        const Id id{now_ + seconds, ++lastNumber_};
        pending_.emplace(id, std::move(action));
        return id;
    }
    void Cancel(const Id& id) { pending_.erase(id); }

    // Sets the clock, and runs everything that is due by then.
    void AdvanceTo(double now) {
        while (!pending_.empty() && pending_.begin()->first.first <= now) {
            auto next = pending_.extract(pending_.begin());
            now_ = std::max(now_, next.key().first);
            next.mapped()();
        }
        now_ = now;
    }

private:
    double now_ = 0;
    std::uint64_t lastNumber_ = 0;
    std::map<Id, std::function<void()>> pending_;
};

}  // namespace host
