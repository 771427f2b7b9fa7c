// Small helpers without a place of their own.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace Utils {

struct Etc {
    // How long something still lasts, in words: whole days, else hours, else minutes. -1 is for good. With
    // `applyRealtime` the number is a moment on the clock that began with the program, and what is left until
    // then is told to the nearest of them.
    static std::string GetRemainTime(std::int64_t seconds, bool applyRealtime = false);
    static std::string GetRemainHourTime(std::int64_t seconds, bool applyRealtime = false);  // days or hours

    static int HourToSecond(int hours) { return hours == -1 ? -1 : hours * 3600; }
};

// Flags that the server keeps bit by bit; those beyond the end are not set.
inline bool GetBinaryStatusBlob(int digit, std::span<const std::uint8_t> blob) {
    return digit >= 0 && static_cast<std::size_t>(digit / 8) < blob.size() &&
           (blob[digit / 8] >> digit % 8 & 1);
}

}  // namespace Utils
