// In which state a match's sound is.
#pragma once

#include "engine/scene/component.h"

enum class SoundState : int { Master, FXS_Mute, Music_Mute, InWater, HitByFlashBang, FocusCh1, FocusCh2 };

class AudioMixerManager : public engine::Component {
public:
    void SetCurrentAudio(SoundState state);

    SoundState CurrentSoundState = SoundState::Master, priveSoundState = SoundState::Master;
};
