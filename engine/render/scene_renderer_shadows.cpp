// The shadow map: the depth of all that the sun sees.
#include <algorithm>

#include "engine/render/quality.h"
#include "engine/render/scene_renderer.h"
#include "engine/render/shaders.h"

namespace engine {

namespace {

// Returns the size of a shadow map in pixels that covers an area, given in metres. A metre has the same
// number of pixels in both directions, and the map has as many pixels as a square one with the size in the
// settings.
glm::ivec2 ShadowMapSize(const glm::vec2& areaSize) {
    const float stretch = std::sqrt(areaSize.x / areaSize.y);
    const glm::vec2 exactSize = glm::vec2(stretch, 1 / stretch) * float(Quality::Instance().shadowMapSize);
    return glm::round(exactSize);
}

struct PixelRect {
    glm::ivec2 begin, end;
};

// Returns the pixels of a shadow map that an area touches, and one more on each side, so that no rest of an
// old shadow stays at its edge. The coordinates of the area are from 0 to 1.
PixelRect PixelsAround(const Rect& uvArea, const glm::vec2& mapSize) {
    return {glm::clamp(glm::floor(uvArea.min * mapSize) - 1.0f, glm::vec2(0), mapSize),
            glm::clamp(glm::ceil(uvArea.max * mapSize) + 1.0f, glm::vec2(0), mapSize)};
}

}  // namespace

// Returns the flags for the variant of the surface shader that draws the current kind of shadows.
unsigned SceneRenderer::ShadowFlags() const {
    if (drawList_->isViewModelPass) return ViewModel;
    const Light* const sun = drawList_->lighting.sunLight;
    if (!sun || sun->shadows == Light::Shadows::None) return 0;
    const bool isSoft = sun->shadows == Light::Shadows::Soft && Quality::Instance().softShadowsAndSmoke;
    return isSoft ? Shadows | SoftShadows : Shadows;
}

// Creates the map again if its size changes. Returns whether the map is new. The content of a new map is
// undefined, so all of it has to be cleared or drawn before it is read.
bool SceneRenderer::ShadowMap::Resize(const glm::ivec2& newSize) {
    if (size == newSize) return false;
    size = newSize;
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteTextures(1, &texture);
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, size.x, size.y, 0, GL_DEPTH_COMPONENT,
                 GL_UNSIGNED_SHORT, nullptr);
    SetTextureFilter(GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    framebuffer = CreateDepthFramebuffer(texture);
    return true;
}

// Creates the shadow map for warming up shaders. DrawShadowMap() gives the map its real size later. Neither
// size is a power of two, because some drivers would compile shaders again for such a size.
void SceneRenderer::CreateShadowMapOnce(const glm::ivec2& size) {
    if (!shadowMap_.framebuffer) shadowMap_.Resize(AvoidPowersOfTwo(size));
}

// Gives the shadow map the size for the current settings, and lets OpenGL draw into all of it.
void SceneRenderer::ResizeShadowMap() {
    // Some drivers compile shaders again for textures whose size is a power of two.
    shadowMap_.Resize(AvoidPowersOfTwo(ShadowMapSize(drawList_->shadowAreaSize)));
    glViewport(0, 0, shadowMap_.size.x, shadowMap_.size.y);
}

// Draws the shadow map, which has the depth of all that the sun sees. The shadows of static objects are
// copied from a map of their own, so that only moving objects are drawn in each frame.
void SceneRenderer::DrawShadowMap() {
    if (!UsesShadowMap()) return;
    ResizeShadowMap();
    if (drawList_->staticBatch.IsEmpty())
        ClearShadowMap();
    else
        RestoreStaticShadows();
    DrawDynamicShadows();
    lastDynamicShadowAreas_ = drawList_->dynamicShadowAreas;  // the next frame removes these shadows
}

// Moves all that is drawn away from the sun, so that surfaces don't cast shadows on themselves.
void SceneRenderer::EnableDepthBias() {
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(1.5f, 2);
}

void SceneRenderer::DisableDepthBias() { glDisable(GL_POLYGON_OFFSET_FILL); }

// Keeps the outermost pixels of the shadow map empty. Surfaces outside the map read these pixels, and mustn't
// be in a shadow.
void SceneRenderer::ProtectShadowMapBorder() {
    glEnable(GL_SCISSOR_TEST);
    glScissor(1, 1, shadowMap_.size.x - 2, shadowMap_.size.y - 2);
}

// Draws the depth of all shadow casters that aren't in the static batch into the shadow map, which has to be
// bound.
void SceneRenderer::DrawDynamicShadows() {
    EnableDepthBias();
    ProtectShadowMapBorder();
    const GLuint program = FindOrCompileShader(kDepthVertexShader, kDepthFragmentShader, NoFlags);
    glUseProgram(program);
    SetUniform(program, "worldToClip", drawList_->shadowFrustum.ToClip());
    DrawDynamicShadowCasters();
    glDisable(GL_SCISSOR_TEST);
    DisableDepthBias();
}

// Draws the small shadow casters, which are merged into a single mesh, and then all others.
void SceneRenderer::DrawDynamicShadowCasters() {
    DrawMergedMesh(drawList_->shadowCasters);
    for (const auto& draw : drawList_->shadowCasters.drawCalls)
        DrawMesh(draw.drawable, FirstShadowCasterInstance() + draw.firstInstance, draw.instanceCount);
}

// Removes all shadows from the shadow map, in worlds without a static batch.
void SceneRenderer::ClearShadowMap() {
    staticShadowsVersion_ = 0;  // the next batch has to be drawn into the static shadow map
    glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.framebuffer);
    glDisable(GL_SCISSOR_TEST);
    glClear(GL_DEPTH_BUFFER_BIT);
}

