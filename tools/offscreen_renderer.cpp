#include "tools/offscreen_renderer.h"

#include <SDL.h>

#include <algorithm>
#include <cmath>
#include <glm/gtc/type_ptr.hpp>

#include "engine/core/maths.h"
#include "engine/render/camera.h"
#include "engine/render/light.h"
#include "engine/render/quality.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"
#include "tools/colour_code.h"

using namespace engine;

namespace tools {

namespace {

// Appends the vertices of a mesh, which may be null, in the world's space.
void AppendVertices(const std::shared_ptr<Mesh>& mesh, const Pose& pose, std::vector<glm::vec3>& vertices) {
    if (!mesh) return;
    for (const auto& vertex : mesh->vertices) vertices.push_back(pose.FromLocal(vertex.position));
}

void AppendVerticesOfObject(const SceneObject& object, std::vector<glm::vec3>& vertices) {
    if (const auto renderer = object.Get<MeshRenderer>())
        AppendVertices(renderer->mesh, object.WorldPose(), vertices);
    if (const auto renderer = object.Get<SkinnedRenderer>())
        for (const auto& part : renderer->parts) {
            const SceneObject& movingObject = part.bone ? *part.bone : object;
            AppendVertices(part.mesh, movingObject.WorldPose(), vertices);
        }
}

// Returns the vertices of the meshes of all active objects, in the world's space.
std::vector<glm::vec3> CollectVerticesOfActiveMeshes(SceneObject& scene) {
    std::vector<glm::vec3> vertices;
    scene.VisitTree([&](SceneObject& object) {
        if (object.IsActive()) AppendVerticesOfObject(object, vertices);
        return false;  // goes on until all objects have been visited
    });
    return vertices;
}

// The rectangle that vertices take up in a camera's image. Positions and sizes "in the image" are measured on
// a plane that is one unit in front of the camera, from the image's centre.
struct ImageBounds {
    glm::vec2 min, max;
    float nearestDepth;  // depth of the vertex that is closest to the camera
};

ImageBounds FindImageBounds(const std::vector<glm::vec3>& vertices, const Pose& camera) {
    constexpr float kFarAway = 1e9f, kMinDepth = 1e-3f;
    ImageBounds bounds{.min = glm::vec2(kFarAway), .max = glm::vec2(-kFarAway), .nearestDepth = kFarAway};
    for (const glm::vec3& vertex : vertices) {
        const glm::vec3 local = camera.ToLocal(vertex);
        const glm::vec2 positionInImage = glm::vec2(local) / std::max(local.z, kMinDepth);
        bounds.min = glm::min(bounds.min, positionInImage);
        bounds.max = glm::max(bounds.max, positionInImage);
        bounds.nearestDepth = std::min(bounds.nearestDepth, local.z);
    }
    return bounds;
}

Aabb BoundsOf(const std::vector<glm::vec3>& vertices) {
    Aabb bounds{vertices[0], vertices[0]};
    for (const glm::vec3& vertex : vertices) bounds.Include(vertex);
    return bounds;
}

// Returns how far the camera has to move forwards until the models fill the image. `centreDepth` is how far
// their centre is in front of the camera.
float ForwardDistance(const ImageBounds& boundsInImage, float centreDepth,
                      const glm::vec2& targetHalfSizeInImage) {
    const glm::vec2 halfSizeInImage = (boundsInImage.max - boundsInImage.min) / 2.0f;
    const glm::vec2 sizeComparedToTarget = halfSizeInImage / targetHalfSizeInImage;  // 2: twice too large
    // Models that look twice as large as wanted have to be twice as far away.
    const float distance = centreDepth * (1 - std::max(sizeComparedToTarget.x, sizeComparedToTarget.y));
    const float maxDistance = boundsInImage.nearestDepth * 0.9f;  // keeps the camera out of the models
    return std::min(distance, maxDistance);
}

// Returns how far the camera has to move along its own axes (right, up, forwards) until the models are at the
// image's centre and fill the image. The result isn't exact, because the movement changes the perspective.
glm::vec3 FindCameraMovement(const ImageBounds& boundsInImage, float centreDepth,
                             const glm::vec2& targetHalfSizeInImage) {
    const glm::vec2 centreInImage = (boundsInImage.min + boundsInImage.max) / 2.0f;
    const glm::vec2 rightAndUp = centreInImage * centreDepth;
    return {rightAndUp, ForwardDistance(boundsInImage, centreDepth, targetHalfSizeInImage)};
}

// Returns half the width and height that the models should have in the image.
glm::vec2 TargetHalfSizeInImage(const ScreenshotSettings& settings) {
    const float halfHeight = std::tan(glm::radians(settings.fieldOfView) / 2) * settings.zoom;
    const float halfWidth =
        halfHeight * static_cast<float>(settings.size.x) / static_cast<float>(settings.size.y);
    return {halfWidth, halfHeight};
}

// Returns a pose for the camera from which the models with these vertices fill the image, so that screenshots
// of large and small models look alike. The camera starts so far away that all models are in front of it.
// Then it comes closer in several steps. A single step wouldn't be exact, because it changes the perspective.
Pose FitCameraToModels(const ScreenshotSettings& settings, const glm::quat& rotation,
                       const std::vector<glm::vec3>& vertices) {
    Pose camera;
    camera.rotation = rotation;
    if (vertices.empty()) return camera;
    const Aabb bounds = BoundsOf(vertices);
    constexpr float kStartDistanceFactor = 4;  // times the size of the models
    camera.position = bounds.Centre() - camera.Forward() * glm::length(bounds.Size()) * kStartDistanceFactor;

    constexpr int kSteps = 8;
    const glm::vec2 targetHalfSizeInImage = TargetHalfSizeInImage(settings);
    for (int step = 0; step < kSteps; ++step) {
        const float centreDepth = camera.ToLocal(bounds.Centre()).z;
        const ImageBounds boundsInImage = FindImageBounds(vertices, camera);
        camera.position += rotation * FindCameraMovement(boundsInImage, centreDepth, targetHalfSizeInImage);
    }
    return camera;
}

// Returns the average colour and alpha of a square of pixels, from 0 to 255. Transparent pixels count less
// for the colour, so that they don't tint the edges of a model. `pixel` is the square's upper left one.
glm::vec4 AveragePixels(const Texture& image, const glm::ivec2& pixel, int squareSize) {
    glm::vec4 sum(0);
    for (int y = 0; y < squareSize; ++y)
        for (int x = 0; x < squareSize; ++x) {
            const int index = (pixel.y + y) * image.Size().x + pixel.x + x;
            const std::uint8_t* rgba = &image.Pixels()[static_cast<std::size_t>(index) * 4];
            sum += glm::vec4(glm::vec3(rgba[0], rgba[1], rgba[2]) * (rgba[3] / 255.0f), rgba[3]);
        }
    const glm::vec3 colour = sum.a > 0 ? glm::vec3(sum) * (255 / sum.a) : glm::vec3(0);
    return {colour, sum.a / static_cast<float>(squareSize * squareSize)};
}

// Returns the opacity of a row of pixels. Near the image's lower edge, the opacity is below 1 if the settings
// let that edge fade out.
float RowOpacity(const ScreenshotSettings& settings, int row) {
    if (settings.fadedBottomFraction <= 0) return 1;
    const float height = static_cast<float>(settings.size.y - row) / static_cast<float>(settings.size.y);
    return glm::smoothstep(0.0f, settings.fadedBottomFraction, height);
}

// Appends a colour and alpha from 0 to 255 as four bytes.
void AppendPixel(const glm::vec4& pixel, std::vector<std::uint8_t>& bytes) {
    for (int channel = 0; channel < 4; ++channel)
        bytes.push_back(static_cast<std::uint8_t>(std::clamp(std::lround(pixel[channel]), 0l, 255l)));
}

// Makes the screenshot from the rendered image, which is `supersamplingFactor` times as wide and high.
// Averaging the pixels of the large image smooths the edges. If the settings ask for it, fills the models'
// silhouette with a single colour, and fades out the lower edge.
std::shared_ptr<Texture> ScaleDownAndPostProcess(const std::shared_ptr<Texture>& image,
                                                 const ScreenshotSettings& settings,
                                                 int supersamplingFactor) {
    const bool changesPixels = settings.silhouetteColour || settings.fadedBottomFraction > 0;
    if (supersamplingFactor == 1 && !changesPixels) return image;
    const glm::ivec2 size = settings.size;
    std::vector<std::uint8_t> pixels;
    pixels.reserve(static_cast<std::size_t>(size.x * size.y) * 4);
    for (int y = 0; y < size.y; ++y) {
        const float opacity = RowOpacity(settings, y);
        for (int x = 0; x < size.x; ++x) {
            glm::vec4 pixel =
                AveragePixels(*image, glm::ivec2(x, y) * supersamplingFactor, supersamplingFactor);
            // The background stays invisible, because its alpha is 0.
            if (const auto& colour = settings.silhouetteColour)
                pixel = {glm::vec3(colour->r, colour->g, colour->b) * 255.0f, pixel.a};
            pixel.a *= opacity;
            AppendPixel(pixel, pixels);
        }
    }
    auto texture = std::make_shared<Texture>(size);
    texture->WritePixels({0, 0}, size, pixels);
    return texture;
}

// Sets the global screen size and quality for a screenshot. The destructor restores the old values.
class RenderSettingsScope {
public:
    explicit RenderSettingsScope(const glm::ivec2& size) {
        Screen::Instance().size = size;
        Quality::Instance().lodDistanceScale = 1e3f;  // screenshots show all details, however far away
    }
    ~RenderSettingsScope() {
        Screen::Instance().size = screenSize_;
        Quality::Instance() = quality_;
    }
    RenderSettingsScope(const RenderSettingsScope&) = delete;

private:
    const glm::vec2 screenSize_ = Screen::Instance().size;
    const Quality quality_ = Quality::Instance();
};

constexpr double kShortFrameTime = 0.02;  // seconds

void RunNextFrame(World& world, double frameTime) { world.RunFrame(world.clock.realTime + frameTime); }

// Runs a new world for some seconds, so that its animations have got as far as the screenshot needs.
void RunAnimations(World& world, double seconds) {
    constexpr double kAnimationFrame = 0.05;  // seconds
    RunNextFrame(world, kShortFrameTime);
    while (world.clock.realTime < seconds) RunNextFrame(world, kAnimationFrame);
}

// Returns the camera's pose that the settings ask for, or else a pose from which the whole scene is visible.
Pose ChooseCameraPose(const ScreenshotSettings& settings, SceneObject& scene) {
    const glm::quat rotation = FromEuler({settings.cameraPitchAndYaw, 0});
    if (settings.cameraPosition) return Pose{*settings.cameraPosition, rotation, glm::vec3(1)};
    return FitCameraToModels(settings, rotation, CollectVerticesOfActiveMeshes(scene));
}

Ref<Camera> AddScreenshotCamera(const ScreenshotSettings& settings, const Pose& pose) {
    const auto camera = Create("camera")->Add<Camera>();
    camera->Owner().SetLocalPose(pose);
    camera->fieldOfView = settings.fieldOfView;
    camera->background = {0, 0, 0, 0};  // transparent
    camera->farPlane = 2000;            // units, so that whole maps can be shown
    return camera;
}

// Adds a light to the current world. The light shines from behind the camera, from above and from one side,
// so that all models are lit alike in their screenshots.
void AddSun(const glm::quat& cameraRotation) {
    const auto sun = Create("sun");
    sun->SetLocalRotation(cameraRotation * FromEuler({38, 32, 0}));
    sun->Add<Light>();
}

// Returns null if the source gives no colour for the silhouette.
std::optional<Colour> ReadSilhouetteColour(const std::string& file, const JsonNode& source) {
    const std::string text = source.Text("tint");
    if (text.empty()) return std::nullopt;
    const auto colour = ParseColourCode(text);
    if (!colour) throw SourceError(file, source.line, '"' + text + "\" is no colour: write it like #f1b62d");
    return colour;
}

void CheckScreenshotSize(const std::string& file, const JsonNode& source, const glm::ivec2& size) {
    constexpr int kMaxSize = 4096;  // pixels
    if (std::min(size.x, size.y) < 1 || std::max(size.x, size.y) > kMaxSize)
        throw SourceError(file, source.line,
                          "the \"size\" has to be from 1 to 4096 pixels in both directions");
}

// Returns the list of numbers under a key as a vector, or null if the key is missing. Throws a SourceError if
// the list has the wrong length.
template <class Vector>
std::optional<Vector> ReadVectorIfPresent(const std::string& file, const JsonNode& source, const char* key) {
    const JsonNode* list = source.Find(key);
    if (!list) return std::nullopt;
    const std::vector<double> numbers = list->Numbers();
    if (numbers.size() != Vector::length())
        throw SourceError(
            file, list->line,
            '"' + std::string(key) + "\" needs " + std::to_string(Vector::length()) + " numbers");
    Vector vector;
    std::ranges::copy(numbers, glm::value_ptr(vector));
    return vector;
}

template <class Vector>
Vector ReadVectorOr(const std::string& file, const JsonNode& source, const char* key,
                    const Vector& fallback) {
    return ReadVectorIfPresent<Vector>(file, source, key).value_or(fallback);
}

template <class Number>
Number ReadClamped(const JsonNode& source, const char* key, Number fallback, double min, double max) {
    return static_cast<Number>(std::clamp<double>(source.Number(key, fallback), min, max));
}

}  // namespace

// Reads the settings that a screenshot's JSON object has, and uses defaults for the others.
ScreenshotSettings ScreenshotSettings::Read(const std::string& nameInErrors, const JsonNode& json) {
    ScreenshotSettings settings;
    settings.size = ReadVectorOr(nameInErrors, json, "size", settings.size);
    settings.cameraPitchAndYaw = ReadVectorOr(nameInErrors, json, "turn", settings.cameraPitchAndYaw);
    settings.cameraPosition = ReadVectorIfPresent<glm::vec3>(nameInErrors, json, "eye");
    settings.fieldOfView = ReadClamped(json, "lens", settings.fieldOfView, 1, 150);
    settings.zoom = ReadClamped(json, "fill", settings.zoom, 0.05, 10);
    settings.fadedBottomFraction = ReadClamped(json, "fades", settings.fadedBottomFraction, 0, 1);
    settings.secondsBeforeScreenshot = ReadClamped(json, "seconds", settings.secondsBeforeScreenshot, 0, 10);
    settings.silhouetteColour = ReadSilhouetteColour(nameInErrors, json);
    CheckScreenshotSize(nameInErrors, json, settings.size);
    return settings;
}

// Returns an invisible window of this size, because OpenGL only renders with a window.
Window& OffscreenRenderer::OpenWindow(const glm::ivec2& size) {
    if (!window_) window_ = std::make_unique<Window>(size, Window::Headless);
    SDL_SetWindowSize(window_->Handle(), size.x, size.y);
    return *window_;
}

namespace {

// Returns whether the engine logs an error only because the packer doesn't contain the game's own layers and
// components. A screenshot doesn't need them.
bool IsCausedByMissingGameCode(const std::string& error) {
    return error.ends_with("no such layer") || error.ends_with("no such component");
}

// Returns how many times as wide and high as the screenshot the rendered image has to be. Small screenshots
// are rendered twice as large, for smooth edges.
int ChooseSupersamplingFactor(const ScreenshotSettings& settings) {
    constexpr int kLargeWidth = 640;  // pixels
    return settings.size.x > kLargeWidth ? 1 : 2;
}

void AddSceneToCurrentWorld(const std::string& sceneBytes) { Template::Read(sceneBytes)->Copy(); }

// Renders a world from a camera pose, after adding a camera, and a sun if the scene has no light.
std::shared_ptr<Texture> CaptureImage(World& world, Window& window, const ScreenshotSettings& settings,
                                      const Pose& cameraPose, const glm::ivec2& imageSize) {
    const RenderSettingsScope settingsScope(imageSize);
    const auto camera = AddScreenshotCamera(settings, cameraPose);
    if (!world.Find<Light>()) AddSun(cameraPose.rotation);
    RunNextFrame(world, kShortFrameTime);  // makes the camera and the sun take effect
    return window.Capture(*camera);
}

}  // namespace

// Loads a scene, runs its animations as long as the settings say, and returns a screenshot of the scene.
// Throws if the engine logs errors while it loads the scene or runs the animations.
std::shared_ptr<Texture> OffscreenRenderer::Render(const ScreenshotSettings& settings,
                                                   const std::string& sceneBytes) {
    std::string errors;
    const auto collectError = [&](const std::string& logLine) {
        if (!IsCausedByMissingGameCode(logLine)) errors += logLine + "\n";
    };
    World world(collectError);  // becomes the current world
    AddSceneToCurrentWorld(sceneBytes);
    RunAnimations(world, settings.secondsBeforeScreenshot);
    if (!errors.empty()) throw std::runtime_error(errors);

    const Pose cameraPose = ChooseCameraPose(settings, world.Scene());
    const int supersamplingFactor = ChooseSupersamplingFactor(settings);
    const glm::ivec2 imageSize = settings.size * supersamplingFactor;
    Window& invisibleWindow = OpenWindow(imageSize);
    const auto image = CaptureImage(world, invisibleWindow, settings, cameraPose, imageSize);
    return ScaleDownAndPostProcess(image, settings, supersamplingFactor);
}

}  // namespace tools
