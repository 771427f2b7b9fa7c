// Draws what cameras see.
#pragma once

#include <array>
#include <map>

#include "engine/render/draw_list.h"
#include "engine/render/gpu_resources.h"

namespace engine {

class Painter {
public:
    explicit Painter(GpuResources& card);
    void Draw(const DrawList& scenery, const RenderTarget& target);
    // Makes one of the programs ready that are needed for worlds, and for figures among widgets. Answers
    // whether there is such a step.
    bool WarmUpShader(std::size_t step, const RenderTarget& world, const RenderTarget& amongWidgets);
    // The whole picture into a larger or equal one, its edges smoothed if asked for.
    void PostProcess(const RenderTarget& from, const RenderTarget& to, bool smooth);

private:
    // What a program can do beyond the plainest, see shaders.h.
    enum ShaderFlag : unsigned {
        OfStaticBatch = 1,
        Ground = 2,
        Textured = 4,
        Shadows = 8,
        Soft = 16,
        FirstPerson = 32,
        Smooth = 64,
        ColourGrading = 128,
        SunDisc = 256,
        Line = 512,
        Scaled = 1024,
        UniformLight = 2048
    };
    struct ShadowMap {
        GLuint frame = 0, picture = 0;
        glm::ivec2 size{0, 0};                  // in pixels
        bool Resize(const glm::ivec2& pixels);  // answers whether it is a new one
    };

    GLuint Program(const char* vertices, const char* pixels, unsigned skills);
    void BindLight();
    void ResetState();
    GLuint UseSurfaceProgram(unsigned skills);  // of those for surfaces, with the light of this scenery
    void SetLight(GLuint program);
    void CreateSurfaceVertexArray();
    void ResizeStaticShadowMap();
    void DrawShadows();
    void RestoreStaticShadows();
    void DrawStaticShadows(const Rect& part);
    unsigned ShadowFlags() const;
    void DrawTransparent(const RenderTarget& target);
    void DrawStaticBatch();
    void CreateStaticBatchBuffers();
    void UploadStaticBatch(const std::vector<StaticBatch::Vertex>& corners,
                           const StaticBatch::LightMap& light);
    void DrawSky(const glm::vec2& reach);
    void DrawFlashes();
    void CopyDepthBuffer(const RenderTarget& target);
    void Draw(const DrawList::DrawCall& draw, std::size_t firstInstance);
    void DrawDynamicBatch(const DrawList::DynamicBatch& crowd);
    void SetInstanceAttributes(std::size_t first);

    GpuResources& card_;
    const DrawList* scenery_ = nullptr;  // what is being drawn
    glm::ivec2 pixels_{1, 1};            // of the picture
    std::shared_ptr<Texture> white_;
    std::map<std::pair<const char*, unsigned>, GLuint> programs_;
    std::vector<GLuint> lit_;              // those that know the light of this scenery
    std::shared_ptr<Mesh> emptyTriangle_;  // one triangle that shows nothing
    GLuint instances_ = 0;
    GLuint surfaceVertexArray_ = 0;                               // the layout of whatever is not still
    GLuint corners_ = 0, smallCorners_ = 0, smallTriangles_ = 0;  // what changes in every frame
    GLuint empty_ = 0;                                            // a layout without attributes

    // The sun's pictures: of what stands still, and with what moves on top.
    ShadowMap staticShadowMap_, shadowMap_;
    unsigned standingFor_ = 0;         // the static batch's changes when it was drawn
    std::size_t standingChanges_ = 0;  // since then
    std::vector<Rect> shaded_;         // by what moved in the last frame

    GLuint staticBatch_ = 0, staticBatchCorners_ = 0, staticBatchTriangles_ = 0, groundLight_ = 0;
    unsigned staticBatchChanges_ = 0;

    GLuint depthFramebuffer_ = 0, depthTexture_ = 0;  // how far away the solid things are
    glm::ivec2 behindSize_{0, 0};
    bool hasDepths_ = true;
    GLuint repeating_ = 0;  // how textures of surfaces are read
};

}  // namespace engine
