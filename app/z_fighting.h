// Finds where surfaces of different colours lie in one plane: there they flicker as one walks. From the map
// as the packer left it, in a second.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>
#include <limits>
#include <map>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

#include "client/core/layers.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/core/files.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

namespace maps {

struct ZFighting {
    glm::vec3 place{0};  // the middle of its largest piece
    float size = 0;      // of all pieces, in square units
    std::string one, other;
};

class Surfaces {
public:
    // Those that stand in the world.
    Surfaces() {
        for (const auto& renderer : engine::World::current->FindAll<engine::MeshRenderer>())
            if (renderer->mesh && renderer->Owner().IsActive()) Add(*renderer->mesh, renderer->Owner());
    }

    std::vector<ZFighting> FindZFighting() const {
        constexpr float kLeast = 0.01f;
        std::map<std::array<const engine::SceneObject*, 2>, std::pair<ZFighting, float>> found;
        std::map<Plane, std::vector<const Triangle*>> planes;
        for (const Triangle& one : all_) {
            for (const int beside : {-1, 0, 1})
                for (const Triangle* other : planes[PlaneOf(one, beside)]) {
                    if (!AreClose(one, *other) || !LookDifferent(one.colour, other->colour)) continue;
                    const auto piece = Shared(one, *other);
                    const float size = SizeOf(piece);
                    if (size < kLeast || !IsSeen(MiddleOf(piece), one.normal)) continue;
                    auto& [flicker, largest] = found[{one.owner, other->owner}];
                    if (size > largest) largest = size, flicker.place = MiddleOf(piece);
                    flicker.size += size;
                }
            planes[PlaneOf(one, 0)].push_back(&one);
        }
        std::vector<ZFighting> flickers;
        for (const auto& [owners, flicker] : found)
            flickers.push_back({flicker.first.place, flicker.first.size, owners[0]->name, owners[1]->name});
        std::ranges::sort(flickers, std::greater(), &ZFighting::size);
        return flickers;
    }

private:
    using Corners = std::vector<glm::vec3>;
    using Plane = std::array<int, 4>;

    struct Triangle {
        std::array<glm::vec3, 3> corners;
        glm::vec3 normal;
        std::uint32_t colour;
        const engine::SceneObject* owner;

        float Above(const glm::vec3& place) const { return glm::dot(normal, place - corners[0]); }
        // Inwards from the edge that begins at this corner: less than 0 is outside.
        float Inside(std::size_t edge, const glm::vec3& place) const {
            const glm::vec3 along = corners[(edge + 1) % 3] - corners[edge];
            return glm::dot(glm::cross(normal, along), place - corners[edge]) / glm::length(along);
        }
    };

    void Add(const engine::Mesh& mesh, const engine::SceneObject& owner) {
        const engine::Pose& pose = owner.Global();
        for (std::size_t i = 0; i + 2 < mesh.triangles.size(); i += 3) {
            const auto corner = [&](std::size_t k) { return mesh.vertices[mesh.triangles[i + k]]; };
            const auto place = [&](std::size_t k) { return pose.FromLocal(corner(k).position); };
            Triangle one{{place(0), place(1), place(2)}, glm::vec3(0), corner(0).colour, &owner};
            const glm::vec3 across =
                glm::cross(one.corners[1] - one.corners[0], one.corners[2] - one.corners[0]);
            if (glm::length(across) < 1e-6f) continue;
            one.normal = glm::normalize(across);
            if (glm::dot(one.normal, pose.rotation * corner(0).normal) < 0) {
                one.normal = -one.normal;
                std::swap(one.corners[1], one.corners[2]);
            }
            all_.push_back(std::move(one));
        }
    }

    static Plane PlaneOf(const Triangle& one, int beside) {
        constexpr float kTurns = 50, kLayers = 50;  // of them in one unit
        const glm::ivec3 normal(glm::round(one.normal * kTurns));
        const float far = glm::dot(one.normal, one.corners[0]);
        return {normal.x, normal.y, normal.z, static_cast<int>(std::floor(far * kLayers)) + beside};
    }

