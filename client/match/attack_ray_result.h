// What a shot met.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>

#include "client/player/hit_box.h"

struct AttackRayResult {
    static constexpr std::int16_t NOBODY = 99;

    bool IsHit = false;
    glm::vec3 point{0}, normal{0};
    engine::Ref<engine::SceneObject> object;
    int hitLayer = 0;
    std::string hitTag;  // "Metal", "Wood", "Stone"
    std::int16_t hitCharIndex = NOBODY;
    eHitBoxType hitNodeType = eHitBoxType::Max;
    RagdollInfo Relative{};
};
