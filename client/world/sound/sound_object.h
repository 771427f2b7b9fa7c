// An audio source of the sound manager. The manager reuses it for another sound when it has stopped playing.
#pragma once

#include <functional>

#include "engine/audio/audio_source.h"
#include "engine/scene/scene_object.h"

class SoundObject : public engine::Component {
public:
    engine::Ref<engine::AudioSource> _audioSource;  // on the same object
    float baseVolume = 1;      // the sound's own volume, before the volume in the options is applied
    bool hasPriority = false;  // walls don't muffle the sound, and other sounds are quieter while it plays
    std::function<bool()> shouldContinue;  // ends the sound early by returning false; reset by PlaySound

    void PlaySound(const glm::vec3& pos);
    // Plays the sound at the position of the parent, and moves it along if `followParent` is true. Without a
    // parent, the sound has no position and is as loud everywhere.
    void PlaySound(const engine::Ref<engine::SceneObject>& parent, bool followParent);
    void ScaleVolume(float factor);
    void ActiveAudioSource(bool active) { _audioSource->SetEnabled(active); }
    void OnPlayEnd();

private:
    void Play(float spatialBlend);
    void SetDucking(bool isActive);
    engine::Coroutine UpdateWhilePlaying();

    engine::Ref<engine::SceneObject> _parent;  // the object that the sound follows, or null
    bool _isDucking = false;                   // this sound makes other sounds quieter
    engine::CoroutineHandle _coUpdateSound;
};
