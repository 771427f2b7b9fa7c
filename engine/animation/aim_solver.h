// Bends a chain of bones, each by a part of the angle, until the object that they carry points at a target.
#pragma once

#include "engine/animation/animation_component.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Animator;

class AimSolver : public AnimationComponent {
public:
    std::vector<Ref<SceneObject>> bones;  // from the hips up
    Ref<SceneObject> aim;  // an object that the bones carry, like a weapon; its forward direction is aimed
    glm::vec3 target{0, 0, 0};
    float weight = 1;     // 0: doesn't aim, 1: aims exactly at the target
    float maxAngle = 80;  // degrees by which all bones together can turn
    HAS_FIELDS(AimSolver)

    AimSolver() : AnimationComponent(Phase::SolveIk) {}
    void Step(double seconds) override;

private:
    Ref<Animator> FindAnimator() const;
    Ref<Animator> animator_;  // poses the bones before this solver bends them
};

}  // namespace engine
