#include "engine/render/scene_renderer.h"

#include <algorithm>
#include <cstddef>
#include <glm/trigonometric.hpp>

#include "engine/render/quality.h"
#include "engine/render/shaders.h"

namespace engine {

namespace {

// The first instance in the instance buffer. DrawMergedMesh() draws with it, because the vertices of the
// merged mesh have their final positions and colours already.
constexpr DrawList::Instance kIdentityInstance;

// Replaces the content of the bound buffer.
template <class T>
void UploadToBuffer(GLenum target, const std::vector<T>& list) {
    glBufferData(target, static_cast<GLsizeiptr>(list.size() * sizeof(T)), list.data(), GL_STREAM_DRAW);
}

// Returns a texture of 2 x 2 pixels, so that it has a mipmap, like most other textures. Some drivers compile
// a shader again when it reads another kind of texture.
std::shared_ptr<const Texture> MakeWhiteTexture() {
    const auto texture = std::make_shared<Texture>(glm::ivec2(2));
    const std::vector<std::uint8_t> whitePixels(16, 255);
    texture->WritePixels({0, 0}, {2, 2}, whitePixels);
    return texture;
}

// Returns the position of an index in the bound index buffer, in the form that OpenGL expects.
const void* IndexOffset(std::size_t firstIndex) {
    return reinterpret_cast<const void*>(firstIndex * sizeof(std::uint32_t));
}

// Whether the disc of the sun may be in view. `sunDirection` is relative to the camera. `halfViewSize` is
// half the size of the view at a distance of one metre.
bool IsSunVisible(const glm::vec3& sunDirection, const glm::vec2& halfViewSize) {
    constexpr float kMargin = 0.1f;  // more than the radius of the disc
    return sunDirection.z > 0 && std::abs(sunDirection.x) < (halfViewSize.x + kMargin) * sunDirection.z &&
           std::abs(sunDirection.y) < (halfViewSize.y + kMargin) * sunDirection.z;
}

std::size_t CountIndices(const StaticBatch::IndicesByKind& indicesByKind) {
    std::size_t count = 0;
    for (const auto& indices : indicesByKind) count += indices.size();
    return count;
}

// Returns into how many columns and rows the sky is divided. Near the sun, the sky's colour changes more,
// which needs a finer grid. `sunDirection` is relative to the camera.
glm::ivec2 ChooseSkyGrid(const glm::vec3& sunDirection) {
    constexpr glm::ivec2 kFineGrid(24, 32), kCoarseGrid(6, 20);
    constexpr float kMinSunCosine = 0.3f;         // 73 degrees
    const float cosineToCentre = sunDirection.z;  // cosine of the sun's angle to the view's centre
    return cosineToCentre > kMinSunCosine ? kFineGrid : kCoarseGrid;
}

// Whether the sky shows nothing but haze in a direction, which may have any length. Haze fills the sky from a
// little below the horizon, see kSkyVertexShader, but the glow around the sun shines through the haze.
bool ShowsOnlyHaze(const glm::vec3& direction, const glm::vec3& directionToSun) {
    constexpr float kHazeHeight = -0.06f;  // directions of length 1 with a lower y are in the haze
    constexpr float kGlowEnd = 0.5f;       // the cosine of the angle to the sun at which its glow ends
    const float length = glm::length(direction);
    const bool isInHaze = direction.y < kHazeHeight * length;
    return isInHaze && glm::dot(direction, directionToSun) < kGlowEnd * length;
}

// Returns a light map for warming up shaders before there is a static batch. Some drivers compile shaders
// again for a light map whose size is a power of two. The real one never has such a size, so this one hasn't,
// either.
StaticBatch::LightMap BlackLightMap() {
    return {.area = {}, .size = {3, 3}, .pixels = std::vector<std::uint32_t>(9)};
}

// Tells kStaticBatchVertexShader where its inputs, with the locations 0 to 3, are in the bound buffer.
void SetStaticVertexAttributes() {
    using Vertex = StaticBatch::Vertex;
    const auto setAttribute = [](GLuint location, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(location);
        const bool isNormalised = type != GL_FLOAT;  // bytes become numbers up to 1 in the shader
        glVertexAttribPointer(location, count, type, isNormalised, sizeof(Vertex),
                              reinterpret_cast<const void*>(offset));
    };
    setAttribute(0, 3, GL_FLOAT, offsetof(Vertex, position));
    setAttribute(1, 4, GL_BYTE, offsetof(Vertex, normalAndPaintedLineWidth));
    setAttribute(2, 4, GL_UNSIGNED_BYTE, offsetof(Vertex, colourInShadow));
    setAttribute(3, 4, GL_UNSIGNED_BYTE, offsetof(Vertex, sunContribution));
}

// Tells kSurfaceVertexShader where one of its inputs is in the bound instance buffer.
void SetInstanceAttribute(GLuint location, GLint count, GLenum type, std::size_t byteOffset) {
    glEnableVertexAttribArray(location);
    glVertexAttribDivisor(location, 1);  // the next value is for the next instance, not the next vertex
    const bool isNormalised = type == GL_UNSIGNED_BYTE;  // colours go from 0 to 1 in the shader
    glVertexAttribPointer(location, count, type, isNormalised, sizeof(DrawList::Instance),
                          reinterpret_cast<const void*>(byteOffset));
}

// Tells the shader where the matrix of an instance is. The matrix is stored row by row, without the fourth
// row, which is always 0, 0, 0, 1. Each row has a location of its own.
void SetInstanceMatrixAttributes(GLuint firstLocation, std::size_t byteOffset) {
    for (GLuint row = 0; row < 3; ++row)
        SetInstanceAttribute(firstLocation + row, 4, GL_FLOAT, byteOffset + row * sizeof(glm::vec4));
}

// Whether there is smoke that fades out in front of surfaces, so that its shader needs their depth.
bool HasSoftParticles(const std::vector<DrawList::Instance>& instances) {
    return std::ranges::any_of(
        instances, [](const DrawList::Instance& instance) { return instance.style.depthFadeDistance > 0; });
}

void SetSkyUniforms(GLuint program, const Sky& sky, const Lighting& lighting) {
    // The direction to the sun in worlds without a sun. A sun below the horizon adds no glow to the sky.
    constexpr glm::vec3 kBelowHorizon(0, -1, 0);
    SetUniform(program, "topColour", ToVector(sky.top));
    SetUniform(program, "gradientSteepness", sky.gradientSteepness);
    SetUniform(program, "horizonColour", ToVector(sky.horizon));
    SetUniform(program, "hazeColour", ToVector(sky.haze));
    SetUniform(program, "directionToSun", lighting.sunLight ? lighting.directionToSun : kBelowHorizon);
    SetUniform(program, "sunColour", lighting.sunColour);
}

}  // namespace

SceneRenderer::SceneRenderer(GpuResources& resources)
    : resources_(resources), whiteTexture_(MakeWhiteTexture()), invisibleMesh_(std::make_shared<Mesh>()) {
    invisibleMesh_->vertices.resize(4);
    invisibleMesh_->indices = {0, 0, 0};

    for (GLuint* buffer :
         {&instanceBuffer_, &transparentVertexBuffer_, &mergedVertexBuffer_, &mergedIndexBuffer_})
        glGenBuffers(1, buffer);
    glGenVertexArrays(1, &emptyVertexArray_);
    glGenSamplers(1, &repeatingSampler_);
    glSamplerParameteri(repeatingSampler_, GL_TEXTURE_WRAP_S, GL_REPEAT);
    glSamplerParameteri(repeatingSampler_, GL_TEXTURE_WRAP_T, GL_REPEAT);
    glSamplerParameteri(repeatingSampler_, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glSamplerParameteri(repeatingSampler_, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

// Draws one camera's view. The view model, which is the player's own hands and weapon, is drawn over the
// finished world.
void SceneRenderer::Draw(const DrawList& drawList, const RenderTarget& target) {
    BeginDraw(drawList, target);
    DrawShadowMap();
    BeginView(target);
    WaitForShadowMap();
    ClearView();
    DrawDynamicOpaqueObjects();
    if (!drawList.isViewModelPass) DrawEnvironment(target);
    if (!drawList.transparentDrawCalls.empty()) DrawTransparentObjects(target);
    ResetState();
}

// Sets the OpenGL state, and uploads what has changed since the last draw.
void SceneRenderer::BeginDraw(const DrawList& drawList, const RenderTarget& target) {
    drawList_ = &drawList;
    canReadDepth_ = CanReadDepth(target);
    programsWithUniforms_.clear();
    resources_.FreeGpuCopiesOfDestroyedAssets();
    SetOpaqueState();
    CreateDynamicVertexArrayOnce();
    UploadInstances(drawList.opaque.instances, drawList.shadowCasters.instances,
                    drawList.transparentInstances);
    UploadTransparentVertices();
    UploadStaticBatchIfChanged();
}

// Draws what surrounds the moving objects: the static objects, the sky, and the light of flashes.
void SceneRenderer::DrawEnvironment(const RenderTarget& target) {
    DrawStaticBatch();
    const bool hasSky = drawList_->camera->clear == Camera::Clear::Everything && drawList_->sky;
    if (hasSky) DrawSky();
    if (!drawList_->flashes.empty() && canReadDepth_) DrawFlashLights(target);
}

// Whether shaders get a copy of the target's depth buffer, for flashes and smoke. The depth buffer of the
// window can't be copied.
bool SceneRenderer::CanReadDepth(const RenderTarget& target) {
    const bool isWindow = target.Framebuffer() == 0;
    return Quality::Instance().softShadowsAndSmoke && !isWindow;
}

// Sets the OpenGL state in which opaque objects are drawn. Drawing widgets may have left another state.
void SceneRenderer::SetOpaqueState() {
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LEQUAL);
    glDepthMask(GL_TRUE);
    glEnable(GL_CULL_FACE);
}

void SceneRenderer::UploadTransparentVertices() {
    if (drawList_->transparentVertices.empty()) return;
    glBindBuffer(GL_ARRAY_BUFFER, transparentVertexBuffer_);
    UploadToBuffer(GL_ARRAY_BUFFER, drawList_->transparentVertices);
}

void SceneRenderer::UploadStaticBatchIfChanged() {
    const StaticBatch& staticBatch = drawList_->staticBatch;
    if (staticBatch.IsEmpty() || uploadedBatchVersion_ == staticBatch.Version()) return;
    uploadedBatchVersion_ = staticBatch.Version();
    CreateStaticBatchBuffersOnce();
    UploadStaticBatch(staticBatch.Vertices(), staticBatch.GroundLightMap());
}

// Binds the target, and limits drawing to the camera's part of it.
void SceneRenderer::BeginView(const RenderTarget& target) {
    const Camera& camera = *drawList_->camera;
    const glm::vec2 targetSize(target.Size());
    const glm::ivec2 minPixel = glm::round(camera.viewportLow * targetSize);
    const glm::ivec2 maxPixel = glm::round(camera.viewportHigh * targetSize);
    viewportSize_ = maxPixel - minPixel;
    glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
    glViewport(minPixel.x, minPixel.y, viewportSize_.x, viewportSize_.y);
    glScissor(minPixel.x, minPixel.y, viewportSize_.x, viewportSize_.y);
    glEnable(GL_SCISSOR_TEST);
}

// Makes the driver finish the shadow map before the view is drawn, by drawing an invisible triangle whose
// shader reads the map. Some drivers would otherwise wait for the map in the middle of the view, which is
// slower. The shader needs the size of the view, so BeginView() has to come first.
void SceneRenderer::WaitForShadowMap() {
    const unsigned shadowFlags = ShadowFlags();
    if (!(shadowFlags & Shadows)) return;
    DrawList::DynamicBatch invisibleBatch;
    invisibleBatch.vertices.resize(1);
    invisibleBatch.indices = {0, 0, 0};
    UseSurfaceProgram(shadowFlags);
    DrawMergedMesh(invisibleBatch);
}

// Clears what `Camera::clear` asks for. With a sky, the view starts in the colour of the haze, so that the
// lowest part of the sky needn't be drawn.
void SceneRenderer::ClearView() {
    const Camera& camera = *drawList_->camera;
    if (camera.clear == Camera::Clear::Nothing) return;
    const bool clearsColour = camera.clear == Camera::Clear::Everything;
    const Colour& colour = clearsColour && drawList_->sky ? drawList_->sky->haze : camera.background;
    glClearColor(colour.r * colour.a, colour.g * colour.a, colour.b * colour.a, colour.a);
    glClear(clearsColour ? GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT : GL_DEPTH_BUFFER_BIT);
}

// Resets the OpenGL state to what the code that draws widgets expects.
void SceneRenderer::ResetState() {
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glDepthFunc(GL_LEQUAL);
    glDisable(GL_BLEND);
    glDisable(GL_CULL_FACE);
    glDisable(GL_DEPTH_TEST);
    glFrontFace(GL_CCW);
    glBindSampler(SurfaceUnit, 0);
    glBindVertexArray(0);
}

// ---- opaque objects ----

// Draws all opaque objects that aren't in the static batch, such as characters. The small ones without
// textures come first, merged into a single mesh.
void SceneRenderer::DrawDynamicOpaqueObjects() {
    const unsigned shadowFlags = ShadowFlags();
    if (drawList_->opaque.HasMergedMesh()) {
        UseSurfaceProgram(shadowFlags);
        DrawMergedMesh(drawList_->opaque);
    }
    for (const auto& draw : drawList_->opaque.drawCalls) {
        const auto& texture = draw.drawable.texture;
        UseSurfaceProgram(texture ? shadowFlags | Textured : shadowFlags);
        if (texture) resources_.Bind(texture);
        // `draw.firstInstance` counts from the first opaque instance, but the buffer also has others.
        const std::size_t firstInstance = kFirstOpaqueInstance + draw.firstInstance;
        DrawMesh(draw.drawable, firstInstance, draw.instanceCount);
    }
}

// Draws the visible part of the static batch, a single mesh of static objects without textures. Each kind of
// surface has its own variant of the shader.
void SceneRenderer::DrawStaticBatch() {
    const StaticBatch::IndicesByKind& indicesByKind = drawList_->staticTriangles;
    if (CountIndices(indicesByKind) == 0) return;
    glBindVertexArray(staticVertexArray_);
    glFrontFace(kMeshWinding);
    UploadConcatenated(GL_ELEMENT_ARRAY_BUFFER, indicesByKind);

    const std::array<unsigned, StaticBatch::kSurfaceKindCount> shaderFlags = StaticBatchShaderFlags();
    std::size_t firstIndex = 0;
    for (std::size_t kind = 0; kind < indicesByKind.size(); ++kind) {
        const std::size_t indexCount = indicesByKind[kind].size();
        if (indexCount == 0) continue;
        UseSurfaceProgram(InStaticBatch | shaderFlags[kind]);
        glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(indexCount), GL_UNSIGNED_INT,
                       IndexOffset(firstIndex));
        firstIndex += indexCount;
    }
}

// Returns the flags of the shader variant for each kind of surface in the static batch. Surfaces in the
// shade, for example, needn't read the shadow map.
std::array<unsigned, StaticBatch::kSurfaceKindCount> SceneRenderer::StaticBatchShaderFlags() const {
    const unsigned shadowFlags = ShadowFlags();
    const bool hasConstantLight = drawList_->staticBatch.GroundLightMap().isConstant;
    const unsigned groundFlags = shadowFlags | GroundShader | (hasConstantLight ? ConstantGroundLight : 0);
    std::array<unsigned, StaticBatch::kSurfaceKindCount> shaderFlags{};
    shaderFlags[StaticBatch::SunFacing] = shadowFlags;
    shaderFlags[StaticBatch::Shaded] = 0;
    shaderFlags[StaticBatch::Ground] = groundFlags;
    shaderFlags[StaticBatch::GroundLines] = groundFlags | GroundLinesShader;
    return shaderFlags;
}

// Draws all copies of a mesh at once, with the texture that is bound. `firstInstance` is an index in the
// instance buffer.
void SceneRenderer::DrawMesh(const DrawList::Drawable& drawable, std::size_t firstInstance,
                             std::size_t instanceCount) {
    glBindVertexArray(dynamicVertexArray_);
    resources_.Bind(drawable.mesh);
    PointAttributesAtInstance(firstInstance);
    glFrontFace(drawable.isMirrored ? GL_CCW : kMeshWinding);
    // In the index buffer, the triangles in low detail follow those in full detail.
    const std::size_t firstIndex = drawable.HasLowDetail() ? drawable.mesh->indices.size() : 0;
    glDrawElementsInstanced(GL_TRIANGLES, static_cast<GLsizei>(drawable.Indices().size()), GL_UNSIGNED_INT,
                            IndexOffset(firstIndex), static_cast<GLsizei>(instanceCount));
}

// Draws the mesh into which DrawList has merged small meshes, because a draw call for each would take longer.
void SceneRenderer::DrawMergedMesh(const DrawList::DynamicBatch& batch) {
    if (batch.indices.empty()) return;
    glBindVertexArray(dynamicVertexArray_);
    glBindBuffer(GL_ARRAY_BUFFER, mergedVertexBuffer_);
    UploadToBuffer(GL_ARRAY_BUFFER, batch.vertices);
    GpuResources::SetVertexAttributes();
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, mergedIndexBuffer_);
    UploadToBuffer(GL_ELEMENT_ARRAY_BUFFER, batch.indices);
    // This instance changes nothing, because the vertices are already final. But without an instance, some
    // drivers would compile the shader again.
    PointAttributesAtInstance(kIdentityInstanceIndex);
    glFrontFace(kMeshWinding);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(batch.indices.size()), GL_UNSIGNED_INT, nullptr);
}

