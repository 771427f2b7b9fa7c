// What one camera sees, sorted so that it takes few calls to draw. Knows no graphics library.
#pragma once

#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/render/camera.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/render/sky.h"
#include "engine/render/static_batch.h"
#include "engine/render/view.h"

namespace engine {

std::uint32_t Pack(const Colour& colour);  // 0xaabbggrr

class Scenery {
public:
    // What is drawn together: copies of a mesh, or rectangles without one.
    struct Look {
        std::shared_ptr<const Mesh> mesh;
        std::shared_ptr<const Texture> texture;
        bool mirrored = false;  // its triangles run the other way
        int detail = 0;         // 1 has no fine edges, 2 is for who is far away
        bool operator==(const Look&) const = default;

        std::span<const std::uint32_t> Triangles() const;  // of the mesh, as far as they are needed
    };
    struct Instance {
        std::array<glm::vec4, 3> rows{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};  // from mesh to world
        std::uint32_t colour = 0xffffffff;                                          // 0xaabbggrr
        std::uint32_t shine = 0;  // laid over it, as opaque as it says
        float lit = 1;            // 0 keeps its own colours, 2 shows only shadows
        float adds = 0;           // 1 brightens what is behind instead of hiding it
        float soft = 0;           // metres before a surface in which it fades away, instead of being cut off
        bool operator==(const Instance&) const = default;
    };
    struct Draw {
        Look look;
        std::size_t first, count;  // instances; for rectangles corners,
        std::size_t instance = 0;  // which share this one
        bool plain = false;        // nothing but place and colour tells its copies apart
        bool unseen = false;       // leaves only its depth
    };

    // Copies that can be drawn in any order, those of one look together. A driver needs longer to begin a
    // draw than we do to bring some corners into the world, so what is small becomes one mesh.
    class Crowd {
    public:
        void Add(const Look& look, const Instance& instance);
        void Sort();
        void Clear();

        std::vector<Draw> draws;
        std::vector<Instance> instances;
        std::vector<Mesh::Corner> corners;  // of what is small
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
        Corners CornersOf(const Draw& draw) const;
        void Place(const Look& look, const Corners& from, const Instance& instance);

        std::unordered_map<Key, std::size_t, Hash> places_;  // in `draws`
        std::vector<std::pair<std::size_t, Instance>> waiting_;
        Key last_{};
        std::size_t lastPlace_ = 0;
    };

    void Gather(const Camera& from);

    // ---- what was found ----

    const Camera* camera = nullptr;
    StaticBatch staticBatch;
    StaticBatch::Triangles still;  // of the static batch
    Crowd solid, casting;        // that doesn't belong to it
    std::vector<Rect> shaded;    // the parts of the sun's picture where those cast shadows
    std::vector<Draw> sheer;     // in this order; their instances and corners:
    std::vector<Instance> instances;
    std::vector<Mesh::Corner> corners;  // four for each rectangle, around it
    View view{glm::mat4(1)}, sunView{glm::mat4(1)};
    glm::vec3 eye{0, 0, 0}, right{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};
    Lighting lighting;
    struct Flash {
        glm::vec3 place, colour;
        float range;
    };
    std::vector<Flash> flashes;  // that burn at this moment
    const Sky* sky = nullptr;
    glm::vec2 sunSize{1, 1};  // of what sunView covers, in metres

    // What is seen over a world that was drawn before belongs into the hand of whoever sees that: the light
    // is that of his place, and turns with him.
    bool held = false;
    Pose holder;

    // ---- for renderers ----

    void Add(const Renderer& from, const std::shared_ptr<Mesh>& mesh, const Placement& placement,
             std::size_t material);
    // Rectangles that are see-through, around `middle`. Without a texture they have that of the material.
    // `soft`: see Instance.
    void Add(const Renderer& from, std::span<const Mesh::Corner> corners, const glm::vec3& middle,
             const std::shared_ptr<Texture>& texture = nullptr, float soft = 0);

private:
    struct Waiting {
        const Renderer* from;
        int queue;
        float distance;
        std::size_t place;  // so that equals keep their order
        Draw draw;
    };
    void FindSun();
    void FindFlashes(std::uint32_t layers);
    void Shade(const Renderer& from, const Box& box);
    void ThinSmoke();
    using Rings = std::array<float, 10>;
    const Rings& RingsOf(const std::shared_ptr<const Texture>& puff);
    void SortSheer();

    std::vector<Waiting> waiting_;
    std::vector<Instance> waitingInstances_;
    std::vector<Mesh::Corner> waitingCorners_;
    std::shared_ptr<const Texture> lastPuff_;
    Rings rings_{};  // of that one
    const Renderer* lastShading_ = nullptr;
    long worldFrame_ = -1;  // when the world was last seen
    float lens_ = 1;        // how much farther away things look than they are; less through a scope
};

}  // namespace engine
