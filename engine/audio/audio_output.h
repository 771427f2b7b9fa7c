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

    static inline AudioOutput* instance = nullptr;

    explicit AudioOutput(Where where = Device);
    ~AudioOutput();
    AudioOutput(const AudioOutput&) = delete;
    AudioOutput& operator=(const AudioOutput&) = delete;

    bool IsAvailable() const;  // false as long as there is no device

    // What comes from the two speakers in the next `seconds`, side by side. Only from Memory: else it throws.
    static constexpr int kRate = 44100;
    std::vector<std::int16_t> Record(double seconds);
    std::vector<std::string> startedSounds;  // the sounds that have come to be heard; who records empties it

    // ---- for the mixer ----

    struct VoiceSettings {
        float volume = 1;
        float pitch = 1;
        float highFrequencyGain = 1;   // how much of the high tones is left
        glm::vec3 direction{0, 0, 1};  // as the listener sees it; only the direction counts
    };
    bool CanStart(const std::shared_ptr<const Sound>& sound) const;  // without waiting for it
    // A number for what plays from now on; 0 when nothing is heard.
    unsigned Start(const std::shared_ptr<const Sound>& sound, bool loop, double at,
                   const VoiceSettings& tone);
    void UpdateVoice(unsigned voice, const VoiceSettings& tone);
    unsigned ContinueVoice(unsigned voice,
                           const VoiceSettings& tone);  // its number, another one once all of it is there
    bool IsPlaying(unsigned voice) const;
    void ScaleVolume(unsigned voice, float part);  // to this much of what it is
    void StopVoice(unsigned voice);                // fades out, if it still plays
    void SetPaused(bool paused);                   // all stands still, and goes on from there

private:
    struct Impl;
    const Where where_;
    std::unique_ptr<Impl> impl_;
};

}  // namespace engine
