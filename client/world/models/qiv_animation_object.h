// What moves on a thing when a word is said: "open", "close2". One word can move several parts.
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
        std::string _playName;
        std::string _soundName;  // heard everywhere
        HAS_FIELDS(AnimationInfo)
    };
    using Playing = std::vector<engine::Ref<engine::ClipPlayer>>;

    std::vector<AnimationInfo> _list;
    HAS_FIELDS(QivAnimationObject)

    Playing Play(const std::string& key) const;
    void SkipToEnd(const std::string& key) const;  // as it is afterwards, at once and in silence
};
