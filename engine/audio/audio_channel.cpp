/*
 * Hands out references into the mixer's channels, so callers change the mixer's own values.
 */
#include "engine/audio/audio_channel.h"

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_source.h"

namespace engine {

AudioChannel& AudioChannel::Get(int number) { return AudioMixer::Instance().channels[number]; }

}  // namespace engine