// Lets the following draw calls start with this index in the instance buffer. OpenGL ES has no parameter for
// that in the draw call itself.
void SceneRenderer::PointAttributesAtInstance(std::size_t firstInstance) {
    using Instance = DrawList::Instance;
    // The inputs of kSurfaceVertexShader.
    constexpr GLuint kMatrixLocation = 4, kColourLocation = 7, kHighlightLocation = 8, kStyleLocation = 9;
    glBindBuffer(GL_ARRAY_BUFFER, instanceBuffer_);
    const std::size_t firstByte = firstInstance * sizeof(Instance);
    SetInstanceMatrixAttributes(kMatrixLocation, firstByte + offsetof(Instance, meshToWorld));
    SetInstanceAttribute(kColourLocation, 4, GL_UNSIGNED_BYTE, firstByte + offsetof(Instance, colour));
    SetInstanceAttribute(kHighlightLocation, 4, GL_UNSIGNED_BYTE, firstByte + offsetof(Instance, highlight));
    SetInstanceAttribute(kStyleLocation, 3, GL_FLOAT, firstByte + offsetof(Instance, style));
}

// ---- transparent objects ----

// Draws particles, glass and other transparent objects from far to near, which is the order of the draw list.
void SceneRenderer::DrawTransparentObjects(const RenderTarget& target) {
    const GLuint program = UseSurfaceProgram(ShadowFlags() | Textured);
    SetUniform(program, "isOpaque", 0);
    SetUniform(program, "hasDepthTexture", canReadDepth_);
    if (canReadDepth_ && HasSoftParticles(drawList_->transparentInstances)) CopyDepthBuffer(target);
    for (const auto& draw : drawList_->transparentDrawCalls) {
        resources_.Bind(draw.drawable.texture ? draw.drawable.texture : whiteTexture_);
        if (draw.depthOnly)
            SetStateForFadingDepth();
        else
            SetStateForBlending();
        const std::size_t firstInstanceInBuffer = FirstTransparentInstance() + draw.firstInstance;
        if (draw.drawable.mesh)
            DrawMesh(draw.drawable, firstInstanceInBuffer, draw.instanceCount);
        else
            DrawQuads(draw, firstInstanceInBuffer);
    }
}

