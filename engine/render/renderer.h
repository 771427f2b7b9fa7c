// Components that make an object visible in the world. Particles, trails and decals have files of their own.
#pragma once

#include <array>
#include <glm/vec4.hpp>
#include <memory>
#include <string>
#include <vector>

#include "engine/assets/material.h"
#include "engine/assets/mesh.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"

namespace engine {

class DrawList;

inline bool ContainsLayer(LayerMask layers, int layer) { return layers >> layer & 1; }

// The matrix and the bounding box of a mesh in the world. Update() only calculates them again if the object
// has moved or the mesh has changed.
class CachedTransform {
public:
    void Update(const SceneObject& object, const Mesh& mesh);

    std::array<glm::vec4, 3> meshToWorld;  // the matrix from the mesh to the world, row by row
    Aabb worldBounds;                      // the bounding box in the world
    bool isMirrored = false;  // whether a negative scale reverses the order of the triangles' vertices

private:
    struct Source {  // all that the matrix and the bounding box depend on
        const SceneObject* object = nullptr;
        unsigned transformVersion = 0;
        const Mesh* mesh = nullptr;
        unsigned meshRevision = 0;
        bool operator==(const Source&) const = default;
    };
    Source source_;  // at the last update
};

class Renderer : public Component {
public:
    enum class Shadows : int { Off, On, Only };  // Only: casts a shadow, but isn't drawn itself

    std::vector<std::shared_ptr<Material>> materials;  // other renderers may share them
    Shadows shadows = Shadows::On;
    std::string sortingLayer;  // transparent objects are drawn in the alphabetical order of these names
    int sortingOrder = 0;  // in one sorting layer, transparent objects with a higher order are drawn later
    HAS_FIELDS(Renderer)

    // Returns a material that can be changed without affecting other renderers. The first call replaces the
    // shared material by a copy. The result is null if there is no material with this index.
    std::shared_ptr<Material> MakeMaterialUnique(std::size_t index = 0);

    // Whether the renderer is running and inside the view of a camera that shows its layer, even if walls
    // hide the renderer. Also works without a window.
    bool IsVisible() const;

    virtual Aabb Bounds() const = 0;  // the bounding box in the world

protected:
    friend class DrawList;
    // Adds all that this renderer shows to the list of what a camera sees.
    virtual void AddTo(DrawList& drawList) const = 0;
    void OnActivated() override;
    void OnDeactivated() override;

private:
    std::vector<std::shared_ptr<Material>> ownCopies_;  // the copies that MakeMaterialUnique() has made
};

// Shows a mesh with the first material. Each further material that has the shader "outline" adds an outline.
class MeshRenderer : public Renderer {
public:
    std::shared_ptr<Mesh> mesh;
    HAS_FIELDS(MeshRenderer)

    Aabb Bounds() const override;

    mutable bool isInStaticBatch = false;  // whether StaticBatch draws the mesh

private:
    void OnActivated() override;
    void OnDeactivated() override;
    void AddTo(DrawList& drawList) const override;

    mutable CachedTransform transform_;
};

// Shows a character or another object whose parts follow bones. Each part is a rigid mesh.
class SkinnedRenderer : public Renderer {
public:
    struct Part {
        std::shared_ptr<Mesh> mesh;  // in the bone's space
        Ref<SceneObject> bone;       // if null, the part follows the renderer's own object
        int material = 0;
        HAS_FIELDS(Part)
    };
    std::vector<Part> parts;
    HAS_FIELDS(SkinnedRenderer)

    Aabb Bounds() const override;

private:
    void AddTo(DrawList& drawList) const override;
    void UpdateTransforms() const;

    mutable std::vector<CachedTransform> transforms_;  // for each part
};

// Shows a texture as a rectangle in the world, with its centre at the object's position. The rectangle faces
// a camera that looks in the direction of the object's z axis. From behind, the texture is mirrored.
class SpriteRenderer : public Renderer {
public:
    std::shared_ptr<Texture> texture;
    Colour colour;
    float pixelsPerUnit = 100;  // pixels of the texture in a metre
    HAS_FIELDS(SpriteRenderer)

    SpriteRenderer() { shadows = Shadows::Off; }
    Aabb Bounds() const override;

private:
    void AddTo(DrawList& drawList) const override;
    glm::vec2 HalfSize() const;  // in metres, without the object's scale
};

}  // namespace engine
