/*
 * Draws a list of scenery into a render target with OpenGL, and copies one target into another
 * while smoothing, scaling or grading it. For each list the instances are uploaded first, then the
 * sun's shadow map is brought up to date, and then come solid things, the static batch, the sky,
 * flashes and see-through things, since later passes blend with or read what earlier ones left.
 * The passes share the current list in `scenery_`, the size of the camera's part in `pixels_`, and
 * the cache of linked programs. Shader variants are chosen by flags and linked on first use,
 * unless the warm-up steps have done so before. A current OpenGL context is needed throughout,
 * from construction on.
 */
#include "engine/render/painter.h"

#include <algorithm>
#include <cstddef>
#include <glm/gtc/type_ptr.hpp>
#include <glm/trigonometric.hpp>
#include <string>
#include <utility>

#include "engine/render/quality.h"
#include "engine/render/shaders.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

// Acts on the program in use, so `program` has to be that one. A name that the shader variant
// lacks has the location -1, which OpenGL ignores; this is why callers can set the same uniforms
// for every variant.
void Set(GLuint program, const char* name, float value) {
    glUniform1f(glGetUniformLocation(program, name), value);
}
void Set(GLuint program, const char* name, const glm::vec2& value) {
    glUniform2fv(glGetUniformLocation(program, name), 1, &value.x);
}
void Set(GLuint program, const char* name, const glm::vec3& value) {
    glUniform3fv(glGetUniformLocation(program, name), 1, &value.x);
}
void Set(GLuint program, const char* name, const glm::vec4& value) {
    glUniform4fv(glGetUniformLocation(program, name), 1, &value.x);
}
void Set(GLuint program, const char* name, const glm::mat4& value) {
    glUniformMatrix4fv(glGetUniformLocation(program, name), 1, GL_FALSE, glm::value_ptr(value));
}
// Samplers can only be set as whole numbers, so the float overload of Set() wouldn't do for them.
void SetWhole(GLuint program, const char* name, int value) {
    glUniform1i(glGetUniformLocation(program, name), value);
}

// Drops the alpha, which the callers either don't need or pass on separately.
glm::vec3 Of(const Colour& colour, float strength = 1) {
    return glm::vec3(colour.r, colour.g, colour.b) * strength;
}

// Unpacks 0xbbggrr, with red in the lowest byte: 0x0000ff becomes (1, 0, 0). The shift binds
// tighter than the mask, so each channel is moved down before it is cut off.
glm::vec3 Of(std::uint32_t packed) {
    return glm::vec3(packed & 255, packed >> 8 & 255, packed >> 16 & 255) / 255.0f;
}

// Because of this entry, Draw() adds kPlain.size() to each position in the instance buffer, and
// DrawDynamicBatch() can use position 0.
const std::vector<DrawList::Instance> kPlain(1);  // comes before all others, for who needs none
// Is put in with a bitwise or, so 1024 becomes 1026, and 1 becomes 3.
constexpr int kUneven = 2;  // with it no size is a power of two: drivers have programs of their own for those
// The length of both lamp arrays that SetLight() sends. The arrays in the shader have to be as
// long.
constexpr std::size_t kMostLamps = 12;  // that the shaders know

// Puts several lists into one buffer, one after the other, and leaves the buffer bound. The order
// of the lists decides at which index each of them begins, so the callers' offsets have to follow
// it.
template <class T>
void Upload(GLuint buffer, std::initializer_list<const std::vector<T>*> lists) {
    std::size_t count = 0;
    for (const auto* list : lists) count += list->size();
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    // Asks for new storage instead of writing over the old, so the driver needn't wait for draws
    // that still read the previous content.
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(count * sizeof(T)), nullptr, GL_STREAM_DRAW);
    std::size_t first = 0;
    for (const auto* list : lists) {
        glBufferSubData(GL_ARRAY_BUFFER, static_cast<GLintptr>(first * sizeof(T)),
                        static_cast<GLsizeiptr>(list->size() * sizeof(T)), list->data());
        first += list->size();
    }
}

// What is see-through leaves its colour or, unseen, its depth.
void MixSheer(bool unseen) {
    const GLboolean colours = !unseen;
    glEnable(GL_BLEND);
    // Expects colours that are already multiplied by their alpha, like the clear colour in Draw().
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glColorMask(colours, colours, colours, colours);
    // Exactly one of the two is written. A depth-only draw hides what is drawn later behind it,
    // while a coloured one leaves the depths alone, so that it can't cut off others that come
    // after it.
    glDepthMask(unseen);
}

// What is drawn into it leaves only its depth in the texture.
GLuint DepthFrame(GLuint texture) {
    GLuint frame = 0;
    glGenFramebuffers(1, &frame);
    glBindFramebuffer(GL_FRAMEBUFFER, frame);
    glBindTexture(GL_TEXTURE_2D, texture);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    constexpr GLenum kNothing = GL_NONE;
    // There is no colour attachment. OpenGL 3.3 treats a framebuffer as incomplete if its draw or
    // read buffer names an attachment that doesn't exist, so both are set to none.
    glDrawBuffers(1, &kNothing);
    glReadBuffer(GL_NONE);
    // The new framebuffer and the texture are still bound at this point. ResizeStaticShadowMap()
    // relies on that for the texture.
    return frame;
}

}  // namespace