// Sets the OpenGL state for blending colours without writing depths.
void SceneRenderer::SetStateForBlending() {
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_FALSE);
}

// Sets the OpenGL state for writing only the depth of a character that fades in or out. That comes before the
// character's colours, so that its inner parts don't show through.
void SceneRenderer::SetStateForFadingDepth() {
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glDepthMask(GL_TRUE);
}

// Draws particles, trails, decals or sprites, which are visible from both sides. All these quads share one
// instance.
void SceneRenderer::DrawQuads(const DrawList::DrawCall& draw, std::size_t instance) {
    const std::size_t firstQuad = draw.firstVertex / kVerticesPerQuad;
    const std::size_t quadCount = draw.vertexCount / kVerticesPerQuad;
    glBindVertexArray(dynamicVertexArray_);
    resources_.BindQuadIndices(firstQuad + quadCount);
    glBindBuffer(GL_ARRAY_BUFFER, transparentVertexBuffer_);
    GpuResources::SetVertexAttributes();
    PointAttributesAtInstance(instance);
    glDisable(GL_CULL_FACE);
    GpuResources::DrawQuads(firstQuad, quadCount);
    glEnable(GL_CULL_FACE);
}

// Copies the depth buffer of the target into a texture, because shaders can't read the depth buffer itself.
// From the copy, the shaders of flashes and smoke know how far away the surface behind each pixel is.
void SceneRenderer::CopyDepthBuffer(const RenderTarget& target) {
    const glm::ivec2 size = target.Size();
    PrepareDepthTexture(size);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, target.Framebuffer());
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, depthFramebuffer_);
    glBlitFramebuffer(0, 0, size.x, size.y, 0, 0, size.x, size.y, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
}

