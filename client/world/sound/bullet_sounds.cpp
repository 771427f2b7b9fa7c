#include "client/world/sound/bullet_sounds.h"

#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_listener.h"
#include "engine/scene/scene_object.h"

void PlayBulletPassing(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kClose = 5, kHand = 6;  // one's own muzzle, and whoever stands beside, are no miss
    const auto listener = engine::AudioListener::Now();
    const float length = glm::distance(from, to);
    if (!listener || length < kHand) return;
    const glm::vec3 ear = listener->Owner().Global().position, way = (to - from) / length;
    const float along = glm::dot(ear - from, way);
    const glm::vec3 nearest = from + way * along;
    if (along > kHand && along < length && glm::distance(nearest, ear) < kClose)
        Define::SoundMgr().PlaySound("bullet_passes", nearest);
}
