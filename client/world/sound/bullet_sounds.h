// What the listener hears of a shot that misses him closely.
#pragma once

#include <glm/vec3.hpp>

void PlayBulletPassing(const glm::vec3& from, const glm::vec3& to);
