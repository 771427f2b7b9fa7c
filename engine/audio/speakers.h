// Takes sound to the device that the desktop has chosen for it. One that comes later, or comes back with its
// sound server, is found, too. Nobody waits while it is looked for, nor for a sound server that hangs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace engine {

class Speakers {
public:
    // What comes from the two of them next, side by side. Asked on a thread of its own.
    using Next = std::function<void(std::int16_t* samples, int frames)>;

    Speakers(int rate, Next next);
    ~Speakers();
    Speakers(const Speakers&) = delete;
    Speakers& operator=(const Speakers&) = delete;

    bool Heard() const;           // false without a device
    void SetPaused(bool paused);  // silent, and nothing is asked for

private:
    struct Line;
    const std::shared_ptr<Line> line_;  // its threads may end later
};

}  // namespace engine
