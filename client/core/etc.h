// Small helper functions that belong to no other class.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace Utils {

struct Etc {
    // The time that something still lasts, in the player's language: as whole days, or as hours if it is less
    // than a day, or as minutes. -1 means for ever.
    // `applyRealtime`: `seconds` isn't a duration, but a point in time on the world's real-time clock. The
    // time that is left until then is rounded to the nearest unit instead of down.
    static std::string GetRemainTime(std::int64_t seconds, bool applyRealtime = false);
    // Like GetRemainTime, but only in days and hours.
    static std::string GetRemainHourTime(std::int64_t seconds, bool applyRealtime = false);

    static int HourToSecond(int hours) { return hours == -1 ? -1 : hours * 3600; }  // -1 means for ever
};

// Whether a flag of the server is set. The flags are packed into bytes, and `digit` is the number of the bit.
// Flags beyond the end aren't set.
inline bool GetBinaryStatusBlob(int digit, std::span<const std::uint8_t> blob) {
    constexpr int kBitsPerByte = 8;
    if (digit < 0) return false;
    const auto byteIndex = static_cast<std::size_t>(digit / kBitsPerByte);
    if (byteIndex >= blob.size()) return false;
    return (blob[byteIndex] >> digit % kBitsPerByte & 1) != 0;
}

}  // namespace Utils
