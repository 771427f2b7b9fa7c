// Sounds that scenes bring along.
#pragma once

#include <string>
#include <vector>

#include "engine/audio/audio_source.h"

// The music of the lobby's scenes.
class BGMPlayer : public engine::Component {
public:
    engine::Ref<engine::AudioSource> bgmSource;
    HAS_FIELDS(BGMPlayer)

    void OnCreated() override;
    void OnDestroyed() override;
    void PlayBgm();  // unless it plays
    void StopBgm();

    // How much of the music is left while something else wants to be heard, 0 to 1. The player's own volume
    // stays as it is.
    static float Fade();
    static void SetFade(float part);

private:
    engine::Coroutine FadeIn();

    static constexpr int kChannel = 100;  // has the music to itself
};

// Goes on from one scene to the next, until there is music.
class StayingSound : public engine::Component {
public:
    void OnStart() override;
    HAS_FIELDS(StayingSound)
};

// One of its sounds, a pause, the next one: birds, thunder, a far train.
class SoundRandomPlayer : public engine::Component {
public:
    std::vector<engine::Ref<engine::AudioSource>> RandomAudios;
    engine::Ref<engine::AudioSource> MySource;
    float RandomStartTime = 0, RandomEndTime = 0;  // how long a pause is, in seconds
    HAS_FIELDS(SoundRandomPlayer)

    void OnStart() override;

private:
    engine::Coroutine PlayOn();
};

// One of its sounds every few seconds.
class QivLoopSound : public engine::Component {
public:
    float loopTime = 0;
    std::vector<engine::Ref<engine::AudioSource>> audioList;
    HAS_FIELDS(QivLoopSound)

    void OnStart() override;

private:
    engine::Coroutine PlayOn();
};

// Heard when a finger comes down on its object.
class ButtonSound : public engine::Component {
public:
    std::string sound = "ui_click";  // of the sound table
    HAS_FIELDS(ButtonSound)

    void OnPress(bool down) override;
};
