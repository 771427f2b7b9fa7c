// Shaders: their variants, their uniforms, and how they are compiled before a match needs them.
#include <algorithm>
#include <string>

#include "engine/render/quality.h"
#include "engine/render/scene_renderer.h"
#include "engine/render/shaders.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

glm::vec3 UnpackColour(std::uint32_t packed) {
    return glm::vec3(packed & 255, packed >> 8 & 255, packed >> 16 & 255) / 255.0f;
}

// Returns the colour of a pixel of the ground's light map, which has ten bits for each channel. The light map
// stores half of the light's brightness, so that it can contain light brighter than 1.
glm::vec3 UnpackGroundLight(std::uint32_t pixel) {
    return glm::vec3(pixel & 1023, pixel >> 10 & 1023, pixel >> 20 & 1023) / 1023.0f;
}

struct RankedLight {
    float distance;  // from the edge of the light's range to the camera, in metres; negative inside it
    const PointLight* light;
    float fadeFactor = 1;  // below 1 while the light fades out
    auto operator<=>(const RankedLight&) const = default;
};

// Lists all point lights, the nearest to the camera first.
std::vector<RankedLight> SortPointLights(const Lighting& lighting, const glm::vec3& cameraPosition) {
    std::vector<RankedLight> nearestFirst;
    for (const PointLight& light : lighting.pointLights)
        nearestFirst.push_back({glm::distance(light.position, cameraPosition) - light.range, &light});
    std::ranges::sort(nearestFirst);
    return nearestFirst;
}

// Returns the point lights that are nearest to the camera. When another light comes nearer, the farthest one
// of these fades out before it is replaced.
std::vector<RankedLight> ChoosePointLights(const Lighting& lighting, const glm::vec3& cameraPosition,
                                           std::size_t maxCount) {
    constexpr float kFadeDistance = 4;  // metres
    std::vector<RankedLight> lights = SortPointLights(lighting, cameraPosition);
    if (lights.size() <= maxCount) return lights;
    const float nearestOmittedDistance = lights[maxCount].distance;
    lights.resize(maxCount);
    for (RankedLight& light : lights)
        light.fadeFactor = std::min((nearestOmittedDistance - light.distance) / kFadeDistance, 1.0f);
    return lights;
}

}  // namespace

// Returns a #define for each flag, so that a shader variant contains only what its objects need.
std::string SceneRenderer::ShaderDefines(unsigned flags) {
    constexpr std::pair<unsigned, const char*> kFlagNames[] = {
        {InStaticBatch, "STATIC_BATCH"}, {GroundShader, "GROUND"},
        {Textured, "TEXTURED"},          {Shadows, "SHADOWS"},
        {SoftShadows, "SOFT_SHADOWS"},   {ViewModel, "VIEW_MODEL"},
        {AntiAliasing, "ANTI_ALIASING"}, {ColourGrading, "COLOUR_GRADING"},
        {SunDisc, "SUN_DISC"},           {GroundLinesShader, "GROUND_LINES"},
        {ScaledImage, "SCALED_IMAGE"},   {ConstantGroundLight, "CONSTANT_GROUND_LIGHT"}};
    std::string defines;
    for (const auto& [flag, name] : kFlagNames)
        if (flags & flag) defines += std::string("#define ") + name + "\n";
    return defines;
}

// Returns a variant of a shader, which is compiled when it is first needed.
GLuint SceneRenderer::FindOrCompileShader(const char* vertexShader, const char* fragmentShader,
                                          unsigned flags) {
    GLuint& cachedProgram = programs_[{vertexShader, flags}];
    if (cachedProgram) return cachedProgram;
    const std::string defines = ShaderDefines(flags);
    cachedProgram = LinkProgram(defines + vertexShader, defines + fragmentShader);
    SetTextureUnits(cachedProgram);
    return cachedProgram;
}

