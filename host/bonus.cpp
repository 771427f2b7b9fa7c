#include "host/bonus.h"

#include <algorithm>
#include <tuple>

using engine::Date;

namespace host {

namespace {
constexpr std::uint8_t kBonusTime = 1;    // the kind of event
constexpr int kOfWeek = 50, kOfDay = 10;  // per cent
}  // namespace

// Who gives up gets little, and two friends can't end one match after another at once.
int GainOfMatch(double seconds, double victory, int score) {
    constexpr double kMostPerSecond = 5, kForVictory = 30;
    const int forTime = static_cast<int>(std::min(seconds / 7.5, 40.0));
    return std::min(forTime + static_cast<int>(kForVictory * victory) + score,
                    static_cast<int>(seconds * kMostPerSecond));
}

// The time counts as far as he has done something with it.
int GainOfTraining(double seconds, int kills) {
    const int forKills = 4 * kills;
    return std::min(static_cast<int>(std::min(seconds / 10, 30.0)), 2 * forKills) + forKills;
}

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
