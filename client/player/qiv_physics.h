// Switches collisions between layers of the physics world on and off.
#pragma once

struct QivPhysics {
    static void IgnoreLayerCollision(int layer1, int layer2, bool ignore);
    // Objects in this layer collide with nothing any more, not even with each other.
    static void IgnoreLayerCollisionAll(int layer);
};
