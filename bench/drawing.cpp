// Measures drawing 500 boxes and 16 characters of 25 moving parts, with light and shadows. "SceneRenderer
// only" draws the same meshes from plain arrays, without scene objects, layers and culling.
#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

#include <cmath>

#include "engine/core/maths.h"
#include "engine/render/scene_renderer.h"
#include "engine/render/screen.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"
#include "tools/shapes.h"

using namespace engine;

namespace {

constexpr int kBoxCount = 500, kCharacterCount = 16, kPartsPerCharacter = 25;
constexpr int kBodyPartCount = kCharacterCount * kPartsPerCharacter;

struct GridPosition {
    float x;    // from the centre of the row
    float row;  // distance from the first row
};

// Places things in rows, from the left to the right.
GridPosition PlaceInGrid(int index, int perRow, float distance, float rowDistance) {
    const float columnFromCentre = static_cast<float>(index % perRow) - static_cast<float>(perRow - 1) / 2;
    return {columnFromCentre * distance, static_cast<float>(index / perRow) * rowDistance};
}

glm::vec3 BoxPosition(int index) {
    const auto [x, row] = PlaceInGrid(index, 25, 2, 2);
    return {x, 0.5f, 4 + row};
}
glm::vec3 CharacterPosition(int index) {
    const auto [x, row] = PlaceInGrid(index, 4, 3, 6);
    return {x, 1, 5 + row};
}
// Returns the position of a body part within its character. The parts are arranged in rows, one above the
// other.
glm::vec3 PartPosition(int index) {
    const auto [x, row] = PlaceInGrid(index, 5, 0.2f, 0.3f);
    return {x, row, 0};
}

struct TestScene {
    TestScene() {
        tools::Shape boxShape, partShape;
        boxShape.kind = partShape.kind = tools::Shape::Kind::Box;
        partShape.size = {0.15f, 0.25f, 0.15f};
        boxMesh = std::make_shared<Mesh>(tools::MakeMesh({boxShape}));
        bodyPartMesh = std::make_shared<Mesh>(tools::MakeMesh({partShape}));
        Screen::Instance().size = window.Size();
        Screen::Instance().samples = 0;
        AddSunWithShadows();
        AddCamera();
    }

    void AddSunWithShadows() {
        light = Create("sun")->Add<Light>();
        light->Owner().SetRotation(FromEuler({45, 30, 0}));
        light->shadows = Light::Shadows::Soft;
    }

    // Adds a camera that looks down at the boxes and characters.
    void AddCamera() {
        camera = Create("camera")->Add<Camera>();
        camera->Owner().SetPosition({0, 4, -4});
        camera->Owner().SetRotation(FromEuler({12, 0, 0}));
    }

