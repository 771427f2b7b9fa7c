// A match as its players see it: places of each map with ten figures and a rifle in the hand, drawn at each
// quality. What counts is the work of all processors, since without a graphics card they draw. The baseline
// draws the same triangles of the same frames bare: one colour each, no light, no shadows, nothing
// afterwards.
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
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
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
constexpr int kFigures = 10;

// All that the host would serve, open.
std::vector<std::shared_ptr<Bundle>> OpenAll() {
    const fs::path packed = fs::temp_directory_path() / "qiv-match-frame";
    tools::Pack("content", packed);
    std::vector<std::shared_ptr<Bundle>> open;
    for (const auto& file : fs::recursive_directory_iterator(packed / "files")) {
        if (!file.is_regular_file() || file.path().has_extension()) continue;
        const std::string name = file.path().lexically_relative(packed / "files");
        if (name != "Android") open.push_back(Bundle::OpenFile(name, file.path()));
    }
    return open;
}

class Match {
    // Comes first: the packer has a world and a window of its own, and there is one at a time.
    const std::vector<std::shared_ptr<Bundle>>& content_ = []() -> auto& {
        static const auto open = OpenAll();
        return open;
    }
    ();

public:
    explicit Match(const char* map, bool draws = true) {
        Screen::Instance().size = window.Size();
        window.keepsFrame = false;  // as for players
        const char* const layers[] = {"Default", "GVModel", "WorldModel", "Particle", "Model",
                                      "UI",      "C4",      "PV",         "Shell"};
        for (std::size_t i = 0; i < std::size(layers); ++i) world.layers[static_cast<int>(i)] = layers[i];
        world.SetNextScene(std::dynamic_pointer_cast<Scene>(FindAsset(map))->root);
        world.Frame(time_ += 0.02);
        for (const char* name :
             {"d0", "d2", "d4", "d6", "d9", "d11", "a0", "a3", "eye 2a", "eye 3a", "eye 4a", "eye 4c"})
            if (const auto at = world.Find(name))
                eyes_.push_back({at->Global().position + glm::vec3(0, name[0] == 'e' ? 0 : 3.5f, 0),
                                 ToEuler(at->Global().rotation).y});
        for (int i = 0; i < kFigures; ++i) {
            const Eye& eye = eyes_[static_cast<std::size_t>(i) % eyes_.size()];
            const auto figure = FindAsset<Template>(i % 2 ? "gv_char_a" : "gv_char_b")->Copy();
            const glm::vec3 ahead = FromEuler({0, eye.turn + 12.0f * static_cast<float>(i % 3 - 1), 0}) *
                                    glm::vec3(0, 0, 9 + i % 4 * 3);
            figure->SetPosition({eye.place.x + ahead.x, 0.05f, eye.place.z + ahead.z});
        }
        camera_ = Create("camera")->Add<Camera>(), hand_ = Create("hand")->Add<Camera>();
        camera_->order = 1, camera_->nearest = 0.2f, camera_->fieldOfView = 45;
        camera_->layers = {"Default", "WorldModel", "Model", "Particle", "GVModel", "C4"};
        hand_->order = 2, hand_->clear = Camera::Clear::Depth, hand_->fieldOfView = 40,
        hand_->nearest = 0.01f;
        hand_->layers = {"PV", "Shell"};
        const auto arms = FindAsset<Template>("pv_arms_a")->Copy(),
                   rifle = FindAsset<Template>("pv_rifle")->Copy();
        arms->SetParent(&hand_->Owner());
        rifle->SetParent(arms->Find("weapon"));
        for (const auto& held : {arms, rifle}) held->SetLocal({});
        for (int i = 0; draws && i < 8; ++i)
            Draw(), window.WaitForBakedLight();  // until the scene has come to rest
    }

    void Step() {
        const Eye& eye = eyes_[frame_ / 2 % eyes_.size()];
        for (const auto& camera : {camera_, hand_}) {
            camera->Owner().SetPosition(eye.place);
            camera->Owner().SetRotation(FromEuler({2, eye.turn + (frame_ % 2 ? 50.0f : 0.0f), 0}));
        }
        ++frame_;
        world.Frame(time_ += 0.016);
    }

    void Draw() {
        Step();
        window.Clear({0, 0, 0, 1});
        window.Draw(*camera_);
        window.Draw(*hand_);
        window.Show();
        glFinish();
    }

    std::size_t Places() const { return eyes_.size() * 2; }
    const Camera& Eyes() const { return *camera_; }

    Window window{{1280, 720}, Window::Headless};
    World world{[](const std::string&) {}};  // half of the game isn't there

private:
    struct Eye {
        glm::vec3 place;
        float turn;
    };
    Ref<Camera> camera_, hand_;
    std::vector<Eye> eyes_;
    std::size_t frame_ = 0;
    double time_ = 0;
};

void Lit(benchmark::State& state, const char* map, int level) {
    GameOption::SetQualityLevel(level);
    GameOption::PostProcessingEnable(level > 0);  // as it is until a player chooses otherwise
    {
        Match match(map);
        for (auto _ : state) match.Draw();
    }
    ProcessState::ResetAll();
}

// The triangles of each frame, gathered before.
struct Bare {
    StaticBatch::Triangles still;
    DrawList::DynamicBatch moving;
    glm::mat4 toClip{1};
};

