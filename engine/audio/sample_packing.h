// Samples in about half the room, and none of them changed.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// `channels`: 1, or 2 side by side.
std::string PackSamples(std::span<const std::int16_t> samples, int channels);
std::vector<std::int16_t> UnpackSamples(std::string_view packed, int channels, std::size_t count);

// No packed bytes hold more samples. For counts that come from a file.
inline std::size_t MostSamplesIn(std::string_view packed) { return packed.size() * 8; }

}  // namespace engine
