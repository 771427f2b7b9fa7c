// Remembers the state of a match's sound.
#pragma once

#include "engine/scene/component.h"

enum class SoundState : int { Master, FXS_Mute, Music_Mute, InWater, HitByFlashBang, FocusCh1, FocusCh2 };

class AudioMixerManager : public engine::Component {
public:
    void SetCurrentAudio(SoundState state);

    SoundState CurrentSoundState = SoundState::Master;
    SoundState priveSoundState = SoundState::Master;  // the state before the current one
};
