// Mixes all sounds and plays them on the audio device. The program creates one at the start. Without it, or
// without a device, everything is silent.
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
    enum Where { Device, Memory };  // Memory is for tests and recordings, see Record()

    static inline AudioOutput* instance = nullptr;

    explicit AudioOutput(Where where = Device);
    ~AudioOutput();
    AudioOutput(const AudioOutput&) = delete;
    AudioOutput& operator=(const AudioOutput&) = delete;

    bool IsAvailable() const;  // false as long as there is no device

    // Returns the samples of the next `seconds`, left and right alternating. Throws if the output is a
    // device.
    static constexpr int kRate = 44100;  // samples per second
    std::vector<std::int16_t> Record(double seconds);
    // The names of the sounds that became audible, if the output is Memory. Whoever records them clears the
    // list.
    std::vector<std::string> startedSounds;

    // ---- for AudioMixer ----

    // A voice is a playing sound. Voices have numbers, and 0 stands for none.
    struct VoiceSettings {
        float volume = 1;
        float pitch = 1;
        float highFrequencyGain = 1;   // how much of the high frequencies is left
        glm::vec3 direction{0, 0, 1};  // relative to the listener; its length doesn't matter
    };
    bool CanStart(
        const std::shared_ptr<const Sound>& sound) const;  // false while the samples are being decoded
    // Starts a sound `position` seconds from its start. Returns the new voice, or 0 if the sound can't be
    // played.
    unsigned Start(const std::shared_ptr<const Sound>& sound, bool loop, double position,
                   const VoiceSettings& settings);
    void UpdateVoice(unsigned voice, const VoiceSettings& settings);
    // Does the same as UpdateVoice(), and returns the voice. A long sound gets a new one when all of it is
    // decoded.
    unsigned ContinueVoice(unsigned voice, const VoiceSettings& settings);
    bool IsPlaying(unsigned voice) const;
    void ScaleVolume(unsigned voice, float factor);
    void StopVoice(unsigned voice);
    void SetPaused(bool paused);

private:
    struct Impl;
    const Where where_;
    std::unique_ptr<Impl> impl_;  // null if OpenAL isn't available
};

}  // namespace engine
