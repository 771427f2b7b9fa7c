#include "engine/audio/audio_mixer.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/audio_source.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

float ClampToOne(float number) { return std::clamp(number, 0.0f, 1.0f); }

// Makes a sound softer and duller, the farther away it is. Walls do the same. With `blend` 0 the sound stays
// as it is, see AudioSource::spatialBlend.
void ApplyDistance(const AudioSource& source, float distance, float blend,
                   AudioOutput::VoiceSettings& settings) {
    constexpr float kRolloff = 0.2f;     // how quickly the volume falls near the source
    constexpr float kFarTreble = 0.12f;  // how much of the high frequencies is left at the maximum distance
    constexpr float kWallVolume = 0.65f, kWallTreble = 0.2f;  // what a wall lets through
    // The volume falls quickly near the source, like 1 / distance, and evenly to 0 at maxDistance.
    const float range = std::max(source.maxDistance - source.minDistance, 0.001f);
    const float rangeFraction = ClampToOne((distance - source.minDistance) / range);
    const float relativeDistance = std::max(distance / std::max(source.minDistance, 0.1f), 1.0f);
    const float distanceVolume = (1 - rangeFraction) / (1 + kRolloff * (relativeDistance - 1));
    const float distanceTreble = std::lerp(1.0f, kFarTreble, std::sqrt(rangeFraction));
    const float occlusion = ClampToOne(source.occlusion);
    const float wallVolume = std::lerp(1.0f, kWallVolume, occlusion);
    const float wallTreble = std::lerp(1.0f, kWallTreble, occlusion);
    settings.volume = std::lerp(1.0f, distanceVolume * wallVolume, blend);
    settings.highFrequencyGain = std::lerp(1.0f, std::min(distanceTreble, wallTreble), blend);
}

// Sets the direction from which the listener hears the sound. Sounds from behind are a bit softer and duller.
void ApplyDirection(const AudioSource& source, const Pose& listener, float distance, float blend,
                    AudioOutput::VoiceSettings& settings) {
    constexpr float kMinDirectionalDistance = 1.5f;  // nearer sounds come from all sides
    constexpr float kBehindVolume = 0.85f, kBehindTreble = 0.5f;
    const glm::vec3 direction = listener.ToLocal(source.Owner().Global().position) / distance;
    // 0: the sound comes from all sides. 1: it comes from a single point.
    const float focus =
        blend * ClampToOne(1 - source.spread / 360) * std::min(distance / kMinDirectionalDistance, 1.0f);
    const float behind = std::max(-direction.z, 0.0f) * focus;
    settings.volume *= std::lerp(1.0f, kBehindVolume, behind);
    settings.highFrequencyGain *= std::lerp(1.0f, kBehindTreble, behind);
    settings.direction = direction * focus + glm::vec3(0, 0, 1 - focus);
}

// Returns how the listener hears the source. `listener` is null if there is none.
AudioOutput::VoiceSettings SpatialSettings(const AudioSource& source, const Pose* listener) {
    AudioOutput::VoiceSettings settings;
    const float blend = ClampToOne(source.spatialBlend);
    if (blend == 0) return settings;
    constexpr float kInaudibleDistance = 1e9f;
    const float distance =
        listener ? glm::distance(listener->position, source.Owner().Global().position) : kInaudibleDistance;
    ApplyDistance(source, distance, blend, settings);
    const bool hasDirection = listener && distance >= 0.001f;
    if (hasDirection) ApplyDirection(source, *listener, distance, blend, settings);
    return settings;
}

}  // namespace

AudioMixer& AudioMixer::Instance() { return ProcessState::Persistent<AudioMixer>(); }

// Updates the source in each frame from now on, until none of its sounds is playing any more.
void AudioMixer::Add(AudioSource& source) {
    World::current->onSound.Add(Handler<>(this, &AudioMixer::Update));
    if (std::find(playing_.begin(), playing_.end(), &source) == playing_.end()) playing_.push_back(&source);
}

void AudioMixer::FadeOut(unsigned outputVoice, double duration) {
    if (!AudioOutput::instance || !outputVoice) return;
    if (duration > 0)
        fades_.push_back({outputVoice, duration});
    else
        AudioOutput::instance->StopVoice(outputVoice);
}

// Lowers the volume of all voices that fade out, and stops those that have become silent.
void AudioMixer::UpdateFades() {
    std::erase_if(fades_, [](Fade& fade) {
        const double remaining = std::max(fade.remaining - World::current->clock.deltaTime, 0.0);
        // In each frame, the volume falls by the same fraction as the time that is left.
        const auto volumeFactor = static_cast<float>(remaining / fade.remaining);
        fade.remaining = remaining;
        const bool isOver = remaining == 0;
        AudioOutput* const output = AudioOutput::instance;
        if (output && isOver) output->StopVoice(fade.outputVoice);
        if (output && !isOver) output->ScaleVolume(fade.outputVoice, volumeFactor);
        return isOver;
    });
}

void AudioMixer::Update() {
    UpdateFades();
    const auto listener = AudioListener::Current();
    const Pose* const pose = listener ? &listener->Owner().Global() : nullptr;
    std::erase_if(playing_, [&](auto& source) { return !source || !UpdateSource(*source, pose); });
}

// Updates the voices of a source: the sounds that it is playing. Returns false if none is left. An object
// that PlaySoundAt() has created for a single sound is destroyed then.
bool AudioMixer::UpdateSource(AudioSource& source, const Pose* listener) {
    std::erase_if(source.voices_, [&](const AudioSource::Voice& voice) {
        const bool hasEnded = source.HasEnded(voice);
        if (hasEnded && AudioOutput::instance) AudioOutput::instance->StopVoice(voice.outputVoice);
        return hasEnded;
    });
    if (source.voices_.empty()) {
        if (source.destroysObject_) Destroy(&source.Owner());
        return false;
    }
    AudioOutput::VoiceSettings settings = SpatialSettings(source, listener);
    const float sourceVolume = settings.volume * source.volume * AudioChannel::Get(source.channel).volume;
    settings.pitch = source.Speed();
    for (AudioSource::Voice& voice : source.voices_) {
        settings.volume = sourceVolume * voice.volumeScale;
        UpdateVoice(source, voice, settings);
    }
    return true;
}

// Starts the voice, a single playing sound, if it is new, and passes its settings to the output.
void AudioMixer::UpdateVoice(AudioSource& source, AudioSource::Voice& voice,
                             const AudioOutput::VoiceSettings& settings) {
    AudioOutput* const output = AudioOutput::instance;
    voice.position = voice.hasStarted ? source.PlaybackPosition(voice) : 0;
    voice.positionTime = World::current->clock.realTime;
    // With a device, the sound waits until its samples are decoded. Otherwise it starts at once, silently.
    if (!voice.hasStarted)
        voice.hasStarted = !output || !output->IsAvailable() || output->CanStart(voice.sound);

    if (!output || !voice.hasStarted) {
        voice.outputVoice = 0;
    } else if (voice.outputVoice) {
        voice.outputVoice = output->ContinueVoice(voice.outputVoice, settings);
    } else {
        // A sound that had no voice for a while, such as music without a device, goes on where it would be by
        // now.
        const double position = std::fmod(voice.position, voice.sound->Seconds());
        voice.outputVoice = output->Start(voice.sound, voice.loop, position, settings);
    }
}

}  // namespace engine