Painter::Painter(GpuResources& card)
    : card_(card),
      white_(std::make_shared<Texture>(glm::ivec2(2))),
      emptyTriangle_(std::make_shared<Mesh>()) {
    // Two by two pixels with four bytes each make the 16 bytes.
    const std::vector<std::uint8_t> white(16, 255);  // it can be halved, as all others can
    white_->Write({0, 0}, {2, 2}, white);
    // All three corners are the same vertex, so the triangle covers no pixel. It serves to make a
    // driver prepare a program without showing anything.
    emptyTriangle_->vertices.resize(4), emptyTriangle_->triangles = {0, 0, 0};
    glGenBuffers(1, &instances_);
    glGenBuffers(1, &corners_);
    // The core profile refuses to draw without a vertex array, even if the shader reads no
    // attributes. The sky, the flashes, the mending of shadows and the post-processing use this
    // one.
    glGenVertexArrays(1, &empty_);
    glGenBuffers(1, &smallCorners_);
    glGenBuffers(1, &smallTriangles_);

    // A sampler object overrides the filter and the wrapping of whichever texture is bound to the
    // same unit, so surfaces repeat their textures regardless of how each texture itself is set
    // up.
    glGenSamplers(1, &repeating_);
    glSamplerParameteri(repeating_, GL_TEXTURE_WRAP_S, GL_REPEAT);
    glSamplerParameteri(repeating_, GL_TEXTURE_WRAP_T, GL_REPEAT);
    glSamplerParameteri(repeating_, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glSamplerParameteri(repeating_, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

void Painter::Draw(const DrawList& scenery, const RenderTarget& target) {
    // Only the address is kept, and the private methods read the list through it, so the list has
    // to outlive this call.
    scenery_ = &scenery;
    // Uniforms stay in a program from one picture to the next. Forgetting which programs have been
    // set up makes UseSurfaceProgram() send the new camera and light to each one again.
    lit_.clear();
    const Camera& camera = *scenery.camera;
    card_.FreeUnused();
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LEQUAL);
    glDepthMask(GL_TRUE);
    glEnable(GL_CULL_FACE);
    // Has to come before the upload, because on its first call it fills the instance buffer with
    // entries of its own.
    CreateSurfaceVertexArray();
    // The order fixes the offsets used below. With 3 opaque instances and 2 shadow casters, the
    // opaque ones begin at 1, the casters at 4 and the transparent ones at 6, since the plain
    // instance takes position 0.
    Upload(instances_, {&kPlain, &scenery_->opaque.instances, &scenery_->shadowCasters.instances,
                        &scenery_->transparentInstances});
    if (!scenery_->transparentVertices.empty()) Upload(corners_, {&scenery_->transparentVertices});
    const StaticBatch& staticBatch = scenery_->staticBatch;
    // The new count is stored in the same step, so each change is uploaded once. While the batch
    // is empty nothing is stored, and the upload happens when it has content again.
    if (!staticBatch.Empty() &&
        std::exchange(staticBatchChanges_, staticBatch.ChangeCount()) != staticBatch.ChangeCount()) {
        CreateStaticBatchBuffers();
        UploadStaticBatch(staticBatch.Vertices(), staticBatch.GroundLightMap());
    }
    // Comes before the target is bound, since it binds framebuffers and sets a viewport of its
    // own, and the surfaces below read its result.
    DrawShadows();

    glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
    // Both edges are rounded before they are subtracted, so that neighbouring cameras meet without
    // a gap. In 1000 pixels, a camera from 0.333 to 0.667 gets pixels 333 to 666, which are 334,
    // and the next one starts at 667.
    const glm::ivec2 low = glm::round(camera.low * glm::vec2(target.Size()));
    const glm::ivec2 size = glm::ivec2(glm::round(camera.high * glm::vec2(target.Size()))) - low;
    glViewport(low.x, low.y, size.x, size.y);
    glScissor(low.x, low.y, size.x, size.y);
    // glClear() ignores the viewport but obeys the scissor, so this keeps the clearing below
    // inside the camera's part of the target.
    glEnable(GL_SCISSOR_TEST);
    // SetLight() sends this to the shaders, so it has to be set before the first
    // UseSurfaceProgram().
    pixels_ = size;
    const unsigned shadows = ShadowFlags();
    // Who draws with the processor ends what he has begun before he reads the sun's new picture for the first
    // time. So that comes before there is anything: three times the same place.
    if (shadows & Shadows) {
        DrawList::DynamicBatch nothing;
        nothing.vertices.resize(1), nothing.triangles = {0, 0, 0};
        UseSurfaceProgram(shadows);
        DrawDynamicBatch(nothing);
    }
    const bool hasSky = camera.clear == Camera::Clear::Everything && scenery_->sky;
    // DrawSky() leaves out the lowest rows if they show nothing but haze. What is seen there is
    // this clear colour, so it has to be the same haze.
    const Colour& background = hasSky ? scenery_->sky->haze : camera.background;
    glClearColor(background.r * background.a, background.g * background.a, background.b * background.a,
                 background.a);
    if (camera.clear == Camera::Clear::Everything) glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    if (camera.clear == Camera::Clear::Depth) glClear(GL_DEPTH_BUFFER_BIT);

    if (!scenery_->opaque.vertices.empty()) {
        UseSurfaceProgram(shadows);
        DrawDynamicBatch(scenery_->opaque);
    }
    for (const auto& draw : scenery_->opaque.draws) {
        UseSurfaceProgram(shadows | (draw.drawable.texture ? Textured : 0));
        Draw(draw, 0);
    }
    if (!scenery_->isFirstPerson) DrawStaticBatch();
    const float high = camera.TanHalfFieldOfView();
    // Half the width and height of the view at a distance of 1. If the tangent is 0.5 and the
    // picture has 1600 by 800 pixels, this is (1, 0.5).
    const glm::vec2 reach(high * static_cast<float>(size.x) / static_cast<float>(size.y), high);
    if (hasSky) DrawSky(reach);
    hasDepths_ = Quality::Instance().softEdges &&
                 target.Framebuffer() != 0;  // of the window itself they can't be read
    // The copy of the depths has to be made first, and after everything solid has been drawn.
    // Without it, flashes are left out.
    if (hasDepths_ && !scenery_->isFirstPerson && !scenery_->flashes.empty()) {
        CopyDepthBuffer(target);
        DrawFlashes();
    }
    // Comes last, because it blends with the colours that are already there.
    if (!scenery_->transparent.empty()) DrawTransparent(target);
    ResetState();
}

// What the surfaces' program has to know of the sun's picture.
unsigned Painter::ShadowFlags() const {
    // This return comes before the look at the sun, so a first-person list never redraws the
    // shadow map. The map keeps what an earlier list has put there.
    if (scenery_->isFirstPerson) return FirstPerson;
    const Light* const sun = scenery_->lighting.sunLight;
    if (!sun || sun->shadows == Light::Shadows::None) return 0;
    return sun->shadows == Light::Shadows::Soft && Quality::Instance().softEdges ? Shadows | Soft : Shadows;
}

void Painter::DrawTransparent(const RenderTarget& target) {
    // One textured program serves all see-through draws, so that the program needn't change
    // between them; those without a texture get the white one.
    const GLuint program = UseSurfaceProgram(ShadowFlags() | Textured);
    // Solid things may have used this same program in this picture with a value of 1. It needn't
    // be put back, because nothing solid follows, and SetLight() sets it again for the next
    // picture.
    Set(program, "solid", 0);
    Set(program, "knowsBehind", hasDepths_);
    const auto isSoft = [](const DrawList::Instance& instance) { return instance.softDistance > 0; };
    // The copy takes time, so it is made only if at least one instance fades near what is behind
    // it. It has to come before the loop, as depth-only draws would otherwise add their own depths
    // to it.
    if (hasDepths_ && std::ranges::any_of(scenery_->transparentInstances, isSoft)) CopyDepthBuffer(target);
    // See-through instances stand behind the opaque ones and the shadow casters in the buffer, as
    // uploaded in Draw().
    const std::size_t first = scenery_->opaque.instances.size() + scenery_->shadowCasters.instances.size();
    for (const auto& draw : scenery_->transparent) {
        if (!draw.drawable.texture) card_.Bind(white_);
        MixSheer(draw.depthOnly);
        Draw(draw, first);
    }
    glDisable(GL_BLEND);
}

// As it was found, for widgets and others.
void Painter::ResetState() {
    // glClear() obeys the colour and depth masks. MixSheer() may have switched off either, and the
    // next picture would then not be cleared fully.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glDepthFunc(GL_LEQUAL);
    glDisable(GL_BLEND);
    glDisable(GL_CULL_FACE);
    glDisable(GL_DEPTH_TEST);
    glFrontFace(GL_CCW);
    // Otherwise the repeating sampler would go on overriding the settings of textures that others
    // bind to unit 0, such as the one in PostProcess().
    glBindSampler(0, 0);
    glBindVertexArray(0);
}

// ---- programs ----

// Some drivers change their ways for corners that come from somewhere else again and again, and then make all
// programs anew. So that happens with the smallest one, before there are others.
void Painter::CreateSurfaceVertexArray() {
    if (surfaceVertexArray_) return;
    constexpr std::size_t kAgain = 16;
    glGenVertexArrays(1, &surfaceVertexArray_);
    // Any framebuffer will do here, even one of 3 by 3 pixels. DrawShadows() gives the map its
    // real size later.
    if (!shadowMap_.frame) shadowMap_.Resize(glm::ivec2(1 | kUneven));
    glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.frame);
    glEnable(GL_SCISSOR_TEST);
    // An empty scissor rectangle lets no pixel through, but the draws still reach the driver.
    glScissor(0, 0, 0, 0);
    glUseProgram(Program(kDepthVertexShader, kDepthFragmentShader, 0));
    const std::vector<DrawList::Instance> places(kAgain);
    Upload(instances_, {&kPlain, &places});
    // Each round starts at another instance, so the attribute pointers change 16 times, as they
    // will when real things are drawn.
    for (std::size_t place = 0; place < kAgain; ++place) Draw({{emptyTriangle_, nullptr}, place, 1}, 0);
}

// A driver makes a program when something is first drawn with it, anew for each kind of corners and each way
// to lay them over what is there, and takes up to a tenth of a second. Here all do so where nothing is seen.
bool Painter::WarmUpShader(std::size_t step, const RenderTarget& world, const RenderTarget& amongWidgets) {
    // Where the corners come from: instanced meshes through Draw(), the static batch's own vertex
    // array, or no attributes.
    enum Corners { Copies, Still, None };
    // The combinations of depth test, masks and blending that the real passes use.
    enum Over { Solid, Behind, Sheer, Unseen, Glow, Shadow, Mended };
    struct Use {
        const char *vertices, *pixels;
        unsigned skills;
        Corners corners;
        Over over;
        bool isAmongWidgets = false;
    };
    // These flags have to be combined just as ShadowFlags() and DrawStaticBatch() do it. With
    // another combination a program would be linked that is never drawn with, and the one needed
    // would still cause a delay later.
    const Quality& quality = Quality::Instance();
    const unsigned sun = Shadows | (quality.softEdges ? Soft : 0),
                   ground = OfStaticBatch | sun | Ground | (quality.ambientOcclusion ? 0 : UniformLight);
    const Use uses[] = {
        {kDepthVertexShader, kDepthFragmentShader, 0, Copies, Shadow},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun, Copies, Solid, true},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun, Copies, Solid},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun | Textured, Copies, Shadow},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun | Textured, Copies, Sheer, true},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun | Textured, Copies, Sheer},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun | Textured, Copies, Unseen},
        {kSurfaceVertexShader, kSurfaceFragmentShader, sun | Textured, Copies, Solid},
        {kSkyVertexShader, kSkyFragmentShader, 0, None, Behind},
        {kSkyVertexShader, kSkyFragmentShader, SunDisc, None, Behind},
        {kDepthVertexShader, kDepthFragmentShader, OfStaticBatch, Still, Shadow},
        {kRestoreShadowsVertexShader, kRestoreShadowsFragmentShader, 0, None, Mended},
        {kStaticBatchVertexShader, kSurfaceFragmentShader, OfStaticBatch | sun, Still, Solid},
        {kStaticBatchVertexShader, kSurfaceFragmentShader, OfStaticBatch, Still, Solid},
        {kStaticBatchVertexShader, kSurfaceFragmentShader, ground, Still, Solid},
        {kStaticBatchVertexShader, kSurfaceFragmentShader, ground | Line, Still, Solid},
        {kSurfaceVertexShader, kSurfaceFragmentShader, FirstPerson, Copies, Solid},
        {kSurfaceVertexShader, kSurfaceFragmentShader, FirstPerson | Textured, Copies, Shadow},
        {kSurfaceVertexShader, kSurfaceFragmentShader, FirstPerson | Textured, Copies, Sheer},
        {kFlashVertexShader, kFlashFragmentShader, 0, None, Glow}};
    // Each call handles one entry, so the caller can spread the work by counting `step` up from 0
    // until this returns false.
    if (step >= std::size(uses)) return false;
    const Use& use = uses[step];

    // Nothing from here on reads `scenery_`, so the steps can run before the first list is drawn.
    // What the draws need, like buffers and shadow maps, is created here instead.
    CreateStaticBatchBuffers();
    if (!shadowMap_.frame) shadowMap_.Resize(glm::ivec2(quality.shadowMapSize | kUneven));
    // Takes its size from the shadow map, so that one has to exist first.
    if (!staticShadowMap_.frame) ResizeStaticShadowMap();
    hasDepths_ = quality.softEdges && world.Framebuffer() != 0;
    if (hasDepths_) CopyDepthBuffer(world);

    const bool isShadow = use.over == Shadow || use.over == Mended;
    glBindFramebuffer(GL_FRAMEBUFFER, isShadow             ? shadowMap_.frame
                                      : use.isAmongWidgets ? amongWidgets.Framebuffer()
                                                           : world.Framebuffer());
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 0, 0);
    glEnable(GL_DEPTH_TEST);
    // Repeats the depth tests of RestoreStaticShadows() and DrawFlashes(); the others use the
    // usual one.
    glDepthFunc(use.over == Mended ? GL_ALWAYS : use.over == Glow ? GL_GEQUAL : GL_LEQUAL);
    glDepthMask(use.over == Solid || isShadow);
    use.over == Glow ? glEnable(GL_BLEND) : glDisable(GL_BLEND);
    if (use.over == Sheer || use.over == Unseen) MixSheer(use.over == Unseen);
    if (use.over == Glow) glBlendFunc(GL_DST_COLOR, GL_ONE);

    CreateSurfaceVertexArray();
    // Replaces the 16 entries that CreateSurfaceVertexArray() may have left. The draw below uses
    // the second one, since Draw() skips the first.
    Upload(instances_, {&kPlain, &kPlain});
    const GLuint program = Program(use.vertices, use.pixels, use.skills);
    glUseProgram(program);
    // Gives the sky a net of a single cell. In programs without such a uniform the location is -1,
    // and the call does nothing.
    glUniform2i(glGetUniformLocation(program, "net"), 1, 1);
    BindLight();
    // BindLight() has just put the shadow map on unit 1, but this pass draws into that map and
    // reads from the static one.
    if (use.over == Mended) {
        glActiveTexture(GL_TEXTURE1);
        glBindTexture(GL_TEXTURE_2D, staticShadowMap_.picture);
        glActiveTexture(GL_TEXTURE0);
    }
    if (use.corners == Copies) {
        Draw({{emptyTriangle_, white_}, 0, 1}, 0);
    } else if (use.corners == Still) {
        glBindVertexArray(staticBatch_);
        // The element buffer belongs to the bound vertex array, so this fills the static batch's
        // indices with three zeros. Vertex 0 exists even before there is a scene, see
        // CreateStaticBatchBuffers().
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, 3 * sizeof(std::uint32_t), emptyTriangle_->triangles.data(),
                     GL_STREAM_DRAW);
        glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
    } else {
        glBindVertexArray(empty_);
        glDrawArrays(GL_TRIANGLES, 0, 3);
    }
    ResetState();
    return true;
}

