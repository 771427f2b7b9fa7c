#include "client/world/sound/footstep_sounds.h"

#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

// Chooses the sound of a step by the tag of the map object below the position. Returns an empty name if there
// is no ground, or if the ground makes no sound.
std::string FootstepSoundAt(const glm::vec3& position, bool isLeft) {
    constexpr std::pair<const char*, const char*> kGroundsByTag[] = {
        {"Stone", "concrete"}, {"Metal", "metal"}, {"Wood", "wood"}};
    constexpr glm::vec3 kStartHeight{0, 1, 0};
    constexpr float kRayLength = 2.5f;
    const LayerMask map = World::current->layers.Mask({"WorldModel"});
    const Hit hit = CastRay(position + kStartHeight, {0, -1, 0}, kRayLength, map);
    if (!hit) return "";
    for (const auto& [tag, ground] : kGroundsByTag)
        if (hit.Object().tag == tag) return FootstepSoundOn(ground, isLeft);
    return "";
}

// Chooses a random sound for this foot and ground. There are two sounds for each.
std::string FootstepSoundOn(const char* ground, bool isLeft) {
    const int variant = Random::Instance().NextInt(1, 3);
    return Format("sound_footstep_{0}_run_{1}0{2}", ground, isLeft ? "left" : "right", variant);
}
