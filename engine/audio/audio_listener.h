// The position and direction from which the player hears sounds: those of its object. If there are several
// listeners, the one that was activated last is used.
#pragma once

#include "engine/scene/component.h"

namespace engine {

class AudioListener : public Component {
public:
    static Ref<AudioListener> Current();  // null if there is no active listener

    void OnActivated() override;
    HAS_FIELDS(AudioListener)
};

}  // namespace engine
