// A figure that only stands there, such as behind the login's buttons.
#include "engine/animation/animator.h"
#include "engine/scene/class_info.h"

class IdleFigure : public engine::Component {
public:
    std::string state = "lobby_idle_1";
    float start = 0;  // so that two don't breathe alike: a share of the clip
    HAS_FIELDS(IdleFigure)

private:
    void OnStart() override {
        const auto animator = Owner().FindInDescendants<engine::Animator>();
        animator->SetLayerWeight(1, 0);  // its hands are free of the weapon's own motions
        animator->Play(state, 0, start);
    }
};

FIELDS(IdleFigure, void, state, start)
REGISTER_COMPONENT(IdleFigure)
