#include "host/bonus.h"

#include <tuple>

using engine::Date;

namespace host {

namespace {
constexpr std::uint8_t kBonusTime = 1;    // the kind of event
constexpr int kOfWeek = 50, kOfDay = 10;  // per cent
}  // namespace

Bonus::Bonus(const Date& local) {
    constexpr std::int64_t kWeek = 7 * Date::kDay;  // the calendar begins with a Monday
    for (const std::int64_t when : {local.ticks, local.ticks + Date::kDay}) {
        const bool isForGold = when / kWeek % 2 == 0;
        for (const auto& [name, length, kind, percent] :
             {std::tuple("week ", kWeek, isForGold ? kGold : kExperience, kOfWeek),
              std::tuple("day ", Date::kDay, isForGold ? kExperience : kGold, kOfDay)}) {
            const std::int64_t turn = when / length;
            const std::string id = name + std::to_string(turn);
            if (!events.empty() && events.front().ID == id) continue;  // it is still the same week
            auto& event = events.emplace_back();
            event.ID = id;
            event.T = kBonusTime;
            event.TS = Date{turn * length}.ToUtc().ticks;
            event.TE = Date{(turn + 1) * length}.ToUtc().ticks;
            event.contents.push_back({.Key = kind, .Value = percent});
        }
    }
}

int Bonus::With(Kind kind, int gain) const {
    for (const auto& event : events)
        for (const auto& content : event.contents)
            if (content.Key == kind) return gain + gain * content.Value / 100;
    return gain;
}

}  // namespace host