// Creates the texture for the copy of the depth buffer, or changes its size, if needed. Binds the texture
// where the shaders read it.
void SceneRenderer::PrepareDepthTexture(const glm::ivec2& size) {
    glActiveTexture(GL_TEXTURE0 + DepthUnit);
    if (!depthFramebuffer_) {
        glGenTextures(1, &depthTexture_);
        depthFramebuffer_ = CreateDepthFramebuffer(depthTexture_);
    }
    glBindTexture(GL_TEXTURE_2D, depthTexture_);
    if (depthTextureSize_ != size) ResizeDepthTexture(size);
    glActiveTexture(GL_TEXTURE0);  // all other code expects this unit
}

// Changes the size of the depth texture, which has to be bound.
void SceneRenderer::ResizeDepthTexture(const glm::ivec2& size) {
    depthTextureSize_ = size;
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size.x, size.y, 0, GL_DEPTH_COMPONENT,
                 GL_UNSIGNED_INT, nullptr);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
}

// ---- sky, flashes and post-processing ----

// Returns half the width and half the height of the view at a distance of one metre.
glm::vec2 SceneRenderer::HalfViewSizeAtOneMetre() const {
    const float halfHeight = drawList_->camera->TanHalfFieldOfView();
    return {halfHeight * static_cast<float>(viewportSize_.x) / static_cast<float>(viewportSize_.y),
            halfHeight};
}

