#include "client/world/effects/decal.h"

#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

// Finds the places where a hit can leave marks: on the first wall from `pos` in the direction `dir`, and, if
// there is one close by, on the wall that the reflected line meets next.
std::vector<EffectPosDir> Decal::GetArrEffectPosDir(const glm::vec3& pos, const glm::vec3& dir,
                                                    float distance) {
    constexpr float kReflectedDistance = 1;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const Hit firstHit = CastRay(pos, dir, distance, walls);
    if (!firstHit) return {};
    const glm::vec3 reflected = glm::reflect(dir, firstHit.normal);
    const Hit secondHit = CastRay(firstHit.point, reflected, kReflectedDistance, walls);
    if (!secondHit) return {{firstHit.point, firstHit.normal}};
    return {{firstHit.point, firstHit.normal}, {secondHit.point, secondHit.normal}};
}
