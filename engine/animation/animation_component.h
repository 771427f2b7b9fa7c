// Components that do their share when a frame's animation step comes: players of clips first, then what
// bends the bones they left.
#pragma once

#include "engine/scene/component.h"

namespace engine {

class AnimationComponent : public Component {
public:
    enum class Phase : int { PlayClips, SolveIk };

    void OnActivated() override;
    void OnDeactivated() override;

    bool PlaysClips() const { return order_ == Phase::PlayClips; }

    // `seconds` of game time have passed.
    virtual void Step(double seconds) = 0;

protected:
    explicit AnimationComponent(Phase order) : order_(order) {}

private:
    const Phase order_;
};

}  // namespace engine
