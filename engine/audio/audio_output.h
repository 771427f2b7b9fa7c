// Mixes all sounds and plays them on the audio device. The program creates an AudioOutput at the start.
// Without one, or without an audio device, everything is silent.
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
    enum class Target { Speakers, Memory };  // Memory is for tests and recordings, see Record()

    static inline AudioOutput* instance = nullptr;

    explicit AudioOutput(Target target = Target::Speakers);
    ~AudioOutput();
    AudioOutput(const AudioOutput&) = delete;
    AudioOutput& operator=(const AudioOutput&) = delete;

    bool IsAvailable() const;  // false as long as there is no device

    static constexpr int kSampleRate = 44100;  // samples per second
    // Mixes and returns the samples of the next `seconds`, left and right alternating. Only for Memory.
    std::vector<std::int16_t> Record(double seconds);
    // The names of the sounds that became audible, if the output is Memory. The code that reads the list also
    // clears it.
    std::vector<std::string> heardSounds;

    // ---- for AudioMixer ----

    // A voice is a playing sound. Voices have numbers, and 0 stands for none.
    struct VoiceSettings {
        float volume = 1;
        float pitch = 1;
        float highFrequencyGain = 1;  // how much of the high frequencies is left
        // Relative to the listener, with a length of at most 1. The shorter it is, the more the sound comes
        // from all sides.
        glm::vec3 direction{0, 0, 1};
    };
    // Returns false while the samples are being decoded. The caller tries again in the next frame.
    bool CanStart(const std::shared_ptr<const Sound>& sound) const;
    // Plays a sound. `startSeconds` says where in the sound to begin. Returns the new voice, or 0 if the
    // sound can't be played.
    unsigned StartVoice(const std::shared_ptr<const Sound>& sound, bool loop, double startSeconds,
                        const VoiceSettings& settings);
    void UpdateVoice(unsigned voice, const VoiceSettings& settings);
    // Updates a playing voice and returns it. A long sound gets a new voice when all of it has been decoded.
    unsigned UpdateOrReplaceVoice(unsigned voice, const VoiceSettings& settings);
    bool IsPlaying(unsigned voice) const;
    void ScaleVolume(unsigned voice, float factor);
    void StopVoice(unsigned voice);
    void SetPaused(bool isPaused);

private:
    static void StopSpeakersAtProcessExit();
    std::shared_ptr<const Sound> DecodedPart(const std::shared_ptr<const Sound>& sound,
                                             double startSeconds) const;
    unsigned SwitchToFullSound(unsigned oldVoice, const VoiceSettings& settings);
    void ForgetSound(unsigned voice);
    void RememberSoundForTests(unsigned voice, const Sound& sound, double startSeconds);
    void RecordSoundOnceAudible(unsigned voice, float volume);

    struct Impl;
    const Target target_;
    std::unique_ptr<Impl> impl_;  // null if OpenAL isn't available
};

}  // namespace engine
