// Samples of 16 bits. A bundle holds them as a WAV file.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/assets/asset.h"

namespace engine {

class Sound : public Asset {
public:
    std::string name;
    int rate = 44100;  // a second
    int channels = 1;  // two lie side by side, and are not heard from a place
    std::vector<std::int16_t> samples;

    double Seconds() const;

    std::string Write() const;
    static std::shared_ptr<Sound> Read(std::string_view bytes);
};

}  // namespace engine
