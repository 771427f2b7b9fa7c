// Plays sounds, either from the position of its object or equally loud everywhere. Without an audio device,
// sounds are silent, but take the same time: IsPlaying() becomes false when the sound is over.
//
//     source->clip = FindAsset<Sound>("reload_gun");
//     source->Play();
//     PlaySoundAt(explosion, grenade->WorldPose().position);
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
    bool playOnCreated = false;  // plays the clip each time when the source is activated
    float fadeOutSeconds = 0;    // applies to Stop(), and when the object is destroyed
    float spatialBlend = 0;      // 0: equally loud everywhere, 1: heard from the object's position
    float minDistance = 1;       // up to this distance the volume is full
    float maxDistance = 500;     // from this distance on nothing is heard
    float spread = 0;            // in degrees; 0: the sound comes from a point, 360: from all sides
    float occlusion = 0;         // 0: nothing is between the source and the listener, 1: a wall is
    int channel = 0;             // see AudioChannel
    HAS_FIELDS(AudioSource)

    void Play();  // plays the clip from its start
    // Plays another sound at the same time as the clip.
    void PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale = 1);
    void Stop();
    bool IsPlaying() const;

    void OnActivated() override;
    void OnDeactivated() override;

private:
    friend class AudioMixer;
    friend void PlaySoundAt(const std::shared_ptr<Sound>& sound, const glm::vec3& position, float volume,
                            float maxDistance);

    // A sound that the source is playing.
    struct PlayingSound {
        std::shared_ptr<const Sound> sound;
        float volumeScale = 1;
        bool loop = false;
        // How many seconds of the sound had been played by the time `playbackTimeUpdatedAt`.
        double playbackTime = 0;
        double playbackTimeUpdatedAt = 0;  // real time in seconds
        bool hasStarted = false;           // false while it waits for the next frame, or to be decoded
        unsigned outputVoice = 0;          // the voice in AudioOutput, or 0 if there is none
    };
    void AddSound(const std::shared_ptr<const Sound>& sound, float volumeScale, bool loops);
    float TotalPitch() const;
    double CurrentPlaybackTime(const PlayingSound& playingSound) const;
    bool HasEnded(const PlayingSound& playingSound) const;

    std::vector<PlayingSound> playingSounds_;
    bool destroysObjectWhenFinished_ = false;  // whether the object is destroyed when the sound is over
};

// Plays a sound once from this position.
void PlaySoundAt(const std::shared_ptr<Sound>& sound, const glm::vec3& position, float volume = 1,
                 float maxDistance = 60);

}  // namespace engine
