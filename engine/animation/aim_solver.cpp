#include "engine/animation/aim_solver.h"

#include "engine/animation/animator.h"

namespace engine {

FIELDS(AimSolver, void, bones, aim, target, weight, maxAngle)
REGISTER_COMPONENT(AimSolver)

void AimSolver::Step(double) {
    if (!animator_) animator_ = Owner().FindInAncestors<Animator>();
    if (!animator_) animator_ = Owner().FindInDescendants<Animator>();
    if (!aim || !(weight > 0) || (animator_ && !animator_->Posed()))
        return;  // it would bend a bent pose again
    for (std::size_t i = 0; i < bones.size(); ++i) {
        if (!bones[i]) continue;
        const Pose& pointing = aim->Global();
        const auto left = static_cast<float>(bones.size() - i);
        const glm::quat whole = RotationTowards(pointing.Forward(), target - pointing.position,
                                                maxAngle * left / static_cast<float>(bones.size()));
        const glm::quat turn = glm::slerp(glm::quat(1, 0, 0, 0), whole, std::min(weight, 1.0f) / left);
        bones[i]->SetRotation(turn * bones[i]->Global().rotation);
    }
}

}  // namespace engine
