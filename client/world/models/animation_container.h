// The clips that a weapon lays over those of whoever holds it.
#pragma once

#include "engine/animation/animation_controller.h"
#include "engine/scene/component.h"

class AnimationContainer : public engine::Component {
public:
    engine::ClipList Clips;
    std::shared_ptr<engine::ClipSet> Moves;  // the same as an asset
    HAS_FIELDS(AnimationContainer)

    // The base's states with these clips in place of those of the same name.
    std::shared_ptr<engine::OverrideController> Over(
        const std::shared_ptr<engine::AnimationController>& base) const;
};
