#include "client/world/effects/decal.h"

#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

// Finds up to two walls on which a hit can leave marks, for example blood: the first wall from `pos` in the
// direction `dir`, and a wall close to it that the ray reaches after bouncing off.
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
