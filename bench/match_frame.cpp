// Measures a frame of a match: each map is seen from several places, with ten characters and a rifle in the
// player's hand, at each quality level. The result is the work of all processors, because they draw where
// there is no graphics card. The baseline draws the same triangles in a single colour each, without light,
// shadows and effects.
#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

#include <cstddef>
#include <filesystem>
#include <map>

#include "client/login/options/game_option.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/assets/template.h"
#include "engine/core/files.h"
#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/render/camera.h"
#include "engine/render/draw_list.h"
#include "engine/render/gpu_resources.h"
#include "engine/render/screen.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"
#include "tools/pack.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr const char* kMaps[] = {"map_depot", "map_pier", "map_shipyard"};
constexpr int kCharacterCount = 10;
constexpr int kFramesToSettle = 8;  // until static geometry has been built

// ---- the scene ----

// Opens all bundles in a folder with the files that clients can download.
std::vector<std::shared_ptr<Bundle>> OpenBundles(const fs::path& folder) {
    std::vector<std::shared_ptr<Bundle>> bundles;
    for (const auto& file : fs::recursive_directory_iterator(folder)) {
        const std::string name = file.path().lexically_relative(folder);
        const bool isManifest = name == "Android";  // is named after the platform
        // Only bundles and the manifest have names without an extension.
        const bool isBundle = file.is_regular_file() && !file.path().has_extension() && !isManifest;
        if (isBundle) bundles.push_back(Bundle::OpenFile(name, file.path()));
    }
    return bundles;
}

std::vector<std::shared_ptr<Bundle>> PackAndOpenBundles() {
    const fs::path packed = fs::temp_directory_path() / "qiv-match-frame";
    tools::Pack("content", packed);
    return OpenBundles(packed / "files");
}

// Returns the bundles with the game's content, which the first call packs and opens.
const std::vector<std::shared_ptr<Bundle>>& ContentBundles() {
    static const std::vector<std::shared_ptr<Bundle>> bundles = PackAndOpenBundles();
    return bundles;
}

class MatchScene {
    // Has to be initialised before the window and the world, because the packer creates a window and a world
    // of its own, and only one of each can exist at a time.
    const std::vector<std::shared_ptr<Bundle>>& content_ = ContentBundles();

public:
    // Loads a map into the window as the game does, and adds the characters and the player's hands.
    explicit MatchScene(const char* map) {
        Screen::Instance().size = window.Size();
        window.keepsFrameForScreenshots = false;  // as in the game
        const char* const layers[] = {"Default", "GVModel", "WorldModel", "Particle", "Model",
                                      "UI",      "C4",      "PV",         "Shell"};
        for (std::size_t i = 0; i < std::size(layers); ++i) world.layers[static_cast<int>(i)] = layers[i];
        world.SetNextScene(std::dynamic_pointer_cast<Scene>(FindAsset(map))->root);
        RunFrame(0.02);  // in this frame, the world changes to the map's scene
        AddViewpoints();
        AddCharacters();
        AddCameras();
    }

    // Runs a frame of the world, in which the camera looks from the next viewpoint in one of two directions,
    // so that the result is an average of many views.
    void MoveCamerasAndRunFrame() {
        constexpr float kSecondDirection = 50;  // degrees from the first one
        const Viewpoint& viewpoint = viewpoints_[frame_ / 2 % viewpoints_.size()];
        const bool looksInSecondDirection = frame_ % 2 == 1;
        const float yaw = viewpoint.yaw + (looksInSecondDirection ? kSecondDirection : 0.0f);
        for (const auto& camera : {worldCamera_, viewModelCamera_}) {
            camera->Owner().SetPosition(viewpoint.position);
            camera->Owner().SetRotation(FromEuler({2, yaw, 0}));
        }
        ++frame_;
        RunFrame(0.016);
    }

    void Draw() {
        MoveCamerasAndRunFrame();
        window.Clear({0, 0, 0, 1});
        window.Draw(*worldCamera_);
        window.Draw(*viewModelCamera_);
        window.Present();
        glFinish();
    }

    std::size_t ViewCount() const { return viewpoints_.size() * 2; }
    const Camera& WorldCamera() const { return *worldCamera_; }

    Window window{{1280, 720}, Window::Headless};
    // Errors aren't logged, because most of the game's components are missing.
    World world{[](const std::string&) {}};

private:
    struct Viewpoint {
        glm::vec3 position;
        float yaw;  // degrees around the vertical axis
    };

    void RunFrame(double seconds) {
        time_ += seconds;
        world.RunFrame(time_);
    }

