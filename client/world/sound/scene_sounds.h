// Components that play the music and the ambient sounds of a scene.
#pragma once

#include <string>
#include <vector>

#include "engine/audio/audio_source.h"

// Plays the music of a lobby scene.
class BGMPlayer : public engine::Component {
public:
    engine::Ref<engine::AudioSource> bgmSource;
    HAS_FIELDS(BGMPlayer)

    void OnCreated() override;
    void OnDestroyed() override;
    void PlayBgm();  // does nothing while the music plays
    void StopBgm();

    // Fades the music out while something else has to be heard: 0 is silence, 1 the full volume. The volume
    // in the options doesn't change.
    static float FadeVolume();
    static void SetFadeVolume(float volume);

private:
    engine::Coroutine CrossFadeFromAmbientSound();

    static constexpr int kChannel = 100;  // audio channel of the music alone
};

// A sound that plays on when the scene changes, until the music of a scene begins.
class StayingSound : public engine::Component {
public:
    void OnStart() override;
    HAS_FIELDS(StayingSound)
};

// Plays random sounds with random pauses, for example birds, thunder, or a train far away.
class SoundRandomPlayer : public engine::Component {
public:
    std::vector<engine::Ref<engine::AudioSource>> RandomAudios;
    engine::Ref<engine::AudioSource> MySource;
    float RandomStartTime = 0, RandomEndTime = 0;  // the shortest and longest pause in seconds
    HAS_FIELDS(SoundRandomPlayer)

    void OnStart() override;

private:
    bool StartRandomSound();
    engine::Coroutine PlayForever();
};

// Plays a random one of its sounds at a fixed interval.
class QivLoopSound : public engine::Component {
public:
    float loopTime = 0;  // seconds
    std::vector<engine::Ref<engine::AudioSource>> audioList;
    HAS_FIELDS(QivLoopSound)

    void OnStart() override;

private:
    engine::Coroutine PlayForever();
};

// Plays a sound when its button is pressed.
class ButtonSound : public engine::Component {
public:
    std::string sound = "ui_click";  // name in the sound table
    HAS_FIELDS(ButtonSound)

    void OnPress(bool down) override;
};
