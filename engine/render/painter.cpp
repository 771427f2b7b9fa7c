#include "engine/render/painter.h"

#include <algorithm>
#include <cstddef>
#include <glm/gtc/type_ptr.hpp>
#include <glm/trigonometric.hpp>
#include <string>
#include <utility>

#include "engine/scene/scene_object.h"

namespace engine {

namespace {

constexpr char kSurfaceVertices[] = R"(
uniform mat4 toClip;
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 texel;
layout(location = 3) in vec4 colour;
layout(location = 4) in vec4 rowX;
layout(location = 5) in vec4 rowY;
layout(location = 6) in vec4 rowZ;
layout(location = 7) in vec4 tint;
layout(location = 8) in vec4 shine;
layout(location = 9) in vec3 style;  // lit, adds, soft
out vec3 place;
out vec3 upright;
out vec2 at;
out vec4 ink;
out vec4 gloss;
out vec3 kind;
void main() {
    vec4 own = vec4(position, 1.0);
    place = vec3(dot(rowX, own), dot(rowY, own), dot(rowZ, own));
    vec3 x = vec3(rowX.x, rowY.x, rowZ.x), y = vec3(rowX.y, rowY.y, rowZ.y), z = vec3(rowX.z, rowY.z, rowZ.z);
    upright = x * (normal.x / max(dot(x, x), 1e-9)) + y * (normal.y / max(dot(y, y), 1e-9)) +
              z * (normal.z / max(dot(z, z), 1e-9));
    at = texel;
    ink = colour * tint;
    gloss = shine;
    kind = style;
    gl_Position = toClip * vec4(place, 1.0);
})";

// Warm in the sun, cool in the shade, and into the haze with distance.
constexpr char kSurfacePixels[] = R"(
uniform sampler2D picture;
uniform sampler2DShadow shadows;
uniform sampler2D behind;
uniform vec2 sight;  // the nearest and farthest that is seen
uniform mat4 toSun;
uniform vec2 shadowing;  // 0 none, 1 hard, 2 soft; and how wide one of its pixels is
uniform vec3 eye;
uniform vec3 sunWay;
uniform vec3 sunColour;
uniform vec4 haze;
uniform vec2 hazeRange;
uniform int lampCount;
uniform vec4 lamps[8];
uniform vec3 lampColours[8];
uniform float solid;
in vec3 place;
in vec3 upright;
in vec2 at;
in vec4 ink;
in vec4 gloss;
in vec3 kind;
out vec4 pixel;

float Metres(float depth) {
    return 2.0 * sight.x * sight.y / (sight.y + sight.x - (depth * 2.0 - 1.0) * (sight.y - sight.x));
}

float Sunlit(vec3 n) {
    vec4 seen = toSun * vec4(place + n * shadowing.y * 1.5, 1.0);
    float edge = max(abs(seen.x), abs(seen.y));
    if (shadowing.x < 0.5 || edge > 0.99) return 1.0;
    vec3 spot = seen.xyz * 0.5 + 0.5 - vec3(0.0, 0.0, 0.00012);
    float lit = 0.0;
    if (shadowing.x < 1.5) {
        lit = texture(shadows, spot);
    } else {
        float step = 1.1 / 2048.0;
        lit = 0.25 * (texture(shadows, spot + vec3(-step, -0.4 * step, 0.0)) +
                      texture(shadows, spot + vec3(0.4 * step, -step, 0.0)) +
                      texture(shadows, spot + vec3(step, 0.4 * step, 0.0)) +
                      texture(shadows, spot + vec3(-0.4 * step, step, 0.0)));
    }
    return mix(lit, 1.0, smoothstep(0.85, 0.99, edge));
}

void main() {
    vec4 base = texture(picture, at) * vec4(ink.rgb * ink.a, ink.a);
    if (solid > 0.5 && base.a < 0.5) discard;
    vec3 colour = base.rgb;
    if (kind.x > 0.5) {
        vec3 n = normalize(upright);
        if (kind.x > 1.5) {  // glass that shows shadows only
            pixel = vec4(base.rgb, base.a) * (1.0 - Sunlit(n));
            return;
        }
        float facing = max(dot(n, sunWay), 0.0);
        float sun = facing > 0.0 ? facing * mix(0.25, 1.0, Sunlit(n)) : 0.0;
        float aside = dot(n.xz, vec2(-sunWay.z, sunWay.x));  // so that edges show in the shade
        vec3 light = vec3(0.5 + 0.14 * n.y + 0.07 * aside) + sunColour * sun * vec3(0.66, 0.62, 0.57) + vec3(0.0, 0.0, 0.03);
        for (int i = 0; i < lampCount; ++i) {
            vec3 way = lamps[i].xyz - place;
            float distance = max(length(way), 1e-4);
            float near = max(1.0 - distance / lamps[i].w, 0.0);
            light += lampColours[i] * near * near * (0.35 + 0.65 * max(dot(n, way / distance), 0.0));
        }
        colour *= light;
    }
    colour = mix(colour, gloss.rgb * base.a, gloss.a);
    float alpha = solid > 0.5 ? 1.0 : base.a * (1.0 - kind.y);
    float far = clamp((distance(place, eye) - hazeRange.x) / (hazeRange.y - hazeRange.x), 0.0, 1.0) * haze.a;
    pixel = vec4(mix(colour, haze.rgb * alpha, far), alpha);
    if (kind.z > 0.0) {
        float room = Metres(texelFetch(behind, ivec2(gl_FragCoord.xy), 0).r) - Metres(gl_FragCoord.z);
        pixel *= clamp(room / kind.z, 0.0, 1.0);
    }
})";