// Gives the static shadow map the same size as shadowMap_, because its content is copied into shadowMap_ in
// each frame. If the size changes, the map is new, and RestoreStaticShadows() draws all of it again.
void SceneRenderer::ResizeStaticShadowMap() {
    if (!staticShadowMap_.Resize(shadowMap_.size)) return;
    staticShadowsVersion_ = 0;  // the map contains no shadows yet
    // The static shadow map is only copied, so its depths are read as they are, without a comparison.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_NONE);
    SetTextureFilter(GL_NEAREST);
}

// Draws areas of the static shadow map again, so that it has the shadows of the current static batch.
void SceneRenderer::RedrawInStaticShadowMap(const std::vector<Rect>& uvAreas) {
    EnableDepthBias();
    glEnable(GL_SCISSOR_TEST);
    for (const Rect& area : uvAreas) RedrawStaticShadowArea(area);
    glDisable(GL_SCISSOR_TEST);
    DisableDepthBias();
    staticShadowsVersion_ = drawList_->staticBatch.Version();
    appliedShadowChangeCount_ = drawList_->staticBatch.ShadowChanges().size();
}

// Draws one area of the static shadow map again. The coordinates of the area are from 0 to 1.
void SceneRenderer::RedrawStaticShadowArea(const Rect& uvArea) {
    const glm::vec2 mapSize(staticShadowMap_.size);
    const auto [begin, end] = PixelsAround(uvArea, mapSize);
    glBindFramebuffer(GL_FRAMEBUFFER, staticShadowMap_.framebuffer);
    SetScissor(begin, end);
    glClear(GL_DEPTH_BUFFER_BIT);
    // The border of the map stays empty, so that surfaces outside the map have no shadow.
    SetScissor(glm::max(begin, 1), glm::min(end, staticShadowMap_.size - 1));
    DrawStaticShadowCasters({glm::vec2(begin) / mapSize, glm::vec2(end) / mapSize});
}

// Draws the depth of all static objects that touch an area of the shadow map, whose coordinates are from 0 to
// 1. This overwrites the indices of the visible triangles, which DrawStaticBatch() uploads again in each
// frame.
void SceneRenderer::DrawStaticShadowCasters(const Rect& uvArea) {
    const std::vector<std::uint32_t> indices = drawList_->staticBatch.ShadowCasterIndices(uvArea);
    const GLuint program = FindOrCompileShader(kDepthVertexShader, kDepthFragmentShader, InStaticBatch);
    glUseProgram(program);
    SetUniform(program, "worldToClip", drawList_->shadowFrustum.ToClip());
    glFrontFace(kMeshWinding);
    glBindVertexArray(staticVertexArray_);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(indices.size() * sizeof(indices[0])),
                 indices.data(), GL_STREAM_DRAW);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(indices.size()), GL_UNSIGNED_INT, nullptr);
}

