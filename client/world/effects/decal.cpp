#include "client/world/effects/decal.h"

#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

std::vector<EffectPosDir> Decal::GetArrEffectPosDir(const glm::vec3& pos, const glm::vec3& dir,
                                                    float distance) {
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const Hit first = CastRay(pos, dir, distance, walls);
    if (!first) return {};
    const Hit second = CastRay(first.point, glm::reflect(dir, first.normal), 1, walls);
    if (!second) return {{first.point, first.normal}};
    return {{first.point, first.normal}, {second.point, second.normal}};
}
