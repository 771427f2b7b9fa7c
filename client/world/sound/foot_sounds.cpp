/*
 * Turns the tag of the ground below a foot into a sound name.
 */
#include "client/world/sound/foot_sounds.h"

#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

std::string FootSoundAt(const glm::vec3& place, bool isLeft) {
    // The ray starts 1 above the place, so it ends 1.5 below it.
    const Hit ground =
        CastRay(place + glm::vec3(0, 1, 0), {0, -1, 0}, 2.5f, World::current->layers.Mask({"WorldModel"}));
    if (!ground) return "";
    constexpr std::pair<const char*, const char*> kGrounds[] = {
        {"Stone", "concrete"}, {"Metal", "metal"}, {"Wood", "wood"}};
    for (const auto& [tag, name] : kGrounds)
        if (ground.Object().tag == tag) return FootSoundOn(name, isLeft);
    return "";
}

std::string FootSoundOn(const char* ground, bool isLeft) {
    // NextInt excludes its upper bound, so the number is 1 or 2, as in
    // "sound_footstep_wood_run_left02".
    return Format("sound_footstep_{0}_run_{1}0{2}", ground, isLeft ? "left" : "right",
                  Random::Instance().NextInt(1, 3));
}
