#include "client/world/sound/sound_object.h"

#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

// For an ear: what stands lower than somebody's chest hides nothing.
bool IsBehindWall(const glm::vec3& place) {
    constexpr glm::vec3 kChest{0, 2, 0};
    constexpr float kOnIt = 0.5f;  // a bullet in the wall is heard as it is
    const auto ear = AudioListener::Current();
    if (!ear) return false;
    const glm::vec3 from = ear->Owner().Global().position, way = place + kChest - from;
    const float distance = glm::length(way) - kOnIt;
    return distance > kOnIt && CastRay(from, way, distance, World::current->layers.Mask({"WorldModel"}));
}

}  // namespace

void SoundObject::PlaySound(const glm::vec3& pos) {
    _parent = {};
    Owner().SetGlobal({pos});
    Play(1);
}

void SoundObject::PlaySound(const Ref<SceneObject>& parent, bool followParent) {
    _parent = followParent ? parent : nullptr;
    if (parent) Owner().SetGlobal({parent->Global().position, parent->Global().rotation});
    Play(parent ? 1 : 0);
}

void SoundObject::ScaleVolume(float part) {
    baseVolume *= part;
    _audioSource->volume *= part;
}

// Speech has the same pitch as shots, and a hit has to tell its side through one's own.
void SoundObject::SetDucking(bool makes) {
    constexpr int kForemost = 102, kFight = 0;
    _audioSource->channel = makes ? kForemost : kFight;
    if (_isDucking || makes) AudioChannel::Of(kFight).volume = makes ? 0.7f : 1;  // by 3 dB
    _isDucking = makes;
}

void SoundObject::Play(float spatialBlend) {
    shouldContinue = nullptr;
    SetDucking(hasPriority);
    ActiveAudioSource(true);
    _audioSource->spatialBlend = spatialBlend;
    const bool isMuffled = spatialBlend > 0 && !hasPriority && IsBehindWall(Owner().Global().position);
    _audioSource->occlusion = isMuffled ? 1.0f : 0.0f;
    _audioSource->Play();
    _coUpdateSound.Stop();
    _coUpdateSound = RunCoroutine(UpdateWhilePlaying());
}

Coroutine SoundObject::UpdateWhilePlaying() {
    do {
        co_await NextFrame();
        if (shouldContinue && !shouldContinue()) _audioSource->Stop();
        if (_isDucking) SetDucking(true);  // another one may have ended
        if (_parent) Owner().SetGlobal({_parent->Global().position, _parent->Global().rotation});
    } while (_audioSource->IsPlaying());
    OnPlayEnd();
}

void SoundObject::OnPlayEnd() {
    SetDucking(false);
    ActiveAudioSource(false);
    _parent = {};
    _coUpdateSound.Stop();
}