// Returns the direction to the sun, relative to the camera: to the right, up and ahead.
glm::vec3 SceneRenderer::SunDirectionInViewSpace() const {
    const glm::vec3& directionToSun = drawList_->lighting.directionToSun;
    return {glm::dot(directionToSun, drawList_->right), glm::dot(directionToSun, drawList_->up),
            glm::dot(directionToSun, drawList_->forward)};
}

// Sets which directions the sky's grid covers, and its number of columns and rows.
void SceneRenderer::SetSkyGridUniforms(GLuint program, const glm::vec3& centreToRightEdge,
                                       const glm::vec3& centreToUpperEdge, const glm::ivec2& gridSize) const {
    SetUniform(program, "right", centreToRightEdge);
    SetUniform(program, "up", centreToUpperEdge);
    SetUniform(program, "forward", drawList_->forward);
    glUniform2i(glGetUniformLocation(program, "gridSize"), gridSize.x, gridSize.y);
}

// Draws the sky as a grid of rectangles, whose colours are calculated at their corners.
void SceneRenderer::DrawSky() {
    const glm::vec3 viewSpaceSunDirection = SunDirectionInViewSpace();
    const glm::vec2 halfViewSize = HalfViewSizeAtOneMetre();
    const glm::ivec2 gridSize = ChooseSkyGrid(viewSpaceSunDirection);  // finer near the sun
    const glm::vec3 centreToRightEdge = drawList_->right * halfViewSize.x;
    const glm::vec3 centreToUpperEdge = drawList_->up * halfViewSize.y;

    const bool showsSun = drawList_->lighting.sunLight && IsSunVisible(viewSpaceSunDirection, halfViewSize);
    const GLuint program = UseSkyProgram(showsSun);
    SetSkyUniforms(program, *drawList_->sky, drawList_->lighting);
    SetSkyGridUniforms(program, centreToRightEdge, centreToUpperEdge, gridSize);
    // The lowest rows show only haze, and ClearView() has already filled the view with its colour.
    const int hazeRowCount = CountHazeRows(centreToRightEdge, centreToUpperEdge, gridSize.y);
    DrawSkyRows(/*firstRow=*/hazeRowCount, gridSize);
}

