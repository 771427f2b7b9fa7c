// 500 boxes and 16 figures of 25 moving parts, lit, with shadows. "Painter alone" draws the same copies of the
// same meshes from plain arrays, without objects, layers or culling.
#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

#include <cmath>

#include "engine/core/maths.h"
#include "engine/render/painter.h"
#include "engine/render/screen.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"
#include "tools/shapes.h"

using namespace engine;

namespace {

constexpr int kBoxes = 500, kFigures = 16, kParts = 25;

glm::vec3 PlaceOfBox(int i) { return {(i % 25 - 12) * 2.0f, 0.5f, 4 + i / 25 * 2.0f}; }
glm::vec3 PlaceOfFigure(int i) { return {(i % 4 - 1.5f) * 3, 1, 5 + i / 4 * 6.0f}; }
glm::vec3 PlaceOfPart(int i) { return {(i % 5 - 2) * 0.2f, i / 5 * 0.3f, 0}; }

struct Ground {
    Ground() {
        tools::Shape shape;
        box = std::make_shared<Mesh>(tools::MakeMesh({shape}));
        shape.size = {0.15f, 0.25f, 0.15f};
        part = std::make_shared<Mesh>(tools::MakeMesh({shape}));
        Screen::Instance().size = window.Size();
        Screen::Instance().samples = 0;
        light = Create("sun")->Add<Light>();
        light->Owner().SetRotation(FromEuler({45, 30, 0}));
        light->shadows = Light::Shadows::Soft;
        camera = Create("camera")->Add<Camera>();
        camera->Owner().SetPosition({0, 4, -4});
        camera->Owner().SetRotation(FromEuler({12, 0, 0}));
    }

    // Small, so that the work of filling pixels hides nothing.
    Window window{{64, 36}, Window::Headless};
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    std::shared_ptr<Mesh> box, part;
    Ref<Light> light;
    Ref<Camera> camera;
};

void Objects(benchmark::State& state) {
    Ground ground;
    for (int i = 0; i < kBoxes; ++i) {
        const auto object = Create("box");
        object->SetLocalPosition(PlaceOfBox(i));
        object->Add<MeshRenderer>()->mesh = ground.box;
    }
    std::vector<Ref<SceneObject>> bones;
    for (int i = 0; i < kFigures; ++i) {
        const auto figure = Create("figure");
        figure->SetLocalPosition(PlaceOfFigure(i));
        const auto skin = figure->Add<SkinnedRenderer>();
        for (int j = 0; j < kParts; ++j) {
            bones.push_back(Create("bone", figure));
            bones.back()->SetLocalPosition(PlaceOfPart(j));
            skin->parts.push_back({ground.part, bones.back(), 0});
        }
    }
    float turn = 0;
    for (auto _ : state) {
        const glm::quat turned = AxisAngle({0, 1, 0}, ++turn);
        for (const auto& bone : bones) bone->SetLocalRotation(turned);
        ground.window.Draw(*ground.camera);
        glFinish();
    }
}
BENCHMARK(Objects)->Name("500 boxes, 16 figures")->Unit(benchmark::kMicrosecond);

void ByHand(benchmark::State& state) {
    Ground ground;
    GpuResources card;
    Painter painter(card);
    const RenderTarget target(ground.window.Size(), 0);
    DrawList scenery;
    scenery.Collect(*ground.camera);  // the camera and the light
    const auto rowsOf = [](const glm::vec3& place, const glm::quat& turned) {
        const glm::mat3 matrix = glm::mat3_cast(turned);
        std::array<glm::vec4, 3> rows;
        for (int i = 0; i < 3; ++i)
            rows[static_cast<std::size_t>(i)] = {matrix[0][i], matrix[1][i], matrix[2][i], place[i]};
        return rows;
    };
    float turn = 0;
    for (auto _ : state) {
        const glm::quat turned = AxisAngle({0, 1, 0}, ++turn);
        auto& instances = scenery.opaque.instances;
        instances.resize(kBoxes + kFigures * kParts);
        for (int i = 0; i < kBoxes; ++i)
            instances[static_cast<std::size_t>(i)].rows = rowsOf(PlaceOfBox(i), {1, 0, 0, 0});
        for (int i = 0; i < kFigures * kParts; ++i)
            instances[static_cast<std::size_t>(kBoxes + i)].rows =
                rowsOf(PlaceOfFigure(i / kParts) + PlaceOfPart(i % kParts), turned);
        scenery.opaque.draws = {{{ground.box, nullptr}, 0, kBoxes, {}},
                                {{ground.part, nullptr}, kBoxes, kFigures * kParts, {}}};
        scenery.shadowCasters.draws = scenery.opaque.draws;
        scenery.shadowCasters.instances = instances;
        painter.Draw(scenery, target);
        glFinish();
    }
}
BENCHMARK(ByHand)->Name("500 boxes, 16 figures, painter alone")->Unit(benchmark::kMicrosecond);

}  // namespace