// Tells a shader from which texture unit it reads each of its textures.
void SceneRenderer::SetTextureUnits(GLuint program) {
    constexpr std::pair<const char*, TextureUnit> kUnits[] = {
        {"surfaceTexture", SurfaceUnit},    {"worldImage", SurfaceUnit}, {"shadowMap", ShadowMapUnit},
        {"staticShadowMap", ShadowMapUnit}, {"depthTexture", DepthUnit}, {"groundLightMap", LightMapUnit}};
    glUseProgram(program);
    for (const auto& [textureName, unit] : kUnits)
        glUniform1i(glGetUniformLocation(program, textureName), static_cast<GLint>(unit));
}

// ---- uniforms of the surface shader ----

// Uses a variant of the surface shader. Its uniforms are set once for each draw list.
GLuint SceneRenderer::UseSurfaceProgram(unsigned flags) {
    const bool isStatic = flags & InStaticBatch;
    const GLuint program = FindOrCompileShader(isStatic ? kStaticBatchVertexShader : kSurfaceVertexShader,
                                               kSurfaceFragmentShader, flags);
    glUseProgram(program);
    if (std::ranges::find(programsWithUniforms_, program) == programsWithUniforms_.end()) {
        programsWithUniforms_.push_back(program);
        BindLightTextures();
        SetPerViewUniforms(program);
        SetUniform(program, "isOpaque", 1);  // until DrawTransparentObjects(), which comes last
    }
    return program;
}

// Binds the textures from which surfaces get their light and shadows: the shadow map and the light map.
void SceneRenderer::BindLightTextures() {
    glActiveTexture(GL_TEXTURE0 + ShadowMapUnit);
    glBindTexture(GL_TEXTURE_2D, shadowMap_.texture);
    glActiveTexture(GL_TEXTURE0 + LightMapUnit);
    glBindTexture(GL_TEXTURE_2D, lightMapTexture_);
    glActiveTexture(GL_TEXTURE0);
    glBindSampler(SurfaceUnit, repeatingSampler_);  // textures repeat on surfaces, but not on widgets
}

void SceneRenderer::SetCameraUniforms(GLuint program) {
    const Camera& camera = *drawList_->camera;
    SetUniform(program, "worldToClip", drawList_->view.ToClip());
    SetUniform(program, "cameraPosition", drawList_->eye);
    SetUniform(program, "nearAndFarPlane", glm::vec2(camera.nearPlane, camera.farPlane));
}

// Sets the shader's parameters that are the same for every object in this view.
void SceneRenderer::SetPerViewUniforms(GLuint program) {
    SetCameraUniforms(program);
    SetUniform(program, "halfViewportSize", glm::vec2(viewportSize_) / 2.0f);
    SetShadowUniforms(program);
    SetHazeUniforms(program);
    SetGroundUniforms(program);
    SetRimLightUniform(program);
    SetSunlightUniforms(program);
    SetLocalLightUniforms(program);
}

// Sets which part of the world the shadow map covers, and where the player is in the shadow map. The player's
// own hands and weapon are in the shade if the player is.
void SceneRenderer::SetShadowUniforms(GLuint program) {
    constexpr glm::vec3 kTowardsSun(0, 0, -0.001f);  // in the shadow map
    const glm::mat4& worldToShadowMap = drawList_->shadowFrustum.ToClip();
    const glm::vec2 mapSize(glm::max(shadowMap_.size, 1)), texelSize = drawList_->shadowAreaSize / mapSize;
    SetUniform(program, "worldToShadowMap", worldToShadowMap);
    SetUniform(program, "shadowTexelSize", std::max(texelSize.x, texelSize.y));
    SetUniform(program, "shadowBlur", 0.5f / mapSize);  // half a pixel
    // The player's position is moved slightly towards the sun, so that the ground below the player casts no
    // shadow on it.
    const glm::vec4 viewer = worldToShadowMap * glm::vec4(drawList_->viewerPose.position, 1);
    SetUniform(program, "viewerShadowPosition", glm::vec3(viewer) / 2.0f + 0.5f + kTowardsSun);
}

