// All that one camera sees, sorted into few draw calls. Uses no graphics library.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/render/camera.h"
#include "engine/render/frustum.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/render/sky.h"
#include "engine/render/static_batch.h"
#include "engine/scene/layers.h"

namespace engine {

std::uint32_t PackColour(const Colour& colour);  // 0xaabbggrr

// The corners of a quad (a rectangle) around 0, 0, in the order in which SceneRenderer expects its vertices.
inline constexpr std::array<glm::vec2, 4> kQuadCorners{{{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};
inline constexpr std::size_t kVerticesPerQuad = kQuadCorners.size();
// Returns where a corner is in a texture that fills the quad. Texture coordinates start at the upper left.
inline glm::vec2 CornerUv(const glm::vec2& corner) { return {corner.x / 2 + 0.5f, 0.5f - corner.y / 2}; }

class DrawList {
public:
    // What the copies in a draw call have in common: a mesh, or null for quads, and how it is drawn.
    struct Drawable {
        std::shared_ptr<const Mesh> mesh;
        std::shared_ptr<const Texture> texture;
        bool isMirrored = false;  // reverses the order of the triangles' vertices
        int lod = 0;              // the level of detail: 0 has the most, 2 the least
        bool operator==(const Drawable&) const = default;

        bool HasLowDetail() const { return lod > 0 && !mesh->lowDetailIndices.empty(); }
        std::span<const std::uint32_t> Indices() const;  // the mesh's triangles at this level of detail
    };
    // What is different for each copy in a draw call. SceneRenderer passes these values to the shaders.
    struct Instance {
        // A shadow catcher shows nothing but the shadows that fall on it.
        static constexpr float kUnlit = 0, kLit = 1, kShadowCatcher = 2;

        // The matrix for vertices that are in the world's space already.
        static constexpr std::array<glm::vec4, 3> kIdentityMatrix{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};

        std::array<glm::vec4, 3> meshToWorld = kIdentityMatrix;  // row by row
        std::uint32_t colour = 0xffffffff;                       // 0xaabbggrr
        std::uint32_t highlight = 0;  // a colour that is blended over the surface by its alpha
        struct Style {                // the shader gets these values as a vector
            float shading = kLit;
            float additive = 0;           // 1 adds the colour to the background, instead of hiding it
            float depthFadeDistance = 0;  // smoke fades out within this many metres in front of a surface
            bool operator==(const Style&) const = default;
        };
        Style style;
        bool operator==(const Instance&) const = default;
    };
    struct DrawCall {
        Drawable drawable;
        std::size_t firstInstance = 0, instanceCount = 0;  // all quads of a draw call share one instance
        std::size_t firstVertex = 0, vertexCount = 0;      // a range of transparentVertices; only for quads
        bool depthOnly = false;  // whether it writes into the depth buffer, but no colours
    };

    // Copies of meshes that can be drawn in any order. Copies of the same mesh and texture are one draw call.
    // Small meshes are merged into a single one, because transforming a few vertices on the processor costs
    // less than a draw call.
    class DynamicBatch {
    public:
        void Add(const Drawable& drawable, const Instance& instance);
        void CreateDrawCalls();  // after the last Add(), fills the public members below
        void Clear();
        bool HasMergedMesh() const { return !vertices.empty(); }

        std::vector<DrawCall> drawCalls;
        std::vector<Instance> instances;
        std::vector<Mesh::Vertex> vertices;  // the merged mesh, in world space
        std::vector<std::uint32_t> indices;

    private:
        struct Key {
            const Mesh* mesh = nullptr;
            const Texture* texture = nullptr;
            bool isMirrored = false;
            int lod = 0;
            bool canJoinMergedMesh = false;  // whether the copies can become a part of the merged mesh
            bool operator==(const Key&) const = default;
        };
        struct Hash {
            std::size_t operator()(const Key& key) const;
        };
        struct VertexRange {
            std::uint32_t first = 0, count = 0;
        };
        struct InstanceGroup {  // copies of a mesh that are drawn together
            Drawable drawable;
            bool canJoinMergedMesh;
            std::size_t instanceCount = 0;
            // What each copy adds to the merged mesh; null if the group has a draw call of its own.
            std::optional<VertexRange> verticesToMerge = {};
            std::size_t nextInstance = 0;  // where the next copy's instance belongs if it isn't merged

            bool IsMerged() const { return verticesToMerge.has_value(); }
        };
        static bool CanJoinMergedMesh(const Drawable& drawable, const Instance& instance);
        std::size_t FindOrAddGroup(const Drawable& drawable, bool canJoinMergedMesh);
        static std::optional<VertexRange> FindMergeableVertices(const InstanceGroup& group);
        void AddEmptyDrawCall(InstanceGroup& group);
        void AddInstanceToDrawCall(InstanceGroup& group, const Instance& instance);
        void AppendToMergedMesh(const Drawable& drawable, const VertexRange& sourceVertices,
                                const Instance& instance);
        void AppendTransformedVertices(const Mesh& mesh, const VertexRange& sourceVertices,
                                       const Instance& instance);

        std::vector<InstanceGroup> groups_;
        std::unordered_map<Key, std::size_t, Hash> groupIndices_;
        Key lastKey_{};                   // the key that was last looked up; empty after Clear()
        std::size_t lastGroupIndex_ = 0;  // the result for lastKey_
        // In the order of Add(), each with the index of its group.
        std::vector<std::pair<std::size_t, Instance>> addedInstances_;
    };

    void Collect(const Camera& newCamera);  // replaces the content by what this camera sees now

    // ---- the result ----

    const Camera* camera = nullptr;
    StaticBatch staticBatch;
    StaticBatch::IndicesByKind staticTriangles;  // visible triangles of the static batch
    DynamicBatch opaque, shadowCasters;          // objects that aren't in the static batch
    std::vector<Rect> dynamicShadowAreas;        // where shadowCasters are in the shadow map, from 0 to 1
    std::vector<DrawCall> transparentDrawCalls;  // in the order in which they have to be drawn
    std::vector<Instance> transparentInstances;
    std::vector<Mesh::Vertex> transparentVertices;  // four for each quad
    Frustum view{glm::mat4(1)};                     // what the camera sees
    Frustum shadowFrustum{glm::mat4(1)};            // what the shadow map covers
    // The camera's position, and its axes in the world.
    glm::vec3 eye{0, 0, 0}, right{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};
    Lighting lighting;
    struct Flash {
        glm::vec3 position, colour;
        float range;
    };
    std::vector<Flash> flashes;
    const Sky* sky = nullptr;        // null if the world has no sky
    glm::vec2 shadowAreaSize{1, 1};  // metres in the world that the shadow map covers

    // Whether the camera draws the view model, which is the player's own hands and weapon, over a finished
    // world. The view model gets the light at viewerPose, the pose of the camera that has drawn the world.
    bool isViewModelPass = false;
    Pose viewerPose;

    // ---- for renderers ----

    void AddMesh(const Renderer& renderer, const std::shared_ptr<Mesh>& mesh,
                 const CachedTransform& transform, std::size_t materialIndex);
    static constexpr std::nullptr_t kTextureOfMaterial = nullptr;
    // Adds quads of four vertices each. They are sorted by the distance of `sortPosition`. For
    // `depthFadeDistance` see Instance::Style.
    void AddTransparentQuads(const Renderer& renderer, std::span<const Mesh::Vertex> worldVertices,
                             const glm::vec3& sortPosition,
                             const std::shared_ptr<Texture>& texture = kTextureOfMaterial,
                             float depthFadeDistance = 0);

private:
    struct PendingDraw {  // a draw call for transparent objects that isn't sorted yet
        const Renderer* renderer;
        int renderQueue;
        float viewDepth;
        std::size_t submissionIndex;  // keeps the order of adding for draws at the same distance
        DrawCall draw;                // refers to unsortedInstances_
    };
    struct MeshToDraw {  // what AddMesh() adds
        const Renderer& renderer;
        const Material& material;
        const std::shared_ptr<Mesh>& mesh;
        const CachedTransform& transform;
        Instance instance;
        bool isVisible, castsShadow;

        bool IsTransparent() const { return instance.style.additive > 0 || material.colour.a < 1; }
    };
    struct SmokeParticle;
    // A smoke particle is round, and divided into rings around its centre. This is the lowest opacity in each
    // ring, from the centre to the edge.
    static constexpr std::size_t kRingCount = 10;
    using RingOpacities = std::array<float, kRingCount>;
    // Returns the ring at a distance from the centre, which is 1 at the edge. Outside of the particle, the
    // result is at least kRingCount.
    static std::size_t RingAt(float radius) { return static_cast<std::size_t>(radius * kRingCount); }

    void Clear();
    void PrepareForCamera(const Camera& newCamera, LayerMask visibleLayers);
    void SetCamera(const Camera& newCamera);
    bool IsViewModelCamera() const;
    void FindStaticTriangles(LayerMask visibleLayers);
    void PrepareWorldLight(LayerMask visibleLayers);
    void FitShadowFrustum();
    void FitShadowFrustumToView(const Light& sun);
    glm::vec3 OwnFlashPosition() const;
    glm::vec3 FlashPosition(const Light& flash, LayerMask visibleLayers) const;
    void FindFlashes(LayerMask visibleLayers);
    void DimOverlappingFlashes();

    bool IsVisible(const Renderer& renderer, const Aabb& box) const;
    bool CastsVisibleShadow(const Renderer& renderer, const Aabb& box) const;
    int LodOf(const Aabb& box) const;
    Drawable DrawableOf(const MeshToDraw& meshToDraw) const;
    void AddOutline(const MeshToDraw& meshToDraw);
    void AddOpaqueMesh(const MeshToDraw& meshToDraw);
    void AddTransparentMesh(const MeshToDraw& meshToDraw);
    void AddFadingMesh(const MeshToDraw& meshToDraw, const SkinnedRenderer& character);
    void AddShadowCaster(const MeshToDraw& meshToDraw, float sinkDepth);
    void AddPendingDraw(const Renderer& renderer, const Material& material, DrawCall draw,
                        const Instance& instance, const glm::vec3& sortPosition);
    void AddShadowArea(const Renderer& renderer, const Aabb& box);

    void RemoveHiddenSmoke();
    void RemoveHiddenQuads(const std::vector<bool>& isHidden, DrawCall& draw);
    std::vector<SmokeParticle> CollectSmoke();
    void AddSmokeParticles(const DrawCall& draw, const glm::vec2& clipUnitsPerMetre,
                           std::vector<SmokeParticle>& smoke);
    std::optional<SmokeParticle> ProjectSmokeParticle(std::size_t firstQuadVertex,
                                                      const std::shared_ptr<const Texture>& texture,
                                                      const glm::vec2& clipUnitsPerMetre);
    std::vector<bool> FindHiddenSmoke(const std::vector<SmokeParticle>& nearestFirst) const;
    RingOpacities ParticleOpacities(const std::shared_ptr<const Texture>& texture, std::uint32_t colour);
    const RingOpacities& TextureOpacities(const std::shared_ptr<const Texture>& texture);
    static RingOpacities FindMinOpacityPerRing(const Texture& texture);

    void SortPendingDraws();
    void SortTransparent();
    bool HasSameMeshAndTextureAsLastDraw(const DrawCall& draw) const;
    bool CanMergeWithLastDraw(const DrawCall& quads, const Instance& instance) const;
    void AppendOrMergeMesh(const DrawCall& unsortedDraw);
    void AppendTransparentVertices(const DrawCall& quads);
    void AppendOrMergeQuads(const DrawCall& unsortedDraw);

    std::vector<PendingDraw> pendingDraws_;    // transparent draw calls, in the order of adding
    std::vector<Instance> unsortedInstances_;  // the instances that the draw calls in pendingDraws_ refer to
    // The vertices of the quads in the order of adding, while SortTransparent() copies them in the new order.
    std::vector<Mesh::Vertex> unsortedVertices_;
    // The texture for which TextureOpacities() was last called, and the result of that call.
    std::shared_ptr<const Texture> lastSmokeTexture_;
    RingOpacities lastTextureOpacities_{};
    const Renderer* lastShadowCaster_ = nullptr;
    static constexpr long kNoFrame = -1;
    long lastWorldFrame_ = kNoFrame;  // the frame in which the world was last drawn
    float zoomDistanceFactor_ = 1;  // below 1 when zoomed in, because objects then look closer than they are
};

}  // namespace engine
