// Samples of 16 bits. They stay packed as a bundle holds them: most sounds of a match are never heard, and
// what plays the others has its own copy.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/assets/asset.h"

namespace engine {

class Sound : public Asset {
public:
    // `channels`: two lie side by side, and are not heard from a place.
    explicit Sound(std::string name = "", int rate = 44100, int channels = 1,
                   std::span<const std::int16_t> samples = {});
    static std::shared_ptr<Sound> Read(std::string_view bytes);
    std::string Write() const;
    std::string ToWav() const;  // for other programs to play

    const std::string name;
    const int rate;  // a second
    const int channels;

    double Seconds() const;
    bool Empty() const { return count_ == 0; }
    std::vector<std::int16_t> Samples() const;

private:
    Sound(std::string name, int rate, int channels, std::size_t count, std::string packed);

    std::size_t count_;
    std::string packed_;
};

}  // namespace engine
