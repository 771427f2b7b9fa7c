#include "engine/animation/aim_solver.h"

#include "engine/animation/animator.h"

namespace engine {

FIELDS(AimSolver, void, bones, aim, target, weight, maxAngle)
REGISTER_COMPONENT(AimSolver)

// Bends the bones so that the object `aim`, which they carry, points at the target.
void AimSolver::Step(double) {
    if (!animator_) animator_ = FindAnimator();
    // If the animator hasn't posed the bones in this frame, they are still bent from the last one. Bending
    // them again would bend them too far.
    const bool areBonesPosed = !animator_ || animator_->HasPosedBones();
    if (!aim || !(weight > 0) || !areBonesPosed) return;

    // The angle that is left is divided equally among the bones that haven't turned yet, so the last one
    // turns by the whole rest. The limit is divided in the same way, so no bone turns by more than its share
    // of maxAngle.
    for (std::size_t i = 0; i < bones.size(); ++i) {
        if (!bones[i]) continue;
        const Pose& aimPose = aim->Global();
        const auto remainingBones = static_cast<float>(bones.size() - i);
        const float maxDegrees = maxAngle * remainingBones / static_cast<float>(bones.size());
        const glm::quat toTarget = RotationTowards(aimPose.Forward(), target - aimPose.position, maxDegrees);
        const glm::quat noRotation(1, 0, 0, 0);
        const glm::quat rotation = glm::slerp(noRotation, toTarget, std::min(weight, 1.0f) / remainingBones);
        bones[i]->SetRotation(rotation * bones[i]->Global().rotation);
    }
}

// Returns the animator that poses the bones. The solver may belong to one of the animated objects, or to an
// object above the animator.
Ref<Animator> AimSolver::FindAnimator() const {
    const Ref<Animator> above = Owner().FindInAncestors<Animator>();
    return above ? above : Owner().FindInDescendants<Animator>();
}

}  // namespace engine
