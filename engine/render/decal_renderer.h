// A decal: a picture that lies on whatever surfaces are there, round corners and on ribs, as paint does, like
// a bullet's hole. It looks along the object's z, away from the surface, and moves on with nobody.
#pragma once

#include "engine/render/renderer.h"
#include "engine/scene/transform.h"

namespace engine {

class DecalRenderer : public Renderer {
public:
    float width = 0.1f;               // metres, as `depth`; the object's scale multiplies both
    float depth = 0.1f;               // surfaces lie so far before or behind it at most
    float life = 3;                   // seconds since it was switched on; in the last of them it fades
    glm::vec2 angle{0, 0};            // degrees; it gets one between these
    std::vector<std::string> layers;  // whose surfaces it lies on; none is all
    Colour colour{1, 1, 1, 1};
    HAS_FIELDS(DecalRenderer)

    DecalRenderer() { shadows = Shadows::Off; }
    Aabb Bounds() const override;

private:
    void OnActivated() override;
    void AddDrawCalls(DrawList& scenery) const override;
    void Project() const;
    void ProjectOnto(const MeshRenderer& renderer, const Pose& place, const glm::vec3& half) const;

    double since_ = 0;
    float rotation_ = 0;
    mutable bool isProjected_ = false;
    mutable std::vector<Mesh::Vertex> corners_;
};

}  // namespace engine