    // Adds the viewpoints from which the map is drawn: points where players start, at the height of their
    // eyes, and points that maps define for cameras.
    void AddViewpoints() {
        constexpr float kEyeHeight = 3.5f;  // in units of maps; a player is 3.8 units high
        const auto addViewpoint = [&](const char* objectName, float height) {
            const auto point = world.Find(objectName);
            if (!point) return;
            const Pose& pose = point->WorldPose();
            viewpoints_.push_back(
                {.position = pose.position + glm::vec3(0, height, 0), .yaw = ToEuler(pose.rotation).y});
        };
        // A selection of objects in the maps' scenes. Each map has some of them.
        for (const char* spawnPoint : {"d0", "d2", "d4", "d6", "d9", "d11", "a0", "a3"})
            addViewpoint(spawnPoint, kEyeHeight);
        for (const char* cameraPoint : {"eye 2a", "eye 3a", "eye 4a", "eye 4c"}) addViewpoint(cameraPoint, 0);
    }

    // Puts characters in front of the viewpoints, at different distances.
    void AddCharacters() {
        for (int i = 0; i < kCharacterCount; ++i) {
            const Viewpoint& viewpoint = viewpoints_[static_cast<std::size_t>(i) % viewpoints_.size()];
            const float degreesFromCentre = 12.0f * static_cast<float>(i % 3 - 1);  // centre of the view
            const float distance = static_cast<float>(9 + i % 4 * 3);
            const glm::quat direction = FromEuler({0, viewpoint.yaw + degreesFromCentre, 0});
            const glm::vec3 position = viewpoint.position + direction * glm::vec3(0, 0, distance);
            const auto character = FindAsset<Template>(i % 2 ? "gv_char_a" : "gv_char_b")->Copy();
            constexpr float kGroundHeight = 0.05f;
            character->SetPosition({position.x, kGroundHeight, position.z});
        }
    }

    // Adds a camera for the world, and one that draws the player's view model over it, which is the arms with
    // the rifle. Each camera draws only the objects on its layers: "PV" has the view model, and "GVModel" the
    // characters of other players.
    void AddCameras() {
        AddWorldCamera();
        AddViewModelCamera();
        AddViewModel();
    }

    void AddWorldCamera() {
        worldCamera_ = Create("camera")->Add<Camera>();
        worldCamera_->order = 1;
        worldCamera_->nearPlane = 0.2f;
        worldCamera_->fieldOfView = 45;
        worldCamera_->layers = {"Default", "WorldModel", "Model", "Particle", "GVModel", "C4"};
    }

    void AddViewModelCamera() {
        viewModelCamera_ = Create("hand")->Add<Camera>();
        viewModelCamera_->order = 2;
        viewModelCamera_->clear = Camera::Clear::Depth;
        viewModelCamera_->nearPlane = 0.01f;
        viewModelCamera_->fieldOfView = 40;
        viewModelCamera_->layers = {"PV", "Shell"};
    }

    // Puts the player's arms and the rifle in front of the camera.
    void AddViewModel() {
        const auto arms = FindAsset<Template>("pv_arms_a")->Copy();
        const auto rifle = FindAsset<Template>("pv_rifle")->Copy();
        arms->SetParent(&viewModelCamera_->Owner());
        rifle->SetParent(arms->FindDescendant("weapon"));
        constexpr Pose kAtParent{};
        arms->SetLocalPose(kAtParent);
        rifle->SetLocalPose(kAtParent);
    }

    Ref<Camera> worldCamera_, viewModelCamera_;
    std::vector<Viewpoint> viewpoints_;
    std::size_t frame_ = 0;
    double time_ = 0;
};

// Draws frames until all light is baked. Baking only begins when the scene has been at rest for some frames,
// so waiting once isn't enough.
void DrawUntilLightIsBaked(MatchScene& match) {
    for (int i = 0; i < kFramesToSettle; ++i) {
        match.Draw();
        match.window.WaitForBakedLight();
    }
}

// Measures how long a frame of a match takes, at a quality level from 0 to 2.
void DrawMatch(benchmark::State& state, const char* map, int qualityLevel) {
    GameOption::SetQualityLevel(qualityLevel);
    // SetQualityLevel() leaves the post-processing as it is if the level stays the same.
    GameOption::PostProcessingEnable(qualityLevel > 0);
    {
        MatchScene match(map);
        DrawUntilLightIsBaked(match);
        for (auto _ : state) match.Draw();
    }  // ends the match, because ResetAll() destroys objects that the match uses
    GlobalObjects::ResetAll();
}

// ---- the baseline ----

struct RecordedFrame {
    StaticBatch::IndicesByKind staticTriangles;
    DrawList::DynamicBatch dynamicBatch;
    glm::mat4 worldToClip{1};
};

