// Waits for maps that name it; the renderer draws equal things at once by itself.
//
// Draws many small things at once: takes over the surfaces below its object that look alike, when it is made.
#pragma once

#include "engine/render/renderer.h"

class MeshCombiner : public engine::Component {
public:
    engine::Ref<engine::MeshRenderer>
        meshRenderer;  // its own, if none is named; one that has a mesh keeps it
    HAS_FIELDS(MeshCombiner)

    void CombineMeshes();

private:
    void OnCreated() override;
};