// Uses the shader for the sky's colours, in the variant with or without the disc of the sun.
GLuint SceneRenderer::UseSkyProgram(bool showsSun) {
    const GLuint program =
        FindOrCompileShader(kSkyVertexShader, kSkyFragmentShader, showsSun ? SunDisc : NoFlags);
    glUseProgram(program);
    return program;
}

// Draws the sky's grid from one row upwards. The shader calculates the corners of the grid.
void SceneRenderer::DrawSkyRows(int firstRow, const glm::ivec2& gridSize) const {
    const int verticesPerRow = gridSize.x * 6;  // two triangles for each rectangle
    glFrontFace(GL_CCW);
    glDepthMask(GL_FALSE);
    glBindVertexArray(emptyVertexArray_);
    glDrawArrays(GL_TRIANGLES, firstRow * verticesPerRow, (gridSize.y - firstRow) * verticesPerRow);
    glDepthMask(GL_TRUE);
}

// Returns how many rows at the bottom of the sky's grid show nothing but haze, and needn't be drawn.
int SceneRenderer::CountHazeRows(const glm::vec3& centreToRightEdge, const glm::vec3& centreToUpperEdge,
                                 int rowCount) const {
    int hazeBoundaries = 0;  // each row lies between two boundaries
    for (; hazeBoundaries <= rowCount; ++hazeBoundaries) {
        // From -1 at the lower edge of the view to 1 at the upper edge.
        const float height = 2 * static_cast<float>(hazeBoundaries) / static_cast<float>(rowCount) - 1;
        const glm::vec3 middle = drawList_->forward + centreToUpperEdge * height;
        if (!IsRowBoundaryHaze(middle, centreToRightEdge)) break;
    }
    return std::max(hazeBoundaries - 1, 0);
}

