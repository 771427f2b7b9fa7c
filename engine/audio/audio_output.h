// Where sounds are heard. The program opens one at start; without one, or without a device, all is silent.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <memory>
#include <string>
#include <vector>

#include "engine/audio/sound.h"

namespace engine {

class AudioOutput {
public:
    enum Where { Device, Memory };  // Memory: for tests and recordings

    static inline AudioOutput* now = nullptr;

    explicit AudioOutput(Where where = Device);
    ~AudioOutput();
    AudioOutput(const AudioOutput&) = delete;
    AudioOutput& operator=(const AudioOutput&) = delete;

    bool Heard() const;  // false as long as there is no device

    // What comes from the two speakers in the next `seconds`, side by side. Only from Memory: else it throws.
    static constexpr int kRate = 44100;
    std::vector<std::int16_t> Record(double seconds);
    std::vector<std::string> begun;  // the sounds that have come to be heard; who records empties it

    // ---- for the mixer ----

    struct Tone {
        float volume = 1;
        float pitch = 1;
        float clear = 1;          // how much of the high tones is left
        glm::vec3 from{0, 0, 1};  // as the listener sees it; only the direction counts
    };
    bool CanStart(const std::shared_ptr<const Sound>& sound) const;  // without waiting for it
    // A number for what plays from now on; 0 when nothing is heard.
    unsigned Start(const std::shared_ptr<const Sound>& sound, bool loop, double at, const Tone& tone);
    void Tune(unsigned voice, const Tone& tone);
    unsigned GoOn(unsigned voice, const Tone& tone);  // its number, another one once all of it is there
    bool Playing(unsigned voice) const;
    void Lower(unsigned voice, float part);  // to this much of what it is
    void End(unsigned voice);                // fades out, if it still plays
    void SetPaused(bool paused);             // all stands still, and goes on from there

private:
    struct Inside;
    const Where where_;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
