#include "tools/offscreen_renderer.h"

#include <SDL.h>

#include <algorithm>
#include <cmath>

#include "engine/core/maths.h"
#include "engine/render/camera.h"
#include "engine/render/light.h"
#include "engine/render/quality.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

using namespace engine;

namespace tools {

namespace {

// All corners of all surfaces that are seen, in the world.
std::vector<glm::vec3> CornersOf(SceneObject& scene) {
    std::vector<glm::vec3> corners;
    const auto add = [&](const std::shared_ptr<Mesh>& mesh, const SceneObject& object) {
        if (!mesh) return;
        const Pose& pose = object.Global();
        for (const auto& corner : mesh->vertices) corners.push_back(pose.FromLocal(corner.position));
    };
    scene.Walk([&](SceneObject& object) {
        if (!object.IsActive()) return false;
        if (const auto renderer = object.Get<MeshRenderer>()) add(renderer->mesh, object);
        if (const auto renderer = object.Get<SkinnedRenderer>())
            for (const auto& part : renderer->parts) add(part.mesh, part.bone ? *part.bone : object);
        return false;
    });
    return corners;
}

// Steps back from the middle of what it sees until all of it is in the picture.
Pose FindPlace(const Shot& shot, const glm::quat& rotation, const std::vector<glm::vec3>& corners) {
    const float high = std::tan(glm::radians(shot.lens) / 2) * shot.fill;
    const float wide = high * static_cast<float>(shot.size.x) / static_cast<float>(shot.size.y);
    Pose place;
    place.rotation = rotation;
    if (corners.empty()) return place;
    Aabb box{corners[0], corners[0]};
    for (const glm::vec3& corner : corners) box.Include(corner);
    place.position = box.Centre() - place.Forward() * glm::length(box.Size()) * 4.0f;
    for (int i = 0; i < 8; ++i) {
        glm::vec2 least(1e9f), most(-1e9f);
        float near = 1e9f;
        for (const glm::vec3& corner : corners) {
            const glm::vec3 seen = place.ToLocal(corner);
            const glm::vec2 at = glm::vec2(seen) / std::max(seen.z, 1e-3f);
            least = glm::min(least, at), most = glm::max(most, at);
            near = std::min(near, seen.z);
        }
        const glm::vec2 middle = (least + most) / 2.0f, half = (most - least) / 2.0f;
        const float times = std::max(half.x / wide, half.y / high);
        const float depth = place.ToLocal(box.Centre()).z;
        place.position += rotation * glm::vec3(middle * depth, std::min(depth * (1 - times), near * 0.9f));
    }
    return place;
}

// From several pixels to one, so that fine things stay fine.
std::shared_ptr<Texture> Shrink(const Texture& picture, const Shot& shot, int times) {
    const glm::ivec2 size = shot.size;
    const auto& from = picture.Pixels();
    std::vector<std::uint8_t> pixels;
    pixels.reserve(static_cast<std::size_t>(size.x * size.y) * 4);
    for (int y = 0; y < size.y; ++y) {
        const float above = static_cast<float>(size.y - y) / static_cast<float>(size.y);  // the lower edge
        const float there = shot.fades > 0 ? glm::smoothstep(0.0f, shot.fades, above) : 1;
        for (int x = 0; x < size.x; ++x) {
            glm::vec4 sum(0);
            for (int j = 0; j < times; ++j)
                for (int i = 0; i < times; ++i) {
                    const std::uint8_t* pixel =
                        &from[static_cast<std::size_t>((y * times + j) * picture.Size().x + x * times + i) *
                              4];
                    sum += glm::vec4(glm::vec3(pixel[0], pixel[1], pixel[2]) * (pixel[3] / 255.0f), pixel[3]);
                }
            glm::vec3 colour = sum.a > 0 ? glm::vec3(sum) * (255 / sum.a) : glm::vec3(0);
            if (shot.tint) colour = glm::vec3(shot.tint->r, shot.tint->g, shot.tint->b) * 255.0f;
            const float alpha = sum.a * there / static_cast<float>(times * times);
            for (const float part : {colour.r, colour.g, colour.b, alpha})
                pixels.push_back(static_cast<std::uint8_t>(std::clamp(std::lround(part), 0l, 255l)));
        }
    }
    auto small = std::make_shared<Texture>(size);
    small->Write({0, 0}, size, pixels);
    return small;
}

}  // namespace

Shot Shot::Read(const std::string& file, const JsonNode& source) {
    Shot shot;
    const auto numbers = [&](const char* key, std::size_t count) {
        const JsonNode* value = source.Find(key);
        const auto all = value ? value->Numbers() : std::vector<double>();
        if (value && all.size() != count)
            throw SourceError(file, value->line, std::string(key) + " takes " + std::to_string(count));
        return all;
    };
    if (const auto size = numbers("size", 2); !size.empty()) shot.size = {size[0], size[1]};
    if (const auto turn = numbers("turn", 2); !turn.empty()) shot.turn = {turn[0], turn[1]};
    if (const auto eye = numbers("eye", 3); !eye.empty()) shot.eye = {eye[0], eye[1], eye[2]};
    shot.lens = static_cast<float>(std::clamp(source.Number("lens", shot.lens), 1.0, 150.0));
    shot.fill = static_cast<float>(std::clamp(source.Number("fill", shot.fill), 0.05, 10.0));
    shot.fades = static_cast<float>(std::clamp(source.Number("fades", shot.fades), 0.0, 1.0));
    shot.seconds = std::clamp(source.Number("seconds"), 0.0, 10.0);
    if (const std::string tint = source.Text("tint"); !tint.empty()) {
        shot.tint = tint.starts_with('#') ? ParseColour(std::string_view(tint).substr(1)) : std::nullopt;
        if (!shot.tint) throw SourceError(file, source.line, "no colour: " + tint);
    }
    if (std::min(shot.size.x, shot.size.y) < 1 || std::max(shot.size.x, shot.size.y) > 4096)
        throw SourceError(file, source.line, "a picture is 1 to 4096 pixels wide and high");
    return shot;
}

std::shared_ptr<Texture> OffscreenRenderer::Take(const Shot& shot, const std::string& scene) {
    std::string log;
    World world([&](const std::string& line) {
        // What belongs to the game itself means nothing here.
        if (!line.ends_with("no such layer") && !line.ends_with("no such component")) log += line + "\n";
    });
    Template::Read(scene)->Copy();
    double time = 0;
    world.Frame(time += 0.02);
    while (time < shot.seconds) world.Frame(time += 0.05);
    if (!log.empty()) throw std::runtime_error(log);

    const glm::quat rotation = FromEuler({shot.turn.x, shot.turn.y, 0});
    Pose place = shot.eye ? Pose{*shot.eye, rotation, glm::vec3(1)}
                          : FindPlace(shot, rotation, CornersOf(world.Scene()));
    const int times = shot.size.x > 640 ? 1 : 2;
    const glm::ivec2 size = shot.size * times;
    if (!window_) window_ = std::make_unique<Window>(size, Window::Headless);
    SDL_SetWindowSize(window_->Handle(), size.x, size.y);
    const glm::vec2 screen = std::exchange(Screen::Instance().size, size);
    const Quality quality = Quality::Instance();
    Quality::Instance().lodDistanceScale = 1e3f;  // who looks at a picture sees all of it

    const auto camera = Create("camera")->Add<Camera>();
    camera->Owner().SetLocal(place);
    camera->fieldOfView = shot.lens;
    camera->background = {0, 0, 0, 0};
    camera->farthest = 2000;
    if (!world.Find<Light>()) {
        const auto sun = Create("sun");
        sun->SetLocalRotation(rotation * FromEuler({38, 32, 0}));
        sun->Add<Light>();
    }
    world.Frame(time += 0.02);
    const auto picture = window_->Capture(*camera);
    Screen::Instance().size = screen;
    Quality::Instance() = quality;
    return times == 1 && !shot.tint && shot.fades <= 0 ? picture : Shrink(*picture, shot, times);
}

}  // namespace tools