// Whether the sky shows only haze along a horizontal line across the view. Both ends and the middle are
// enough, because the sun's glow is too wide to fit between these points.
bool SceneRenderer::IsRowBoundaryHaze(const glm::vec3& middle, const glm::vec3& centreToRightEdge) const {
    const glm::vec3& directionToSun = drawList_->lighting.directionToSun;
    return ShowsOnlyHaze(middle - centreToRightEdge, directionToSun) &&
           ShowsOnlyHaze(middle, directionToSun) && ShowsOnlyHaze(middle + centreToRightEdge, directionToSun);
}

// Brightens the surfaces around muzzle flashes and explosions. For each flash, a box of the size of its range
// is drawn, and the shader calculates how much light reaches the surface in each pixel.
void SceneRenderer::DrawFlashLights(const RenderTarget& target) {
    constexpr int kBoxVertices = 36;  // two triangles for each of six sides
    CopyDepthBuffer(target);          // in which the shader finds the surfaces
    const GLuint program = FindOrCompileShader(kFlashVertexShader, kFlashFragmentShader, NoFlags);
    glUseProgram(program);
    SetCameraUniforms(program);
    SetUniform(program, "forward", drawList_->forward);
    SetFlashBlending();
    glBindVertexArray(emptyVertexArray_);  // the shader calculates the corners of the boxes
    for (const auto& flash : drawList_->flashes) {
        // Relative to the camera, like the surfaces that the shader finds.
        SetUniform(program, "flash", glm::vec4(flash.position - drawList_->eye, flash.range));
        SetUniform(program, "colour", flash.colour);
        glDrawArrays(GL_TRIANGLES, 0, kBoxVertices);
    }
    ResetFlashBlending();
}

// Sets the blending and the depth test with which the boxes of flashes brighten the surfaces inside them.
void SceneRenderer::SetFlashBlending() {
    // Draws only where the surface is nearer than a side of the box. All surfaces inside the box are nearer
    // than its far sides.
    glDepthFunc(GL_GEQUAL);
    glDepthMask(GL_FALSE);
    glDisable(GL_CULL_FACE);  // a camera inside the box sees the box's sides from behind
    glEnable(GL_BLEND);
    glBlendFunc(GL_DST_COLOR, GL_ONE);  // adds the surface's own colour, multiplied by the light
}

// Sets the OpenGL state for opaque objects again after SetFlashBlending().
void SceneRenderer::ResetFlashBlending() {
    glDisable(GL_BLEND);
    glEnable(GL_CULL_FACE);
    glDepthMask(GL_TRUE);
    glDepthFunc(GL_LEQUAL);
}

// Returns the flags of the shader variant that copies the finished world, with the effects in the settings.
unsigned SceneRenderer::PostProcessFlags(bool isScaled, bool appliesAntiAliasing) {
    const unsigned colourFlag = Quality::Instance().colourGrading ? ColourGrading : NoFlags;
    if (appliesAntiAliasing) return colourFlag | AntiAliasing;  // also works if the sizes differ
    return isScaled ? colourFlag | ScaledImage : colourFlag;
}

