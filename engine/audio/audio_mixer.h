// Lets time pass for all that plays, once a frame, and tells the output what is heard from where. Only for
// the files beside it.
#pragma once

#include <map>
#include <vector>

#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/transform.h"

namespace engine {

class AudioMixer : public Object {
public:
    static AudioMixer& Instance();

    std::vector<Ref<AudioListener>> listeners;
    std::map<int, AudioChannel> channels;

    void Add(AudioSource& source);
    void FadeOut(unsigned voice, double seconds);  // fades for so long

private:
    void Run();
    bool UpdateSource(AudioSource& source, const Pose* ear);  // answers whether it still plays
    void Fade();

    std::vector<Ref<AudioSource>> playing_;
    struct Fading {
        unsigned voice;
        double left;  // seconds
    };
    std::vector<Fading> fading_;
};

}  // namespace engine
