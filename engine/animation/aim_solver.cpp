#include "engine/animation/aim_solver.h"

#include "engine/animation/animator.h"

namespace engine {

FIELDS(AimSolver, void, bones, aim, target, weight, maxAngle)
REGISTER_COMPONENT(AimSolver)

// Bends the bones so that the object that they carry, such as a gun's muzzle, points at the target.
void AimSolver::Update(double) {
    if (!animator_) animator_ = FindAnimator();
    // If the animator hasn't posed the bones in this frame, they are still bent from the last one. Bending
    // them again would bend them too far.
    const bool areBonesPosed = !animator_ || animator_->HasPosedBones();
    const bool canAim = aim && weight > 0 && areBonesPosed;
    if (!canAim) return;

    for (std::size_t i = 0; i < bones.size(); ++i)
        if (bones[i]) bones[i]->SetRotation(RotationForBone(i) * bones[i]->WorldPose().rotation);
}

// Returns by how much a bone has to turn. All bones turn by about the same angle: if the target is 30 degrees
// away, the first of three bones turns by 30 / 3 degrees, the second by 20 / 2, and the last by the
// remaining 10.
glm::quat AimSolver::RotationForBone(std::size_t index) const {
    const Pose& aimedObject = aim->WorldPose();  // has already moved with the bones before this one
    const auto remainingBones = static_cast<float>(bones.size() - index);
    // maxAngle is the limit for all bones together, so 2 of 3 bones can turn by 2/3 of it.
    const float maxDegrees = maxAngle * remainingBones / static_cast<float>(bones.size());
    const glm::quat toTarget =
        RotationTowards(aimedObject.Forward(), target - aimedObject.position, maxDegrees);
    const glm::quat noRotation(1, 0, 0, 0);
    return glm::slerp(noRotation, toTarget, std::min(weight, 1.0f) / remainingBones);
}

// Returns the animator that poses the bones. Searches the solver's object and its ancestors first, and then
// its descendants, because the solver can be attached above or below the animator.
Ref<Animator> AimSolver::FindAnimator() const {
    const Ref<Animator> above = Owner().FindInAncestors<Animator>();
    return above ? above : Owner().FindInDescendants<Animator>();
}

}  // namespace engine