GLuint Painter::Program(const char* vertices, const char* pixels, unsigned skills) {
    // The key leaves out the pixels' shader, so a vertex shader with given flags must always go
    // with the same one. A new entry is 0, and stays so if LinkProgram() throws, in which case the
    // next call tries again.
    GLuint& program = programs_[{vertices, skills}];
    if (program) return program;
    // Each flag that is set becomes a #define in front of both shaders. Shadows with Soft, for
    // instance, gives SHADOWS and SOFT. LinkProgram() puts the #version line before them, where it
    // has to stand.
    constexpr std::pair<unsigned, const char*> kNames[] = {{OfStaticBatch, "STATIC_BATCH"},
                                                           {Ground, "GROUND"},
                                                           {Textured, "PICTURE"},
                                                           {Shadows, "SHADOWS"},
                                                           {Soft, "SOFT"},
                                                           {FirstPerson, "HELD"},
                                                           {Smooth, "SMOOTH"},
                                                           {ColourGrading, "TONE"},
                                                           {SunDisc, "SUN"},
                                                           {Line, "LINE"},
                                                           {Scaled, "SCALED"},
                                                           {UniformLight, "EVEN"}};
    std::string names;
    for (const auto& [skill, name] : kNames)
        if (skills & skill) names += std::string("#define ") + name + "\n";
    program = LinkProgram(names + vertices, names + pixels);
    glUseProgram(program);
    // Texture units are fixed for all programs, so this is needed only once after linking. Unit 1
    // has two names because drawing surfaces reads the shadow map there, and mending that map
    // reads the static one.
    for (const auto& [name, unit] :
         {std::pair{"picture", 0}, {"shadows", 1}, {"standing", 1}, {"behind", 2}, {"groundLight", 3}})
        SetWhole(program, name, unit);
    return program;
}