// Frames of a match, with the triangles that are visible from each viewpoint. So the baseline can draw them
// without having to find out what is visible.
struct Recording {
    DrawList drawList;  // the static batch in this list has the vertices of all frames' static triangles
    std::vector<RecordedFrame> frames;

    // Records a frame from each viewpoint. The first frames are left out, because the static geometry isn't
    // complete yet.
    explicit Recording(MatchScene& match) {
        for (std::size_t i = 0; i < match.ViewCount() + kFramesToSettle; ++i) {
            match.MoveCamerasAndRunFrame();
            drawList.Collect(match.WorldCamera());
            drawList.staticBatch.WaitForBuild();
            if (i >= kFramesToSettle)
                frames.push_back({drawList.staticTriangles, drawList.opaque, drawList.view.ToClip()});
        }
    }
};

constexpr char kFragmentShader[] =
    "in vec3 colour; out vec4 pixel; void main() { pixel = vec4(colour, 1.0); }";

constexpr char kStaticVertexShader[] = R"(
    uniform mat4 worldToClip;
    layout(location = 0) in vec3 position;
    layout(location = 2) in vec4 vertexColour;
    out vec3 colour;
    void main() {
        colour = vertexColour.rgb;
        gl_Position = worldToClip * vec4(position, 1.0);
    })";

constexpr char kDynamicVertexShader[] = R"(
    uniform mat4 worldToClip;
    uniform vec4 meshToWorld[3];  // rows of the matrix
    layout(location = 0) in vec3 position;
    layout(location = 3) in vec4 vertexColour;
    out vec3 colour;
    void main() {
        colour = vertexColour.rgb;
        vec4 local = vec4(position, 1.0);
        vec3 world = vec3(dot(meshToWorld[0], local), dot(meshToWorld[1], local), dot(meshToWorld[2], local));
        gl_Position = worldToClip * vec4(world, 1.0);
    })";

// A vertex array with its two buffers, all of them bound.
struct BoundVertexArray {
    GLuint vertexArray = 0, vertexBuffer = 0, indexBuffer = 0;

    BoundVertexArray() {
        glGenVertexArrays(1, &vertexArray);
        glGenBuffers(1, &vertexBuffer);
        glGenBuffers(1, &indexBuffer);
        glBindVertexArray(vertexArray);
        glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
    }
};

void DrawTriangles(const std::vector<std::uint32_t>& indices) {
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(indices.size()), GL_UNSIGNED_INT, nullptr);
}

template <class T>
void UploadBuffer(GLenum target, const std::vector<T>& values, GLenum usage) {
    glBufferData(target, static_cast<GLsizeiptr>(values.size() * sizeof(T)), values.data(), usage);
}

// Draws recorded frames with plain OpenGL and as little work as possible: without light, shadows and effects.
// The game's renderer is measured against this.
class BaselineRenderer {
public:
    explicit BaselineRenderer(const StaticBatch& staticBatch) {
        UploadStaticGeometry(staticBatch);
        glBindVertexArray(mergedMeshes_.vertexArray);
        glBindBuffer(GL_ARRAY_BUFFER, mergedMeshes_.vertexBuffer);
        GpuResources::SetVertexAttributes();
        glGenVertexArrays(1, &singleMeshArray_);
    }
    ~BaselineRenderer() { glBindVertexArray(0); }
    BaselineRenderer(const BaselineRenderer&) = delete;

    // Draws a frame into the target, and waits until the driver has finished.
    void DrawAndWait(const RecordedFrame& frame, const RenderTarget& target) {
        glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
        glViewport(0, 0, target.Size().x, target.Size().y);
        glDisable(GL_SCISSOR_TEST);
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_CULL_FACE);
        glFrontFace(GL_CW);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawStaticTriangles(frame);
        DrawDynamicBatch(frame);
        glFinish();
    }

