// Compresses samples with the Opus codec to about a tenth of their size, without an audible difference.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

constexpr int kOpusSampleRate = 48000;  // the rate after decoding, whatever it was before

// `channelCount` is 1 or 2. With 2, left and right samples alternate.
std::string EncodeOpus(std::span<const std::int16_t> samples, int channelCount, int sampleRate);
std::vector<std::int16_t> DecodeOpus(std::string_view encoded, int channelCount, std::size_t maxSamples);

}  // namespace engine
