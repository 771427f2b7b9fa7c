// What makes an object visible in the world: a surface with its materials.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/assets/material.h"
#include "engine/assets/mesh.h"
#include "engine/scene/component.h"

namespace engine {

class Renderer : public Component {
public:
    enum class Shadows : int { Off, On, Only };  // Only: casts one, but isn't drawn itself

    std::vector<std::shared_ptr<Material>> materials;  // shared with whoever else has them
    Shadows shadows = Shadows::On;
    std::string sortingLayer;
    int sortingOrder = 0;  // a higher one is drawn later
    HAS_FIELDS(Renderer)

    // This renderer's own copy, made at the first call: changes show nowhere else. None past the end.
    std::shared_ptr<Material> OwnMaterial(std::size_t index = 0);

    // Whether it is running and some camera that shows its layer has it in view, walls not counted. Holds
    // without drawing too.
    bool Visible() const;

    virtual Box Bounds() const = 0;  // in the world

private:
    std::vector<std::shared_ptr<Material>> own_;
};

class MeshRenderer : public Renderer {
public:
    std::shared_ptr<Mesh> mesh;
    HAS_FIELDS(MeshRenderer)

    Box Bounds() const override;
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

    Box Bounds() const override;
};

}  // namespace engine
