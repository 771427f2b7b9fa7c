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

float AudioSource::Speed() const {
    constexpr float kMinSpeed = 0.05f, kMaxSpeed = 8;  // at speed 0 a sound would never end
    return std::clamp(pitch * AudioChannel::Get(channel).pitch, kMinSpeed, kMaxSpeed);
}

// Starts a sound in addition to those that are playing. A disabled or hidden source plays nothing.
void AudioSource::AddVoice(const std::shared_ptr<const Sound>& sound, float volumeScale, bool loops) {
    if (!sound || sound->IsEmpty() || !IsEnabled() || !Owner().IsActive()) return;
    voices_.push_back({.sound = sound,
                       .volumeScale = volumeScale,
                       .loop = loops,
                       .positionTime = World::current->clock.realTime});
    AudioMixer::Instance().Add(*this);
}

void AudioSource::Play() {
    Stop();
    AddVoice(clip, 1, loop);
}

void AudioSource::PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale) {
    AddVoice(sound, volumeScale, false);
}

void AudioSource::Stop() {
    for (const Voice& voice : std::exchange(voices_, {}))
        AudioMixer::Instance().FadeOut(voice.outputVoice, fadeOutSeconds);
}

bool AudioSource::IsPlaying() const {
    return std::any_of(voices_.begin(), voices_.end(), [&](const Voice& voice) { return !HasEnded(voice); });
}

// Returns how many seconds of the sound have been played. If there was no frame for a while, the program was
// paused, and its sounds with it.
double AudioSource::PlaybackPosition(const Voice& voice) const {
    constexpr double kMaxFrameTime = 0.5;
    const double elapsed = World::current->clock.realTime - voice.positionTime;
    return voice.position + std::min(elapsed, kMaxFrameTime) * Speed();
}

// The audio device knows best when a sound has ended, because its clock differs from ours. A device that
// hangs must not keep a sound playing for ever, though.
bool AudioSource::HasEnded(const Voice& voice) const {
    constexpr double kMaxDeviceDelay = 1;  // seconds
    if (voice.loop || !voice.hasStarted) return false;
    const AudioOutput* const output = voice.outputVoice ? AudioOutput::instance : nullptr;
    if (output && !output->IsPlaying(voice.outputVoice)) return true;
    return PlaybackPosition(voice) >= voice.sound->Seconds() + (output ? kMaxDeviceDelay : 0);
}

void AudioSource::OnActivated() {
    if (playOnCreated) Play();
}

void AudioSource::OnDeactivated() { Stop(); }

// Creates an object at the position that plays the sound once, and is destroyed afterwards.
void PlaySoundAt(const std::shared_ptr<Sound>& sound, const glm::vec3& position, float volume,
                 float maxDistance) {
    constexpr float kMaxToMinDistance = 20;  // up to a twentieth of maxDistance, the volume is full
    if (!sound) return;
    const auto object = Create("sound of " + sound->name);
    object->SetPosition(position);
    const auto source = object->Add<AudioSource>();
    source->clip = sound;
    source->volume = volume;
    source->spatialBlend = 1;
    source->minDistance = maxDistance / kMaxToMinDistance;
    source->maxDistance = maxDistance;
    source->destroysObject_ = true;
    source->Play();
}

}  // namespace engine
