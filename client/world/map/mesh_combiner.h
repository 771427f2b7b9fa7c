// Merges the many small meshes below its object into one mesh for each material, so that they need fewer draw
// calls.
//
// No map of this project needs that, because the renderer batches equal meshes itself. Downloaded maps can
// name the component.
#pragma once

#include "engine/render/renderer.h"

class MeshCombiner : public engine::Component {
public:
    // Draws the first merged mesh; by default the renderer on the same object. If the renderer has a mesh
    // already, nothing is merged.
    engine::Ref<engine::MeshRenderer> meshRenderer;
    HAS_FIELDS(MeshCombiner)

    void CombineMeshes();

private:
    void OnCreated() override;
};
