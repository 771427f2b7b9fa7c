// Moments of the calendar, in steps of 100 nanoseconds since the year 1.
//
//     if (const auto end = Date::Parse(info.EndDate, "yyyy-MM-dd HH:mm:ss"); end && *end < Date::LocalNow())
//     ...
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

struct Date {
    static constexpr std::int64_t kSecond = 10'000'000;
    static constexpr std::int64_t kDay = 86'400 * kSecond;

    std::int64_t ticks = 0;

    static Date UtcNow();                             // now
    static Date LocalNow();                           // now, as the clock on the wall shows it
    static void Set(const std::optional<Date>& utc);  // for tests: the clock stands there until set to none
    static void MoveToNoon();  // this process and those it starts, so that no day ends in a tour or a test

    // None if there is no such day or time of day.
    static std::optional<Date> Of(int year, int month, int day, int hour = 0, int minute = 0, int second = 0);

    // Patterns know yyyy MM dd HH mm ss; all else stands for itself. The text must fit exactly.
    static std::optional<Date> Parse(std::string_view text, std::string_view pattern);
    std::string Format(std::string_view pattern) const;

    static Date OfUnix(std::int64_t seconds);  // since 1970
    std::int64_t Unix() const;

    Date ToLocal() const;  // from UTC
    Date ToUtc() const;    // from local time

    Date Midnight() const { return {ticks - ticks % kDay}; }
    Date After(double seconds) const { return {ticks + static_cast<std::int64_t>(seconds * kSecond)}; }
    double SecondsSince(const Date& before) const { return double(ticks - before.ticks) / kSecond; }

    struct Parts {
        int year, month, day, hour, minute, second;
    };
    Parts Split() const;

    auto operator<=>(const Date&) const = default;
};

}  // namespace engine
