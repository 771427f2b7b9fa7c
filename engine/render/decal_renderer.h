// A decal, like a bullet hole, is a texture that is projected onto all surfaces around the object, also
// around corners and over relief. The object's z axis points away from the surface. A decal stays where it
// was projected, even if the surface moves.
#pragma once

#include "engine/render/renderer.h"
#include "engine/scene/transform.h"

namespace engine {

class DecalRenderer : public Renderer {
public:
    float width = 0.1f;     // metres; the object's scale multiplies `width` and `depth`
    float depth = 0.1f;     // surfaces within this distance in front of or behind the object get the decal
    float life = 3;         // seconds until the decal has disappeared; it fades in the last half second
    glm::vec2 angle{0, 0};  // the range of the random rotation, in degrees
    std::vector<std::string> layers;  // surfaces on these layers get the decal; empty: on all
    Colour colour{1, 1, 1, 1};
    HAS_FIELDS(DecalRenderer)

    DecalRenderer() { shadows = Shadows::Off; }
    Aabb Bounds() const override;

private:
    void OnActivated() override;
    void AddTo(DrawList& drawList) const override;
    LayerMask ReceivingLayers() const;
    glm::vec3 HalfSizeOfBox() const;
    void ProjectOntoMeshes() const;
    Colour FadedColour() const;

    double activationTime_ = 0;  // game time
    float rotation_ = 0;         // degrees
    mutable bool isProjected_ = false;
    // The projected decal, four vertices for each quad; keeps its memory when the decal is activated again.
    mutable std::vector<Mesh::Vertex> projectedVertices_;
};

}  // namespace engine
