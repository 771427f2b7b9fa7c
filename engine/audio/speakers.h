// Takes sound to the device that the desktop has chosen for it. One that comes later, or comes back with its
// sound server, is found, too. Nobody waits while it is looked for.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <semaphore>
#include <thread>

namespace engine {

class Speakers {
public:
    // What comes from the two of them next, side by side. Asked on a thread of its own.
    using Next = std::function<void(std::int16_t* samples, int frames)>;

    Speakers(int rate, Next next);
    ~Speakers();
    Speakers(const Speakers&) = delete;
    Speakers& operator=(const Speakers&) = delete;

    bool Heard() const { return device_ != 0; }  // false without a device
    std::atomic<bool> paused = false;            // silent, and nothing is asked for

private:
    void Watch(const std::stop_token& ends);
    void Open();

    const int rate_;
    const Next next_;
    std::atomic<std::uint32_t> device_ = 0;
    std::binary_semaphore looked_{0};  // for the first time
    std::jthread watch_;
};

}  // namespace engine
