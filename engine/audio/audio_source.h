// Plays sounds from where its object stands, or from nowhere. Time passes for it as real time does, also
// without a device: what plays ends when its sound is over.
//
//     source->clip = FindAsset<Sound>("reload_gun");
//     source->Play();
//     PlayAt(explosion, grenade->Global().position);
#pragma once

#include <glm/vec3.hpp>
#include <memory>
#include <vector>

#include "engine/audio/sound.h"
#include "engine/scene/component.h"

namespace engine {

class AudioSource : public Component {
public:
    std::shared_ptr<Sound> clip;
    float volume = 1;
    float pitch = 1;
    bool loop = false;
    bool playOnCreated = false;  // and each time it is switched on
    float fadeOutSeconds = 0;    // seconds that it takes to go when it is stopped, or its object destroyed
    float spatialBlend = 0;      // 0: the same wherever the listener is, 1: heard from its place
    float minDistance = 1;       // full volume up to here …
    float maxDistance = 500;     // … then down to silence, and duller
    float spread = 0;            // degrees: 0 a point, 360 all round
    float occlusion = 0;         // by what stands between it and the listener: 0 not at all, 1 by a wall
    int channel = 0;             // see audio_channel.h
    HAS_FIELDS(AudioSource)

    void Play();                                                                // from the start
    void PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale = 1);  // beside what is playing
    void Stop();
    bool IsPlaying() const;  // false when it has been switched off

    void OnActivated() override;
    void OnDeactivated() override;

private:
    friend class AudioMixer;
    friend void PlayAt(const std::shared_ptr<Sound>& sound, const glm::vec3& place, float volume,
                       float reach);

    struct Voice {
        std::shared_ptr<const Sound> sound;
        float scale = 1;
        bool loop = false;
        double at = 0;             // seconds into the sound …
        double since = 0;          // … at this real time
        bool begun = false;        // a frame has passed since it was started
        unsigned outputVoice = 0;  // the output's number for it; that knows best when it ends
    };
    void Start(const std::shared_ptr<const Sound>& sound, float scale, bool loops);
    float Speed() const;
    double PlaybackPosition(const Voice& voice) const;
    bool Ended(const Voice& voice) const;

    std::vector<Voice> voices_;
    bool destroysObject_ = false;  // its object is there for one sound only
};

// Heard from this place, until it has ended.
void PlayAt(const std::shared_ptr<Sound>& sound, const glm::vec3& place, float volume = 1, float reach = 60);

}  // namespace engine
