// Bends a chain of bones, such as a spine, until the object that the bones carry points at a target. Each
// bone turns by a part of the angle.
#pragma once

#include "engine/animation/animation_component.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Animator;

class AimSolver : public AnimationComponent {
public:
    std::vector<Ref<SceneObject>> bones;  // from the hips up
    Ref<SceneObject> aim;  // the object that is pointed at the target, like a weapon; the bones carry it
    glm::vec3 target{0, 0, 0};
    float weight = 1;     // 0: doesn't aim, 1: aims exactly at the target
    float maxAngle = 80;  // degrees by which all bones together can turn
    HAS_FIELDS(AimSolver)

    AimSolver() : AnimationComponent(Phase::SolveIk) {}
    void Update(double seconds) override;

private:
    glm::quat RotationForBone(std::size_t index) const;
    Ref<Animator> FindAnimator() const;
    Ref<Animator> animator_;  // poses the bones before this solver bends them
};

}  // namespace engine