// Copies the finished world to the target. Scales it to the target's size, smooths edges and adjusts colours,
// if needed.
void SceneRenderer::PostProcess(const RenderTarget& source, const RenderTarget& target,
                                bool appliesAntiAliasing) {
    const bool isScaled = source.Size() != target.Size();
    const GLuint program = FindOrCompileShader(kPostProcessVertexShader, kPostProcessFragmentShader,
                                               PostProcessFlags(isScaled, appliesAntiAliasing));
    glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
    glViewport(0, 0, target.Size().x, target.Size().y);
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_BLEND);
    glUseProgram(program);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, source.TextureId());
    SetUniform(program, "texelSize", 1.0f / glm::vec2(source.Size()));
    glBindVertexArray(emptyVertexArray_);
    glDrawArrays(GL_TRIANGLES, 0, 3);  // a single triangle that covers the whole target
    glBindVertexArray(0);
}

// ---- buffers ----

// Fills the instance buffer with the identity instance, and with these lists, one after the other.
void SceneRenderer::UploadInstances(std::span<const DrawList::Instance> opaque,
                                    std::span<const DrawList::Instance> shadowCasters,
                                    std::span<const DrawList::Instance> transparent) {
    const std::span<const DrawList::Instance> identityInstance(&kIdentityInstance, 1);
    glBindBuffer(GL_ARRAY_BUFFER, instanceBuffer_);
    UploadConcatenated(GL_ARRAY_BUFFER, std::array{identityInstance, opaque, shadowCasters, transparent});
}

// Hides all that is drawn, until another scissor rectangle is set.
void SceneRenderer::SetEmptyScissor() {
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 0, 0);
}

// On the first call, creates the vertex array for all objects that aren't in the static batch. All their
// meshes share this vertex array, so its buffers are set before each draw, for example in DrawMesh().
void SceneRenderer::CreateDynamicVertexArrayOnce() {
    if (dynamicVertexArray_) return;
    glGenVertexArrays(1, &dynamicVertexArray_);
    WarmUpDynamicVertexArray();
}

// Some drivers compile all shaders again once the buffers of a vertex array have changed 16 times. This
// function makes them do so now, while there is only one small shader, because a match would stutter. Leaves
// the framebuffer of the shadow map bound.
void SceneRenderer::WarmUpDynamicVertexArray() {
    constexpr std::size_t kDrawsUntilRecompilation = 16;
    CreateShadowMapOnce({1, 1});
    glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.framebuffer);
    SetEmptyScissor();
    glUseProgram(FindOrCompileShader(kDepthVertexShader, kDepthFragmentShader, NoFlags));
    const std::vector<DrawList::Instance> instances(kDrawsUntilRecompilation);
    UploadInstances(instances);
    for (std::size_t i = 0; i < kDrawsUntilRecompilation; ++i)
        DrawMesh({invisibleMesh_, nullptr}, kFirstOpaqueInstance + i, 1);
}

// On the first call, creates the vertex array and the light map of the static batch. Until there is a batch,
// they contain a single vertex and a black image, so that WarmUpPipeline() can already draw with them.
void SceneRenderer::CreateStaticBatchBuffersOnce() {
    if (staticVertexArray_) return;
    glGenVertexArrays(1, &staticVertexArray_);
    glGenBuffers(1, &staticVertexBuffer_);
    glGenBuffers(1, &staticIndexBuffer_);
    glBindVertexArray(staticVertexArray_);
    glBindBuffer(GL_ARRAY_BUFFER, staticVertexBuffer_);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, staticIndexBuffer_);
    SetStaticVertexAttributes();
    glBindVertexArray(0);
    glGenTextures(1, &lightMapTexture_);
    UploadStaticBatch({StaticBatch::Vertex()}, BlackLightMap());
}

// Uploads the vertices of the static batch, and the light map of its ground.
void SceneRenderer::UploadStaticBatch(const std::vector<StaticBatch::Vertex>& vertices,
                                      const StaticBatch::LightMap& lightMap) {
    glBindBuffer(GL_ARRAY_BUFFER, staticVertexBuffer_);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(vertices.size() * sizeof(vertices[0])),
                 vertices.data(), GL_STATIC_DRAW);
    glActiveTexture(GL_TEXTURE0 + LightMapUnit);
    glBindTexture(GL_TEXTURE_2D, lightMapTexture_);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB10_A2, lightMap.size.x, lightMap.size.y, 0, GL_RGBA,
                 GL_UNSIGNED_INT_2_10_10_10_REV, lightMap.pixels.data());
    SetTextureFilter(GL_LINEAR);
    glActiveTexture(GL_TEXTURE0);
}

}  // namespace engine
