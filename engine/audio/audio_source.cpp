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
       spread, muffled, channel)
METHODS(AudioSource, Play, Stop)
REGISTER_COMPONENT(AudioSource)
FIELDS(AudioListener, void)
REGISTER_COMPONENT(AudioListener)

namespace {

constexpr float kSlowest = 0.05f, kFastest = 8;  // whatever plays must end some time

// What is lost of all and of the high tones on the way: far away, behind the head, behind a wall.
constexpr float kFarClear = 0.12f, kBehindLoud = 0.85f, kBehindClear = 0.5f, kWallLoud = 0.55f,
                kWallClear = 0.05f;
constexpr float kHead = 1.5f;  // what is nearer comes from no side

// How loud it is from there, and which way it comes.
AudioOutput::Tone Place(const AudioSource& source, const Pose* ear) {
    AudioOutput::Tone tone;
    const float blend = std::clamp(source.spatialBlend, 0.0f, 1.0f);
    if (blend == 0) return tone;
    const glm::vec3 way = ear ? ear->Inside(source.Owner().Global().position) : glm::vec3(0);
    const float apart = ear ? glm::distance(ear->position, source.Owner().Global().position) : 1e9f;
    const float reach = std::max(source.maxDistance - source.minDistance, 0.001f);
    const float far = std::clamp((apart - source.minDistance) / reach, 0.0f, 1.0f);
    const float wall = std::clamp(source.muffled, 0.0f, 1.0f);
    tone.volume = std::lerp(1.0f, (1 - far) * (1 - far) * std::lerp(1.0f, kWallLoud, wall), blend);
    tone.clear = std::lerp(1.0f, std::lerp(1.0f, kFarClear, far) * std::lerp(1.0f, kWallClear, wall), blend);
    if (apart < 0.001f || !ear) return tone;
    const glm::vec3 toIt = way / apart;
    const float side =
        blend * std::clamp(1 - source.spread / 360, 0.0f, 1.0f) * std::min(apart / kHead, 1.0f);
    const float behind = std::max(-toIt.z, 0.0f) * side;
    tone.volume *= std::lerp(1.0f, kBehindLoud, behind);
    tone.clear *= std::lerp(1.0f, kBehindClear, behind);
    tone.from = toIt * side + glm::vec3(0, 0, 1 - side);
    return tone;
}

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
    for (const Voice& voice : std::exchange(voices_, {}))
        if (AudioOutput::now) AudioOutput::now->End(voice.heard);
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

Ref<AudioListener> AudioListener::Now() {
    auto& ears = AudioMixer::Now().ears;
    std::erase_if(ears, [](auto& ear) { return !ear || !ear->Running(); });
    return ears.empty() ? nullptr : ears.back();
}

void AudioListener::OnSwitchedOn() { AudioMixer::Now().ears.push_back(this); }

AudioChannel& AudioChannel::Of(int number) { return AudioMixer::Now().channels[number]; }

// ---- the mixer ----

AudioMixer& AudioMixer::Now() { return ProcessState::OfEngine<AudioMixer>(); }

void AudioMixer::Add(AudioSource& source) {
    World::now->onSound.Add(Handler<>(this, &AudioMixer::Run));
    if (std::find(playing_.begin(), playing_.end(), &source) == playing_.end()) playing_.push_back(&source);
}

void AudioMixer::Run() {
    const auto ear = AudioListener::Now();
    const Pose* from = ear ? &ear->Owner().Global() : nullptr;
    std::erase_if(playing_, [&](auto& source) { return !source || !Follow(*source, from); });
}

bool AudioMixer::Follow(AudioSource& source, const Pose* ear) {
    AudioOutput* output = AudioOutput::now;
    std::erase_if(source.voices_, [&](const AudioSource::Voice& voice) {
        const bool ended = source.Ended(voice);
        if (ended && output) output->End(voice.heard);
        return ended;
    });
    if (source.voices_.empty()) {
        if (source.goesWithSound_) Destroy(&source.Owner());
        return false;
    }
    AudioOutput::Tone tone = Place(source, ear);
    const float placed = tone.volume * source.volume * AudioChannel::Of(source.channel).volume;
    tone.pitch = source.Speed();
    for (auto& voice : source.voices_) {
        voice.at = voice.begun ? source.At(voice) : 0;
        voice.since = World::now->clock.real;
        tone.volume = placed * voice.scale;
        voice.begun = voice.begun || !output || !output->Heard() || voice.sound->Ready();
        if (!output || !voice.begun)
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
