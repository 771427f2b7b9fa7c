#include "engine/assets/mesh.h"

namespace engine {

Box Mesh::Bounds() const {
    if (corners.empty()) return {};
    Box box{corners[0].position, corners[0].position};
    for (const Corner& corner : corners) box.Include(corner.position);
    return box;
}

}  // namespace engine
