// Which layers collide.
#pragma once

struct QivPhysics {
    static void IgnoreLayerCollision(int layer1, int layer2, bool ignore);
    static void IgnoreLayerCollisionAll(int layer);  // with any, itself included
};
