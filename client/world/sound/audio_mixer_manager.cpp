/*
 * Shifts the current sound state into the previous one, so repeating a state makes both equal.
 */
#include "client/world/sound/audio_mixer_manager.h"

#include "client/core/define.h"
#include "engine/scene/class_info.h"

using namespace engine;

REGISTER_COMPONENT(AudioMixerManager)

void AudioMixerManager::SetCurrentAudio(SoundState state) {
    priveSoundState = CurrentSoundState;
    CurrentSoundState = state;
}