GLuint Painter::UseSurfaceProgram(unsigned skills) {
    const GLuint program = Program(skills & OfStaticBatch ? kStaticBatchVertexShader : kSurfaceVertexShader,
                                   kSurfaceFragmentShader, skills);
    glUseProgram(program);
    // The camera and the light are the same for the whole picture, so each program gets them only
    // when it is first used in it.
    if (std::ranges::find(lit_, program) != lit_.end()) return program;
    lit_.push_back(program);
    SetLight(program);
    return program;
}

void Painter::BindLight() {
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, shadowMap_.picture);
    glActiveTexture(GL_TEXTURE3);
    glBindTexture(GL_TEXTURE_2D, groundLight_);
    // Unit 0 has to be active again at the end, because textures of surfaces are bound to the
    // active unit afterwards.
    glActiveTexture(GL_TEXTURE0);
    glBindSampler(0, repeating_);
}

void Painter::SetLight(GLuint program) {
    const Lighting& light = scenery_->lighting;
    const Sky* const sky = scenery_->sky;
    BindLight();
    Set(program, "sight", glm::vec2(scenery_->camera->nearest, scenery_->camera->farthest));
    // The usual case; DrawTransparent() sets it to 0 afterwards.
    Set(program, "solid", 1);
    Set(program, "toClip", scenery_->view.ToClip());
    Set(program, "toSun", scenery_->shadowFrustum.ToClip());
    // How much of the world one pixel of the shadow map covers. Without shadows the map may have
    // no size yet, and the limit of 1 avoids a division by 0.
    const glm::vec2 sunPixels(glm::max(shadowMap_.size, 1)), sunPixel = scenery_->shadowAreaSize / sunPixels;
    Set(program, "sunPixel", std::max(sunPixel.x, sunPixel.y));
    // Half a pixel of the shadow map, in coordinates that run from 0 to 1 across it.
    Set(program, "step", 0.5f / sunPixels);
    Set(program, "eye", scenery_->eye);
    Set(program, "haze", sky ? glm::vec4(Of(sky->haze), sky->hazeMost) : glm::vec4(0));
    // The start of the haze and the reciprocal of its length, which spares the shader a division.
    // Haze from 50 to 250 gives (50, 0.005), and (150 - 50) * 0.005 is 0.5 halfway through. The
    // lower limit covers a haze that starts and ends at the same distance.
    Set(program, "hazeRange",
        sky ? glm::vec2(sky->hazeFrom, 1 / std::max(sky->hazeTo - sky->hazeFrom, 1e-3f)) : glm::vec2(0, 1));
    // The names are bound by position, so they have to follow the order of the members of the
    // light map.
    const auto& [area, pictureSize, pixels, isEven] = scenery_->staticBatch.GroundLightMap();
    Set(program, "area", glm::vec4(area.low, 1.0f / glm::max(area.Size(), 1e-3f)));
    // If the light is the same everywhere, the first pixel stands for all. It has ten bits for
    // each colour with red lowest, so 1023 is pure red; this is the same layout in which
    // UploadStaticBatch() passes the pixels to OpenGL.
    if (isEven && !pixels.empty())
        Set(program, "evenLight",
            glm::vec3(pixels[0] & 1023, pixels[0] >> 10 & 1023, pixels[0] >> 20 & 1023) / 1023.0f);
    const StaticBatch::Vertex& ground = scenery_->staticBatch.GroundVertex();
    Set(program, "groundShade", Of(ground.shadowColour));
    Set(program, "groundSunny", Of(ground.sunContribution));
    Set(program, "pixels", glm::vec2(pixels_) / 2.0f);
    const bool hasFigures =
        !scenery_->staticBatch.Empty() || scenery_->camera->clear != Camera::Clear::Everything;
    Set(program, "rim", Quality::Instance().rim && hasFigures ? 0.35f : 0);

    // What is held turns with its holder, though it stands somewhere else.
    const glm::quat turned = scenery_->isFirstPerson ? scenery_->camera->Owner().Global().rotation *
                                                           glm::inverse(scenery_->viewerPose.rotation)
                                                     : glm::quat(1, 0, 0, 0);
    // The same numbers as Lighting::kSunTint. If one changes, the other has to follow.
    const glm::vec3 warm(0.66f, 0.62f, 0.57f), &way = light.directionToSun;
    Set(program, "up", turned * glm::vec3(0, 1, 0));
    // The dot product of this with a normal is -way.z * normal.x + way.x * normal.z, which is
    // `sideways` in Lighting::AmbientLight().
    Set(program, "aside", turned * glm::vec3(-way.z, 0, way.x));
    Set(program, "sunWay", turned * way);
    Set(program, "sunColour", light.sunColour * warm);
    // Held things get a single value for all lamps and flashes, measured at the viewer. A flash 4
    // m away with a range of 10 adds (1 - 0.4) * 0.5, or 0.3 of its colour; beyond its range it
    // adds nothing.
    glm::vec3 around(0);
    if (scenery_->isFirstPerson) {
        around = light.LampLight(scenery_->viewerPose.position);
        for (const auto& flash : scenery_->flashes) {
            const float away = glm::distance(flash.place, scenery_->viewerPose.position) / flash.range;
            around += flash.colour * 0.5f * std::max(1 - away, 0.0f);
        }
    }
    Set(program, "around", around);
    // The viewer's place in the shadow map, moved from -1..1 to 0..1. There is no division by w,
    // which is right as long as the sun's projection is parallel. The depth is reduced by 0.001 so
    // that a surface at just this place doesn't count as standing before it.
    const glm::vec4 spot = scenery_->shadowFrustum.ToClip() * glm::vec4(scenery_->viewerPose.position, 1);
    Set(program, "holder", glm::vec3(spot) / 2.0f + 0.5f - glm::vec3(0, 0, 0.001f));

    // The nearest lamps. Before one gives way to another it has faded.
    if (scenery_->isFirstPerson) return;
    constexpr float kFades = 4;  // metres
    std::vector<std::pair<float, std::size_t>> order;
    // Sorts by the distance to the edge of a lamp's reach, with the range in w. A lamp with a
    // range of 25 at 30 m gets 5, and so comes before one with a range of 2 at 10 m, which gets 8.
    for (std::size_t i = 0; i < light.lamps.size(); ++i)
        order.emplace_back(glm::distance(glm::vec3(light.lamps[i]), scenery_->eye) - light.lamps[i].w, i);
    std::ranges::sort(order);
    const std::size_t most = std::min(kMostLamps, static_cast<std::size_t>(Quality::Instance().maxLamps));
    // The first lamp that finds no room, which has to be read before the list is cut. If all have
    // room, the huge number keeps them from fading.
    const float next = order.size() > most ? order[most].first : 1e9f;
    order.resize(std::min(order.size(), most));
    // Both arrays are always sent in full. The zeros replace lamps that an earlier picture has
    // left in the program.
    std::array<glm::vec4, kMostLamps> places{};
    std::array<glm::vec3, kMostLamps> colours{};
    for (std::size_t i = 0; i < order.size(); ++i) {
        const auto [away, lamp] = order[i];
        places[i] = {glm::vec3(light.lamps[lamp]), 1 / light.lamps[lamp].w};
        // With `next` at 10, a lamp at 8 has (10 - 8) / 4, or half its strength, and one at 6 or
        // less has all of it. At the moment when two lamps change places both are at 0, so nothing
        // jumps. The order keeps this from becoming negative.
        colours[i] = light.lampColours[lamp] * std::min((next - away) / kFades, 1.0f);
    }
    glUniform4fv(glGetUniformLocation(program, "lamps"), kMostLamps, &places[0].x);
    glUniform3fv(glGetUniformLocation(program, "lampColours"), kMostLamps, &colours[0].x);
}

