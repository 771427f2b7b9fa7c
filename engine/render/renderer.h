// What makes an object visible in the world: a surface with its materials. See also particles.h, trail.h.
#pragma once

#include <array>
#include <glm/vec4.hpp>
#include <memory>
#include <string>
#include <vector>

#include "engine/assets/material.h"
#include "engine/assets/mesh.h"
#include "engine/scene/component.h"

namespace engine {

class DrawList;

// Where a mesh stands, worked out again only when something has moved.
class CachedTransform {
public:
    void Update(const SceneObject& object, const Mesh& mesh);

    std::array<glm::vec4, 3> rows;  // from the mesh to the world
    Aabb box;
    bool mirrored = false;

private:
    const SceneObject* object_ = nullptr;
    const Mesh* mesh_ = nullptr;
    unsigned moves_ = 0, changes_ = 0;
};

class Renderer : public Component {
public:
    enum class Shadows : int { Off, On, Only };  // Only: casts one, but isn't drawn itself

    std::vector<std::shared_ptr<Material>> materials;  // shared with whoever else has them
    Shadows shadows = Shadows::On;
    std::string sortingLayer;  // of what is see-through: those without a name come first
    int sortingOrder = 0;      // a higher one is drawn later
    HAS_FIELDS(Renderer)

    // This renderer's own copy, made at the first call: changes show nowhere else. None past the end.
    std::shared_ptr<Material> OwnMaterial(std::size_t index = 0);

    // Whether it is running and some camera that shows its layer has it in view, walls not counted. Holds
    // without drawing too.
    bool IsVisible() const;

    virtual Aabb Bounds() const = 0;  // in the world

protected:
    friend class DrawList;
    virtual void AddDrawCalls(DrawList& scenery) const = 0;  // adds what there is to draw
    void OnActivated() override;
    void OnDeactivated() override;

private:
    std::vector<std::shared_ptr<Material>> own_;
};

// One mesh, drawn with the first material; others may put an outline around it.
class MeshRenderer : public Renderer {
public:
    std::shared_ptr<Mesh> mesh;
    HAS_FIELDS(MeshRenderer)

    Aabb Bounds() const override;

    mutable bool inStaticBatch = false;  // which draws it, see there

private:
    void OnActivated() override;
    void OnDeactivated() override;
    void AddDrawCalls(DrawList& scenery) const override;

    mutable CachedTransform placement_;
};

// A surface whose parts follow the bones of a figure.
class SkinnedRenderer : public Renderer {
public:
    struct Part {
        std::shared_ptr<Mesh> mesh;  // around the bone's own origin
        Ref<SceneObject> bone;       // none: this object
        int material = 0;
        HAS_FIELDS(Part)
    };
    std::vector<Part> parts;
    HAS_FIELDS(SkinnedRenderer)

    Aabb Bounds() const override;

private:
    void AddDrawCalls(DrawList& scenery) const override;
    void UpdateTransforms() const;

    mutable std::vector<CachedTransform> placements_;
};

// A picture that stands in the world, its middle at the object, facing against the object's z.
class SpriteRenderer : public Renderer {
public:
    std::shared_ptr<Texture> texture;
    Colour colour;
    float pixelsPerUnit = 100;
    HAS_FIELDS(SpriteRenderer)

    SpriteRenderer() { shadows = Shadows::Off; }
    Aabb Bounds() const override;

private:
    void AddDrawCalls(DrawList& scenery) const override;
};

}  // namespace engine
