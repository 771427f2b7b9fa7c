// Updates all playing audio sources once in a frame, and tells AudioOutput how loud and from which direction
// each of them is heard. Only used inside this folder.
#pragma once

#include <map>
#include <vector>

#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/audio/audio_output.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/transform.h"

namespace engine {

class AudioMixer : public Object {
public:
    static AudioMixer& Instance();

    std::vector<Ref<AudioListener>> listeners;  // in the order of their activation
    std::map<int, AudioChannel> channels;

    void Add(AudioSource& source);
    void FadeOut(unsigned outputVoice, double duration);  // in seconds

private:
    void Update();
    static void StopEndedSounds(AudioSource& source);
    bool UpdateSource(AudioSource& source, const Pose* listenerPose);
    void UpdateSound(AudioSource& source, AudioSource::PlayingSound& playingSound,
                     const AudioOutput::VoiceSettings& settings);
    static void StartOrAdvanceSound(const AudioSource& source, AudioSource::PlayingSound& playingSound);
    static unsigned StartVoice(const AudioSource::PlayingSound& playingSound,
                               const AudioOutput::VoiceSettings& settings);
    void UpdateFades();

    struct Fade {
        unsigned outputVoice;
        double secondsLeft;  // until the voice is silent
    };
    static void UpdateFade(Fade& fade);

    std::vector<Ref<AudioSource>> playing_;
    std::vector<Fade> fades_;
};

}  // namespace engine
