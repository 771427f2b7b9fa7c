// A character that stands in the background of a screen and plays an idle animation.
#include "engine/animation/animator.h"
#include "engine/scene/class_info.h"

class IdleFigure : public engine::Component {
public:
    std::string state = "lobby_idle_1";  // the animator's state that plays
    // Where the clip begins, from 0 to 1. Characters that stand together get different values, so that they
    // don't breathe in step.
    float start = 0;
    HAS_FIELDS(IdleFigure)

private:
    void OnStart() override {
        constexpr int kBodyLayer = 0;
        constexpr int kUpperLayer = 1;  // arms that aim, fire and reload
        const auto animator = Owner().FindInDescendants<engine::Animator>();
        animator->SetLayerWeight(kUpperLayer, 0);  // the idle animation moves the arms as well
        animator->Play(state, kBodyLayer, start);
    }
};

FIELDS(IdleFigure, void, state, start)
REGISTER_COMPONENT(IdleFigure)
