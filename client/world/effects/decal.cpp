#include "client/world/effects/decal.h"

#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

// Follows a line to the first wall and, reflected there, to a second wall close by.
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
