#include "engine/audio/audio_mixer.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/audio_source.h"
#include "engine/core/global_objects.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// The fractions of a sound's volume and of its high frequencies that reach the listener.
struct Attenuation {
    float volume, highFrequencyGain;
};

// A sound gets softer and duller, the farther away it is. The volume falls quickly near the source, like
// 1 / distance, and evenly to 0 at maxDistance.
Attenuation DistanceAttenuation(const AudioSource& source, float distance) {
    constexpr float kRolloff = 0.2f;                // how quickly the volume falls near the source
    constexpr float kFarHighFrequencyGain = 0.12f;  // at maxDistance
    const float range = std::max(source.maxDistance - source.minDistance, 0.001f);
    const float rangeFraction = std::clamp((distance - source.minDistance) / range, 0.0f, 1.0f);
    // The distance as a multiple of minDistance, but at least 1.
    const float relativeDistance = std::max(distance / std::max(source.minDistance, 0.1f), 1.0f);
    return {.volume = (1 - rangeFraction) / (1 + kRolloff * (relativeDistance - 1)),
            .highFrequencyGain = std::lerp(1.0f, kFarHighFrequencyGain, std::sqrt(rangeFraction))};
}

// A wall between the source and the listener makes a sound softer and duller.
Attenuation WallAttenuation(const AudioSource& source) {
    constexpr float kWallVolume = 0.65f, kWallHighFrequencyGain = 0.2f;  // what a wall lets through
    const float occlusion = std::clamp(source.occlusion, 0.0f, 1.0f);
    return {.volume = std::lerp(1.0f, kWallVolume, occlusion),
            .highFrequencyGain = std::lerp(1.0f, kWallHighFrequencyGain, occlusion)};
}

// Returns how much the position of a source changes its sound: from 0 (not at all) to 1.
float LimitedSpatialBlend(const AudioSource& source) { return std::clamp(source.spatialBlend, 0.0f, 1.0f); }

// Makes a sound softer and duller by its distance and by walls, as far as its spatial blend says.
void ApplyDistance(const AudioSource& source, float distance, AudioOutput::VoiceSettings& settings) {
    const float spatialBlend = LimitedSpatialBlend(source);
    const Attenuation byDistance = DistanceAttenuation(source, distance), byWalls = WallAttenuation(source);
    settings.volume = std::lerp(1.0f, byDistance.volume * byWalls.volume, spatialBlend);
    // Only the stronger of the two effects counts, so a wall doesn't make a distant sound even duller.
    const float highFrequencyGain = std::min(byDistance.highFrequencyGain, byWalls.highFrequencyGain);
    settings.highFrequencyGain = std::lerp(1.0f, highFrequencyGain, spatialBlend);
}

// Returns how clearly the listener hears where a sound comes from: 0 from all sides, 1 from a single point. A
// source that is very near surrounds the listener.
float Directionality(const AudioSource& source, float distance) {
    constexpr float kMinDirectionalDistance = 1.5f;  // nearer sounds come from all sides
    const float focus = std::clamp(1 - source.spread / 360, 0.0f, 1.0f);
    const float farness = std::min(distance / kMinDirectionalDistance, 1.0f);
    return LimitedSpatialBlend(source) * focus * farness;
}

// Makes sounds from behind the listener a bit softer and duller. `direction` is relative to the listener,
// with z pointing forwards. `directionality` is 0 for a sound from all sides, and 1 for one from a single
// point.
void SoftenSoundFromBehind(const glm::vec3& direction, float directionality,
                           AudioOutput::VoiceSettings& settings) {
    constexpr float kBehindVolume = 0.85f, kBehindHighFrequencyGain = 0.5f;
    const float behindAmount = std::max(-direction.z, 0.0f) * directionality;
    settings.volume *= std::lerp(1.0f, kBehindVolume, behindAmount);
    settings.highFrequencyGain *= std::lerp(1.0f, kBehindHighFrequencyGain, behindAmount);
}

// Sets the direction from which the listener hears the sound. `distance` must not be 0, because the sound
// would have no direction then.
void ApplyDirection(const AudioSource& source, const Pose& listenerPose, float distance,
                    AudioOutput::VoiceSettings& settings) {
    const glm::vec3 direction = listenerPose.ToLocal(source.Owner().WorldPose().position) / distance;
    const float directionality = Directionality(source, distance);  // 0: from all sides, 1: from one point
    SoftenSoundFromBehind(direction, directionality, settings);
    // A sound from all sides is placed in front of the listener, where both ears hear it equally. Other
    // sounds are placed between the front and their real direction.
    const glm::vec3 inFront(0, 0, 1);
    settings.direction = direction * directionality + inFront * (1 - directionality);
}

// Returns how the listener hears the source. `listenerPose` is null if the scene has no listener.
AudioOutput::VoiceSettings SpatialSettings(const AudioSource& source, const Pose* listenerPose) {
    AudioOutput::VoiceSettings settings;
    if (LimitedSpatialBlend(source) == 0) return settings;  // the sound is the same everywhere
    constexpr float kInaudibleDistance = 1e9f;
    const float distance = listenerPose
                               ? glm::distance(listenerPose->position, source.Owner().WorldPose().position)
                               : kInaudibleDistance;
    ApplyDistance(source, distance, settings);
    const bool hasDirection = listenerPose && distance >= 0.001f;
    if (hasDirection) ApplyDirection(source, *listenerPose, distance, settings);
    return settings;
}

