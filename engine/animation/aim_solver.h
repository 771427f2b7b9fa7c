// Bends a row of bones, each a little, until what they carry points at the target.
#pragma once

#include "engine/animation/animation_component.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Animator;

class AimSolver : public AnimationComponent {
public:
    std::vector<Ref<SceneObject>> bones;  // from the hips up
    Ref<SceneObject> aim;                 // its forward direction is turned towards the target
    glm::vec3 target{0, 0, 0};
    float weight = 1;
    float maxAngle = 80;  // degrees it bends them all together
    HAS_FIELDS(AimSolver)

    AimSolver() : AnimationComponent(Phase::SolveIk) {}
    void Step(double seconds) override;

private:
    Ref<Animator> animator_;
};

}  // namespace engine