// ---- the static batch ----

void Painter::CreateStaticBatchBuffers() {
    if (staticBatch_) return;
    glGenVertexArrays(1, &staticBatch_);
    glGenBuffers(1, &staticBatchCorners_);
    glGenBuffers(1, &staticBatchTriangles_);
    // The vertex array records the attribute pointers and the element buffer, so it has to be
    // bound before them and unbound before anything else binds an element buffer.
    glBindVertexArray(staticBatch_);
    glBindBuffer(GL_ARRAY_BUFFER, staticBatchCorners_);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, staticBatchTriangles_);
    using Corner = StaticBatch::Vertex;
    const auto take = [](GLuint place, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(place);
        // Anything but floats is normalised: signed bytes arrive in the shader as -1 to 1, and
        // unsigned ones as 0 to 1.
        glVertexAttribPointer(place, count, type, type != GL_FLOAT, sizeof(Corner),
                              reinterpret_cast<const void*>(offset));
    };
    take(0, 3, GL_FLOAT, offsetof(Corner, position));
    take(1, 4, GL_BYTE, offsetof(Corner, normal));
    take(2, 4, GL_UNSIGNED_BYTE, offsetof(Corner, shadowColour));
    take(3, 4, GL_UNSIGNED_BYTE, offsetof(Corner, sunContribution));
    glBindVertexArray(0);
    glGenTextures(1, &groundLight_);
    // One vertex and a 3 by 3 light map of zeros, so that WarmUpShader() can draw before a scene
    // has been uploaded.
    UploadStaticBatch({StaticBatch::Vertex()}, {{}, {3, 3}, std::vector<std::uint32_t>(9)});
}

void Painter::UploadStaticBatch(const std::vector<StaticBatch::Vertex>& corners,
                                const StaticBatch::LightMap& light) {
    // The attribute pointers refer to the buffer object and not to its storage, so the vertex
    // array stays valid when the data is replaced by more or less.
    glBindBuffer(GL_ARRAY_BUFFER, staticBatchCorners_);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(corners.size() * sizeof(corners[0])),
                 corners.data(), GL_STATIC_DRAW);
    glActiveTexture(GL_TEXTURE3);
    glBindTexture(GL_TEXTURE_2D, groundLight_);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB10_A2, light.size.x, light.size.y, 0, GL_RGBA,
                 GL_UNSIGNED_INT_2_10_10_10_REV, light.pixels.data());
    // Only the first level is uploaded. The default filter expects smaller levels too, and without
    // them the texture would be incomplete.
    for (const auto& [name, value] : {std::pair<GLenum, GLint>{GL_TEXTURE_MIN_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
                                      {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE}})
        glTexParameteri(GL_TEXTURE_2D, name, value);
    glActiveTexture(GL_TEXTURE0);
}