// Sets the haze, in whose colour distant objects disappear. Worlds without a sky have no haze.
void SceneRenderer::SetHazeUniforms(GLuint program) {
    glm::vec4 haze(0);
    // x: metres from the camera to where the haze starts, y: 1 / metres from there to where it is thickest
    glm::vec2 hazeRange(0, 1);
    if (const Sky* const sky = drawList_->sky) {
        haze = glm::vec4(ToVector(sky->haze), sky->maxHaze);
        hazeRange = glm::vec2(sky->hazeStart, 1 / std::max(sky->hazeEnd - sky->hazeStart, 1e-3f));
    }
    SetUniform(program, "haze", haze);
    SetUniform(program, "hazeRange", hazeRange);
}

// Sets the baked light of the ground: where its light map lies in the world, and the colours of the ground
// itself, into which distant painted lines fade. If the light is the same everywhere, the shader gets it as a
// single colour, which is faster.
void SceneRenderer::SetGroundUniforms(GLuint program) {
    const auto& [area, lightMapSize, pixels, isConstant] = drawList_->staticBatch.GroundLightMap();
    SetUniform(program, "lightMapArea", glm::vec4(area.min, 1.0f / glm::max(area.Size(), 1e-3f)));
    if (isConstant && !pixels.empty())
        SetUniform(program, "constantGroundLight", UnpackGroundLight(pixels[0]));
    const StaticBatch::Vertex& ground = drawList_->staticBatch.GroundColourVertex();
    SetUniform(program, "groundColourInShadow", UnpackColour(ground.colourInShadow));
    SetUniform(program, "groundSunContribution", UnpackColour(ground.sunContribution));
}

// Sets the strength of the rim light, which gives characters and weapons a bright edge.
void SceneRenderer::SetRimLightUniform(GLuint program) {
    constexpr float kRimStrength = 0.35f;
    // While a world has no static batch, walls and ground use the same shader as characters. They must not
    // get bright edges. A camera that doesn't clear everything only adds characters and weapons.
    const bool drawsWallsToo =
        drawList_->staticBatch.IsEmpty() && drawList_->camera->clear == Camera::Clear::Everything;
    SetUniform(program, "rimStrength", Quality::Instance().rimLight && !drawsWallsToo ? kRimStrength : 0);
}

// Sets the sunlight, and the directions from which the shader gets more ambient light: from above, and from
// one side of the sunlight, so that the edges of walls stay visible in the shade. The player's own hands and
// weapon have another camera than the world. For them, all directions are rotated, so that the light comes
// from the same side of the screen.
void SceneRenderer::SetSunlightUniforms(GLuint program) {
    const Lighting& lighting = drawList_->lighting;
    const glm::vec3& directionToSun = lighting.directionToSun;
    // Horizontal, and at a right angle to the sunlight.
    const glm::vec3 brighterSide(-directionToSun.z, 0, directionToSun.x);
    const glm::quat lightRotation = LightRotation();
    SetUniform(program, "upDirection", lightRotation * glm::vec3(0, 1, 0));
    SetUniform(program, "sunSideDirection", lightRotation * brighterSide);
    SetUniform(program, "directionToSun", lightRotation * directionToSun);
    SetUniform(program, "sunColour", lighting.sunColour * Lighting::kSunTint);  // warmer than the shade
}

// Sets the point lights. The player's own hands and weapon get them as ambient light, together with flashes,
// because their shader has no point lights.
void SceneRenderer::SetLocalLightUniforms(GLuint program) {
    if (drawList_->isViewModelPass) {
        SetUniform(program, "extraAmbientLight", LightOnPlayer());
    } else {
        SetUniform(program, "extraAmbientLight", glm::vec3(0));
        SetPointLightUniforms(program);
    }
}

// Returns the rotation by which the directions of the light are changed for the view model, the player's own
// hands and weapon. The view model's camera is rotated differently from the camera that draws the world, but
// the light has to come from the same side of the screen. Returns no rotation for the world.
glm::quat SceneRenderer::LightRotation() const {
    if (!drawList_->isViewModelPass) return {1, 0, 0, 0};
    const glm::quat& cameraRotation = drawList_->camera->Owner().WorldPose().rotation;
    return cameraRotation * glm::inverse(drawList_->viewerPose.rotation);
}

