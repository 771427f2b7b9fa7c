// Channels of a map's sounds, and the blends between their settings.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "engine/scene/component.h"

namespace engine {
class AudioSource;
}

enum class MixerChannel : int { Ch1, Ch2, Ch3, Ch4, Max };

class QivAudioMixer : public engine::Component {
public:
    using Source = engine::Ref<engine::AudioSource>;

    void Init();  // forgets all sources
    void SetAudioChannel(MixerChannel chan, const Source& source);
    std::vector<Source>& getChannel(MixerChannel chan);
    void DoSmoothTransition(const std::string& snapName, float perTime);

private:
    std::array<std::vector<Source>, 4> channels_;
};
