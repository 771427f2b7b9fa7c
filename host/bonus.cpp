#include "host/bonus.h"

using engine::Date;

namespace host {

namespace {
constexpr std::uint8_t kBonusTime = 1;  // the kind of event
constexpr int kPercent = 50;
}  // namespace

Bonus::Bonus(const Date& local) {
    constexpr std::int64_t kWeek = 7 * Date::kDay;
    const std::int64_t week = local.ticks / kWeek;  // the calendar begins with a Monday
    event.ID = "week " + std::to_string(week);
    event.T = kBonusTime;
    event.TS = Date{week * kWeek}.ToUtc().ticks;
    event.TE = Date{(week + 1) * kWeek}.ToUtc().ticks;
    event.contents.push_back({.Key = week % 2 == 0 ? kGold : kExperience, .Value = kPercent});
}

int Bonus::With(Kind kind, int gain) const {
    for (const auto& content : event.contents)
        if (content.Key == kind) gain += gain * content.Value / 100;
    return gain;
}

}  // namespace host