    // So close that from across a yard one can't tell which is in front.
    static bool AreClose(const Triangle& one, const Triangle& other) {
        constexpr float kClose = 0.003f;
        return std::ranges::all_of(other.corners,
                                   [&](const auto& corner) { return std::abs(one.Above(corner)) < kClose; });
    }

    static bool LookDifferent(std::uint32_t one, std::uint32_t other) {
        constexpr int kVisible = 24;
        for (const int shift : {0, 8, 16})
            if (std::abs(static_cast<int>(one >> shift & 255) - static_cast<int>(other >> shift & 255)) >=
                kVisible)
                return true;
        return false;
    }

    // What both cover.
    static Corners Shared(const Triangle& one, const Triangle& other) {
        Corners piece(one.corners.begin(), one.corners.end());
        for (std::size_t edge = 0; edge < 3; ++edge) {
            const Corners before = std::exchange(piece, {});
            for (std::size_t i = 0; i < before.size(); ++i) {
                const glm::vec3 &from = before[i], &to = before[(i + 1) % before.size()];
                const float begins = other.Inside(edge, from), ends = other.Inside(edge, to);
                if (begins >= 0) piece.push_back(from);
                if ((begins < 0) != (ends < 0))
                    piece.push_back(from + (to - from) * begins / (begins - ends));
            }
        }
        return piece;
    }

    static float SizeOf(const Corners& piece) {
        glm::vec3 twice(0);
        for (std::size_t i = 2; i < piece.size(); ++i)
            twice += glm::cross(piece[i - 1] - piece[0], piece[i] - piece[0]);
        return glm::length(twice) / 2;
    }

    static glm::vec3 MiddleOf(const Corners& piece) {
        glm::vec3 sum(0);
        for (const glm::vec3& corner : piece) sum += corner;
        return sum / static_cast<float>(piece.size());
    }

    // Neither inside of something nor behind what nearly touches it, nor from below the ground.
    bool IsSeen(const glm::vec3& place, const glm::vec3& normal) const {
        constexpr float kTouches = 0.3f, kLowestEye = 2;
        if (normal.y < -0.9f && place.y < kLowestEye) return false;
        const glm::vec3 from = place + normal * 0.0031f, aslant(0.31f, 0.17f, 0.23f);
        return std::ranges::all_of(std::array{normal, glm::normalize(normal + aslant)}, [&](const auto& way) {
            float nearest = std::numeric_limits<float>::infinity();
            bool fromInside = false;
            for (const Triangle& one : all_) {
                const float towards = glm::dot(one.normal, way);
                const float distance = -one.Above(from) / towards;
                if (!(distance > 0 && distance < nearest)) continue;
                const glm::vec3 hit = from + way * distance;
                if (one.Inside(0, hit) < 0 || one.Inside(1, hit) < 0 || one.Inside(2, hit) < 0) continue;
                nearest = distance;
                fromInside = towards > 0;
            }
            return !fromInside && nearest > kTouches;
        });
    }

    std::vector<Triangle> all_;
};

inline std::vector<ZFighting> FindZFighting(const std::filesystem::path& packed, const std::string& map) {
    engine::World world([](const std::string&) {});
    SetLayerNames(world.layers);
    const auto open = [&](const std::string& name) {
        const auto bytes = engine::ReadFile(packed / "files" / name);
        auto bundle = bytes ? engine::Bundle::Open(name, *bytes) : nullptr;
        if (!bundle) throw std::runtime_error("nothing is called " + name);
        return bundle;
    };
    const auto models = open("models"), bundle = open(map);
    for (const auto& object : bundle->Find<engine::Scene>(map)->root->Children()) engine::Copy(object);
    return Surfaces().FindZFighting();
}

}  // namespace maps
