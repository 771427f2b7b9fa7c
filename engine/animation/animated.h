// Components that do their share when a frame's animation step comes: players of clips first, then what
// bends the bones they left.
#pragma once

#include "engine/scene/component.h"

namespace engine {

class Animated : public Component {
public:
    enum class Order : int { Plays, Bends };

    void OnSwitchedOn() override;
    void OnSwitchedOff() override;

    bool PlaysClips() const { return order_ == Order::Plays; }

    // `seconds` of game time have passed.
    virtual void Step(double seconds) = 0;

protected:
    explicit Animated(Order order) : order_(order) {}

private:
    const Order order_;
};

}  // namespace engine
