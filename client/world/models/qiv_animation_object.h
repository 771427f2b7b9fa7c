// Plays the animations of an object by a key, such as "open" or "close2". A key can start several clips on
// different parts of the object.
#pragma once

#include <string>
#include <vector>

#include "engine/scene/component.h"

namespace engine {
class ClipPlayer;
}

class QivAnimationObject : public engine::Component {
public:
    struct AnimationInfo {
        std::string _key;
        engine::Ref<engine::ClipPlayer> _animation;
        std::string _playName;   // the clip that `_animation` plays
        std::string _soundName;  // played with the clip, equally loud everywhere on the map; empty for none
        HAS_FIELDS(AnimationInfo)
    };
    using PlayingClips = std::vector<engine::Ref<engine::ClipPlayer>>;

    std::vector<AnimationInfo> _list;
    HAS_FIELDS(QivAnimationObject)

    PlayingClips Play(const std::string& key) const;
    void SkipToEnd(const std::string& key) const;  // shows the last frame of the clips, without sounds
};