void Painter::DrawStaticBatch() {
    const auto& still = scenery_->staticTriangles;
    std::size_t count = 0;
    for (const auto& side : still) count += side.size();
    if (scenery_->staticBatch.Empty() || !count) return;
    // Also selects the element buffer that is filled below.
    glBindVertexArray(staticBatch_);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(count * sizeof(std::uint32_t)), nullptr,
                 GL_STREAM_DRAW);
    glFrontFace(GL_CW);
    const unsigned shadows = ShadowFlags();
    // The indices of all kinds go into one buffer before the first draw, so it isn't changed
    // between draws.
    std::size_t first = 0;
    for (const auto& triangles : still) {
        glBufferSubData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLintptr>(first * sizeof(std::uint32_t)),
                        static_cast<GLsizeiptr>(triangles.size() * sizeof(std::uint32_t)), triangles.data());
        first += triangles.size();
    }
    first = 0;
    const unsigned ground =
        shadows | Ground | (scenery_->staticBatch.GroundLightMap().isEven ? UniformLight : 0);
    // Indexed by the kind of surface, so the order has to match that of the kinds in the batch.
    // The second kind gets no shadow flags and so never looks into the shadow map.
    const unsigned kSkills[StaticBatch::kSurfaceKinds] = {shadows, 0, ground, ground | Line};
    for (int side = 0; side < StaticBatch::kSurfaceKinds; ++side) {
        const auto& triangles = still[static_cast<std::size_t>(side)];
        if (triangles.empty()) continue;
        UseSurfaceProgram(OfStaticBatch | kSkills[side]);
        // With an element buffer bound, the last argument is an offset into it in bytes. Kinds
        // without triangles add nothing to `first`, so skipping them above keeps the offsets
        // right.
        glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(triangles.size()), GL_UNSIGNED_INT,
                       reinterpret_cast<const void*>(first * sizeof(std::uint32_t)));
        first += triangles.size();
    }
}

// ---- shadows ----

bool Painter::ShadowMap::Resize(const glm::ivec2& pixels) {
    // Stores the new size even while comparing, and does nothing if it is the same. Otherwise the
    // old content is lost, which the result tells the caller.
    if (std::exchange(size, pixels) == pixels) return false;
    // On first use both names are 0, which OpenGL ignores here.
    glDeleteFramebuffers(1, &frame);
    glDeleteTextures(1, &picture);
    glGenTextures(1, &picture);
    glBindTexture(GL_TEXTURE_2D, picture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, size.x, size.y, 0, GL_DEPTH_COMPONENT,
                 GL_UNSIGNED_SHORT, nullptr);
    // With the comparison on, a lookup returns how much of the place is lit and not a depth: lit
    // where the depth compared is no greater than the one stored.
    for (const auto& [name, value] : {std::pair<GLenum, GLint>{GL_TEXTURE_MIN_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
                                      {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE},
                                      {GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE},
                                      {GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL}})
        glTexParameteri(GL_TEXTURE_2D, name, value);
    frame = DepthFrame(picture);
    return true;
}

void Painter::ResizeStaticShadowMap() {
    // The static map is copied into the shadow map pixel by pixel, so both have to have the same
    // size.
    if (!staticShadowMap_.Resize(shadowMap_.size)) return;
    // Marks the content as lost, so that RestoreStaticShadows() draws all of it again.
    standingFor_ = 0;
    // Acts on the new texture, which Resize() has left bound.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_NONE);  // it is only copied
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
}

void Painter::DrawShadows() {
    if (!(ShadowFlags() & Shadows)) return;
    // As many pixels for each metre both ways.
    const float longer = std::sqrt(scenery_->shadowAreaSize.x / scenery_->shadowAreaSize.y);
    const glm::ivec2 size =
        glm::ivec2(glm::round(glm::vec2(longer, 1 / longer) * float(Quality::Instance().shadowMapSize))) |
        kUneven;
    shadowMap_.Resize(size);
    glViewport(0, 0, size.x, size.y);
    glEnable(GL_SCISSOR_TEST);
    glEnable(GL_POLYGON_OFFSET_FILL);
    // Moves the stored depths a little away from the sun, and more so on slanted surfaces, so that
    // lit surfaces don't cast shadows on themselves.
    glPolygonOffset(1.5f, 2);
    if (scenery_->staticBatch.Empty()) {
        // Makes sure that the static map is drawn anew when the batch has content again.
        standingFor_ = 0;
        glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.frame);
        // The border has to be cleared too, and glClear() obeys the scissor.
        glDisable(GL_SCISSOR_TEST);
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_SCISSOR_TEST);
    } else {
        RestoreStaticShadows();
    }
    // Leaves a border of one pixel at the farthest depth. Lookups beyond the map are clamped to
    // its edge, so a caster on the border would stretch its shadow endlessly outwards.
    glScissor(1, 1, size.x - 2, size.y - 2);  // beyond the border nothing casts a shadow
    glUseProgram(Program(kDepthVertexShader, kDepthFragmentShader, 0));
    Set(Program(kDepthVertexShader, kDepthFragmentShader, 0), "toClip", scenery_->shadowFrustum.ToClip());
    DrawDynamicBatch(scenery_->shadowCasters);
    // The casters come right after the opaque instances in the buffer.
    for (const auto& draw : scenery_->shadowCasters.draws) Draw(draw, scenery_->opaque.instances.size());
    glDisable(GL_POLYGON_OFFSET_FILL);
    glDisable(GL_SCISSOR_TEST);
}

// Redraws one part of the static map, given in coordinates from 0 to 1. Relies on DrawShadows()
// for the viewport, the scissor test and the polygon offset.
void Painter::DrawStaticShadows(const Rect& part) {
    const glm::vec2 size(staticShadowMap_.size);
    // Widens the part to whole pixels and one more on each side. From 0.5 to 0.6 of 1026 pixels
    // becomes 512 to 617. The clamp keeps it inside the map.
    const glm::ivec2 low = glm::clamp(glm::floor(part.low * size) - 1.0f, glm::vec2(0), size),
                     high = glm::clamp(glm::ceil(part.high * size) + 1.0f, glm::vec2(0), size);
    const auto limit = [](const glm::ivec2& from, const glm::ivec2& to) {
        const glm::ivec2 pixels = glm::max(to - from, 0);
        glScissor(from.x, from.y, pixels.x, pixels.y);
    };
    glBindFramebuffer(GL_FRAMEBUFFER, staticShadowMap_.frame);
    limit(low, high);
    glClear(GL_DEPTH_BUFFER_BIT);
    // Clears the whole part, but then draws only inside the map's border, for the same reason as
    // in DrawShadows().
    limit(glm::max(low, 1), glm::min(high, staticShadowMap_.size - 1));
    const auto casting = scenery_->staticBatch.ShadowCasters({glm::vec2(low) / size, glm::vec2(high) / size});
    const GLuint program = Program(kDepthVertexShader, kDepthFragmentShader, OfStaticBatch);
    glUseProgram(program);
    Set(program, "toClip", scenery_->shadowFrustum.ToClip());
    glFrontFace(GL_CW);
    glBindVertexArray(staticBatch_);
    // Overwrites the batch's indices. That does no harm, as DrawStaticBatch() uploads its own
    // later in the picture.
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(casting.size() * sizeof(casting[0])),
                 casting.data(), GL_STREAM_DRAW);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(casting.size()), GL_UNSIGNED_INT, nullptr);
}

