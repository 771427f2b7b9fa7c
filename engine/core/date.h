// Points in time, with date and time of day. They are counted in steps of 100 nanoseconds since the year 1.
//
//     if (const auto end = Date::Parse(info.EndDate, "yyyy-MM-dd HH:mm:ss"); end && *end < Date::LocalNow())
//         RemoveFromShop(info);
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

struct Date {
    static constexpr std::int64_t kSecond = 10'000'000;  // ticks
    static constexpr std::int64_t kDay = 86'400 * kSecond;

    std::int64_t ticks = 0;  // 100 nanoseconds each

    static Date UtcNow();
    static Date LocalNow();  // in this machine's time zone

    // For tests: stops the clock at this time. Null lets it run again.
    static void SetFixedTime(const std::optional<Date>& utc);
    // For tests: moves the time zone so that it's noon now, and the date can't change during a long test.
    // The time zone changes for this process and for those that it starts.
    static void UseTimeZoneWhereItIsNoon();

    // Returns null if there is no such date or time of day.
    static std::optional<Date> FromParts(int year, int month, int day, int hour = 0, int minute = 0,
                                         int second = 0);

    // In a format string, yyyy, MM, dd, HH, mm and ss stand for numbers, and other characters for
    // themselves. Parse returns null unless the whole text fits the format string.
    static std::optional<Date> Parse(std::string_view text, std::string_view formatString);
    std::string Format(std::string_view formatString) const;

    // Unix times are seconds since 1970.
    static Date FromUnixTime(std::int64_t seconds);
    std::int64_t ToUnixTime() const;

    Date ToLocal() const;  // from UTC to this machine's time zone
    Date ToUtc() const;    // from this machine's time zone to UTC

    Date StartOfDay() const { return {ticks - ticks % kDay}; }  // at the beginning of the day
    Date PlusSeconds(double seconds) const { return {ticks + static_cast<std::int64_t>(seconds * kSecond)}; }
    double SecondsSince(const Date& earlier) const { return double(ticks - earlier.ticks) / kSecond; }

    struct Parts {
        int year, month, day, hour, minute, second;
    };
    Parts ToParts() const;

    auto operator<=>(const Date&) const = default;
};

}  // namespace engine
