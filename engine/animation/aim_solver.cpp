#include "engine/animation/aim_solver.h"

#include "engine/animation/animator.h"

namespace engine {

FIELDS(AimSolver, void, bones, aim, target, weight, maxAngle)
REGISTER_COMPONENT(AimSolver)

// Bends the bones so that the object `aim`, which they carry, points at the target.
void AimSolver::Step(double) {
    if (!animator_) animator_ = Owner().FindInAncestors<Animator>();
    if (!animator_) animator_ = Owner().FindInDescendants<Animator>();
    // If the animator hasn't posed the bones in this frame, they are still bent from the last one. Bending
    // them again would bend them too far.
    const bool areBonesPosed = !animator_ || animator_->HasPosedBones();
    if (!aim || !(weight > 0) || !areBonesPosed) return;

    // Each bone turns by an equal part of the angle that is left, and the last one by all of it.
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

}  // namespace engine
