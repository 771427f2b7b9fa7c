// What one camera sees, sorted so that it takes few calls to draw. Knows no graphics library.
#pragma once

#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/render/camera.h"
#include "engine/render/frustum.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/render/sky.h"
#include "engine/render/static_batch.h"

namespace engine {

std::uint32_t PackColour(const Colour& colour);  // 0xaabbggrr

class DrawList {
public:
    // What is drawn together: copies of a mesh, or rectangles without one.
    struct Drawable {
        std::shared_ptr<const Mesh> mesh;
        std::shared_ptr<const Texture> texture;
        bool mirrored = false;  // its triangles run the other way
        int lod = 0;            // 1 has no fine edges, 2 is for who is far away
        bool operator==(const Drawable&) const = default;

        std::span<const std::uint32_t> Triangles() const;  // of the mesh, as far as they are needed
    };
    struct Instance {
        std::array<glm::vec4, 3> rows{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};  // from mesh to world
        std::uint32_t colour = 0xffffffff;                                          // 0xaabbggrr
        std::uint32_t highlight = 0;  // laid over it, as opaque as it says
        float lit = 1;            // 0 keeps its own colours, 2 shows only shadows
        float additive = 0;       // 1 brightens what is behind instead of hiding it
        float softDistance = 0;   // metres before a surface in which it fades away, instead of being cut off
        bool operator==(const Instance&) const = default;
    };
    struct DrawCall {
        Drawable drawable;
        std::size_t first, count;  // instances; for rectangles corners,
        std::size_t instance = 0;  // which share this one
        bool plain = false;        // nothing but place and colour tells its copies apart
        bool depthOnly = false;    // leaves only its depth
    };

    // Copies that can be drawn in any order, those of one look together. A driver needs longer to begin a
    // draw than we do to bring some corners into the world, so what is small becomes one mesh.
    class DynamicBatch {
    public:
        void Add(const Drawable& look, const Instance& instance);
        void Build();
        void Clear();

        std::vector<DrawCall> draws;
        std::vector<Instance> instances;
        std::vector<Mesh::Vertex> vertices;  // of what is small
        std::vector<std::uint32_t> triangles;

    private:
        struct Key {
            const Mesh* mesh;
            const Texture* texture;
            bool mirrored;
            int detail;
            bool plain;
            bool operator==(const Key&) const = default;
        };
        struct Hash {
            std::size_t operator()(const Key& key) const;
        };
        struct Corners {  // those of a small one's mesh that its triangles need, and none of others
            std::uint32_t first = 0, count = 0;
        };
        Corners CornersOf(const DrawCall& draw) const;
        void Place(const Drawable& look, const Corners& from, const Instance& instance);

        std::unordered_map<Key, std::size_t, Hash> places_;  // in `draws`
        std::vector<std::pair<std::size_t, Instance>> waiting_;
        Key last_{};
        std::size_t lastPlace_ = 0;
    };

    void Collect(const Camera& from);

    // ---- what was found ----

    const Camera* camera = nullptr;
    StaticBatch staticBatch;
    StaticBatch::Triangles staticTriangles;  // of the static batch
    DynamicBatch opaque, shadowCasters;      // that doesn't belong to it
    std::vector<Rect> shadowAreas;           // the parts of the sun's picture where those cast shadows
    std::vector<DrawCall> transparent;       // in this order; their instances and corners:
    std::vector<Instance> transparentInstances;
    std::vector<Mesh::Vertex> transparentVertices;  // four for each rectangle, around it
    Frustum view{glm::mat4(1)}, shadowFrustum{glm::mat4(1)};
    glm::vec3 eye{0, 0, 0}, right{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};
    Lighting lighting;
    struct Flash {
        glm::vec3 place, colour;
        float range;
    };
    std::vector<Flash> flashes;  // that burn at this moment
    const Sky* sky = nullptr;
    glm::vec2 shadowAreaSize{1, 1};  // of what shadowFrustum covers, in metres

    // What is seen over a world that was drawn before belongs into the hand of whoever sees that: the light
    // is that of his place, and turns with him.
    bool isFirstPerson = false;
    Pose viewerPose;

    // ---- for renderers ----

    void Add(const Renderer& from, const std::shared_ptr<Mesh>& mesh, const CachedTransform& placement,
             std::size_t material);
    // Rectangles that are see-through, around `middle`. Without a texture they have that of the material.
    // `soft`: see Instance::softDistance.
    void Add(const Renderer& from, std::span<const Mesh::Vertex> corners, const glm::vec3& middle,
             const std::shared_ptr<Texture>& texture = nullptr, float soft = 0);

private:
    struct PendingDraw {
        const Renderer* from;
        int queue;
        float distance;
        std::size_t place;  // so that equals keep their order
        DrawCall draw;
    };
    void FitShadowFrustum();
    void FindFlashes(std::uint32_t layers);
    void AddShadowArea(const Renderer& from, const Aabb& box);
    void CullHiddenSmoke();
    using Rings = std::array<float, 10>;
    const Rings& RingsOf(const std::shared_ptr<const Texture>& puff);
    void SortTransparent();

    std::vector<PendingDraw> waiting_;
    std::vector<Instance> waitingInstances_;
    std::vector<Mesh::Vertex> waitingCorners_;
    std::shared_ptr<const Texture> lastPuff_;
    Rings rings_{};  // of that one
    const Renderer* lastShading_ = nullptr;
    long worldFrame_ = -1;  // when the world was last seen
    float lens_ = 1;        // how much farther away things look than they are; less through a scope
};

}  // namespace engine