constexpr char kDepthVertices[] = R"(
uniform mat4 toClip;
layout(location = 0) in vec3 position;
layout(location = 4) in vec4 rowX;
layout(location = 5) in vec4 rowY;
layout(location = 6) in vec4 rowZ;
void main() {
    vec4 own = vec4(position, 1.0);
    gl_Position = toClip * vec4(dot(rowX, own), dot(rowY, own), dot(rowZ, own), 1.0);
})";
constexpr char kDepthPixels[] = "void main() {}";

constexpr char kSkyVertices[] = R"(
uniform vec3 right;
uniform vec3 up;
uniform vec3 forward;
out vec3 way;
void main() {  // one triangle around the whole picture
    vec2 place = vec2(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0);
    way = forward + right * place.x + up * place.y;
    gl_Position = vec4(place, 0.0, 1.0);
})";
constexpr char kSkyPixels[] = R"(
uniform vec3 top;
uniform float rise;
uniform vec3 horizon;
uniform vec3 haze;
uniform vec3 sunWay;
uniform vec3 sunColour;
in vec3 way;
out vec4 pixel;
void main() {
    vec3 to = normalize(way);
    vec3 colour = mix(horizon, top, pow(clamp(to.y * rise, 0.0, 1.0), 0.65));
    colour = mix(colour, haze, smoothstep(0.03, -0.06, to.y));
    float near = max(dot(to, sunWay), 0.0);
    colour += sunColour * vec3(1.0, 0.85, 0.6) * (pow(near, 12.0) * 0.12 + pow(near, 160.0) * 0.2);
    colour = mix(colour, vec3(1.0, 0.96, 0.84), smoothstep(0.9988, 0.9992, near) * min(sunColour.r, 1.0));
    pixel = vec4(colour, 1.0);
})";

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
void SetWhole(GLuint program, const char* name, int value) {
    glUniform1i(glGetUniformLocation(program, name), value);
}

glm::vec3 Of(const Colour& colour, float strength = 1) {
    return glm::vec3(colour.r, colour.g, colour.b) * strength;
}

template <class T>
void Upload(GLuint buffer, std::initializer_list<const std::vector<T>*> lists) {
    std::size_t count = 0;
    for (const auto* list : lists) count += list->size();
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(count * sizeof(T)), nullptr, GL_STREAM_DRAW);
    std::size_t first = 0;
    for (const auto* list : lists) {
        glBufferSubData(GL_ARRAY_BUFFER, static_cast<GLintptr>(first * sizeof(T)),
                        static_cast<GLsizeiptr>(list->size() * sizeof(T)), list->data());
        first += list->size();
    }
}

