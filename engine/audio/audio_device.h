// Plays samples on the device that the desktop has chosen. A device or sound server that appears later, or
// comes back, is found, too. All of that happens on a thread of its own, because a sound server can hang.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace engine {

class AudioDevice {
public:
    // Writes the next samples: two for each frame, left and right. Called on another thread.
    using FillCallback = std::function<void(std::int16_t* samples, int frames)>;

    AudioDevice(int sampleRate, FillCallback fill);
    ~AudioDevice();
    AudioDevice(const AudioDevice&) = delete;
    AudioDevice& operator=(const AudioDevice&) = delete;

    bool IsOpen() const;
    void SetPaused(bool isPaused);  // a paused device is silent, and doesn't call the callback

private:
    struct Stream;
    const std::shared_ptr<Stream> stream_;  // shared with the thread, which can end later than this object
};

}  // namespace engine