private:
    // Tells the bound vertex array where static vertices have an input of the vertex shader.
    static void SetStaticAttribute(GLuint location, GLint count, GLenum type, GLboolean isNormalised,
                                   std::size_t offset) {
        glEnableVertexAttribArray(location);
        glVertexAttribPointer(location, count, type, isNormalised, sizeof(StaticBatch::Vertex),
                              reinterpret_cast<const void*>(offset));
    }

    // Uploads the vertices of the static geometry, which are the same in all frames.
    void UploadStaticGeometry(const StaticBatch& staticBatch) {
        using Vertex = StaticBatch::Vertex;
        glBindVertexArray(staticGeometry_.vertexArray);
        glBindBuffer(GL_ARRAY_BUFFER, staticGeometry_.vertexBuffer);
        UploadBuffer(GL_ARRAY_BUFFER, staticBatch.Vertices(), GL_STATIC_DRAW);
        constexpr GLuint kPositionLocation = 0, kColourLocation = 2;  // in kStaticVertexShader
        SetStaticAttribute(kPositionLocation, 3, GL_FLOAT, GL_FALSE, offsetof(Vertex, position));
        // Vertices have a colour for each kind of light. Without light, any of them will do.
        SetStaticAttribute(kColourLocation, 4, GL_UNSIGNED_BYTE, GL_TRUE, offsetof(Vertex, colourInShadow));
    }

    void UseProgram(GLuint program, const glm::mat4& worldToClip) {
        glUseProgram(program);
        glUniformMatrix4fv(glGetUniformLocation(program, "worldToClip"), 1, GL_FALSE, &worldToClip[0].x);
    }

    void SetTransform(const DrawList::Instance& instance) {
        glUniform4fv(glGetUniformLocation(dynamicProgram_, "meshToWorld"), 3, &instance.meshToWorld[0].x);
    }

    void DrawStaticTriangles(const RecordedFrame& frame) {
        UseProgram(staticProgram_, frame.worldToClip);
        glBindVertexArray(staticGeometry_.vertexArray);
        for (const auto& indices : frame.staticTriangles) {
            UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices, GL_STREAM_DRAW);
            DrawTriangles(indices);
        }
    }

    void DrawDynamicBatch(const RecordedFrame& frame) {
        UseProgram(dynamicProgram_, frame.worldToClip);
        DrawMergedMeshes(frame.dynamicBatch);
        DrawSingleMeshes(frame.dynamicBatch);
    }

    // Draws the small moving meshes, which are merged into one mesh.
    void DrawMergedMeshes(const DrawList::DynamicBatch& batch) {
        constexpr DrawList::Instance kNoTransform{};  // the merged vertices are in world space already
        SetTransform(kNoTransform);
        glBindVertexArray(mergedMeshes_.vertexArray);
        glBindBuffer(GL_ARRAY_BUFFER, mergedMeshes_.vertexBuffer);
        UploadBuffer(GL_ARRAY_BUFFER, batch.vertices, GL_STREAM_DRAW);
        UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, batch.indices, GL_STREAM_DRAW);
        DrawTriangles(batch.indices);
    }

    // Draws the larger moving meshes, one by one.
    void DrawSingleMeshes(const DrawList::DynamicBatch& batch) {
        glBindVertexArray(singleMeshArray_);
        for (const auto& draw : batch.drawCalls) {
            resources_.Bind(draw.drawable.mesh);
            for (std::size_t i = 0; i < draw.instanceCount; ++i) {
                SetTransform(batch.instances[draw.firstInstance + i]);
                DrawTriangles(draw.drawable.mesh->indices);
            }
        }
    }

    const GLuint staticProgram_ = LinkProgram(kStaticVertexShader, kFragmentShader);
    const GLuint dynamicProgram_ = LinkProgram(kDynamicVertexShader, kFragmentShader);
    const BoundVertexArray staticGeometry_, mergedMeshes_;
    GLuint singleMeshArray_ = 0;  // a vertex array to which each of the larger meshes is bound in turn
    GpuResources resources_;
};

// Draws recorded frames of a map without light, shadows and effects, as the baseline for DrawMatch(). The
// difference is the time that these take, together with finding out what is visible.
void DrawMatchBaseline(benchmark::State& state, const char* map) {
    {  // the match ends before the state of the process is reset
        MatchScene match(map);
        const Recording recording(match);
        BaselineRenderer renderer(recording.drawList.staticBatch);
        constexpr GLuint kWindowFramebuffer = 0;
        const RenderTarget target(match.window.Size(), kWindowFramebuffer);
        std::size_t next = 0;
        for (auto _ : state) renderer.DrawAndWait(recording.frames[next++ % recording.frames.size()], target);
    }
    GlobalObjects::ResetAll();
}

// ---- registration ----

void Register(const std::string& name, const std::function<void(benchmark::State&)>& function) {
    benchmark::RegisterBenchmark(name.c_str(), function)
        ->Unit(benchmark::kMillisecond)
        ->MeasureProcessCPUTime();
}

// Registers a measurement and its baseline for each map and quality level, before main() runs them.
const bool isRegistered = [] {
    for (const char* map : kMaps)
        for (const auto& [level, quality] : {std::pair{0, "low"}, {1, "medium"}, {2, "high"}}) {
            const std::string shortName = std::string(map).substr(std::strlen("map_"));
            const std::string name = "match frame, " + shortName + ", " + quality;
            Register(name, [=](benchmark::State& state) { DrawMatch(state, map, level); });
            Register(name + "/baseline", [=](benchmark::State& state) { DrawMatchBaseline(state, map); });
        }
    return true;
}();

}  // namespace
