// Draws what cameras see with OpenGL. The implementation has three files: scene_renderer.cpp draws a frame,
// scene_renderer_shadows.cpp the shadow map, and scene_renderer_shaders.cpp compiles shaders and sets their
// uniforms.
#pragma once

#include <array>
#include <map>

#include "engine/render/draw_list.h"
#include "engine/render/gpu_resources.h"
#include "engine/render/texture_size.h"

namespace engine {

inline glm::vec3 ToVector(const Colour& colour) { return {colour.r, colour.g, colour.b}; }

class SceneRenderer {
public:
    explicit SceneRenderer(GpuResources& resources);
    void Draw(const DrawList& drawList, const RenderTarget& target);

    // Compiles one of the shaders that are needed for worlds, and for characters that are shown in menus.
    // Call it with a `pipelineIndex` of 0, 1, 2 and so on until it returns false: then all shaders are
    // compiled.
    bool WarmUpPipeline(std::size_t pipelineIndex, const RenderTarget& worldTarget,
                        const RenderTarget& menuTarget);

    // Copies an image into a target of the same size or a larger one, with colour grading if the settings ask
    // for it.
    void PostProcess(const RenderTarget& source, const RenderTarget& target, bool appliesAntiAliasing);

private:
    enum ShaderFlag : unsigned {  // selects a variant of a shader, see shaders.h
        NoFlags = 0,
        InStaticBatch = 1,
        GroundShader = 2,  // for the ground, whose light is in a light map
        Textured = 4,
        Shadows = 8,
        SoftShadows = 16,
        ViewModel = 32,
        AntiAliasing = 64,
        ColourGrading = 128,
        SunDisc = 256,
        GroundLinesShader = 512,  // for lines painted on the ground
        ScaledImage = 1024,
        ConstantGroundLight = 2048  // all ground has the same light, so that no light map is read
    };
    enum TextureUnit : GLuint { SurfaceUnit, ShadowMapUnit, DepthUnit, LightMapUnit };
    struct ShadowMap {
        GLuint framebuffer = 0, texture = 0;
        glm::ivec2 size{0, 0};
        bool Resize(const glm::ivec2& newSize);  // returns whether it is a new, empty map
    };
    struct Pipeline;

    // ---- scene_renderer.cpp ----

    void BeginDraw(const DrawList& drawList, const RenderTarget& target);
    void UploadTransparentVertices();
    void UploadStaticBatchIfChanged();
    void UploadInstances(std::span<const DrawList::Instance> opaque,
                         std::span<const DrawList::Instance> shadowCasters = {},
                         std::span<const DrawList::Instance> transparent = {});
    static void SetEmptyScissor();
    void BeginView(const RenderTarget& target);
    void WaitForShadowMap();
    void ClearView();
    static void SetOpaqueState();
    void ResetState();

    void DrawDynamicOpaqueObjects();
    void DrawEnvironment(const RenderTarget& target);
    void DrawStaticBatch();
    std::array<unsigned, StaticBatch::kSurfaceKindCount> StaticBatchShaderFlags() const;
    glm::vec2 HalfViewSizeAtOneMetre() const;
    glm::vec3 SunDirectionInViewSpace() const;
    void SetSkyGridUniforms(GLuint program, const glm::vec3& centreToRightEdge,
                            const glm::vec3& centreToUpperEdge, const glm::ivec2& gridSize) const;
    void DrawSky();
    GLuint UseSkyProgram(bool showsSun);
    void DrawSkyRows(int firstRow, const glm::ivec2& gridSize) const;
    int CountHazeRows(const glm::vec3& centreToRightEdge, const glm::vec3& centreToUpperEdge,
                      int rowCount) const;
    bool IsRowBoundaryHaze(const glm::vec3& middle, const glm::vec3& centreToRightEdge) const;
    void DrawFlashLights(const RenderTarget& target);
    static void SetFlashBlending();
    static void ResetFlashBlending();
    void DrawTransparentObjects(const RenderTarget& target);
    static void SetStateForBlending();
    static void SetStateForFadingDepth();
    static bool CanReadDepth(const RenderTarget& target);
    void CopyDepthBuffer(const RenderTarget& target);
    void PrepareDepthTexture(const glm::ivec2& size);
    void ResizeDepthTexture(const glm::ivec2& size);
    static unsigned PostProcessFlags(bool isScaled, bool appliesAntiAliasing);

    // The instance buffer starts with an identity instance, which changes nothing, for DrawMergedMesh(). The
    // instances of opaque objects, of shadow casters and of transparent objects follow.
    static constexpr std::size_t kIdentityInstanceIndex = 0, kFirstOpaqueInstance = 1;
    std::size_t FirstShadowCasterInstance() const {
        return kFirstOpaqueInstance + drawList_->opaque.instances.size();
    }
    std::size_t FirstTransparentInstance() const {
        return FirstShadowCasterInstance() + drawList_->shadowCasters.instances.size();
    }

    // How the vertices of a mesh's triangles are ordered, seen from the front.
    static constexpr GLenum kMeshWinding = GL_CW;

    void DrawMesh(const DrawList::Drawable& drawable, std::size_t firstInstance, std::size_t instanceCount);
    void DrawQuads(const DrawList::DrawCall& draw, std::size_t instance);
    void DrawMergedMesh(const DrawList::DynamicBatch& batch);
    void PointAttributesAtInstance(std::size_t firstInstance);
    void CreateDynamicVertexArrayOnce();
    void WarmUpDynamicVertexArray();
    void CreateStaticBatchBuffersOnce();
    void UploadStaticBatch(const std::vector<StaticBatch::Vertex>& vertices,
                           const StaticBatch::LightMap& lightMap);

