#include "engine/render/static_batch.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/matrix.hpp>

#include "engine/render/active_list.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

constexpr std::size_t kFewest = 64;  // things that are worth it
constexpr int kRest = 3;             // frames until it is taken in
constexpr std::size_t kMostCovers = 24;
constexpr float kUsualLens = 1.73f;  // for 60 degrees from top to bottom

// One colour, lit, and nothing that shows through.
bool IsPlain(const MeshRenderer& renderer) {
    if (!renderer.mesh || renderer.materials.size() != 1 || !renderer.materials[0]) return false;
    const Material& material = *renderer.materials[0];
    const auto shines = material.numbers.find("_HighlightedOn");
    return renderer.shadows != Renderer::Shadows::Only && material.shader == "lit" && !material.texture &&
           material.colour.a >= 1 && (shines == material.numbers.end() || shines->second <= 0);
}

}  // namespace

// ---- who belongs to it ----

void StaticBatch::Clear() {
    for (const Piece& piece : pieces_)
        if (piece.renderer) piece.renderer->inStaticBatch = false;
    static_cast<StaticGeometry&>(*this) = {};
    occlusionVolumes_.clear(), seen_.clear();
    ++changes_;
    shadowChanges_.clear();
}

void StaticBatch::Update(long frame, const Lighting& lighting) {
    if (std::exchange(frame_, frame) == frame) return;
    if (making_.valid() && making_.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        FinishBuild();
    for (Piece& piece : pieces_) {
        bool stands = piece.renderer && piece.renderer->IsRunning();
        if (stands) {
            const MeshRenderer& renderer = *piece.renderer;
            if (renderer.Owner().MoveCount() != piece.moves || !IsPlain(renderer) ||
                renderer.materials[0].get() != piece.material ||
                !(renderer.materials[0]->colour == piece.colour)) {
                renderer.inStaticBatch = false;
                piece.renderer = nullptr;
                stands = false;
            }
        }
        if (std::exchange(piece.stands, stands) != stands) shadowChanges_.push_back(piece.box);
    }
    const auto isThere = [](const Piece& piece) { return bool(piece.renderer); };
    if (!Empty() && std::ranges::none_of(pieces_, isThere)) Clear();
    if (!making_.valid() && HasSettled(lighting)) StartBuild();
}

// Whether there is something new, and it has come to rest.
bool StaticBatch::HasSettled(const Lighting& lighting) {
    const auto& all = ActiveList<MeshRenderer>::All();
    const auto alone = static_cast<std::size_t>(
        std::ranges::count_if(all, [](const MeshRenderer* renderer) { return !renderer->inStaticBatch; }));
    const bool isNew = alone >= kFewest && alone > (all.size() - alone) / 2;
    const bool isLitAnew = !pieces_.empty() && !(lighting == lighting_);
    if (!isNew && !isLitAnew) {
        restedFor_ = 0;
        return false;
    }
    if (restedFor_ > 0 && (!(lighting == coming_) || waiting_.size() != all.size())) restedFor_ = 0;
    coming_ = lighting;
    if (restedFor_ == 0) {
        waiting_.clear();
        for (MeshRenderer* renderer : all) waiting_.emplace_back(renderer, renderer->Owner().MoveCount());
    }
    return ++restedFor_ > kRest;
}

// That takes longer than a frame may, so it is done beside the frames.
void StaticBatch::StartBuild() {
    members_.clear();
    for (const Piece& piece : pieces_)
        if (piece.renderer && !piece.renderer->IsRunning() && IsPlain(*piece.renderer))
            members_.push_back(piece.renderer);  // they may come back
    auto all = ActiveList<MeshRenderer>::All();
    std::ranges::sort(all);
    for (const auto& [renderer, moves] : waiting_)
        if (std::ranges::binary_search(all, renderer) && renderer->Owner().MoveCount() == moves &&
            IsPlain(*renderer))
            members_.emplace_back(renderer);
    restedFor_ = 0;
    if (members_.empty()) return;
    std::vector<Piece> pieces;
    for (const auto& renderer : members_) {
        Piece& piece = pieces.emplace_back();
        piece.mesh = renderer->mesh;
        piece.pose = renderer->Owner().Global();
        piece.material = renderer->materials[0].get();
        piece.colour = piece.material->colour;
        piece.moves = renderer->Owner().MoveCount();
        piece.layer = renderer->Owner().layer;
        piece.box = renderer->Bounds();
    }
    making_ = std::async(std::launch::async, [pieces = std::move(pieces), lighting = coming_]() mutable {
        return StaticGeometry(std::move(pieces), std::move(lighting));
    });
}

void StaticBatch::FinishBuild() {
    StaticGeometry made = making_.get();
    Clear();
    static_cast<StaticGeometry&>(*this) = std::move(made);
    for (std::size_t i = 0; i < pieces_.size(); ++i) {
        pieces_[i].renderer = members_[i];
        if (members_[i]) members_[i]->inStaticBatch = true;
    }
    members_.clear();
}

std::vector<std::uint32_t> StaticBatch::ShadowCasters(const Rect& around) const {
    std::vector<std::uint32_t> all;
    for (const Piece& piece : pieces_) {
        if (!piece.stands || piece.renderer->shadows == Renderer::Shadows::Off) continue;
        if (shadowFrustum_.ProjectedRect(piece.box).Intersection(around).Empty()) continue;
        for (const TriangleGroup& part : piece.parts[2]) {
            if (part.side != Sunny) continue;
            const auto first = triangles_.begin() + part.triangles.first;
            all.insert(all.end(), first, first + part.triangles.count);
        }
    }
    return all;
}

// ---- what is seen of it ----

// How wide a trimming's edges seem from there, one metre away.
float StaticBatch::Width(const TriangleGroup& part, const glm::vec3& eye) {
    const glm::vec3 way = eye - part.middle;
    const float distance = glm::length(way), facing = glm::dot(part.normal, way) / distance;
    return part.width * (part.isFront ? std::sqrt(std::max(1 - facing * facing, 0.0f)) : facing) / distance;
}

void StaticBatch::FindVisible(const Frustum& view, const glm::vec3& eye, std::uint32_t layers, float height,
                              Triangles& seen) {
    for (auto& side : seen) side.clear();
    occlusionVolumes_.clear(), seen_.clear();
    for (const Piece& piece : pieces_)
        if (piece.stands && layers >> piece.layer & 1 && view.Intersects(piece.box))
            seen_.push_back({piece.box.Distance(eye), &piece});
    std::ranges::sort(seen_, {}, &Near::distance);
    FindOcclusionVolumes(eye);
    const glm::mat4 rows = glm::transpose(view.ToClip());
    const float nearer = glm::length(glm::vec3(rows[1]));  // through a lens
    // Narrower than a pixel they would break into dashes.
    const float narrowest = (Screen::Instance().samples > 2 ? 0.5f : 1) * 2 / (height * nearer);
    for (const auto& [distance, piece] : seen_) {
        if (distance > 0 && IsOccluded(piece->box)) continue;
        const int detail = Quality::Instance().LodAt(distance / std::max(nearer / kUsualLens, 1.0f));
        for (const TriangleGroup& part : piece->parts[static_cast<std::size_t>(detail)]) {
            if (part.normal != glm::vec3(0) && glm::dot(part.normal, eye) < part.least) continue;
            if (part.width > 0 && Width(part, eye) < narrowest) continue;
            if (part.box && (!view.Intersects(*part.box) || IsOccluded(*part.box))) continue;
            const auto first = triangles_.begin() + part.triangles.first;
            auto& to = seen[static_cast<std::size_t>(part.side)];
            to.insert(to.end(), first, first + part.triangles.count);
        }
    }
}

// The nearest large blocks. Seen from the eye, what lies within a block's outline and behind it is hidden.
void StaticBatch::FindOcclusionVolumes(const glm::vec3& eye) {
    constexpr float kLarge = 1.2f, kMargin = 0.05f;
    for (const auto& [distance, piece] : seen_) {
        for (std::uint32_t i = 0; i < piece->occluders.count; ++i) {
            if (occlusionVolumes_.size() == kMostCovers) return;
            const Occluder& block = occluders_[piece->occluders.first + i];
            const glm::vec3 half = block.half - kMargin;
            if (half.y < kLarge || std::max(half.x, half.z) < kLarge) continue;
            const glm::vec3 from = block.pose.ToLocal(eye);
            const glm::vec3 beyond = glm::abs(from) - block.half;
            if (std::max({beyond.x, beyond.y, beyond.z}) <= 0.01f) continue;  // the eye is inside
            OcclusionVolume cover;
            const auto add = [&](const glm::vec3& normal, const glm::vec3& on) {
                const glm::vec3 outside = block.pose.rotation * normal;
                cover.sides[static_cast<std::size_t>(cover.count++)] =
                    glm::vec4(outside, -glm::dot(outside, block.pose.FromLocal(on)));
            };
            const auto faces = [&](int axis, int sign) {
                return from[axis] * static_cast<float>(sign) > half[axis];
            };
            for (int axis = 0; axis < 3; ++axis)
                for (const int sign : {-1, 1}) {
                    if (!faces(axis, sign)) continue;
                    glm::vec3 normal(0);
                    normal[axis] = static_cast<float>(-sign);
                    add(normal, normal * -half[axis]);
                    // Its edges with faces that turn away make the outline.
                    for (const int other : {(axis + 1) % 3, (axis + 2) % 3})
                        for (const int otherSign : {-1, 1}) {
                            if (faces(other, otherSign)) continue;
                            glm::vec3 a(0), along(0);
                            a[axis] = half[axis] * static_cast<float>(sign);
                            a[other] = half[other] * static_cast<float>(otherSign);
                            along[3 - axis - other] = 1;
                            glm::vec3 side = glm::normalize(glm::cross(along, a - from));
                            if (glm::dot(side, a) > 0) side = -side;  // the block's middle lies inside
                            if (cover.count < 12) add(side, a);
                        }
                }
            occlusionVolumes_.push_back(cover);
        }
    }
}

bool StaticBatch::IsOccluded(const Aabb& box) const {
    return std::ranges::any_of(occlusionVolumes_, [&](const OcclusionVolume& cover) {
        for (int i = 0; i < cover.count; ++i) {
            const glm::vec4& side = cover.sides[static_cast<std::size_t>(i)];
            const float least = side.x * (side.x > 0 ? box.low.x : box.high.x) +
                                side.y * (side.y > 0 ? box.low.y : box.high.y) +
                                side.z * (side.z > 0 ? box.low.z : box.high.z) + side.w;
            if (least < 0) return false;
        }
        return true;
    });
}

}  // namespace engine
