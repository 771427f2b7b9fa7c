/*
 * Writes layer collision settings pair by pair into the current world, which must exist before
 * either call.
 */
#include "client/player/qiv_physics.h"

#include "engine/scene/world.h"

using engine::World;

// The flag is inverted because SetCollision takes whether the layers collide.
void QivPhysics::IgnoreLayerCollision(int layer1, int layer2, bool ignore) {
    World::current->layers.SetCollision(layer1, layer2, !ignore);
}

void QivPhysics::IgnoreLayerCollisionAll(int layer) {
    for (int other = 0; other < engine::Layers::kCount; ++other) IgnoreLayerCollision(layer, other, true);
}