    // ---- scene_renderer_shadows.cpp ----

    unsigned ShadowFlags() const;
    bool UsesShadowMap() const { return ShadowFlags() & Shadows; }
    void DrawShadowMap();
    static void EnableDepthBias();
    static void DisableDepthBias();
    void ProtectShadowMapBorder();
    void DrawDynamicShadows();
    void DrawDynamicShadowCasters();
    void CreateShadowMapOnce(const glm::ivec2& size);
    void ResizeShadowMap();
    void ResizeStaticShadowMap();
    void ClearShadowMap();
    void RedrawInStaticShadowMap(const std::vector<Rect>& uvAreas);
    void RedrawStaticShadowArea(const Rect& uvArea);
    void DrawStaticShadowCasters(const Rect& uvArea);
    bool MustRedrawAllStaticShadows() const;
    std::vector<Rect> ChangedStaticShadowAreas() const;
    void RestoreStaticShadows();
    void RestoreWholeShadowMap();
    void RestoreChangedShadowAreas();
    static void DrawAreasInBatches(GLuint program, const std::vector<Rect>& uvAreas);
    void RestoreStaticShadows(const std::vector<Rect>& uvAreas);
    void BindStaticShadowMap();

    // ---- scene_renderer_shaders.cpp ----

    static std::string ShaderDefines(unsigned flags);
    GLuint FindOrCompileShader(const char* vertexShader, const char* fragmentShader, unsigned flags);
    static void SetTextureUnits(GLuint program);
    GLuint UseSurfaceProgram(unsigned flags);
    void BindLightTextures();
    void SetCameraUniforms(GLuint program);
    void SetPerViewUniforms(GLuint program);
    void SetShadowUniforms(GLuint program);
    void SetHazeUniforms(GLuint program);
    void SetGroundUniforms(GLuint program);
    void SetRimLightUniform(GLuint program);
    void SetSunlightUniforms(GLuint program);
    void SetLocalLightUniforms(GLuint program);
    glm::quat LightRotation() const;
    glm::vec3 LightOnPlayer() const;
    void SetPointLightUniforms(GLuint program);
    void CreateRenderTexturesOnce(const RenderTarget& worldTarget);
    void WarmUp(const Pipeline& pipeline, const RenderTarget& worldTarget, const RenderTarget& menuTarget);
    void BindWarmUpTarget(const Pipeline& pipeline, const RenderTarget& worldTarget,
                          const RenderTarget& menuTarget);
    void SetWarmUpState(const Pipeline& pipeline);
    void SetWarmUpTexturesAndUniforms(const Pipeline& pipeline, GLuint program);
    void DrawInstancedWarmUpTriangle();
    void DrawStaticBatchWarmUpTriangle();
    void DrawWarmUpTriangleWithoutVertexBuffer();
    void DrawWarmUpTriangle(const Pipeline& pipeline);

    GpuResources& resources_;
    const DrawList* drawList_ = nullptr;           // the draw list of the current Draw()
    glm::ivec2 viewportSize_{1, 1};                // pixels
    std::shared_ptr<const Texture> whiteTexture_;  // for transparent objects without a texture
    std::shared_ptr<Mesh> invisibleMesh_;          // a single triangle without an area
    // Compiled shader variants by vertex shader and flags. Each vertex shader has only one fragment shader.
    std::map<std::pair<const char*, unsigned>, GLuint> programs_;
    std::vector<GLuint> programsWithUniforms_;  // programs whose uniforms are set for this draw list

    // For all objects that aren't in the static batch.
    GLuint dynamicVertexArray_ = 0, instanceBuffer_ = 0, transparentVertexBuffer_ = 0;
    GLuint mergedVertexBuffer_ = 0, mergedIndexBuffer_ = 0;
    GLuint emptyVertexArray_ = 0;  // for shaders that calculate their vertices from the vertex number
    GLuint repeatingSampler_ = 0;  // repeats textures of surfaces beyond their edges

    GLuint staticVertexArray_ = 0, staticVertexBuffer_ = 0, staticIndexBuffer_ = 0;
    GLuint lightMapTexture_ = 0;
    unsigned uploadedBatchVersion_ = 0;  // the Version() of the static batch that was uploaded last

    // staticShadowMap_ only contains the shadows of the static batch. In each frame, these are copied into
    // shadowMap_, and the shadows of moving objects are added.
    ShadowMap staticShadowMap_, shadowMap_;
    // The Version() of the static batch whose shadows staticShadowMap_ contains; 0 if it contains none.
    unsigned staticShadowsVersion_ = 0;
    // How many of the static batch's ShadowChanges() have been drawn into staticShadowMap_.
    std::size_t appliedShadowChangeCount_ = 0;
    std::vector<Rect> lastDynamicShadowAreas_;  // dynamicShadowAreas of the last frame

    GLuint depthFramebuffer_ = 0, depthTexture_ = 0;  // a copy of the depth of all opaque objects
    glm::ivec2 depthTextureSize_{0, 0};
    bool canReadDepth_ = true;  // whether shaders get depthTexture_, see CanReadDepth()
};

}  // namespace engine
