// What the listener hears of a shot that misses him closely, or that hits him.
#pragma once

#include <glm/vec3.hpp>
#include <string>

void PlayBulletFlyby(const glm::vec3& from, const glm::vec3& to);
void PlayHit(const std::string& sound, const glm::vec3& from);  // on that side, from everywhere as loud
