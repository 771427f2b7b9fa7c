// What a bullet or a knife has hit.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>

#include "client/player/hit_box.h"

struct AttackRayResult {
    static constexpr std::int16_t NOBODY = 99;  // hitCharIndex if the ray has hit no player

    bool IsHit = false;
    glm::vec3 point{0}, normal{0};
    engine::Ref<engine::SceneObject> object;
    int hitLayer = 0;                            // the object's layer
    std::string hitTag;                          // the object's tag: "Metal", "Wood" or "Stone" for a wall
    std::int16_t hitCharIndex = NOBODY;          // character index of the hit player
    eHitBoxType hitNodeType = eHitBoxType::Max;  // part of the player's body
    RagdollInfo Relative{};                      // the limb of the ragdoll that was hit
};
