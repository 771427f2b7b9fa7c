/*
 * Activation appends a listener to the mixer's shared list, and stopped ones leave it at the next
 * lookup.
 */
#include "engine/audio/audio_listener.h"

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(AudioListener, void)
REGISTER_COMPONENT(AudioListener)

Ref<AudioListener> AudioListener::Current() {
    auto& listeners = AudioMixer::Instance().listeners;
    // Otherwise a null or stopped last entry would hide an earlier listener that still runs.
    std::erase_if(listeners, [](auto& listener) { return !listener || !listener->IsRunning(); });
    return listeners.empty() ? nullptr : listeners.back();
}

void AudioListener::OnActivated() { AudioMixer::Instance().listeners.push_back(this); }

}  // namespace engine
