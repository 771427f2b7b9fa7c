// Base class for components that animate objects. Each frame, first all clips are played, and then inverse
// kinematics adjust the bones that the clips have posed.
#pragma once

#include "engine/scene/component.h"

namespace engine {

class AnimationComponent : public Component {
public:
    enum class Phase : int { PlayClips, SolveIk };

    void OnActivated() override;
    void OnDeactivated() override;

    bool PlaysClips() const { return phase_ == Phase::PlayClips; }

    // Called in each frame. `deltaTime` is the game time since the last frame.
    virtual void Update(double deltaTime) = 0;

protected:
    explicit AnimationComponent(Phase phase) : phase_(phase) {}

private:
    const Phase phase_;
};

}  // namespace engine
