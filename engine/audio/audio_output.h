// Where sounds are heard. The program opens one at start; without one, or without a device, all is silent.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace engine {

class AudioOutput {
public:
    enum Where { Device, Memory };  // Memory: for tests and recordings

    explicit AudioOutput(Where where = Device);
    ~AudioOutput();
    AudioOutput(const AudioOutput&) = delete;
    AudioOutput& operator=(const AudioOutput&) = delete;

    bool Heard() const;  // false without a device

    // What would have come from the two speakers in the next `seconds`, side by side; from Memory only.
    static constexpr int kRate = 44100;
    std::vector<std::int16_t> Record(double seconds);

private:
    friend class AudioMixer;
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
