// The animation clips with which a weapon replaces those of the character who holds it.
#pragma once

#include "engine/animation/animation_controller.h"
#include "engine/scene/component.h"

class AnimationContainer : public engine::Component {
public:
    engine::ClipList Clips;
    std::shared_ptr<engine::ClipSet> Moves;  // more clips, which several weapons share
    HAS_FIELDS(AnimationContainer)

    // Returns a controller with the states of the base, in which these clips replace those of the same name.
    std::shared_ptr<engine::OverrideController> CreateOverrideController(
        const std::shared_ptr<engine::AnimationController>& base) const;
};
