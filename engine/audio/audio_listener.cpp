#include "engine/audio/audio_listener.h"

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(AudioListener, void)
REGISTER_COMPONENT(AudioListener)

Ref<AudioListener> AudioListener::Current() {
    auto& ears = AudioMixer::Instance().listeners;
    std::erase_if(ears, [](auto& ear) { return !ear || !ear->IsRunning(); });
    return ears.empty() ? nullptr : ears.back();
}

void AudioListener::OnActivated() { AudioMixer::Instance().listeners.push_back(this); }

}  // namespace engine
