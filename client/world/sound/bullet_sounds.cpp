#include "client/world/sound/bullet_sounds.h"

#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_listener.h"
#include "engine/scene/scene_object.h"

// Plays the sound of a hit near the listener, on the side where the shooter is.
void PlayHitSound(const std::string& sound, const glm::vec3& shooter) {
    constexpr float kSoundDistance = 3;
    constexpr float kLeastDistance = 0.5f;  // hits by closer shooters are heard without a direction
    const auto listener = engine::AudioListener::Current();
    const glm::vec3 ear = listener ? listener->Owner().WorldPose().position : shooter;
    // Only the horizontal direction counts, because the position of a shooter is at his feet.
    const glm::vec3 direction = (shooter - ear) * glm::vec3(1, 0, 1);
    if (glm::length(direction) > kLeastDistance)
        Define::SoundMgr().PlaySound(sound, ear + glm::normalize(direction) * kSoundDistance);
    else
        Define::SoundMgr().PlaySound(sound, nullptr, /*is3rdPlayer=*/false);
}

// Plays the sound of a passing bullet at the point of its path that is nearest to the listener, unless that
// point is too far away to be heard.
void PlayBulletFlyby(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kHearingDistance = 5;
    constexpr float kMinFlybyDistance = 6;  // a listener who is this close to the muzzle hears only the shot
    const auto listener = engine::AudioListener::Current();
    const float pathLength = glm::distance(from, to);
    if (!listener || pathLength < kMinFlybyDistance) return;
    const glm::vec3 ear = listener->Owner().WorldPose().position;
    const glm::vec3 direction = (to - from) / pathLength;
    const float distanceAlongPath = glm::dot(ear - from, direction);
    const bool passesListener = distanceAlongPath > kMinFlybyDistance && distanceAlongPath < pathLength;
    if (!passesListener) return;
    const glm::vec3 nearestPoint = from + direction * distanceAlongPath;
    if (glm::distance(nearestPoint, ear) < kHearingDistance)
        Define::SoundMgr().PlaySound("bullet_passes", nearestPoint);
}