// Returns the light that the player gets from point lights and flashes.
glm::vec3 SceneRenderer::LightOnPlayer() const {
    constexpr float kFlashFraction = 0.5f;  // fraction of a flash's light that the player gets
    const glm::vec3& playerPosition = drawList_->viewerPose.position;
    glm::vec3 light = drawList_->lighting.PointLightsAt(playerPosition);
    for (const auto& flash : drawList_->flashes) {
        const float distance = glm::distance(flash.position, playerPosition) / flash.range;
        light += flash.colour * kFlashFraction * std::max(1 - distance, 0.0f);
    }
    return light;
}

// Sets the point lights that are nearest to the camera, as many as the settings allow. A light that is about
// to be replaced fades out, so that it doesn't vanish suddenly.
void SceneRenderer::SetPointLightUniforms(GLuint program) {
    constexpr std::size_t kMaxShaderLights = 12;  // the length of the shader's list
    const std::size_t maxCount =
        std::min(kMaxShaderLights, static_cast<std::size_t>(Quality::Instance().maxPointLights));
    const std::vector<RankedLight> chosenLights =
        ChoosePointLights(drawList_->lighting, drawList_->eye, maxCount);

    // The shader always adds up all lights of its list. Those that aren't needed stay black.
    std::array<glm::vec4, kMaxShaderLights> positionsAndInverseRanges{};  // xyz: position, w: 1 / range
    std::array<glm::vec3, kMaxShaderLights> colours{};
    for (std::size_t i = 0; i < chosenLights.size(); ++i) {
        const auto& [distance, light, fadeFactor] = chosenLights[i];
        positionsAndInverseRanges[i] = {light->position, 1 / light->range};
        colours[i] = light->colour * fadeFactor;
    }
    glUniform4fv(glGetUniformLocation(program, "pointLights"), kMaxShaderLights,
                 &positionsAndInverseRanges[0].x);
    glUniform3fv(glGetUniformLocation(program, "pointLightColours"), kMaxShaderLights, &colours[0].x);
}

// ---- warm-up ----

// A shader variant with the kind of vertices, the OpenGL state and the target that it is used with. Drivers
// compile a shader again for each such combination.
struct SceneRenderer::Pipeline {
    enum VertexSource {
        InstancedMesh,    // a mesh with an instance for each copy
        StaticBatchMesh,  // the single mesh of all static objects
        NoVertexBuffer    // the shader calculates the vertices
    };
    struct Shader {
        const char *vertexShader, *fragmentShader;
        VertexSource vertexSource;
    };
    enum Pass { OpaquePass, SkyPass, TransparentPass, DepthOnlyPass, FlashPass, ShadowPass, CopyShadowsPass };

    Shader shader;
    unsigned flags;  // ShaderFlag
    Pass pass;
    bool isInMenu = false;  // draws a character into the same target as the widgets around it

    static std::vector<Pipeline> All();
    bool IsInShadowMap() const { return pass == ShadowPass || pass == CopyShadowsPass; }
};

