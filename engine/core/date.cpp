#include "engine/core/date.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <ctime>

#include "engine/core/global_objects.h"

namespace engine {

namespace {

using namespace std::chrono;

constexpr std::int64_t kDaysUntil1970 = 719162;  // since the year 1
constexpr double kHalfDay = 43'200;              // seconds

// The time at which a test has stopped the clock. This is a global atomic, because servers in the same
// process read it on their own threads. Global state usually belongs to GlobalObjects, but that is destroyed
// when the game ends, and the servers may run longer.
constexpr std::int64_t kClockRuns = -1;
std::atomic<std::int64_t> stoppedAt{kClockRuns};  // in ticks, see Date

// Lets the clock run again when GlobalObjects::ResetAll() destroys this object, for example after a test.
struct ClockReset {
    ~ClockReset() { stoppedAt = kClockRuns; }
};

// The beginning of a format string: a number like "yyyy", or a character that stands for itself.
struct FormatToken {
    char character;
    std::size_t digitCount;  // 0 if the character stands for itself

    bool IsDatePart() const { return digitCount > 0; }

    std::size_t Length() const { return std::max<std::size_t>(digitCount, 1); }
};

FormatToken FirstToken(std::string_view formatString) {
    for (const FormatToken& number : {FormatToken{'y', 4}, {'M', 2}, {'d', 2}, {'H', 2}, {'m', 2}, {'s', 2}})
        if (formatString.substr(0, number.digitCount) == std::string(number.digitCount, number.character))
            return number;
    return {formatString[0], 0};
}

// Removes a number with exactly this many digits from the beginning of the text, and returns it. Returns null
// if there is none.
std::optional<int> TakeNumber(std::string_view& text, std::size_t digitCount) {
    if (text.size() < digitCount) return std::nullopt;
    int number = 0;
    for (const char digit : text.substr(0, digitCount)) {
        if (digit < '0' || digit > '9') return std::nullopt;
        number = number * 10 + (digit - '0');
    }
    text.remove_prefix(digitCount);
    return number;
}

// Writes a number with zeros in front, so that it has at least this many digits.
std::string WithLeadingZeros(int number, std::size_t minDigitCount) {
    const std::string digits = std::to_string(number);
    return std::string(minDigitCount - std::min(minDigitCount, digits.size()), '0') + digits;
}

// Returns the part of a date that a letter stands for in format strings, to read or set it: 'y' is the year.
// The letter has to be one of the six that FirstToken() recognises as a number.
int& DatePartForLetter(char letter, Date::Parts& parts) {
    switch (letter) {
        case 'y':
            return parts.year;
        case 'M':
            return parts.month;
        case 'd':
            return parts.day;
        case 'H':
            return parts.hour;
        case 'm':
            return parts.minute;
        default:  // 's'
            return parts.second;
    }
}

}  // namespace

Date Date::UtcNow() {
    if (const std::int64_t ticks = stoppedAt; ticks != kClockRuns) return {ticks};
    const auto since1970 =
        duration_cast<duration<std::int64_t, std::ratio<1, kSecond>>>(system_clock::now().time_since_epoch());
    return {since1970.count() + kDaysUntil1970 * kDay};
}

Date Date::LocalNow() { return UtcNow().ToLocal(); }

void Date::SetFixedTime(const std::optional<Date>& utc) {
    GlobalObjects::GetPersistent<ClockReset>();
    stoppedAt = utc ? utc->ticks : kClockRuns;
}

// Sets a time zone in which it's noon now, so that the date can't change during a long test.
void Date::UseTimeZoneWhereItIsNoon() {
    const Date now = UtcNow(), noon = now.StartOfDay().PlusSeconds(kHalfDay);
    const bool isWest = now > noon;
    // The time between now and noon. It is stored as a Date, counted from midnight of the first day, so that
    // Format() can write it as hours and minutes.
    const Date offset{isWest ? now.ticks - noon.ticks : noon.ticks - now.ticks};
    // In TZ, zones to the west of Greenwich have a positive offset.
    const std::string zone = (isWest ? "Noon+" : "Noon-") + offset.Format("HH:mm:ss");
    setenv("TZ", zone.c_str(), 1);
    tzset();
}

std::optional<Date> Date::FromParts(int year, int month, int day, int hour, int minute, int second) {
    const year_month_day date{std::chrono::year(year), std::chrono::month(unsigned(month)),
                              std::chrono::day(unsigned(day))};
    const bool isTimeValid =
        hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    if (!date.ok() || year < 1 || year > 9999 || !isTimeValid) return std::nullopt;
    const std::int64_t days = sys_days(date).time_since_epoch().count() + kDaysUntil1970;
    return Date{days * kDay + (hour * 3600 + minute * 60 + second) * kSecond};
}

// Reads a date that is written like the format string, such as "yyyy-MM-dd". Returns null if the text
// doesn't fit the format string, or if there is no such date.
std::optional<Date> Date::Parse(std::string_view text, std::string_view formatString) {
    // Numbers that the format string doesn't contain are those of January 1st in the year 1, at midnight.
    Parts parts{1, 1, 1, 0, 0, 0};
    while (!formatString.empty() && !text.empty()) {
        const FormatToken token = FirstToken(formatString);
        formatString.remove_prefix(token.Length());
        if (token.IsDatePart()) {
            const auto number = TakeNumber(text, token.digitCount);
            if (!number) return std::nullopt;
            int& part = DatePartForLetter(token.character, parts);
            part = *number;
        } else {
            if (text[0] != token.character) return std::nullopt;
            text.remove_prefix(1);
        }
    }
    if (!formatString.empty() || !text.empty()) return std::nullopt;
    return FromParts(parts.year, parts.month, parts.day, parts.hour, parts.minute, parts.second);
}

// Writes the date like the format string, such as "yyyy-MM-dd". Numbers get leading zeros, and characters
// that stand for no part of the date are copied.
std::string Date::Format(std::string_view formatString) const {
    std::string text;
    Parts parts = ToParts();
    while (!formatString.empty()) {
        const FormatToken token = FirstToken(formatString);
        formatString.remove_prefix(token.Length());
        if (token.IsDatePart())
            text += WithLeadingZeros(DatePartForLetter(token.character, parts), token.digitCount);
        else
            text += token.character;
    }
    return text;
}

// Splits the date into year, month, day and time. `ticks` are counted from the year 1, but the calendar of
// the standard library begins in 1970.
Date::Parts Date::ToParts() const {
    const year_month_day date{sys_days(days(ticks / kDay - kDaysUntil1970))};
    const int secondOfDay = static_cast<int>(ticks % kDay / kSecond);
    return {.year = int(date.year()),
            .month = int(unsigned(date.month())),
            .day = int(unsigned(date.day())),
            .hour = secondOfDay / 3600,
            .minute = secondOfDay / 60 % 60,
            .second = secondOfDay % 60};
}

Date Date::FromUnixTime(std::int64_t seconds) { return {seconds * kSecond + kDaysUntil1970 * kDay}; }

std::int64_t Date::ToUnixTime() const { return ticks / kSecond - kDaysUntil1970 * (kDay / kSecond); }

Date Date::ToLocal() const {
    const std::time_t seconds = ToUnixTime();
    std::tm local{};
    localtime_r(&seconds, &local);
    return {ticks + local.tm_gmtoff * kSecond};
}

// Converts from this machine's time zone to UTC. The system only converts whole seconds, so fractions are
// added afterwards.
Date Date::ToUtc() const {
    const Parts parts = ToParts();
    std::tm local{};
    local.tm_year = parts.year - 1900;  // std::tm counts years from 1900, and months from 0
    local.tm_mon = parts.month - 1;
    local.tm_mday = parts.day;
    local.tm_hour = parts.hour;
    local.tm_min = parts.minute;
    local.tm_sec = parts.second;
    local.tm_isdst = -1;  // the system finds out whether it was summer time
    return {FromUnixTime(std::mktime(&local)).ticks + ticks % kSecond};
}

}  // namespace engine
