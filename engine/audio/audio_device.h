// Takes sound to the device that the desktop has chosen for it. One that comes later, or comes back with its
// sound server, is found, too. Nobody waits while it is looked for, nor for a sound server that hangs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace engine {

class AudioDevice {
public:
    // What comes from the two of them next, side by side. Asked on a thread of its own.
    using FillCallback = std::function<void(std::int16_t* samples, int frames)>;

    AudioDevice(int rate, FillCallback next);
    ~AudioDevice();
    AudioDevice(const AudioDevice&) = delete;
    AudioDevice& operator=(const AudioDevice&) = delete;

    bool IsOpen() const;          // false without a device
    void SetPaused(bool paused);  // silent, and nothing is asked for

private:
    struct Stream;
    const std::shared_ptr<Stream> stream_;  // its threads may end later
};

}  // namespace engine
