#include "client/world/sound/bullet_sounds.h"

#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_listener.h"
#include "engine/scene/scene_object.h"

void PlayHit(const std::string& sound, const glm::vec3& from) {
    constexpr float kBeside = 3, kHere = 0.5f;
    const auto listener = engine::AudioListener::Current();
    const glm::vec3 ear = listener ? listener->Owner().Global().position : from;
    const glm::vec3 way = (from - ear) * glm::vec3(1, 0, 1);  // who stands close has his feet below one
    if (glm::length(way) > kHere)
        Define::SoundMgr().PlaySound(sound, ear + glm::normalize(way) * kBeside);
    else
        Define::SoundMgr().PlaySound(sound, nullptr, false);
}

void PlayBulletFlyby(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kClose = 5, kHand = 6;  // one's own muzzle, and whoever stands beside, are no miss
    const auto listener = engine::AudioListener::Current();
    const float length = glm::distance(from, to);
    if (!listener || length < kHand) return;
    const glm::vec3 ear = listener->Owner().Global().position, way = (to - from) / length;
    const float along = glm::dot(ear - from, way);
    const glm::vec3 nearest = from + way * along;
    if (along > kHand && along < length && glm::distance(nearest, ear) < kClose)
        Define::SoundMgr().PlaySound("bullet_passes", nearest);
}
