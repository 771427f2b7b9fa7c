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

namespace {

constexpr float kSlowest = 0.05f, kFastest = 8;  // whatever plays must end some time

}  // namespace

// ---- sources ----

float AudioSource::Speed() const {
    return std::clamp(pitch * AudioChannel::Of(channel).pitch, kSlowest, kFastest);
}

void AudioSource::Start(const std::shared_ptr<const Sound>& sound, float scale, bool loops) {
    if (!sound || sound->Empty() || !IsEnabled() || !Owner().IsActive()) return;
    voices_.push_back({sound, scale, loops, 0, World::current->clock.realTime});
    AudioMixer::Instance().Add(*this);
}

void AudioSource::Play() {
    Stop();
    Start(clip, 1, loop);
}

void AudioSource::PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale) {
    Start(sound, volumeScale, false);
}

void AudioSource::Stop() {
    for (const Voice& voice : std::exchange(voices_, {}))
        AudioMixer::Instance().FadeOut(voice.outputVoice, fadeOutSeconds);
}

bool AudioSource::IsPlaying() const {
    return std::any_of(voices_.begin(), voices_.end(), [&](const Voice& voice) { return !Ended(voice); });
}

// While the program pauses, so does its sound.
double AudioSource::PlaybackPosition(const Voice& voice) const {
    constexpr double kLongestFrame = 0.5;
    return voice.at + std::min(World::current->clock.realTime - voice.since, kLongestFrame) * Speed();
}

// A device plays on its own time, but none may keep a sound for ever.
bool AudioSource::Ended(const Voice& voice) const {
    constexpr double kLate = 1;
    if (voice.loop || !voice.begun) return false;
    const AudioOutput* output = AudioOutput::instance;
    if (output && voice.outputVoice && !output->IsPlaying(voice.outputVoice)) return true;
    return PlaybackPosition(voice) >= voice.sound->Seconds() + (output && voice.outputVoice ? kLate : 0);
}

void AudioSource::OnActivated() {
    if (playOnCreated) Play();
}

void AudioSource::OnDeactivated() { Stop(); }

void PlayAt(const std::shared_ptr<Sound>& sound, const glm::vec3& place, float volume, float reach) {
    if (!sound) return;
    const auto object = Create("sound of " + sound->name);
    object->SetPosition(place);
    const auto source = object->Add<AudioSource>();
    source->clip = sound;
    source->volume = volume;
    source->spatialBlend = 1;
    source->minDistance = reach / 20;
    source->maxDistance = reach;
    source->destroysObject_ = true;
    source->Play();
}

}  // namespace engine
