// Samples of 16 bits. They stay packed as a bundle holds them: most sounds of a match are never heard, and
// what plays the others has its own copy.
#pragma once

#include <cstdint>
#include <future>
#include <span>
#include <vector>

#include "engine/assets/asset.h"

namespace engine {

class Sound : public Asset {
public:
    using Samples16 = std::vector<std::int16_t>;

    // `channels`: two lie side by side, and are not heard from a place.
    explicit Sound(std::string name = "", int rate = 44100, int channels = 1,
                   std::span<const std::int16_t> samples = {});
    static std::shared_ptr<Sound> Read(std::string_view bytes);
    std::string Write() const;  // packed
    std::string ToWav() const;  // for other programs to play

    const std::string name;
    const int rate;  // a second
    const int channels;

    double Seconds() const;
    bool Empty() const { return count_ == 0; }

    // Unpacking takes a while, and happens beside the frames. Who asks for the samples before waits.
    bool TryUnpack() const;
    std::shared_ptr<const Sound> Beginning() const;  // of a long one, while the rest isn't ready; or none yet
    Samples16 Samples() const;
    void ReleaseSamples() const;  // whoever needed the samples has them

private:
    Sound(std::string name, int rate, int channels, std::size_t edge, std::size_t count,
          std::string_view packed);

    std::size_t edge_ = 0, count_;               // what is packed before the start, and from there on
    std::shared_ptr<const std::string> packed_;  // none if it was made here
    mutable std::shared_future<Samples16> samples_, first_;
    mutable std::shared_ptr<const Sound> beginning_;
};

}  // namespace engine
