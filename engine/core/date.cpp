#include "engine/core/date.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <ctime>

#include "engine/core/process_state.h"

namespace engine {

namespace {

using namespace std::chrono;

constexpr std::int64_t kDaysTo1970 = 719162;  // from the year 1

// Where the clock stands, while it does. Servers read it on their own threads, and outlive the game beside them.
constexpr std::int64_t kGoes = -1;
std::atomic<std::int64_t> stands{kGoes};
struct Standing {
    ~Standing() { stands = kGoes; }
};

// How `pattern` says the number at its start, and for how many digits.
struct Place {
    char what;
    std::size_t digits;
};
Place PlaceAt(std::string_view pattern) {
    for (const Place& place : {Place{'y', 4}, {'M', 2}, {'d', 2}, {'H', 2}, {'m', 2}, {'s', 2}})
        if (pattern.substr(0, place.digits) == std::string(place.digits, place.what)) return place;
    return {pattern[0], 0};
}

int& PartOf(Date::Parts& parts, char what) {
    switch (what) {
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
        default:
            return parts.second;
    }
}

}  // namespace

Date Date::UtcNow() {
    if (const std::int64_t ticks = stands; ticks != kGoes) return {ticks};
    const auto since1970 =
        duration_cast<duration<std::int64_t, std::ratio<1, kSecond>>>(system_clock::now().time_since_epoch());
    return {since1970.count() + kDaysTo1970 * kDay};
}

Date Date::LocalNow() { return UtcNow().ToLocal(); }

void Date::Set(const std::optional<Date>& utc) {
    ProcessState::Persistent<Standing>();
    stands = utc ? utc->ticks : kGoes;
}

// To where it is noon on this day of UTC.
void Date::MoveToNoon() {
    const Date now = UtcNow(), noon = now.Midnight().After(43'200);
    const bool isWest = now > noon;
    const Date way{isWest ? now.ticks - noon.ticks : noon.ticks - now.ticks};
    setenv("TZ", ("Noon" + std::string(isWest ? "+" : "-") + way.Format("HH:mm:ss")).c_str(), 1);
    tzset();
}

std::optional<Date> Date::Of(int year, int month, int day, int hour, int minute, int second) {
    const year_month_day date{std::chrono::year(year), std::chrono::month(unsigned(month)),
                              std::chrono::day(unsigned(day))};
    const bool isTime = hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    if (!date.ok() || year < 1 || year > 9999 || !isTime) return std::nullopt;
    const std::int64_t days = sys_days(date).time_since_epoch().count() + kDaysTo1970;
    return Date{days * kDay + (hour * 3600 + minute * 60 + second) * kSecond};
}

std::optional<Date> Date::Parse(std::string_view text, std::string_view pattern) {
    Parts parts{1, 1, 1, 0, 0, 0};
    while (!pattern.empty() && !text.empty()) {
        const auto [what, digits] = PlaceAt(pattern);
        if (digits == 0 && text[0] != what) return std::nullopt;
        if (digits > 0) {
            if (text.size() < digits) return std::nullopt;
            int& number = PartOf(parts, what) = 0;
            for (const char digit : text.substr(0, digits)) {
                if (digit < '0' || digit > '9') return std::nullopt;
                number = number * 10 + (digit - '0');
            }
        }
        pattern.remove_prefix(std::max<std::size_t>(digits, 1));
        text.remove_prefix(std::max<std::size_t>(digits, 1));
    }
    if (!pattern.empty() || !text.empty()) return std::nullopt;
    return Of(parts.year, parts.month, parts.day, parts.hour, parts.minute, parts.second);
}

std::string Date::Format(std::string_view pattern) const {
    std::string text;
    Parts parts = Split();
    while (!pattern.empty()) {
        const auto [what, digits] = PlaceAt(pattern);
        if (digits == 0) {
            text += what;
        } else {
            const std::string number = std::to_string(PartOf(parts, what));
            text.append(digits - std::min(digits, number.size()), '0') += number;
        }
        pattern.remove_prefix(std::max<std::size_t>(digits, 1));
    }
    return text;
}

Date::Parts Date::Split() const {
    const year_month_day date{sys_days(days(ticks / kDay - kDaysTo1970))};
    const int second = static_cast<int>(ticks % kDay / kSecond);
    return {int(date.year()),          int(unsigned(date.month())),
            int(unsigned(date.day())), second / 3600,
            second / 60 % 60,          second % 60};
}

Date Date::OfUnix(std::int64_t seconds) { return {seconds * kSecond + kDaysTo1970 * kDay}; }

std::int64_t Date::Unix() const { return ticks / kSecond - kDaysTo1970 * 86'400; }

Date Date::ToLocal() const {
    const std::time_t seconds = Unix();
    std::tm local{};
    localtime_r(&seconds, &local);
    return {ticks + local.tm_gmtoff * kSecond};
}

Date Date::ToUtc() const {
    const Parts parts = Split();
    std::tm local{};
    local.tm_year = parts.year - 1900;
    local.tm_mon = parts.month - 1;
    local.tm_mday = parts.day;
    local.tm_hour = parts.hour;
    local.tm_min = parts.minute;
    local.tm_sec = parts.second;
    local.tm_isdst = -1;
    return {OfUnix(std::mktime(&local)).ticks + ticks % kSecond};
}

}  // namespace engine
