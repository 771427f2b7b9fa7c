// One of the sound manager's sources. It is free when it does not play.
#pragma once

#include <functional>

#include "engine/audio/audio_source.h"
#include "engine/scene/scene_object.h"

class SoundObject : public engine::Component {
public:
    engine::Ref<engine::AudioSource> _audioSource;  // on the same object
    float baseVolume = 1;                           // the sound's own, before the player's options
    bool hasPriority = false;              // no wall dulls it, and the fight is lower as long as it plays
    std::function<bool()> shouldContinue;  // ends it early with a no; set once it plays

    void PlaySound(const glm::vec3& pos);
    // From where the parent is now or, if it follows, from wherever it goes. Without a parent the sound has
    // no place.
    void PlaySound(const engine::Ref<engine::SceneObject>& parent, bool followParent);
    void ScaleVolume(float part);  // to this much of what it is
    void ActiveAudioSource(bool active) { _audioSource->SetEnabled(active); }
    void OnPlayEnd();

private:
    void Play(float spatialBlend);
    void SetDucking(bool makes);
    engine::Coroutine UpdateWhilePlaying();

    engine::Ref<engine::SceneObject> _parent;  // whom it follows
    bool _isDucking = false;
    engine::CoroutineHandle _coUpdateSound;
};