// Whether a new sound can start now. With an audio device, the sound has to wait until its samples are
// decoded. Without a device, nobody hears the sound, so it starts at once.
bool CanStartSound(const std::shared_ptr<const Sound>& sound) {
    const AudioOutput* const output = AudioOutput::instance;
    return !output || !output->IsAvailable() || output->CanStart(sound);
}

}  // namespace

AudioMixer& AudioMixer::Instance() { return GlobalObjects::GetPersistent<AudioMixer>(); }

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
    for (Fade& fade : fades_) UpdateFade(fade);
    std::erase_if(fades_, [](const Fade& fade) { return fade.secondsLeft == 0; });
}

// Lowers the volume of a voice that fades out, or stops the voice when its time is over. The volume is
// proportional to the time that is left, so it falls evenly to 0.
void AudioMixer::UpdateFade(Fade& fade) {
    const double previousSecondsLeft = fade.secondsLeft;
    fade.secondsLeft = std::max(previousSecondsLeft - World::current->clock.deltaTime, 0.0);
    AudioOutput* const output = AudioOutput::instance;
    if (!output) return;
    if (fade.secondsLeft == 0) return output->StopVoice(fade.outputVoice);
    const double changeSinceLastFrame = fade.secondsLeft / previousSecondsLeft;
    output->ScaleVolume(fade.outputVoice, static_cast<float>(changeSinceLastFrame));
}

void AudioMixer::Update() {
    UpdateFades();
    const auto listener = AudioListener::Current();
    const Pose* const listenerPose = listener ? &listener->Owner().WorldPose() : nullptr;
    std::erase_if(playing_, [&](auto& source) { return !source || !UpdateSource(*source, listenerPose); });
}

// Removes the sounds of a source that have ended, and makes their voices available for other sounds.
void AudioMixer::StopEndedSounds(AudioSource& source) {
    std::erase_if(source.playingSounds_, [&](const AudioSource::PlayingSound& playingSound) {
        const bool hasEnded = source.HasEnded(playingSound);
        if (hasEnded && AudioOutput::instance) AudioOutput::instance->StopVoice(playingSound.outputVoice);
        return hasEnded;
    });
}

// Updates the sounds that a source is playing. Returns false if none is left. An object that PlaySoundAt()
// has created for a single sound is destroyed then. `listenerPose` is null if the scene has no listener.
bool AudioMixer::UpdateSource(AudioSource& source, const Pose* listenerPose) {
    StopEndedSounds(source);
    if (source.playingSounds_.empty()) {
        if (source.destroysObjectWhenFinished_) Destroy(&source.Owner());
        return false;
    }
    AudioOutput::VoiceSettings sourceSettings = SpatialSettings(source, listenerPose);
    sourceSettings.volume *= source.volume;
    sourceSettings.volume *= AudioChannel::Get(source.channel).volume;
    sourceSettings.pitch = source.TotalPitch();
    for (AudioSource::PlayingSound& playingSound : source.playingSounds_) {
        AudioOutput::VoiceSettings soundSettings = sourceSettings;
        soundSettings.volume *= playingSound.volumeScale;
        UpdateSound(source, playingSound, soundSettings);
    }
    return true;
}

// Updates a sound and the voice that plays it. The sound's time goes on even while it has no voice, for
// example because all voices are in use.
void AudioMixer::UpdateSound(AudioSource& source, AudioSource::PlayingSound& playingSound,
                             const AudioOutput::VoiceSettings& settings) {
    StartOrAdvanceSound(source, playingSound);
    AudioOutput* const output = AudioOutput::instance;
    const bool canHaveVoice = output && playingSound.hasStarted;
    if (!canHaveVoice)
        playingSound.outputVoice = 0;
    else if (playingSound.outputVoice)
        playingSound.outputVoice = output->UpdateOrReplaceVoice(playingSound.outputVoice, settings);
    else
        playingSound.outputVoice = StartVoice(playingSound, settings);
}

// Starts a new sound as soon as its samples are decoded. Updates how many seconds of a started one have been
// played.
void AudioMixer::StartOrAdvanceSound(const AudioSource& source, AudioSource::PlayingSound& playingSound) {
    if (playingSound.hasStarted)
        playingSound.playbackTime = source.CurrentPlaybackTime(playingSound);
    else
        playingSound.hasStarted = CanStartSound(playingSound.sound);
    playingSound.playbackTimeUpdatedAt = World::current->clock.realTime;
}

// Lets the output play the sound, and returns its voice, or 0 if the sound can't be played now. If the output
// hasn't played it from the start, for example because there was no device, the sound begins where it would
// be by now.
unsigned AudioMixer::StartVoice(const AudioSource::PlayingSound& playingSound,
                                const AudioOutput::VoiceSettings& settings) {
    const double startSeconds = std::fmod(playingSound.playbackTime, playingSound.sound->Seconds());
    return AudioOutput::instance->StartVoice(playingSound.sound, playingSound.loop, startSeconds, settings);
}

}  // namespace engine
