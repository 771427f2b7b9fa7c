#include "engine/audio/audio_mixer.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/audio_output.h"
#include "engine/audio/audio_source.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// What is lost of all and of the high tones on the way: far away, behind the head, behind a wall.
constexpr float kFarClear = 0.12f, kBehindLoud = 0.85f, kBehindClear = 0.5f, kWallLoud = 0.65f,
                kWallClear = 0.2f;
constexpr float kThinner = 0.2f;  // how fast it spreads before it ends
constexpr float kHead = 1.5f;     // what is nearer comes from no side

// How loud it is from there, and which way it comes.
AudioOutput::VoiceSettings Place(const AudioSource& source, const Pose* ear) {
    AudioOutput::VoiceSettings tone;
    const float blend = std::clamp(source.spatialBlend, 0.0f, 1.0f);
    if (blend == 0) return tone;
    const glm::vec3 way = ear ? ear->ToLocal(source.Owner().Global().position) : glm::vec3(0);
    const float apart = ear ? glm::distance(ear->position, source.Owner().Global().position) : 1e9f;
    const float reach = std::max(source.maxDistance - source.minDistance, 0.001f);
    const float far = std::clamp((apart - source.minDistance) / reach, 0.0f, 1.0f);
    const float wall = std::clamp(source.occlusion, 0.0f, 1.0f);
    const float times = std::max(apart / std::max(source.minDistance, 0.1f), 1.0f);  // as far as it is near
    const float loud = (1 - far) / (1 + kThinner * (times - 1)),
                clear = std::lerp(1.0f, kFarClear, std::sqrt(far));
    tone.volume = std::lerp(1.0f, loud * std::lerp(1.0f, kWallLoud, wall), blend);
    tone.highFrequencyGain = std::lerp(1.0f, std::min(clear, std::lerp(1.0f, kWallClear, wall)), blend);
    if (apart < 0.001f || !ear) return tone;
    const glm::vec3 toIt = way / apart;
    const float side =
        blend * std::clamp(1 - source.spread / 360, 0.0f, 1.0f) * std::min(apart / kHead, 1.0f);
    const float behind = std::max(-toIt.z, 0.0f) * side;
    tone.volume *= std::lerp(1.0f, kBehindLoud, behind);
    tone.highFrequencyGain *= std::lerp(1.0f, kBehindClear, behind);
    tone.direction = toIt * side + glm::vec3(0, 0, 1 - side);
    return tone;
}

}  // namespace

AudioMixer& AudioMixer::Instance() { return ProcessState::Persistent<AudioMixer>(); }

void AudioMixer::Add(AudioSource& source) {
    World::current->onSound.Add(Handler<>(this, &AudioMixer::Run));
    if (std::find(playing_.begin(), playing_.end(), &source) == playing_.end()) playing_.push_back(&source);
}

void AudioMixer::FadeOut(unsigned voice, double seconds) {
    if (!AudioOutput::instance || !voice) return;
    if (seconds > 0)
        fading_.push_back({voice, seconds});
    else
        AudioOutput::instance->StopVoice(voice);
}

void AudioMixer::Fade() {
    std::erase_if(fading_, [](Fading& one) {
        const double left = std::max(one.left - World::current->clock.delta, 0.0);
        AudioOutput* const output = AudioOutput::instance;
        if (output && left > 0) output->ScaleVolume(one.voice, static_cast<float>(left / one.left));
        if (output && left == 0) output->StopVoice(one.voice);
        one.left = left;
        return left == 0;
    });
}

void AudioMixer::Run() {
    Fade();
    const auto ear = AudioListener::Current();
    const Pose* from = ear ? &ear->Owner().Global() : nullptr;
    std::erase_if(playing_, [&](auto& source) { return !source || !UpdateSource(*source, from); });
}

bool AudioMixer::UpdateSource(AudioSource& source, const Pose* ear) {
    AudioOutput* output = AudioOutput::instance;
    std::erase_if(source.voices_, [&](const AudioSource::Voice& voice) {
        const bool ended = source.Ended(voice);
        if (ended && output) output->StopVoice(voice.outputVoice);
        return ended;
    });
    if (source.voices_.empty()) {
        if (source.destroysObject_) Destroy(&source.Owner());
        return false;
    }
    AudioOutput::VoiceSettings tone = Place(source, ear);
    const float placed = tone.volume * source.volume * AudioChannel::Of(source.channel).volume;
    tone.pitch = source.Speed();
    for (auto& voice : source.voices_) {
        voice.at = voice.begun ? source.PlaybackPosition(voice) : 0;
        voice.since = World::current->clock.realTime;
        tone.volume = placed * voice.scale;
        voice.begun = voice.begun || !output || !output->IsAvailable() || output->CanStart(voice.sound);
        if (!output || !voice.begun)
            voice.outputVoice = 0;
        else if (voice.outputVoice)
            voice.outputVoice = output->ContinueVoice(voice.outputVoice, tone);
        else
            voice.outputVoice =
                output->Start(voice.sound, voice.loop, std::fmod(voice.at, voice.sound->Seconds()), tone);
    }
    return true;
}

}  // namespace engine
