// An asset with 16-bit samples. Most sounds of a match are never heard. Therefore the samples stay compressed
// until the sound is played. AudioOutput then copies the decoded samples, and calls ReleaseSamples().
#pragma once

#include <cstdint>
#include <future>
#include <span>
#include <vector>

#include "engine/assets/asset.h"

namespace engine {

class Worker;

class Sound : public Asset {
public:
    using Samples16 = std::vector<std::int16_t>;

    // With 2 channels, left and right samples alternate. Only sounds with 1 channel can have a position.
    explicit Sound(std::string name = "", int rate = 44100, int channelCount = 1,
                   std::span<const std::int16_t> samples = {});
    static std::shared_ptr<Sound> Read(std::string_view bytes);
    std::string Write() const;  // compressed, for Read()
    std::string ToWav() const;  // for other programs

    const std::string name;
    const int rate;  // samples per second and channel
    const int channelCount;

    double Seconds() const;
    bool IsEmpty() const { return sampleCount_ == 0; }

    // Starts to decode the samples on another thread, and returns whether that has finished.
    bool TryDecode() const;
    // Returns the first seconds of a long sound, which are decoded before the rest. Returns null for other
    // sounds, and as long as they aren't decoded.
    std::shared_ptr<const Sound> Beginning() const;
    Samples16 Samples() const;  // waits until the samples are decoded
    void ReleaseSamples() const;

private:
    void StartDecoding() const;
    std::shared_future<Samples16> DecodeInBackground(Worker& worker, std::size_t sampleCount) const;
    Sound(std::string name, int rate, int channelCount, std::size_t preRollSampleCount,
          std::size_t sampleCount, std::string_view encoded);

    std::size_t preRollSampleCount_ = 0;  // encoded samples before the start of the sound, see Write()
    std::size_t sampleCount_;             // all channels together, without the pre-roll
    std::shared_ptr<const std::string> encoded_;     // null if the sound was created from samples
    mutable std::shared_future<Samples16> samples_;  // invalid until they are needed
    mutable std::shared_future<Samples16> beginningSamples_;
    mutable std::shared_ptr<const Sound> beginning_;
};

}  // namespace engine