// Returns all pipelines that a match needs with the current graphics settings. A new shader variant or OpenGL
// state in SceneRenderer needs a new entry, with the flags that SceneRenderer passes to FindOrCompileShader()
// or UseSurfaceProgram(). Without an entry, the match stutters when the variant is first used.
std::vector<SceneRenderer::Pipeline> SceneRenderer::Pipeline::All() {
    constexpr Shader dynamicDepth{kDepthVertexShader, kDepthFragmentShader, InstancedMesh};
    constexpr Shader dynamicSurface{kSurfaceVertexShader, kSurfaceFragmentShader, InstancedMesh};
    constexpr Shader staticDepth{kDepthVertexShader, kDepthFragmentShader, StaticBatchMesh};
    constexpr Shader staticSurface{kStaticBatchVertexShader, kSurfaceFragmentShader, StaticBatchMesh};
    constexpr Shader copiedShadows{kCopyShadowsVertexShader, kCopyShadowsFragmentShader, NoVertexBuffer};
    constexpr Shader sky{kSkyVertexShader, kSkyFragmentShader, NoVertexBuffer};
    constexpr Shader flash{kFlashVertexShader, kFlashFragmentShader, NoVertexBuffer};

    const Quality& quality = Quality::Instance();
    const unsigned shadowFlags = Shadows | (quality.softShadowsAndSmoke ? SoftShadows : 0);
    const unsigned texturedFlags = shadowFlags | Textured;
    const unsigned staticFlags = InStaticBatch | shadowFlags;
    // Without ambient occlusion, the ground has the same light everywhere, unless there are point lights.
    const unsigned groundFlags =
        staticFlags | GroundShader | (quality.ambientOcclusion ? 0 : ConstantGroundLight);
    constexpr bool kInMenu = true;
    return {
        // Moving objects without a texture: their shadows, and themselves in menus and in the world.
        {dynamicDepth, NoFlags, ShadowPass},
        {dynamicSurface, shadowFlags, OpaquePass, kInMenu},
        {dynamicSurface, shadowFlags, OpaquePass},
        // Objects with a texture. Particles, glass and fading characters are drawn in the transparent passes.
        // Compiling this large shader at once would take too long. So it is first drawn into the shadow map,
        // though a match never does that. Without colours to write, the driver compiles only a part of the
        // shader there, and the rest in the next step.
        {dynamicSurface, texturedFlags, ShadowPass},
        {dynamicSurface, texturedFlags, TransparentPass, kInMenu},
        {dynamicSurface, texturedFlags, TransparentPass},
        {dynamicSurface, texturedFlags, DepthOnlyPass},
        {dynamicSurface, texturedFlags, OpaquePass},
        // The sky without and with the disc of the sun.
        {sky, NoFlags, SkyPass},
        {sky, SunDisc, SkyPass},
        // The static shadow map, and its copy in the shadow map.
        {staticDepth, InStaticBatch, ShadowPass},
        {copiedShadows, NoFlags, CopyShadowsPass},
        // The static batch: surfaces in the sun and in the shade, the ground, and lines painted on it.
        {staticSurface, staticFlags, OpaquePass},
        {staticSurface, InStaticBatch, OpaquePass},
        {staticSurface, groundFlags, OpaquePass},
        {staticSurface, groundFlags | GroundLinesShader, OpaquePass},
        // The player's hands and weapon. The textured shader is compiled in two steps, like the one above.
        {dynamicSurface, ViewModel, OpaquePass},
        {dynamicSurface, ViewModel | Textured, ShadowPass},
        {dynamicSurface, ViewModel | Textured, TransparentPass},
        // The light of muzzle flashes and explosions on the surfaces around them.
        {flash, NoFlags, FlashPass}};
}

// Makes the driver compile the shader of one pipeline in advance, so that a match doesn't stutter. Returns
// false if there is no pipeline with this index.
bool SceneRenderer::WarmUpPipeline(std::size_t pipelineIndex, const RenderTarget& worldTarget,
                                   const RenderTarget& menuTarget) {
    const std::vector<Pipeline> pipelines = Pipeline::All();
    if (pipelineIndex >= pipelines.size()) return false;
    WarmUp(pipelines[pipelineIndex], worldTarget, menuTarget);
    return true;
}

// Draws an invisible triangle as in a match, because drivers only finish a shader when something is drawn
// with it.
void SceneRenderer::WarmUp(const Pipeline& pipeline, const RenderTarget& worldTarget,
                           const RenderTarget& menuTarget) {
    CreateRenderTexturesOnce(worldTarget);
    SetWarmUpState(pipeline);
    CreateDynamicVertexArrayOnce();
    BindWarmUpTarget(pipeline, worldTarget, menuTarget);  // the functions above have bound other targets

    const GLuint program =
        FindOrCompileShader(pipeline.shader.vertexShader, pipeline.shader.fragmentShader, pipeline.flags);
    glUseProgram(program);
    SetWarmUpTexturesAndUniforms(pipeline, program);
    DrawWarmUpTriangle(pipeline);
    ResetState();
}

