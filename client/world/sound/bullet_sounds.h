// Sounds of shots that hit the local player or pass close to him.
#pragma once

#include <glm/vec3.hpp>
#include <string>

void PlayBulletFlyby(const glm::vec3& from, const glm::vec3& to);
// Plays the sound on the side from which the shot came. The volume doesn't depend on the shooter's distance.
void PlayHitSound(const std::string& sound, const glm::vec3& shooter);
