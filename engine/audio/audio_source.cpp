#include "engine/audio/audio_source.h"

#include <algorithm>

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_output.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(AudioSource, void, clip, volume, pitch, loop, playOnCreated, fadeOutSeconds, spatialBlend, minDistance,
       maxDistance, spread, occlusion, channel)
METHODS(AudioSource, Play, Stop)
REGISTER_COMPONENT(AudioSource)

float AudioSource::TotalPitch() const {
    constexpr float kMinPitch = 0.05f, kMaxPitch = 8;  // with the pitch 0, a sound would never end
    return std::clamp(pitch * AudioChannel::Get(channel).pitch, kMinPitch, kMaxPitch);
}

// Starts a sound in addition to those that are playing. Does nothing if the source is disabled or its object
// is inactive.
void AudioSource::AddSound(const std::shared_ptr<const Sound>& sound, float volumeScale, bool loops) {
    if (!sound || sound->IsEmpty() || !IsEnabled() || !Owner().IsActive()) return;
    playingSounds_.push_back({.sound = sound,
                              .volumeScale = volumeScale,
                              .loop = loops,
                              .playbackTimeUpdatedAt = World::current->clock.realTime});
    AudioMixer::Instance().Add(*this);
}

void AudioSource::Play() {
    Stop();
    AddSound(clip, 1, loop);
}

void AudioSource::PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale) {
    AddSound(sound, volumeScale, false);
}

void AudioSource::Stop() {
    for (const PlayingSound& playingSound : std::exchange(playingSounds_, {}))
        AudioMixer::Instance().FadeOut(playingSound.outputVoice, fadeOutSeconds);
}

bool AudioSource::IsPlaying() const {
    return std::any_of(playingSounds_.begin(), playingSounds_.end(),
                       [&](const PlayingSound& playingSound) { return !HasEnded(playingSound); });
}

// Returns how many seconds of the sound have been played. At most kMaxFrameTime is added since the last
// frame: if more time has passed, the program was paused, and so was the sound.
double AudioSource::CurrentPlaybackTime(const PlayingSound& playingSound) const {
    constexpr double kMaxFrameTime = 0.5;  // seconds
    const double elapsed = World::current->clock.realTime - playingSound.playbackTimeUpdatedAt;
    return playingSound.playbackTime + std::min(elapsed, kMaxFrameTime) * TotalPitch();
}

// The audio device knows best when a sound has ended, because its clock differs from ours. A device that
// hangs must not keep a sound playing for ever, though.
bool AudioSource::HasEnded(const PlayingSound& playingSound) const {
    constexpr double kMaxDeviceDelay = 1;  // seconds
    if (playingSound.loop || !playingSound.hasStarted) return false;
    const AudioOutput* const output = playingSound.outputVoice ? AudioOutput::instance : nullptr;
    if (output && !output->IsPlaying(playingSound.outputVoice)) return true;
    return CurrentPlaybackTime(playingSound) >=
           playingSound.sound->Seconds() + (output ? kMaxDeviceDelay : 0);
}

void AudioSource::OnActivated() {
    if (playOnCreated) Play();
}

void AudioSource::OnDeactivated() { Stop(); }

// Creates an object at the position that plays the sound once, and is destroyed afterwards.
void PlaySoundAt(const std::shared_ptr<Sound>& sound, const glm::vec3& position, float volume,
                 float maxDistance) {
    if (!sound) return;
    const float fullVolumeDistance = maxDistance / 20;  // nearer than this, the volume doesn't grow any more
    const Ref<SceneObject> object = Create("sound of " + sound->name);
    object->SetPosition(position);
    const auto source = object->Add<AudioSource>();
    source->clip = sound;
    source->volume = volume;
    source->spatialBlend = 1;  // the sound comes from the position
    source->minDistance = fullVolumeDistance;
    source->maxDistance = maxDistance;
    source->destroysObjectWhenFinished_ = true;
    source->Play();
}

}  // namespace engine
