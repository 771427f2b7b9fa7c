#include "host/bonus.h"

#include <algorithm>

using engine::Date;
using QivServerCommon::BaseProtocol::EventInfo;

namespace host {

namespace {

constexpr std::uint8_t kMatchBonusEvent = 1;        // the type of event
constexpr int kWeeklyBonus = 50, kDailyBonus = 10;  // percent
// In ticks of 100 ns. The calendar starts with a Monday, so that each multiple of this is a Monday, too.
constexpr std::int64_t kWeek = 7 * Date::kDay;

// Creates an event that raises the gold or experience for matches during one day or week of the local
// calendar. `number` counts the days or weeks since the start of the calendar, and `length` is the length of
// a day or week in ticks.
EventInfo BonusEvent(const std::string& id, std::int64_t number, std::int64_t length, Bonus::Kind kind,
                     int percent) {
    const Date localStart{number * length}, localEnd{(number + 1) * length};
    EventInfo event;
    event.SetId(id);
    event.SetType(kMatchBonusEvent);
    event.SetPeriod(localStart.ToUtc().ticks, localEnd.ToUtc().ticks);
    event.contents.push_back({.Key = kind, .Value = percent});
    return event;
}

}  // namespace

// Returns the experience that a player gets for a match: for its length, for the victory and for the score.
// The total is limited by the match's length, so that two friends can't earn much by giving up one match
// after the other. `victory` is the fraction of the pay for a victory that the player gets.
int MatchExperience(double duration, double victory, int score) {
    constexpr double kSecondsPerPoint = 7.5, kMaxForTime = 40, kForVictory = 30, kMaxPerSecond = 5;
    const int forTime = static_cast<int>(std::min(duration / kSecondsPerPoint, kMaxForTime));
    const int forVictory = static_cast<int>(kForVictory * victory);
    const int maxExperience = static_cast<int>(duration * kMaxPerSecond);
    return std::min(forTime + forVictory + score, maxExperience);
}

// Returns the experience for a match against bots, which pays for its length and for kills. The pay for its
// length is at most twice the pay for the kills, so that idle players get nothing.
int TrainingExperience(double duration, int kills) {
    constexpr double kSecondsPerPoint = 10, kMaxForTime = 30;
    constexpr int kPerKill = 4;
    const int forKills = kPerKill * kills;
    const int forTime = static_cast<int>(std::min(duration / kSecondsPerPoint, kMaxForTime));
    return std::min(forTime, 2 * forKills) + forKills;
}

// Lists the events of today and tomorrow. Weekly events alternate between more gold and more experience. If
// the weekly event gives more gold, the daily event gives more experience, and the other way round.
Bonus::Bonus(const Date& local) {
    for (const std::int64_t ticks : {local.ticks, local.ticks + Date::kDay}) {
        const std::int64_t week = ticks / kWeek, day = ticks / Date::kDay;
        const bool isGoldWeek = week % 2 == 0;
        const std::string weekId = "week " + std::to_string(week), dayId = "day " + std::to_string(day);
        // If tomorrow is in the same week as today, the list has its event already.
        const bool hasWeeklyEvent = !events.empty() && events.front().Id() == weekId;
        if (!hasWeeklyEvent)
            events.push_back(BonusEvent(weekId, week, kWeek, isGoldWeek ? kGold : kExperience, kWeeklyBonus));
        events.push_back(BonusEvent(dayId, day, Date::kDay, isGoldWeek ? kExperience : kGold, kDailyBonus));
    }
}

// Adds today's bonus for gold or experience, depending on `kind`. The list begins with today's events and
// also has tomorrow's. Therefore only the first event that raises `kind` counts.
int Bonus::Apply(Kind kind, int gain) const {
    for (const auto& event : events)
        for (const auto& content : event.contents)
            if (content.Key == kind) return gain + gain * content.Value / 100;
    return gain;
}

}  // namespace host
