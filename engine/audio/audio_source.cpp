#include "engine/audio/audio_source.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_output.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(AudioSource, void, clip, volume, pitch, loop, playOnCreated, spatialBlend, minDistance, maxDistance,
       spread, channel)
METHODS(AudioSource, Play, Stop)
REGISTER_COMPONENT(AudioSource)
FIELDS(AudioListener, void)
REGISTER_COMPONENT(AudioListener)

namespace {

constexpr float kSlowest = 0.05f, kFastest = 8;  // whatever plays must end some time

// How loud it is from there, and which way it comes: a wider spread moves it to the front, and beyond half
// a circle to the other side.
AudioOutput::Tone Place(const AudioSource& source, const Transform* ears) {
    AudioOutput::Tone tone;
    const float blend = std::clamp(source.spatialBlend, 0.0f, 1.0f);
    if (blend == 0) return tone;
    const glm::vec3 way = ears ? ears->Global().Inside(source.Owner().Global().position) : glm::vec3(0);
    const float apart =
        ears ? glm::distance(ears->Global().position, source.Owner().Global().position) : 1e9f;
    const float reach = std::max(source.maxDistance - source.minDistance, 0.001f);
    tone.volume = 1 - blend * std::clamp((apart - source.minDistance) / reach, 0.0f, 1.0f);
    if (apart < 0.001f || !ears) return tone;
    const float side = blend * std::cos(glm::radians(source.spread) / 2);
    tone.from = glm::normalize(way) * side + glm::vec3(0, 0, 1 - std::abs(side));
    return tone;
}

}  // namespace

// ---- sources ----

float AudioSource::Speed() const {
    return std::clamp(pitch * AudioChannel::Of(channel).pitch, kSlowest, kFastest);
}

void AudioSource::Start(const std::shared_ptr<const Sound>& sound, float scale, bool loops) {
    if (!sound || sound->Empty() || !Enabled() || !Owner().Active()) return;
    voices_.push_back({sound, scale, loops, 0, World::now->clock.real, 0});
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
    for (const Voice& voice : std::exchange(voices_, {}))
        if (AudioOutput::now) AudioOutput::now->End(voice.heard, true);
}

bool AudioSource::Playing() const {
    return std::any_of(voices_.begin(), voices_.end(), [&](const Voice& voice) { return !Ended(voice); });
}

double AudioSource::At(const Voice& voice) const {
    return voice.at + (World::now->clock.real - voice.since) * Speed();
}

bool AudioSource::Ended(const Voice& voice) const {
    return !voice.loop && At(voice) >= voice.sound->Seconds();
}

void AudioSource::OnSwitchedOn() {
    if (playOnCreated) Play();
}

void AudioSource::OnSwitchedOff() { Stop(); }

void PlayAt(const std::shared_ptr<Sound>& sound, const glm::vec3& place, float volume) {
    if (!sound) return;
    const auto object = Create("sound of " + sound->name);
    object->SetPosition(place);
    const auto source = object->Add<AudioSource>();
    source->clip = sound;
    source->volume = volume;
    source->spatialBlend = 1;
    source->goesWithSound_ = true;
    source->Play();
}

// ---- listeners and channels ----

void AudioListener::OnSwitchedOn() { AudioMixer::Now().ears.push_back(this); }

AudioChannel& AudioChannel::Of(int number) { return AudioMixer::Now().channels[number]; }

// ---- the mixer ----

AudioMixer& AudioMixer::Now() { return ProcessState::Of<AudioMixer>(); }

void AudioMixer::Add(AudioSource& source) {
    World::now->onDraw.Add(Handler<>(this, &AudioMixer::Run));
    if (std::find(playing_.begin(), playing_.end(), &source) == playing_.end()) playing_.push_back(&source);
}

void AudioMixer::Run() {
    std::erase_if(ears, [](auto& ear) { return !ear || !ear->Running(); });
    std::erase_if(playing_, [&](auto& source) { return !source || !Follow(*source); });
}

bool AudioMixer::Follow(AudioSource& source) {
    AudioOutput* output = AudioOutput::now;
    std::erase_if(source.voices_, [&](const AudioSource::Voice& voice) {
        const bool ended = source.Ended(voice);
        if (ended && output) output->End(voice.heard, false);
        return ended;
    });
    if (source.voices_.empty()) {
        if (source.goesWithSound_) Destroy(&source.Owner());
        return false;
    }
    AudioOutput::Tone tone = Place(source, ears.empty() ? nullptr : &ears.back()->Owner());
    const float placed = tone.volume * source.volume * AudioChannel::Of(source.channel).volume;
    tone.pitch = source.Speed();
    for (auto& voice : source.voices_) {
        voice.at = source.At(voice);
        voice.since = World::now->clock.real;
        tone.volume = placed * voice.scale;
        if (!output)
            voice.heard = 0;
        else if (voice.heard)
            output->Tune(voice.heard, tone);
        else
            voice.heard =
                output->Start(voice.sound, voice.loop, std::fmod(voice.at, voice.sound->Seconds()), tone);
    }
    return true;
}

}  // namespace engine