// In each frame only those parts are mended that were shaded by what moves, or where somebody has come or
// gone.
void Painter::RestoreStaticShadows() {
    const StaticBatch& staticBatch = scenery_->staticBatch;
    // Takes the areas that moving things shaded in the last picture, and keeps the present ones
    // for the next. The old shadows are still in the map and have to be wiped out.
    std::vector<Rect> parts = std::exchange(shaded_, scenery_->shadowAreas);
    // Has to come before the comparison below, since a new size resets `standingFor_`.
    ResizeStaticShadowMap();
    const auto& changes = staticBatch.ShadowChanges();
    constexpr std::size_t kMany = 16;  // then it takes no longer to draw all
    const bool isNew = std::exchange(standingFor_, staticBatch.ChangeCount()) != staticBatch.ChangeCount();
    // The difference is unsigned. If the list of changes had become shorter, it would be huge, and
    // everything would be drawn again.
    if (isNew || changes.size() - standingChanges_ > kMany) {
        parts = {{{0, 0}, {1, 1}}};
        DrawStaticShadows(parts[0]);
    } else {
        // Each change since the last picture is redrawn in the static map, and its area is added
        // to those that are copied below.
        for (std::size_t i = standingChanges_; i < changes.size(); ++i) {
            parts.push_back(staticBatch.ShadowFrustum().ProjectedRect(changes[i]));
            DrawStaticShadows(parts.back());
        }
    }
    standingChanges_ = changes.size();
    glBindFramebuffer(GL_FRAMEBUFFER, shadowMap_.frame);
    // DrawStaticShadows() may have left a small scissor rectangle, which would cut off the copy.
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_POLYGON_OFFSET_FILL);
    glDisable(GL_CULL_FACE);
    // The restored depth is often farther than the moving thing's old one, so it has to replace it
    // regardless of which is nearer.
    glDepthFunc(GL_ALWAYS);
    const GLuint program = Program(kRestoreShadowsVertexShader, kRestoreShadowsFragmentShader, 0);
    glUseProgram(program);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, staticShadowMap_.picture);
    glActiveTexture(GL_TEXTURE0);
    Set(program, "pixels", glm::vec2(shadowMap_.size));
    glBindVertexArray(empty_);
    constexpr std::size_t kMost = 32;  // that the shader takes
    // 40 parts take two rounds, of 32 and 8, with 192 and 48 vertices: six for the two triangles
    // of each part.
    for (std::size_t first = 0; first < parts.size(); first += kMost) {
        const auto count = static_cast<GLsizei>(std::min(parts.size() - first, kMost));
        // Passes each rectangle as one vec4, so Rect has to consist of just its four floats, `low`
        // first.
        glUniform4fv(glGetUniformLocation(program, "parts"), count, &parts[first].low.x);
        glDrawArrays(GL_TRIANGLES, 0, count * 6);
    }
    // Puts back what DrawShadows() has set up, as it goes on to draw the moving casters.
    glDepthFunc(GL_LEQUAL);
    glEnable(GL_CULL_FACE);
    glEnable(GL_POLYGON_OFFSET_FILL);
    glEnable(GL_SCISSOR_TEST);
}

// ---- the rest of the picture ----

void Painter::DrawSky(const glm::vec2& reach) {
    const Lighting& light = scenery_->lighting;
    const glm::vec3 aside = scenery_->right * reach.x, above = scenery_->up * reach.y;
    // The sun itself is round, which a net of points can't show.
    const glm::vec3 seen(glm::dot(light.directionToSun, scenery_->right),
                         glm::dot(light.directionToSun, scenery_->up),
                         glm::dot(light.directionToSun, scenery_->forward));
    // The disc is drawn only if the sun is in front and within the view. Multiplying by seen.z
    // instead of dividing by it avoids trouble near 0, and the margin of 0.1 keeps the disc until
    // all of it has left the picture.
    const bool showsSun = light.sunLight && seen.z > 0 && std::abs(seen.x) < (reach.x + 0.1f) * seen.z &&
                          std::abs(seen.y) < (reach.y + 0.1f) * seen.z;
    // The finer net is used while the sun is within about 72 degrees of the middle of the view, as
    // the cosine is above 0.3 there.
    const int across = seen.z > 0.3f ? 24 : 6, up = seen.z > 0.3f ? 32 : 20;  // it is brighter around the sun
    const GLuint program = Program(kSkyVertexShader, kSkyFragmentShader, showsSun ? SunDisc : 0);
    glUseProgram(program);
    Set(program, "right", aside);
    Set(program, "up", above);
    Set(program, "forward", scenery_->forward);
    Set(program, "top", Of(scenery_->sky->top));
    Set(program, "rise", scenery_->sky->rise);
    Set(program, "horizon", Of(scenery_->sky->horizon));
    Set(program, "haze", Of(scenery_->sky->haze));
    // Without a sun its direction points straight down, away from the visible sky.
    Set(program, "sunWay", light.sunLight ? light.directionToSun : glm::vec3(0, -1, 0));
    Set(program, "sunColour", light.sunColour);
    glUniform2i(glGetUniformLocation(program, "net"), across, up);
    // Below the horizon there is haze, which is there already, but for the glow around the sun.
    const auto isHaze = [&](int row) {
        const glm::vec3 middle =
            scenery_->forward + above * (2 * static_cast<float>(row) / static_cast<float>(up) - 1);
        return std::ranges::all_of(std::array{middle - aside, middle, middle + aside},
                                   [&](const glm::vec3& to) {
                                       return to.y < -0.06f * glm::length(to) &&
                                              glm::dot(to, light.directionToSun) < 0.5f * glm::length(to);
                                   });
    };
    int first = 0;
    while (first < up && isHaze(first) && isHaze(first + 1)) ++first;
    glFrontFace(GL_CCW);
    // The sky leaves no depth, so the copies of the depth buffer made after it still show only
    // solid things there.
    glDepthMask(GL_FALSE);
    glBindVertexArray(empty_);
    glDrawArrays(GL_TRIANGLES, first * across * 6, (up - first) * across * 6);
    glDepthMask(GL_TRUE);
}

void Painter::DrawFlashes() {
    const GLuint program = Program(kFlashVertexShader, kFlashFragmentShader, 0);
    glUseProgram(program);
    Set(program, "toClip", scenery_->view.ToClip());
    Set(program, "eye", scenery_->eye);
    Set(program, "forward", scenery_->forward);
    Set(program, "sight", glm::vec2(scenery_->camera->nearest, scenery_->camera->farthest));
    // Turns the usual test round: a pixel passes only where the flash's box lies at or behind what
    // has been drawn, so there is a surface before it that can be lit.
    glDepthFunc(GL_GEQUAL);
    glDepthMask(GL_FALSE);
    glDisable(GL_CULL_FACE);
    glEnable(GL_BLEND);
    // Adds the light times the colour that is there, as if the surface reflected it: 0.4 under a
    // light of 0.5 becomes 0.6, and black stays black.
    glBlendFunc(GL_DST_COLOR, GL_ONE);
    glBindVertexArray(empty_);
    for (const auto& flash : scenery_->flashes) {
        Set(program, "flash", glm::vec4(flash.place - scenery_->eye, flash.range));
        Set(program, "colour", flash.colour);
        // 36 corners make the 12 triangles of a box.
        glDrawArrays(GL_TRIANGLES, 0, 36);
    }
    glDisable(GL_BLEND);
    glEnable(GL_CULL_FACE);
    glDepthMask(GL_TRUE);
    glDepthFunc(GL_LEQUAL);
}