// What is drawn into it leaves only its depth in the texture.
GLuint DepthFrame(GLuint texture) {
    GLuint frame = 0;
    glGenFramebuffers(1, &frame);
    glBindFramebuffer(GL_FRAMEBUFFER, frame);
    glBindTexture(GL_TEXTURE_2D, texture);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    constexpr GLenum kNothing = GL_NONE;
    glDrawBuffers(1, &kNothing);
    glReadBuffer(GL_NONE);
    return frame;
}

}  // namespace

Painter::Painter(Card& card) : card_(card), white_(std::make_shared<Texture>(glm::ivec2(1))) {
    constexpr std::uint8_t kWhite[] = {255, 255, 255, 255};
    white_->Write({0, 0}, {1, 1}, kWhite);
    surfaces_ = LinkProgram(kSurfaceVertices, kSurfacePixels);
    depths_ = LinkProgram(kDepthVertices, kDepthPixels);
    skies_ = LinkProgram(kSkyVertices, kSkyPixels);
    glGenBuffers(1, &instances_);
    glGenBuffers(1, &corners_);
    glGenVertexArrays(1, &rectangles_);
    glGenVertexArrays(1, &empty_);
    glBindVertexArray(rectangles_);
    glBindBuffer(GL_ARRAY_BUFFER, corners_);
    Card::TakeCorners();
    glBindVertexArray(0);

    constexpr int kPixels = Scenery::kShadowPixels;
    glGenTextures(1, &shadowPicture_);
    glBindTexture(GL_TEXTURE_2D, shadowPicture_);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, kPixels, kPixels, 0, GL_DEPTH_COMPONENT,
                 GL_UNSIGNED_INT, nullptr);
    for (const auto& [name, value] : {std::pair<GLenum, GLint>{GL_TEXTURE_MIN_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
                                      {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
                                      {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE},
                                      {GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE},
                                      {GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL}})
        glTexParameteri(GL_TEXTURE_2D, name, value);
    shadowFrame_ = DepthFrame(shadowPicture_);

    glGenSamplers(1, &repeating_);
    glSamplerParameteri(repeating_, GL_TEXTURE_WRAP_S, GL_REPEAT);
    glSamplerParameteri(repeating_, GL_TEXTURE_WRAP_T, GL_REPEAT);
    glSamplerParameteri(repeating_, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glSamplerParameteri(repeating_, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

void Painter::Draw(const Scenery& scenery, const Target& target) {
    scenery_ = &scenery;
    const Camera& camera = *scenery.camera;
    card_.ForgetGone();
    Upload(instances_, {&scenery_->solid.instances, &scenery_->casting.instances, &scenery_->instances});
    if (!scenery_->corners.empty()) Upload(corners_, {&scenery_->corners});
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    glDepthMask(GL_TRUE);
    glEnable(GL_CULL_FACE);
    DrawShadows();

    glBindFramebuffer(GL_FRAMEBUFFER, target.Frame());
    const glm::ivec2 low = glm::round(camera.low * glm::vec2(target.Size()));
    const glm::ivec2 size = glm::ivec2(glm::round(camera.high * glm::vec2(target.Size()))) - low;
    glViewport(low.x, low.y, size.x, size.y);
    glScissor(low.x, low.y, size.x, size.y);
    glEnable(GL_SCISSOR_TEST);
    const Colour& background = camera.background;
    glClearColor(background.r * background.a, background.g * background.a, background.b * background.a,
                 background.a);
    if (camera.clear == Camera::Clear::Everything) glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    if (camera.clear == Camera::Clear::Depth) glClear(GL_DEPTH_BUFFER_BIT);
    if (camera.clear == Camera::Clear::Everything && scenery_->sky) {
        const float reach = std::tan(glm::radians(camera.fieldOfView) / 2);
        glUseProgram(skies_);
        Set(skies_, "right",
            scenery_->right * (reach * static_cast<float>(size.x) / static_cast<float>(size.y)));
        Set(skies_, "up", scenery_->up * reach);
        DrawSky();
    }

    SetLights();
    for (const auto& draw : scenery_->solid.draws) Draw(draw, 0);
    if (!scenery_->sheer.empty()) {
        Set(surfaces_, "solid", 0);
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        glDepthMask(GL_FALSE);
        const auto isSoft = [](const Scenery::Draw& draw) { return draw.style.soft > 0; };
        if (std::ranges::any_of(scenery_->sheer, isSoft)) TakeDepths(target);
        const std::size_t first = scenery_->solid.instances.size() + scenery_->casting.instances.size();
        for (const auto& draw : scenery_->sheer) Draw(draw, first);
    }
    glDepthMask(GL_TRUE);
    glDisable(GL_CULL_FACE);
    glDisable(GL_DEPTH_TEST);
    glFrontFace(GL_CCW);
    glBindSampler(0, 0);
    glBindVertexArray(0);
}

void Painter::TakeDepths(const Target& target) {
    const glm::ivec2 size = target.Size();
    glActiveTexture(GL_TEXTURE2);
    if (!behindFrame_) {
        glGenTextures(1, &behindPicture_);
        behindFrame_ = DepthFrame(behindPicture_);
    }
    glBindTexture(GL_TEXTURE_2D, behindPicture_);
    if (std::exchange(behindSize_, size) != size) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size.x, size.y, 0, GL_DEPTH_COMPONENT,
                     GL_UNSIGNED_INT, nullptr);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    glActiveTexture(GL_TEXTURE0);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, target.Frame());
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, behindFrame_);
    glBlitFramebuffer(0, 0, size.x, size.y, 0, 0, size.x, size.y, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, target.Frame());
}

void Painter::DrawShadows() {
    if (!scenery_->sun || scenery_->sun->shadows == Light::Shadows::None) return;
    glBindFramebuffer(GL_FRAMEBUFFER, shadowFrame_);
    glViewport(0, 0, Scenery::kShadowPixels, Scenery::kShadowPixels);
    glClear(GL_DEPTH_BUFFER_BIT);
    glUseProgram(depths_);
    Set(depths_, "toClip", scenery_->sunView.ToClip());
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(1.5f, 2);
    for (const auto& draw : scenery_->casting.draws) Draw(draw, scenery_->solid.instances.size());
    glDisable(GL_POLYGON_OFFSET_FILL);
}

void Painter::DrawSky() {
    const Light* const sun = scenery_->sun;
    Set(skies_, "forward", scenery_->forward);
    Set(skies_, "top", Of(scenery_->sky->top));
    Set(skies_, "rise", scenery_->sky->rise);
    Set(skies_, "horizon", Of(scenery_->sky->horizon));
    Set(skies_, "haze", Of(scenery_->sky->haze));
    Set(skies_, "sunWay", sun ? -sun->Owner().Global().Forward() : glm::vec3(0, -1, 0));
    Set(skies_, "sunColour", sun ? Of(sun->colour, sun->strength) : glm::vec3(0));
    glDisable(GL_DEPTH_TEST);
    glFrontFace(GL_CCW);  // shadows leave it the other way round
    glBindVertexArray(empty_);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glEnable(GL_DEPTH_TEST);
}

void Painter::SetLights() {
    const Light* const sun = scenery_->sun;
    const Sky* const sky = scenery_->sky;
    glUseProgram(surfaces_);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, shadowPicture_);
    glActiveTexture(GL_TEXTURE0);
    glBindSampler(0, repeating_);
    SetWhole(surfaces_, "picture", 0);
    SetWhole(surfaces_, "shadows", 1);
    SetWhole(surfaces_, "behind", 2);
    Set(surfaces_, "sight", glm::vec2(scenery_->camera->nearest, scenery_->camera->farthest));
    Set(surfaces_, "solid", 1);
    Set(surfaces_, "toClip", scenery_->view.ToClip());
    Set(surfaces_, "toSun", scenery_->sunView.ToClip());
    Set(surfaces_, "eye", scenery_->eye);
    Set(surfaces_, "shadowing",
        glm::vec2(sun ? static_cast<float>(sun->shadows) : 0,
                  scenery_->shadowWidth / Scenery::kShadowPixels));
    Set(surfaces_, "sunWay", sun ? -sun->Owner().Global().Forward() : glm::vec3(0, 1, 0));
    Set(surfaces_, "sunColour", sun ? Of(sun->colour, sun->strength) : glm::vec3(0));
    Set(surfaces_, "haze", sky ? glm::vec4(Of(sky->haze), sky->hazeMost) : glm::vec4(0));
    Set(surfaces_, "hazeRange", sky ? glm::vec2(sky->hazeFrom, sky->hazeTo) : glm::vec2(0, 1));
    SetWhole(surfaces_, "lampCount", static_cast<int>(scenery_->lamps.size()));
    std::array<glm::vec4, Scenery::kMostLamps> places;
    std::array<glm::vec3, Scenery::kMostLamps> colours;
    for (std::size_t i = 0; i < scenery_->lamps.size(); ++i) {
        const Light& lamp = *scenery_->lamps[i];
        places[i] = glm::vec4(lamp.Owner().Global().position, std::max(lamp.range, 1e-3f));
        colours[i] = Of(lamp.colour, lamp.strength);
    }
    const auto count = static_cast<GLsizei>(scenery_->lamps.size());
    if (!count) return;
    glUniform4fv(glGetUniformLocation(surfaces_, "lamps"), count, &places[0].x);
    glUniform3fv(glGetUniformLocation(surfaces_, "lampColours"), count, &colours[0].x);
}

