// What a running foot sounds like on the ground below a place; empty where it makes no sound.
#pragma once

#include <glm/vec3.hpp>
#include <string>

std::string FootSoundAt(const glm::vec3& place, bool isLeft);
std::string FootSoundOn(const char* ground, bool isLeft);  // "concrete", "metal" or "wood"
