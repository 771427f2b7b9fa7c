// Small helper functions that belong to no other class.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace Utils {

struct Etc {
    // Returns how long something still lasts, in the player's language: in whole days, or in hours if it is
    // less than a day, or in minutes. -1 means for ever.
    // `applyRealtime`: `seconds` is the end time instead of a duration, in seconds since the program's start.
    // The remaining time is then rounded to the nearest unit instead of down.
    static std::string GetRemainTime(std::int64_t seconds, bool applyRealtime = false);
    // Like GetRemainTime, but only in days and hours.
    static std::string GetRemainHourTime(std::int64_t seconds, bool applyRealtime = false);

    static int HourToSecond(int hours) { return hours == -1 ? -1 : hours * 3600; }  // -1 means for ever
};

// Returns whether bit number `digit` is set in a bit field that the server has sent. Bits beyond the end of
// the field count as not set.
inline bool GetBinaryStatusBlob(int digit, std::span<const std::uint8_t> blob) {
    constexpr int kBitsPerByte = 8;
    if (digit < 0) return false;
    const auto byteIndex = static_cast<std::size_t>(digit / kBitsPerByte);
    if (byteIndex >= blob.size()) return false;
    return (blob[byteIndex] >> digit % kBitsPerByte & 1) != 0;
}

}  // namespace Utils
