// The mixer's state as the match sets it.
#pragma once

#include "engine/scene/component.h"

enum class SoundState : int { Master, FXS_Mute, Music_Mute, InWater, HitByFlashBang, FocusCh1, FocusCh2 };

class AudioMixerManager : public engine::Component {
public:
    void SetCurrentAudio(SoundState state);
    void DoBlendTransition(SoundState state, float time);

    SoundState CurrentSoundState = SoundState::Master, priveSoundState = SoundState::Master;
};
