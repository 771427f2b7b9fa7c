// The animation clips of a weapon. They replace clips of the character who holds the weapon.
#pragma once

#include "engine/animation/animation_controller.h"
#include "engine/scene/component.h"

class AnimationContainer : public engine::Component {
public:
    engine::ClipList Clips;
    std::shared_ptr<engine::ClipSet> Moves;  // more clips, which several weapons share
    HAS_FIELDS(AnimationContainer)

    // Returns a controller with the states of `base`, in which the clips of this container replace the clips
    // of the same name.
    std::shared_ptr<engine::OverrideController> CreateOverrideController(
        const std::shared_ptr<engine::AnimationController>& base) const;
};