void Painter::TakeInstances(std::size_t first) {
    using Instance = Scenery::Instance;
    glBindBuffer(GL_ARRAY_BUFFER, instances_);
    const auto take = [&](GLuint place, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(place);
        glVertexAttribDivisor(place, 1);
        glVertexAttribPointer(place, count, type, type == GL_UNSIGNED_BYTE, sizeof(Instance),
                              reinterpret_cast<const void*>(first * sizeof(Instance) + offset));
    };
    for (GLuint row = 0; row < 3; ++row)
        take(4 + row, 4, GL_FLOAT, offsetof(Instance, rows) + row * sizeof(glm::vec4));
    take(7, 4, GL_UNSIGNED_BYTE, offsetof(Instance, colour));
    take(8, 4, GL_UNSIGNED_BYTE, offsetof(Instance, shine));
    take(9, 3, GL_FLOAT, offsetof(Instance, lit));
}

void Painter::Draw(const Scenery::Draw& draw, std::size_t firstInstance) {
    card_.Bind(draw.look.texture ? draw.look.texture : white_);
    if (const auto& mesh = draw.look.mesh) {
        card_.Bind(mesh);
        TakeInstances(firstInstance + draw.first);
        // Seen from outside they run clockwise; OpenGL's own picture of space is left-handed, too.
        glFrontFace(draw.look.mirrored ? GL_CCW : GL_CW);
        glDrawElementsInstanced(GL_TRIANGLES, static_cast<GLsizei>(mesh->triangles.size()), GL_UNSIGNED_INT,
                                nullptr, static_cast<GLsizei>(draw.count));
        return;
    }
    glBindVertexArray(rectangles_);
    card_.BindRectangles(scenery_->corners.size() / 4);
    for (GLuint row = 0; row < 3; ++row) glVertexAttrib4fv(4 + row, &draw.style.rows[row].x);
    const auto colour = [](GLuint place, std::uint32_t packed) {
        const auto part = [&](int shift) { return static_cast<float>(packed >> shift & 255) / 255; };
        glVertexAttrib4f(place, part(0), part(8), part(16), part(24));
    };
    colour(7, draw.style.colour);
    colour(8, draw.style.shine);
    glVertexAttrib3f(9, draw.style.lit, draw.style.adds, draw.style.soft);
    glDisable(GL_CULL_FACE);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(draw.count / 4 * 6), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(draw.first / 4 * 6 * sizeof(std::uint32_t)));
    glEnable(GL_CULL_FACE);
}

}  // namespace engine