// Reads `from` as a texture, so it must not be multisampled. Smoothing takes precedence over
// scaling, and colour grading can be added to either.
void Painter::PostProcess(const RenderTarget& from, const RenderTarget& to, bool smooth) {
    const GLuint program = Program(kPostProcessVertexShader, kPostProcessFragmentShader,
                                   (smooth                     ? Smooth
                                    : from.Size() != to.Size() ? Scaled
                                                               : 0) |
                                       (Quality::Instance().colourGrading ? ColourGrading : 0));
    glBindFramebuffer(GL_FRAMEBUFFER, to.Framebuffer());
    glViewport(0, 0, to.Size().x, to.Size().y);
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_BLEND);
    glUseProgram(program);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, from.TextureId());
    Set(program, "texel", 1.0f / glm::vec2(from.Size()));
    glBindVertexArray(empty_);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glBindVertexArray(0);
}

void Painter::CopyDepthBuffer(const RenderTarget& target) {
    const glm::ivec2 size = target.Size();
    // The texture stays bound to unit 2, where the programs look for `behind`.
    glActiveTexture(GL_TEXTURE2);
    if (!depthFramebuffer_) {
        glGenTextures(1, &depthTexture_);
        depthFramebuffer_ = DepthFrame(depthTexture_);
    }
    glBindTexture(GL_TEXTURE_2D, depthTexture_);
    // Storage is made anew only when the size changes, as the content is overwritten on each call
    // anyway.
    if (std::exchange(behindSize_, size) != size) {
        // OpenGL copies depths only between equal formats, so this has to match the depth buffer
        // of the target.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size.x, size.y, 0, GL_DEPTH_COMPONENT,
                     GL_UNSIGNED_INT, nullptr);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    glActiveTexture(GL_TEXTURE0);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, target.Framebuffer());
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, depthFramebuffer_);
    // Depths can only be copied with the nearest filter. The scissor applies here too, so in
    // Draw() only the camera's part is copied.
    glBlitFramebuffer(0, 0, size.x, size.y, 0, 0, size.x, size.y, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    // Binds the target for reading and drawing again, so that callers can go on as before.
    glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
}

// OpenGL 3.3 and ES 3.0 can't start an instanced draw at a given instance. So the pointers
// themselves are moved to `first` before each draw.
void Painter::SetInstanceAttributes(std::size_t first) {
    using Instance = DrawList::Instance;
    glBindBuffer(GL_ARRAY_BUFFER, instances_);
    const auto take = [&](GLuint place, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(place);
        // The value advances once for each instance and not for each vertex.
        glVertexAttribDivisor(place, 1);
        glVertexAttribPointer(place, count, type, type == GL_UNSIGNED_BYTE, sizeof(Instance),
                              reinterpret_cast<const void*>(first * sizeof(Instance) + offset));
    };
    // Attributes 0 to 3 belong to the vertices. The rows of the matrix take 4 to 6, and the other
    // values follow.
    for (GLuint row = 0; row < 3; ++row)
        take(4 + row, 4, GL_FLOAT, offsetof(Instance, rows) + row * sizeof(glm::vec4));
    take(7, 4, GL_UNSIGNED_BYTE, offsetof(Instance, colour));
    take(8, 4, GL_UNSIGNED_BYTE, offsetof(Instance, highlight));
    take(9, 3, GL_FLOAT, offsetof(Instance, lit));
}

void Painter::Draw(const DrawList::DrawCall& draw, std::size_t firstInstance) {
    if (draw.drawable.texture) card_.Bind(draw.drawable.texture);
    // Has to be bound before the mesh, whose attributes and indices are recorded in the current
    // vertex array.
    glBindVertexArray(surfaceVertexArray_);
    if (const auto& mesh = draw.drawable.mesh) {
        card_.Bind(mesh);
        SetInstanceAttributes(kPlain.size() + firstInstance + draw.first);
        // Seen from outside they run clockwise; OpenGL's own picture of space is left-handed, too.
        glFrontFace(draw.drawable.mirrored ? GL_CCW : GL_CW);
        // The buffer has the triangles in low detail behind those in full detail, so their first
        // index is the number of the latter. A mesh without low detail is drawn in full.
        const std::size_t first =
            draw.drawable.lod > 0 && !mesh->lowDetailTriangles.empty() ? mesh->triangles.size() : 0;
        const std::size_t count = draw.drawable.Triangles().size();
        glDrawElementsInstanced(GL_TRIANGLES, static_cast<GLsizei>(count), GL_UNSIGNED_INT,
                                reinterpret_cast<const void*>(first * sizeof(std::uint32_t)),
                                static_cast<GLsizei>(draw.count));
        return;
    }
    // Without a mesh, `first` and `count` mean vertices in the shared buffer, four for each quad.
    // With 8 and 12, indices for 5 quads are needed, and 18 of them are drawn from the 12th on.
    card_.BindQuadIndices((draw.first + draw.count) / 4);
    glBindBuffer(GL_ARRAY_BUFFER, corners_);
    GpuResources::SetVertexAttributes();
    // The instance has a field of its own here, since `first` already counts vertices.
    SetInstanceAttributes(kPlain.size() + firstInstance + draw.instance);
    // Quads are to be seen from both sides.
    glDisable(GL_CULL_FACE);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(draw.count / 4 * 6), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(draw.first / 4 * 6 * sizeof(std::uint32_t)));
    glEnable(GL_CULL_FACE);
}

void Painter::DrawDynamicBatch(const DrawList::DynamicBatch& crowd) {
    // Spares the upload and the draw, and leaves the bound vertex array as it is.
    if (crowd.triangles.empty()) return;
    const auto load = [](GLenum kind, const auto& list) {
        glBufferData(kind, static_cast<GLsizeiptr>(list.size() * sizeof(list[0])), list.data(),
                     GL_STREAM_DRAW);
    };
    glBindVertexArray(surfaceVertexArray_);
    glBindBuffer(GL_ARRAY_BUFFER, smallCorners_);
    load(GL_ARRAY_BUFFER, crowd.vertices);
    GpuResources::SetVertexAttributes();
    // Replaces the element buffer in the shared vertex array. Draw() binds the indices it needs
    // each time, so it doesn't depend on what is left here.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, smallTriangles_);
    load(GL_ELEMENT_ARRAY_BUFFER, crowd.triangles);
    // One instance, though it says nothing: a driver makes a program anew for every other layout.
    SetInstanceAttributes(0);
    glFrontFace(GL_CW);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(crowd.triangles.size()), GL_UNSIGNED_INT, nullptr);
}

}  // namespace engine
