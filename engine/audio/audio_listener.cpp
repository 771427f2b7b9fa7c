#include "engine/audio/audio_listener.h"

#include "engine/audio/audio_mixer.h"
#include "engine/audio/audio_source.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(AudioListener, void)
REGISTER_COMPONENT(AudioListener)

Ref<AudioListener> AudioListener::Now() {
    auto& ears = AudioMixer::Now().ears;
    std::erase_if(ears, [](auto& ear) { return !ear || !ear->Running(); });
    return ears.empty() ? nullptr : ears.back();
}

void AudioListener::OnSwitchedOn() { AudioMixer::Now().ears.push_back(this); }

}  // namespace engine