    // The window is tiny, so that filling pixels takes no time.
    Window window{{64, 36}, Window::Headless};
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::shared_ptr<Mesh> boxMesh, bodyPartMesh;
    Ref<Light> light;
    Ref<Camera> camera;
};

// Adds a character whose parts each have a bone, and returns the bones.
std::vector<Ref<SceneObject>> AddCharacter(const glm::vec3& position, const std::shared_ptr<Mesh>& partMesh) {
    const auto character = Create("character");
    character->SetLocalPosition(position);
    const auto renderer = character->Add<SkinnedRenderer>();
    std::vector<Ref<SceneObject>> bones;
    for (int i = 0; i < kPartsPerCharacter; ++i) {
        const auto bone = Create("bone", character);
        bone->SetLocalPosition(PartPosition(i));
        renderer->parts.push_back({.mesh = partMesh, .bone = bone});
        bones.push_back(bone);
    }
    return bones;
}

void AddBoxes(const std::shared_ptr<Mesh>& boxMesh) {
    for (int i = 0; i < kBoxCount; ++i) {
        const auto object = Create("box");
        object->SetLocalPosition(BoxPosition(i));
        object->Add<MeshRenderer>()->mesh = boxMesh;
    }
}

// Adds all characters, and returns the bones of all of them.
std::vector<Ref<SceneObject>> AddCharacters(const std::shared_ptr<Mesh>& partMesh) {
    std::vector<Ref<SceneObject>> bones;
    for (int i = 0; i < kCharacterCount; ++i)
        std::ranges::move(AddCharacter(CharacterPosition(i), partMesh), std::back_inserter(bones));
    return bones;
}

// Draws boxes and characters as the game does. All bones turn in each frame.
void DrawSceneObjects(benchmark::State& state) {
    TestScene scene;
    AddBoxes(scene.boxMesh);
    const std::vector<Ref<SceneObject>> bones = AddCharacters(scene.bodyPartMesh);
    float degrees = 0;
    for (auto _ : state) {
        const glm::quat rotation = AxisAngle({0, 1, 0}, ++degrees);
        for (const auto& bone : bones) bone->SetLocalRotation(rotation);
        scene.window.Draw(*scene.camera);
        glFinish();
    }
}
BENCHMARK(DrawSceneObjects)->Name("500 boxes, 16 characters")->Unit(benchmark::kMicrosecond);

// Returns the rows of the matrix from a mesh to the world.
std::array<glm::vec4, 3> TransformRows(const glm::vec3& position, const glm::quat& rotation) {
    const glm::mat3 matrix = glm::mat3_cast(rotation);
    std::array<glm::vec4, 3> rows;
    for (int i = 0; i < 3; ++i)
        rows[static_cast<std::size_t>(i)] = {matrix[0][i], matrix[1][i], matrix[2][i], position[i]};
    return rows;
}

// Sets the transforms of all boxes, and then those of all parts of characters. Only the parts are rotated.
void PlaceBoxesThenBodyParts(const glm::quat& bodyPartRotation, std::vector<DrawList::Instance>& instances) {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    instances.resize(kBoxCount + kBodyPartCount);
    for (int i = 0; i < kBoxCount; ++i)
        instances[static_cast<std::size_t>(i)].meshToWorld = TransformRows(BoxPosition(i), kNoRotation);
    for (int i = 0; i < kBodyPartCount; ++i) {
        const glm::vec3 position =
            CharacterPosition(i / kPartsPerCharacter) + PartPosition(i % kPartsPerCharacter);
        instances[static_cast<std::size_t>(kBoxCount + i)].meshToWorld =
            TransformRows(position, bodyPartRotation);
    }
}

// Replaces the meshes in the renderer's list with all boxes and all parts of characters, which also cast
// shadows.
void FillWithBoxesAndCharacters(const TestScene& scene, const glm::quat& bodyPartRotation,
                                DrawList& drawList) {
    auto& instances = drawList.opaque.instances;
    PlaceBoxesThenBodyParts(bodyPartRotation, instances);
    drawList.opaque.drawCalls = {{.drawable = {.mesh = scene.boxMesh, .texture = nullptr},
                                  .firstInstance = 0,
                                  .instanceCount = kBoxCount},
                                 {.drawable = {.mesh = scene.bodyPartMesh, .texture = nullptr},
                                  .firstInstance = kBoxCount,
                                  .instanceCount = kBodyPartCount}};
    drawList.shadowCasters.drawCalls = drawList.opaque.drawCalls;
    drawList.shadowCasters.instances = instances;
}

// Draws the same boxes and characters as DrawSceneObjects(), but fills the renderer's list of meshes
// directly. The difference between the two is what scene objects cost.
void DrawWithoutSceneObjects(benchmark::State& state) {
    TestScene scene;
    GpuResources resources;
    SceneRenderer renderer(resources);
    constexpr GLuint kWindowFramebuffer = 0;
    const RenderTarget target(scene.window.Size(), kWindowFramebuffer);
    DrawList drawList;
    drawList.Collect(*scene.camera);  // finds only the camera and the light
    float degrees = 0;
    for (auto _ : state) {
        const glm::quat bodyPartRotation = AxisAngle({0, 1, 0}, ++degrees);
        FillWithBoxesAndCharacters(scene, bodyPartRotation, drawList);
        renderer.Draw(drawList, target);
        glFinish();  // waits for the GPU, whose time is measured, too
    }
}
BENCHMARK(DrawWithoutSceneObjects)
    ->Name("500 boxes, 16 characters, SceneRenderer only")
    ->Unit(benchmark::kMicrosecond);

}  // namespace
