// Whose ears the player has: its object's place and direction. Of several, the one switched on last.
#pragma once

#include "engine/scene/component.h"

namespace engine {

class AudioListener : public Component {
public:
    static Ref<AudioListener> Current();  // none if nobody listens

    void OnActivated() override;
    HAS_FIELDS(AudioListener)
};

}  // namespace engine
