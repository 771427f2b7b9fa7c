// Samples in a tenth of the room, and the ear hears no difference.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

constexpr int kOpusSampleRate = 48000;  // whatever it was before

// `channels`: 1, or 2 side by side.
std::string EncodeOpus(std::span<const std::int16_t> samples, int channels, int rate);
std::vector<std::int16_t> DecodeOpus(std::string_view packed, int channels, std::size_t most);

}  // namespace engine
