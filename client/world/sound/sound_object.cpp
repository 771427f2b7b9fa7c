#include "client/world/sound/sound_object.h"

#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

// Whether a wall muffles a sound at this position for the listener. Obstacles lower than a character's chest
// don't.
bool IsBehindWall(const glm::vec3& position) {
    constexpr glm::vec3 kChestHeight{0, 2, 0};
    constexpr float kWallTolerance = 0.5f;  // a bullet's impact on a wall isn't behind that wall
    const auto listener = AudioListener::Current();
    if (!listener) return false;
    const glm::vec3 ear = listener->Owner().WorldPose().position;
    const glm::vec3 direction = position + kChestHeight - ear;
    const float distance = glm::length(direction) - kWallTolerance;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    return distance > kWallTolerance && CastRay(ear, direction, distance, walls);
}

}  // namespace

void SoundObject::PlaySound(const glm::vec3& pos) {
    _parent = {};
    Owner().SetWorldPose({pos});
    Play(1);
}

void SoundObject::PlaySound(const Ref<SceneObject>& parent, bool followParent) {
    _parent = followParent ? parent : nullptr;
    if (parent) Owner().SetWorldPose({parent->WorldPose().position, parent->WorldPose().rotation});
    Play(parent ? 1 : 0);
}

void SoundObject::ScaleVolume(float factor) {
    baseVolume *= factor;
    _audioSource->volume *= factor;
}

// Makes all sounds without priority quieter, or restores their volume. Otherwise shots would drown voices,
// which have similar frequencies, and the player's own shots would drown the hits that tell where an enemy
// is.
void SoundObject::SetDucking(bool isActive) {
    constexpr int kPriorityChannel = 102, kDefaultChannel = 0;
    constexpr float kDuckedVolume = 0.7f;  // 3 dB quieter
    _audioSource->channel = isActive ? kPriorityChannel : kDefaultChannel;
    const bool hasChanged = _isDucking || isActive;
    if (hasChanged) AudioChannel::Get(kDefaultChannel).volume = isActive ? kDuckedVolume : 1;
    _isDucking = isActive;
}

// Plays the clip of the source. `spatialBlend` is 1 for sounds with a position and 0 for others.
void SoundObject::Play(float spatialBlend) {
    shouldContinue = nullptr;
    SetDucking(hasPriority);
    ActiveAudioSource(true);
    _audioSource->spatialBlend = spatialBlend;
    const bool isMuffled = spatialBlend > 0 && !hasPriority && IsBehindWall(Owner().WorldPose().position);
    _audioSource->occlusion = isMuffled ? 1.0f : 0.0f;
    _audioSource->Play();
    _coUpdateSound.Stop();
    _coUpdateSound = RunCoroutine(UpdateWhilePlaying());
}

// Moves the sound with its parent in each frame, and frees the source when the sound has ended.
Coroutine SoundObject::UpdateWhilePlaying() {
    do {
        co_await NextFrame();
        if (shouldContinue && !shouldContinue()) _audioSource->Stop();
        // Makes the other sounds quiet again, because another sound with priority may have ended and restored
        // their volume.
        if (_isDucking) SetDucking(true);
        if (_parent) Owner().SetWorldPose({_parent->WorldPose().position, _parent->WorldPose().rotation});
    } while (_audioSource->IsPlaying());
    OnPlayEnd();
}

void SoundObject::OnPlayEnd() {
    SetDucking(false);
    ActiveAudioSource(false);
    _parent = {};
    _coUpdateSound.Stop();
}
