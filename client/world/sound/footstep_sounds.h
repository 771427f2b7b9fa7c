// Names of footstep sounds.
#pragma once

#include <glm/vec3.hpp>
#include <string>

// The sound of a step on the ground below this position; empty if the ground makes no sound.
std::string FootstepSoundAt(const glm::vec3& position, bool isLeft);
std::string FootstepSoundOn(const char* ground, bool isLeft);  // `ground` is "concrete", "metal" or "wood"
