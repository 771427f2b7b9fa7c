#include "engine/audio/audio_source.h"

#include <algorithm>

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_output.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(AudioSource, void, clip, volume, pitch, loop, playOnCreated, fades, spatialBlend, minDistance,
       maxDistance, spread, muffled, channel)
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
    if (!sound || sound->Empty() || !Enabled() || !Owner().Active()) return;
    voices_.push_back({sound, scale, loops, 0, World::now->clock.real});
    AudioMixer::Now().Add(*this);
}

void AudioSource::Play() {
    Stop();
    Start(clip, 1, loop);
}

void AudioSource::PlayOnce(const std::shared_ptr<Sound>& sound, float volumeScale) {
    Start(sound, volumeScale, false);
}

void AudioSource::Stop() {
    for (const Voice& voice : std::exchange(voices_, {})) AudioMixer::Now().End(voice.heard, fades);
}

bool AudioSource::Playing() const {
    return std::any_of(voices_.begin(), voices_.end(), [&](const Voice& voice) { return !Ended(voice); });
}

// While the program pauses, so does its sound.
double AudioSource::At(const Voice& voice) const {
    constexpr double kLongestFrame = 0.5;
    return voice.at + std::min(World::now->clock.real - voice.since, kLongestFrame) * Speed();
}

// A device plays on its own time, but none may keep a sound for ever.
bool AudioSource::Ended(const Voice& voice) const {
    constexpr double kLate = 1;
    if (voice.loop || !voice.begun) return false;
    const AudioOutput* output = AudioOutput::now;
    if (output && voice.heard && !output->Playing(voice.heard)) return true;
    return At(voice) >= voice.sound->Seconds() + (output && voice.heard ? kLate : 0);
}

void AudioSource::OnSwitchedOn() {
    if (playOnCreated) Play();
}

void AudioSource::OnSwitchedOff() { Stop(); }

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
    source->goesWithSound_ = true;
    source->Play();
}

}  // namespace engine
