// Switches collisions between layers of the physics world on and off.
#pragma once

struct QivPhysics {
    static void IgnoreLayerCollision(int layer1, int layer2, bool ignore);
    static void IgnoreLayerCollisionAll(int layer);  // with all layers, also within itself
};