// Whether the whole static shadow map has to be drawn, and not only the areas that have changed.
bool SceneRenderer::MustRedrawAllStaticShadows() const {
    constexpr std::size_t kManyChanges = 16;  // with more, it is faster to draw the whole map again
    const StaticBatch& staticBatch = drawList_->staticBatch;
    // Whether there is a new batch, or a new map, for which ResizeStaticShadowMap() sets the version to 0.
    const bool isMapOutdated = staticShadowsVersion_ != staticBatch.Version();
    return isMapOutdated || staticBatch.ShadowChanges().size() - appliedShadowChangeCount_ > kManyChanges;
}

// Returns the areas of the static shadow map in which static objects have appeared or disappeared. Their
// coordinates are from 0 to 1.
std::vector<Rect> SceneRenderer::ChangedStaticShadowAreas() const {
    const StaticBatch& staticBatch = drawList_->staticBatch;
    const std::vector<Aabb>& changes = staticBatch.ShadowChanges();
    std::vector<Rect> areas;
    for (std::size_t i = appliedShadowChangeCount_; i < changes.size(); ++i)
        areas.push_back(staticBatch.ShadowFrustum().ProjectedRect(changes[i]));
    return areas;
}

// Leaves only the shadows of static objects in the shadow map. They are kept in a map of their own, and
// copied from there.
void SceneRenderer::RestoreStaticShadows() {
    ResizeStaticShadowMap();
    if (MustRedrawAllStaticShadows())
        RestoreWholeShadowMap();
    else
        RestoreChangedShadowAreas();
}

void SceneRenderer::RestoreWholeShadowMap() {
    const std::vector<Rect> wholeMap{{{0, 0}, {1, 1}}};
    RedrawInStaticShadowMap(wholeMap);
    RestoreStaticShadows(wholeMap);
}

// Restores the areas in which static objects have changed, or in which moving objects had their shadows in
// the last frame.
void SceneRenderer::RestoreChangedShadowAreas() {
    std::vector<Rect> areas = ChangedStaticShadowAreas();
    if (!areas.empty()) RedrawInStaticShadowMap(areas);
    areas.insert(areas.end(), lastDynamicShadowAreas_.begin(), lastDynamicShadowAreas_.end());
    RestoreStaticShadows(areas);
}

// Draws areas of the shadow map with the shader that copies static shadows.
void SceneRenderer::DrawAreasInBatches(GLuint program, const std::vector<Rect>& uvAreas) {
    constexpr std::size_t kMaxAreasPerDraw = 32;  // the length of the shader's list
    constexpr GLsizei kVerticesPerArea = 6;       // two triangles
    for (std::size_t first = 0; first < uvAreas.size(); first += kMaxAreasPerDraw) {
        const auto count = static_cast<GLsizei>(std::min(uvAreas.size() - first, kMaxAreasPerDraw));
        static_assert(sizeof(Rect) == sizeof(glm::vec4));  // the shader reads each area as one vector
        glUniform4fv(glGetUniformLocation(program, "areas"), count, &uvAreas[first].min.x);
        glDrawArrays(GL_TRIANGLES, 0, count * kVerticesPerArea);
    }
}

// Removes the shadows of moving objects from areas of the shadow map, by copying the static shadows there.
void SceneRenderer::RestoreStaticShadows(const std::vector<Rect>& uvAreas) {
    glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.framebuffer);
    glDisable(GL_CULL_FACE);
    glDepthFunc(GL_ALWAYS);  // replaces the depths of moving objects, even if the copied ones are farther

    const GLuint program = FindOrCompileShader(kCopyShadowsVertexShader, kCopyShadowsFragmentShader, NoFlags);
    glUseProgram(program);
    BindStaticShadowMap();
    SetUniform(program, "mapSize", glm::vec2(shadowMap_.size));
    glBindVertexArray(emptyVertexArray_);  // the shader calculates the corners of the areas
    DrawAreasInBatches(program, uvAreas);
    glDepthFunc(GL_LEQUAL);
    glEnable(GL_CULL_FACE);
}

void SceneRenderer::BindStaticShadowMap() {
    glActiveTexture(GL_TEXTURE0 + ShadowMapUnit);
    glBindTexture(GL_TEXTURE_2D, staticShadowMap_.texture);
    glActiveTexture(GL_TEXTURE0);
}

}  // namespace engine