void DrawBare(benchmark::State& state, const char* map) {
    {
        Match match(map, false);  // what stands still belongs to one scenery alone
        DrawList scenery;
        std::vector<Bare> frames;
        for (std::size_t i = 0; i < match.Places() + 8; ++i) {
            match.Step();
            scenery.Collect(match.Eyes());
            scenery.staticBatch.WaitForBuild();
            if (i >= 8) frames.push_back({scenery.staticTriangles, scenery.opaque, scenery.view.ToClip()});
        }
        constexpr char kPixels[] = "in vec3 ink; out vec4 pixel; void main() { pixel = vec4(ink, 1.0); }";
        const GLuint still = LinkProgram(R"(
            uniform mat4 toClip; layout(location = 0) in vec3 position; layout(location = 2) in vec4 colour; out vec3 ink;
            void main() { ink = colour.rgb; gl_Position = toClip * vec4(position, 1.0); })",
                                         kPixels);
        const GLuint moving = LinkProgram(R"(
            uniform mat4 toClip; layout(location = 0) in vec3 position; layout(location = 3) in vec4 colour;
            uniform vec4 rows[3]; out vec3 ink;
            void main() {
                ink = colour.rgb;
                vec4 own = vec4(position, 1.0);
                gl_Position = toClip * vec4(dot(rows[0], own), dot(rows[1], own), dot(rows[2], own), 1.0);
            })",
                                          kPixels);
        GLuint layout = 0, buffers[2] = {0, 0};
        glGenVertexArrays(1, &layout);
        glGenBuffers(2, buffers);
        glBindVertexArray(layout);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[0]);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
        using Corner = StaticBatch::Vertex;
        const auto& corners = scenery.staticBatch.Vertices();
        glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(corners.size() * sizeof(Corner)),
                     corners.data(), GL_STATIC_DRAW);
        glEnableVertexAttribArray(0), glEnableVertexAttribArray(2);
        glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, sizeof(Corner), nullptr);
        glVertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(Corner),
                              reinterpret_cast<const void*>(offsetof(Corner, shadowColour)));
        GLuint small = 0, copies = 0, smallBuffers[2] = {0, 0};
        glGenVertexArrays(1, &small);
        glGenVertexArrays(1, &copies);
        glGenBuffers(2, smallBuffers);
        glBindVertexArray(small);
        glBindBuffer(GL_ARRAY_BUFFER, smallBuffers[0]);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, smallBuffers[1]);
        GpuResources::SetVertexAttributes();
        GpuResources card;
        const RenderTarget target(match.window.Size(), 0);
        std::size_t at = 0;
        for (auto _ : state) {
            const Bare& frame = frames[at++ % frames.size()];
            glBindFramebuffer(GL_FRAMEBUFFER, target.Framebuffer());
            glViewport(0, 0, target.Size().x, target.Size().y);
            glDisable(GL_SCISSOR_TEST);
            glEnable(GL_DEPTH_TEST), glEnable(GL_CULL_FACE), glFrontFace(GL_CW);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glUseProgram(still);
            glUniformMatrix4fv(glGetUniformLocation(still, "toClip"), 1, GL_FALSE, &frame.toClip[0].x);
            glBindVertexArray(layout);
            for (const auto& side : frame.still) {
                glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(side.size() * 4), side.data(),
                             GL_STREAM_DRAW);
                glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(side.size()), GL_UNSIGNED_INT, nullptr);
            }
            glUseProgram(moving);
            glUniformMatrix4fv(glGetUniformLocation(moving, "toClip"), 1, GL_FALSE, &frame.toClip[0].x);
            const auto place = [&](const DrawList::Instance& instance) {
                glUniform4fv(glGetUniformLocation(moving, "rows"), 3, &instance.rows[0].x);
            };
            place({});
            glBindVertexArray(small);
            glBindBuffer(GL_ARRAY_BUFFER, smallBuffers[0]);
            const auto& corners = frame.moving.vertices;
            const auto& triangles = frame.moving.triangles;
            glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(corners.size() * sizeof(Mesh::Vertex)),
                         corners.data(), GL_STREAM_DRAW);
            glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(triangles.size() * 4),
                         triangles.data(), GL_STREAM_DRAW);
            glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(triangles.size()), GL_UNSIGNED_INT, nullptr);
            glBindVertexArray(copies);
            for (const auto& draw : frame.moving.draws) {
                card.Bind(draw.drawable.mesh);
                for (std::size_t i = 0; i < draw.count; ++i) {
                    place(frame.moving.instances[draw.first + i]);
                    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(draw.drawable.mesh->triangles.size()),
                                   GL_UNSIGNED_INT, nullptr);
                }
            }
            glFinish();
        }
        glBindVertexArray(0);
    }
    ProcessState::ResetAll();
}

const bool kKnown = [] {
    for (const char* map : kMaps)
        for (const auto& [level, quality] : {std::pair{0, "low"}, {1, "medium"}, {2, "high"}}) {
            const std::string name = std::string("match frame, ") + (map + 4) + ", " + quality;
            const auto own = [=](benchmark::State& state) { Lit(state, map, level); };
            const auto bare = [=](benchmark::State& state) { DrawBare(state, map); };
            benchmark::RegisterBenchmark(name.c_str(), own)
                ->Unit(benchmark::kMillisecond)
                ->MeasureProcessCPUTime();
            benchmark::RegisterBenchmark((name + "/baseline").c_str(), bare)
                ->Unit(benchmark::kMillisecond)
                ->MeasureProcessCPUTime();
        }
    return true;
}();

}  // namespace
