// Things to do later, on the host's own clock: tests turn it by hand.
#pragma once

#include <functional>
#include <map>

namespace host {

class Timers {
public:
    using Id = std::pair<double, std::uint64_t>;

    double ahead = 0;  // seconds that the calendar is: the machine has slept, or its clock was set

    double Now() const { return now_; }  // in seconds

    Id After(double seconds, std::function<void()> action) {
        const Id id{now_ + seconds, ++last_};
        waiting_.emplace(id, std::move(action));
        return id;
    }
    void Cancel(const Id& id) { waiting_.erase(id); }

    void Advance(double now) {
        while (!waiting_.empty() && waiting_.begin()->first.first <= now) {
            auto next = waiting_.extract(waiting_.begin());
            now_ = std::max(now_, next.key().first);
            next.mapped()();
        }
        now_ = now;
    }

private:
    double now_ = 0;
    std::uint64_t last_ = 0;
    std::map<Id, std::function<void()>> waiting_;
};

}  // namespace host