// Binds the framebuffer into which the pipeline draws in a match or a menu, because drivers compile a shader
// again for another kind of target.
void SceneRenderer::BindWarmUpTarget(const Pipeline& pipeline, const RenderTarget& worldTarget,
                                     const RenderTarget& menuTarget) {
    const GLuint target = pipeline.isInMenu ? menuTarget.Framebuffer() : worldTarget.Framebuffer();
    glBindFramebuffer(GL_FRAMEBUFFER, pipeline.IsInShadowMap() ? shadowMap_.framebuffer : target);
}

// Binds the textures that the shader will read in a match.
void SceneRenderer::SetWarmUpTexturesAndUniforms(const Pipeline& pipeline, GLuint program) {
    glUniform2i(glGetUniformLocation(program, "gridSize"), 1, 1);  // the sky's shader divides by it
    BindLightTextures();
    if (pipeline.pass == Pipeline::CopyShadowsPass) BindStaticShadowMap();
}

// Creates the textures that shaders read in a match and that don't exist yet: the light map of the ground,
// both shadow maps, and the copy of the depth buffer. Some of these functions bind framebuffers.
void SceneRenderer::CreateRenderTexturesOnce(const RenderTarget& worldTarget) {
    CreateStaticBatchBuffersOnce();
    CreateShadowMapOnce(glm::ivec2(Quality::Instance().shadowMapSize));
    if (!staticShadowMap_.framebuffer) ResizeStaticShadowMap();
    canReadDepth_ = CanReadDepth(worldTarget);
    if (canReadDepth_) CopyDepthBuffer(worldTarget);
}

// Sets the same OpenGL state as the functions that draw this pass in a match, for example
// DrawFlashLights(), because drivers compile a shader again for another state.
void SceneRenderer::SetWarmUpState(const Pipeline& pipeline) {
    SetEmptyScissor();
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LEQUAL);
    glDepthMask(pipeline.pass == Pipeline::OpaquePass || pipeline.IsInShadowMap());
    glDisable(GL_BLEND);
    if (pipeline.pass == Pipeline::CopyShadowsPass) glDepthFunc(GL_ALWAYS);
    if (pipeline.pass == Pipeline::TransparentPass) SetStateForBlending();
    if (pipeline.pass == Pipeline::DepthOnlyPass) SetStateForFadingDepth();
    if (pipeline.pass == Pipeline::FlashPass) SetFlashBlending();
}

// Draws an invisible triangle with the vertex format of all objects that aren't in the static batch.
void SceneRenderer::DrawInstancedWarmUpTriangle() {
    resources_.Bind(whiteTexture_);
    const std::vector<DrawList::Instance> instances(1);
    UploadInstances(instances);
    DrawMesh({invisibleMesh_, nullptr}, kFirstOpaqueInstance, 1);
}

// Draws an invisible triangle with the vertex format of the static batch. This overwrites the indices of the
// visible triangles, which DrawStaticBatch() uploads again in each frame.
void SceneRenderer::DrawStaticBatchWarmUpTriangle() {
    const std::vector<std::uint32_t>& indices = invisibleMesh_->indices;
    glBindVertexArray(staticVertexArray_);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(indices.size() * sizeof(indices[0])),
                 indices.data(), GL_STREAM_DRAW);
    glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
}

// Draws an invisible triangle whose vertices the shader calculates.
void SceneRenderer::DrawWarmUpTriangleWithoutVertexBuffer() {
    glBindVertexArray(emptyVertexArray_);
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

// Draws an invisible triangle, so that the driver compiles the current shader. The vertices have the same
// format as in a match, otherwise the driver would compile the shader again there.
void SceneRenderer::DrawWarmUpTriangle(const Pipeline& pipeline) {
    switch (pipeline.shader.vertexSource) {
        case Pipeline::InstancedMesh:
            DrawInstancedWarmUpTriangle();
            break;
        case Pipeline::StaticBatchMesh:
            DrawStaticBatchWarmUpTriangle();
            break;
        case Pipeline::NoVertexBuffer:
            DrawWarmUpTriangleWithoutVertexBuffer();
            break;
    }
}

}  // namespace engine
