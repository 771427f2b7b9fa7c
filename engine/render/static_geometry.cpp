#include "engine/render/static_geometry.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>

#include "engine/core/maths.h"

namespace engine {

namespace {

constexpr float kWide = 50;        // metres: nothing but ground, walls and water is so long
constexpr float kAround = 25;      // metres around where most things stand that still matter
constexpr float kNarrow = 0.25f;   // metres: ribs, rails, frames
constexpr float kOnGround = 0.1f;  // metres above it that what is painted on it lies

std::uint32_t PackColour(const glm::vec3& colour, float most, int bits) {
    const glm::uvec3 parts(glm::clamp(colour, 0.0f, 1.0f) * most + 0.5f);
    return parts.x | parts.y << bits | parts.z << 2 * bits;
}

std::uint32_t PackNormal(const glm::vec3& normal) {
    std::uint32_t packed = 0;
    for (int i = 0; i < 3; ++i)
        packed |= (static_cast<std::uint32_t>(std::lround(normal[i] * 127)) & 255) << i * 8;
    return packed;
}

glm::vec3 Unpack(std::uint32_t normal) {
    const auto part = [&](int shift) {
        return static_cast<float>(static_cast<std::int8_t>(normal >> shift)) / 127;
    };
    return {part(0), part(8), part(16)};
}

// Of a long triangle.
float WidthOf(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) {
    const float longest = std::max({glm::distance(a, b), glm::distance(b, c), glm::distance(c, a)});
    return glm::length(glm::cross(b - a, c - a)) / std::max(longest, 1e-3f);
}

glm::vec3 CornerOf(int which) { return {which & 1 ? 1 : -1, which & 2 ? 1 : -1, which & 4 ? 1 : -1}; }

// The part of the way on which one comes closest to the point.
float Nearest(const glm::vec3& from, const glm::vec3& to, const glm::vec3& point) {
    const glm::vec3 way = to - from;
    return Clamp01(glm::dot(point - from, way) / std::max(glm::dot(way, way), 1e-9f));
}

}  // namespace

StaticGeometry::StaticGeometry(std::vector<Piece> pieces, Lighting lighting)
    : pieces_(std::move(pieces)), lighting_(std::move(lighting)) {
    for (Piece& piece : pieces_) AddOccluders(piece);
    FitShadowFrustum();
    BuildOccluderGrid();
    for (Piece& piece : pieces_) {
        for (const bool coarse : {false, true}) AddSurface(piece, coarse);
        piece.mesh = nullptr;
    }
    BakeGroundLightMap();
}

void StaticGeometry::AddOccluders(Piece& piece) {
    const Pose& pose = piece.pose;
    piece.occluders.first = static_cast<std::uint32_t>(occluders_.size());
    for (const Mesh::Occluder& block : piece.mesh->occluders) {
        Occluder& added = occluders_.emplace_back();
        added.pose = {pose.FromLocal(block.centre), pose.rotation * block.rotation, {1, 1, 1}};
        added.half = block.half * glm::abs(pose.scale);
        added.box = {added.pose.position, added.pose.position};
        for (int corner = 0; corner < 8; ++corner)
            added.box.Include(added.pose.FromLocal(added.half * CornerOf(corner)));
    }
    piece.occluders.count = static_cast<std::uint32_t>(occluders_.size()) - piece.occluders.first;
}

// ---- where it stands ----

// The sun's picture shows where most things stand, and where its light would meet the ground behind them. So
// edges along the axes, as most are, lie along its pixels too, and their shadows have no steps.
void StaticGeometry::FitShadowFrustum() {
    std::array<std::vector<float>, 2> places;  // across and ahead
    std::map<int, int> heights;                // in decimetres
    float top = 0;
    for (const Piece& piece : pieces_) {
        const glm::vec3 size = piece.box.Size(), middle = piece.box.Centre();
        if (std::max(size.x, size.z) > kWide) continue;
        places[0].push_back(middle.x), places[1].push_back(middle.z);
        ++heights[static_cast<int>(std::lround(piece.box.low.y * 10))];
        top = std::max(top, piece.box.high.y);
    }
    if (places[0].empty()) places = {{{0}, {0}}};
    for (auto& along : places) std::ranges::sort(along);
    const auto part = [&](int axis, float where) {
        const auto& along = places[static_cast<std::size_t>(axis)];
        return along[static_cast<std::size_t>(static_cast<float>(along.size() - 1) * where)];
    };
    region_ = {{part(0, 0.03f) - kAround, -5, part(1, 0.03f) - kAround},
               {part(0, 0.97f) + kAround, std::min(top, 45.0f), part(1, 0.97f) + kAround}};
    const auto most = std::ranges::max_element(heights, {}, [](const auto& one) { return one.second; });
    groundHeight_ =
        most == heights.end() ? std::nullopt : std::optional(static_cast<float>(most->first) / 10);

    // Below this height there are shadows to see, and around it.
    constexpr float kHighest = 14, kBeyond = 10;
    const glm::vec3& way = lighting_.directionToSun;
    const glm::vec2 slant = -glm::vec2(way.x, way.z) / std::max(way.y, 0.2f);
    Rect seen{{1e9f, 1e9f}, {-1e9f, -1e9f}};
    for (int corner = 0; corner < 8; ++corner) {
        const auto at = [&](int axis, float less) {
            return corner >> axis & 1 ? region_.high[axis] - less : region_.low[axis] + less;
        };
        const float height = corner & 2 ? std::min(region_.high.y, kHighest) : region_.low.y;
        const glm::vec2 place =
            glm::vec2(at(0, kAround - kBeyond), at(2, kAround - kBeyond)) + slant * height;
        seen = {glm::min(seen.low, place), glm::max(seen.high, place)};
    }
    shadowAreaSize_ = seen.Size();
    const glm::vec2 scale = 2.0f / shadowAreaSize_, middle = (seen.low + seen.high) / 2.0f * scale;
    const float low = region_.low.y - 10, high = top + 20, depth = 2 / (high - low);
    shadowFrustum_ =
        Frustum(glm::mat4({scale.x, 0, 0, 0}, {slant.x * scale.x, slant.y * scale.y, -depth, 0},
                          {0, scale.y, 0, 0}, {-middle.x, -middle.y, (low + high) / 2 * depth, 1}));
}

constexpr float kCell = 8;                // metres
constexpr float kOcclusionRadius = 1.3f;  // metres that a corner is dark

void StaticGeometry::BuildOccluderGrid() {
    const glm::ivec2 cells(glm::vec2(region_.Size().x, region_.Size().z) / kCell + 1.0f);
    blocksAt_.assign(static_cast<std::size_t>(cells.x * cells.y), {});
    wideBlocks_.clear();
    for (std::uint32_t i = 0; i < occluders_.size(); ++i) {
        const Aabb& box = occluders_[i].box;
        if (std::max(box.Size().x, box.Size().z) > kWide) {
            wideBlocks_.push_back(i);
            continue;
        }
        const auto cell = [&](const glm::vec3& place) {
            const glm::vec2 from = glm::vec2(place.x - region_.low.x, place.z - region_.low.z) / kCell;
            return glm::clamp(glm::ivec2(glm::floor(from)), glm::ivec2(0), cells - 1);
        };
        const glm::ivec2 low = cell(box.low - 2 * kOcclusionRadius),
                         high = cell(box.high + 2 * kOcclusionRadius);
        for (int z = low.y; z <= high.y; ++z)
            for (int x = low.x; x <= high.x; ++x)
                blocksAt_[static_cast<std::size_t>(z * cells.x + x)].push_back(i);
    }
}

// ---- its light ----

namespace {

// The part of a ball around this place that a block takes up.
float Filled(const Pose& block, const glm::vec3& half, const glm::vec3& place) {
    const glm::vec3 from = glm::abs(block.ToLocal(place));
    const glm::vec3 part = glm::min((half + kOcclusionRadius - from) / (2 * kOcclusionRadius),
                                    glm::min(half / kOcclusionRadius, 1.0f));
    return part.x <= 0 || part.y <= 0 || part.z <= 0 ? 0 : part.x * part.y * part.z;
}

constexpr float kMaxOcclusion = 0.8f;  // of the light from everywhere, that a filled corner keeps away

}  // namespace

float StaticGeometry::AmbientVisibility(const Piece& piece, const glm::vec3& place,
                                        const glm::vec3& normal) const {
    if (!lighting_.ambientOcclusion) return 1;
    const glm::vec3 before = place + normal * kOcclusionRadius;
    const glm::ivec2 cells(glm::vec2(region_.Size().x, region_.Size().z) / kCell + 1.0f);
    const glm::ivec2 at = glm::floor(glm::vec2(before.x - region_.low.x, before.z - region_.low.z) / kCell);
    float open = 1;
    const auto look = [&](const std::vector<std::uint32_t>& blocks) {
        for (const std::uint32_t i : blocks) {
            if (i - piece.occluders.first < piece.occluders.count)
                continue;  // its own parts are close anyway
            const Occluder& block = occluders_[i];
            const glm::vec3 away = glm::max(block.box.low - before, before - block.box.high);
            if (std::max({away.x, away.y, away.z}) < 2 * kOcclusionRadius)
                open *= 1 - Filled(block.pose, block.half, before);
        }
    };
    look(wideBlocks_);
    if (at.x >= 0 && at.y >= 0 && at.x < cells.x && at.y < cells.y)
        look(blocksAt_[static_cast<std::size_t>(at.y * cells.x + at.x)]);
    return 1 - kMaxOcclusion * (1 - open);
}

StaticGeometry::Vertex StaticGeometry::BakeVertex(const Piece& piece, const glm::vec3& place,
                                                  const glm::vec3& normal, const Colour& colour,
                                                  SurfaceKind side) const {
    const glm::vec3 base(colour.r, colour.g, colour.b), sun = lighting_.Sunlight(normal);
    const bool isGround = side == Ground || side == Lines;
    const float open = isGround ? 1 : AmbientVisibility(piece, place, normal);
    const glm::vec3 around = isGround
                                 ? glm::vec3(1)
                                 : lighting_.AmbientLight(normal) * open + sun * Lighting::kSunlightInShadow +
                                       lighting_.LampLight(place, normal);
    return {place, PackNormal(normal), PackColour(base * around / 2.0f, 255, 8),
            PackColour(base * sun * (1 - Lighting::kSunlightInShadow) * (0.5f + 0.5f * open) / 2.0f, 255, 8)};
}

// ---- its surface ----

namespace {

// Halves the edges of a piece's triangles until the light changes evenly along them. That depends on the edge
// alone, not on the face: triangles that share one cut it at the same place, and no gap opens.
class Subdivider {
public:
    using Triangle = std::array<std::uint32_t, 3>;
    struct Point {
        glm::vec3 place, normal;
        Colour colour;
        glm::vec3 toMiddle;         // of a line
        std::uint32_t index = ~0u;  // among the relief's corners, once it is one
    };

    Subdivider(const StaticGeometry::Piece& piece, const Lighting& lighting, const Aabb& region, bool coarse);
    void Subdivide(const Triangle& triangle, std::vector<Triangle>& into, int depth = 0);
    std::vector<Triangle> CutAlongEdges(const std::array<std::uint32_t, 4>& face);

    std::vector<Point> points;

private:
    struct Lamp {
        glm::vec3 place;
        float range, strength;
    };

    std::uint32_t AddBetween(std::uint32_t like, const glm::vec3& place);
    bool IsLong(const glm::vec3& a, const glm::vec3& b) const;
    bool IsUneven(const glm::vec3& a, const glm::vec3& b, const Lamp& lamp) const;

    std::vector<Lamp> lamps_;  // that reach it
    Aabb region_;
    float most_;  // that the light may be off
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> halves_;
};

Subdivider::Subdivider(const StaticGeometry::Piece& piece, const Lighting& lighting, const Aabb& region,
                       bool coarse)
    : region_(region), most_(coarse ? 0.04f : 0.02f) {
    const Pose& pose = piece.pose;
    points.reserve(piece.mesh->vertices.size());
    for (const Mesh::Vertex& corner : piece.mesh->vertices) {
        const auto byte = [&](int shift) { return static_cast<float>(corner.colour >> shift & 255) / 255; };
        points.push_back({pose.FromLocal(corner.position),
                          Normalised(pose.rotation * (corner.normal / pose.scale)),
                          Colour{byte(0), byte(8), byte(16), 1} * piece.colour,
                          pose.rotation * (pose.scale * glm::vec3(corner.uv.x, 0, corner.uv.y))});
    }
    for (std::size_t i = 0; i < lighting.lamps.size(); ++i) {
        const glm::vec4& lamp = lighting.lamps[i];
        const glm::vec3& colour = lighting.lampColours[i];
        if (piece.box.Distance(glm::vec3(lamp)) < lamp.w)
            lamps_.push_back({lamp, lamp.w, std::max({colour.r, colour.g, colour.b})});
    }
}

void Subdivider::Subdivide(const Triangle& triangle, std::vector<Triangle>& into, int depth) {
    constexpr int kDeepest = 14;
    int longest = -1;
    float length = 0;
    for (int i = 0; i < 3 && depth < kDeepest; ++i) {
        const glm::vec3 &from = points[triangle[i]].place, &to = points[triangle[(i + 1) % 3]].place;
        const float own = glm::distance(from, to);
        if (own > length && IsLong(from, to)) longest = i, length = own;
    }
    if (longest < 0) {
        into.push_back(triangle);
        return;
    }
    const std::uint32_t from = triangle[longest], to = triangle[(longest + 1) % 3],
                        last = triangle[(longest + 2) % 3];
    const auto [half, isNew] = halves_.try_emplace(std::minmax(from, to));
    if (isNew) half->second = AddBetween(from, (points[from].place + points[to].place) / 2.0f);
    const std::uint32_t middle = half->second;
    Subdivide({from, middle, last}, into, depth + 1);
    Subdivide({middle, to, last}, into, depth + 1);
}

// Close to its edges a face may be dark, but hardly in the middle: there it is cut.
std::vector<Subdivider::Triangle> Subdivider::CutAlongEdges(const std::array<std::uint32_t, 4>& face) {
    constexpr float kEdge = 1.1f;
    const glm::vec3 corners[] = {points[face[0]].place, points[face[1]].place, points[face[2]].place,
                                 points[face[3]].place};
    const auto cuts = [&](int to) -> std::vector<float> {
        const float length = glm::distance(corners[0], corners[to]);
        if (length < 4 * kEdge) return {0, 1};
        return {0, kEdge / length, 1 - kEdge / length, 1};
    };
    const auto across = cuts(1), up = cuts(3);
    std::vector<std::uint32_t> net;
    for (const float v : up)
        for (const float u : across) {
            const bool isCorner = (u == 0 || u == 1) && (v == 0 || v == 1);
            if (isCorner)
                net.push_back(face[v == 0 ? u == 1 : u == 1 ? 2 : 3]);
            else
                net.push_back(AddBetween(face[0], glm::mix(glm::mix(corners[0], corners[1], u),
                                                           glm::mix(corners[3], corners[2], u), v)));
        }
    std::vector<Triangle> triangles;
    const std::size_t columns = across.size();
    for (std::size_t at = 0; at + columns < net.size(); ++at) {
        if (at % columns + 1 == columns) continue;
        triangles.push_back({net[at], net[at + 1], net[at + columns + 1]});
        triangles.push_back({net[at], net[at + columns + 1], net[at + columns]});
    }
    return triangles;
}

std::uint32_t Subdivider::AddBetween(std::uint32_t like, const glm::vec3& place) {
    Point point = points[like];
    point.place = place;
    point.index = ~0u;
    points.push_back(point);
    return static_cast<std::uint32_t>(points.size() - 1);
}

bool Subdivider::IsLong(const glm::vec3& a, const glm::vec3& b) const {
    const float length = glm::distance(a, b);
    if (length < 1.5f) return false;
    // Haze changes along it, too.
    const glm::vec3 middle = region_.Centre();
    const float beyond =
        glm::distance(glm::mix(a, b, Nearest(a, b, middle)), middle) - glm::length(region_.Size()) / 2;
    if (length > std::max(kWide / 2, beyond / 2)) return true;
    return std::ranges::any_of(lamps_, [&](const Lamp& lamp) { return IsUneven(a, b, lamp); });
}

bool Subdivider::IsUneven(const glm::vec3& a, const glm::vec3& b, const Lamp& lamp) const {
    const float nearest = Nearest(a, b, lamp.place);
    const float away = glm::distance(glm::mix(a, b, nearest), lamp.place);
    if (away >= lamp.range) return false;
    for (const bool before : {false, true}) {  // the faces turned away from the lamp, and towards it
        const auto light = [&](float part) {
            const float distance = std::max(glm::distance(glm::mix(a, b, part), lamp.place), 1e-3f);
            const float near = std::max(1 - distance / lamp.range, 0.0f);
            return lamp.strength * near * near * (0.35f + (before ? 0.65f * away / distance : 0));
        };
        const float first = light(0), last = light(1);
        for (const float part : {nearest, 0.5f})
            if (std::abs(light(part) - glm::mix(first, last, part)) > most_) return true;
    }
    return false;
}

}  // namespace

void StaticGeometry::AddSurface(Piece& piece, bool coarse) {
    const Mesh& mesh = *piece.mesh;
    if (coarse && mesh.lowDetailTriangles.empty()) {
        piece.parts[1] = piece.parts[2] = piece.parts[0];
        return;
    }
    const auto& triangles = coarse ? mesh.lowDetailTriangles : mesh.triangles;
    const std::size_t bodyCount = coarse ? mesh.farIndexCount : triangles.size() - mesh.trimIndexCount;
    const Pose& pose = piece.pose;
    const bool mirrored = pose.scale.x * pose.scale.y * pose.scale.z < 0;
    const auto turned = [&](const Subdivider::Triangle& triangle) -> Subdivider::Triangle {
        return {triangle[0], triangle[mirrored ? 2 : 1], triangle[mirrored ? 1 : 2]};
    };
    Subdivider cutter(piece, lighting_, region_, coarse);
    auto& points = cutter.points;
    constexpr std::size_t kWays = 7;                          // along and against three axes, and all others
    enum Kind : std::size_t { Body, Edges, Fronts, kKinds };  // the last two are of trimmings
    std::array<std::vector<std::uint32_t>, kSurfaceKinds * kWays * kKinds> parts;
    float widest = 0;  // of those edges
    const auto wayOf = [&](const glm::vec3& normal) -> std::size_t {
        const glm::vec3 own = glm::inverse(pose.rotation) * normal;
        for (std::size_t axis = 0; axis < 3; ++axis)
            if (std::abs(own[static_cast<int>(axis)]) > 0.99999f)
                return axis * 2 + (own[static_cast<int>(axis)] > 0);
        return kWays - 1;
    };
    const auto indexOf = [&](Subdivider::Point& point, SurfaceKind side) {
        if (point.index != ~0u) return point.index;
        point.index = static_cast<std::uint32_t>(vertices_.size());
        Vertex& corner =
            vertices_.emplace_back(BakeVertex(piece, point.place, point.normal, point.colour, side));
        if (side == Lines) {
            corner.position += point.toMiddle;
            const float half = std::min(glm::length(point.toMiddle), kLineWidth);
            corner.normal = PackNormal(-Normalised(point.toMiddle)) |
                            static_cast<std::uint32_t>(std::lround(half / kLineWidth * 127)) << 24;
        }
        return point.index;
    };
    std::array<std::size_t, kSurfaceKinds * kWays * kKinds> far{};  // the first of them are enough from afar
    for (std::size_t i = 0; i < triangles.size(); i += 3) {
        if (i == bodyCount)
            for (std::size_t part = 0; part < parts.size(); ++part) far[part] = parts[part].size();
        const auto corners = turned({triangles[i], triangles[i + 1], triangles[i + 2]});
        const Subdivider::Point& any = points[corners[0]];
        const float across = glm::distance(any.place, points[corners[1]].place) +
                             glm::distance(any.place, points[corners[2]].place);
        const float above = any.place.y - groundHeight_.value_or(0);
        if (groundHeight_ && any.normal.y < -0.99f && above < kOnGround) continue;  // nobody sees it
        const bool isGround = any.normal.y > 0.99f && groundHeight_ && above < kOnGround &&
                              (above > -kOnGround || across > kWide * 2);
        const bool isLine = isGround && any.toMiddle != glm::vec3(0);
        const SurfaceKind side = isLine                                                   ? Lines
                                 : isGround                                               ? Ground
                                 : glm::dot(any.normal, lighting_.directionToSun) > 0.01f ? Sunny
                                                                                          : Shaded;
        const std::size_t way = wayOf(any.normal);
        Kind kind = Body;
        if (i >= bodyCount && side < Ground) {
            const float width = WidthOf(any.place, points[corners[1]].place, points[corners[2]].place);
            if (width < kNarrow)
                kind = Edges, widest = std::max(widest, width);
            else if (way + 1 < kWays && any.colour == points[triangles[0]].colour)
                kind = Fronts;
        }
        auto& part = parts[(kind * kSurfaceKinds + side) * kWays + way];
        const bool isFace = i + 6 <= triangles.size() && triangles[i + 3] == triangles[i] &&
                            triangles[i + 4] == triangles[i + 2] && i + 3 != bodyCount &&
                            (i + 6 == triangles.size() || triangles[i + 6] != triangles[i]);
        std::vector<Subdivider::Triangle> cut;
        if (side >= Ground) {
            cut = {corners};
        } else if (isFace && lighting_.ambientOcclusion) {
            for (const auto& triangle :
                 cutter.CutAlongEdges({triangles[i], triangles[i + 1], triangles[i + 2], triangles[i + 5]}))
                cutter.Subdivide(turned(triangle), cut);
            i += 3;
        } else {
            cutter.Subdivide(corners, cut);
        }
        for (const auto& triangle : cut)
            for (const std::uint32_t corner : triangle) part.push_back(indexOf(points[corner], side));
        if (side == Ground && std::max(piece.box.Size().x, piece.box.Size().z) > kWide)
            groundVertex_ = vertices_[part.back()];
    }
    if (bodyCount == triangles.size())
        for (std::size_t part = 0; part < parts.size(); ++part) far[part] = parts[part].size();
    for (std::size_t i = parts.size(); i-- > 0;) {  // trimmings first, for they hide what they lie on
        if (parts[i].empty()) continue;
        TriangleGroup part{static_cast<int>(i / kWays % kSurfaceKinds), {}};
        const std::size_t kind = i / kWays / kSurfaceKinds;
        part.width = kind == Body ? 0 : widest;
        part.isFront = kind == Fronts;
        const std::span all(parts[i]), rest = all.first(far[i]), trimmings = all.subspan(far[i]);
        if (const std::size_t way = i % kWays; way + 1 < kWays) {
            glm::vec3 axis(0);
            axis[static_cast<int>(way / 2)] = way % 2 ? 1 : -1;
            part.normal = pose.rotation * axis;
            part.least = 1e30f;
            for (const std::uint32_t corner : all)
                part.least = std::min(part.least, glm::dot(part.normal, vertices_[corner].position));
            if (part.side < Ground) SortOutside(part.normal, rest), SortOutside(part.normal, trimmings);
        }
        AddParts(piece, coarse, part, trimmings, rest);
    }
}

// Trimmings come first, for they hide what they lie on. What is wide is cut into fields, for a camera sees
// few, and each rib is looked at by itself.
void StaticGeometry::AddParts(Piece& piece, bool coarse, const TriangleGroup& like,
                              std::span<const std::uint32_t> trimmings, std::span<const std::uint32_t> rest) {
    constexpr float kField = 20, kRib = 1;  // metres
    const glm::vec3 size = piece.box.Size();
    const bool isRib = like.width > 0, isWide = !isRib && std::max(size.x, size.z) > 1.5f * kField;
    std::map<std::tuple<int, int, std::uint32_t>, std::array<std::vector<std::uint32_t>, 2>> fields;
    for (const bool isRest : {false, true}) {
        const auto triangles = isRest ? rest : trimmings;
        for (std::size_t i = 0; i < triangles.size(); i += 3) {
            const auto corners = triangles.subspan(i, 3);
            // Where both halves of a rectangle begin.
            const auto& [place, normal, shade, sunny] = vertices_[corners[0]];
            const glm::ivec3 at(isWide || isRib ? glm::floor(place / (isRib ? kRib : kField)) : glm::vec3(0));
            auto& field = fields[{at.x, at.z, isRib ? normal : 0}][isRest];
            field.insert(field.end(), corners.begin(), corners.end());
        }
    }
    for (const auto& [at, field] : fields) {
        TriangleGroup part = like;
        const auto first = static_cast<std::uint32_t>(triangles_.size());
        for (const auto& triangles : field)
            triangles_.insert(triangles_.end(), triangles.begin(), triangles.end());
        part.triangles = {first, static_cast<std::uint32_t>(triangles_.size()) - first};
        if (isWide || isRib) {
            const glm::vec3 place = vertices_[triangles_[first]].position;
            Aabb box{place, place};
            for (std::size_t i = first; i < triangles_.size(); ++i)
                box.Include(vertices_[triangles_[i]].position);
            part.middle = box.Centre();
            box.low -= kLineWidth, box.high += kLineWidth;  // lines stand at their middle
            if (isWide) part.box = box;
            if (isRib) part.normal = Unpack(vertices_[triangles_[first]].normal), part.least = -1e30f;
            if (isRib && !part.isFront) {
                part.width = 0;
                for (std::size_t i = first; i < triangles_.size(); i += 3)
                    part.width = std::max(part.width, WidthOf(vertices_[triangles_[i]].position,
                                                              vertices_[triangles_[i + 1]].position,
                                                              vertices_[triangles_[i + 2]].position));
            }
        }
        piece.parts[coarse].push_back(part);
        part.triangles = {first + static_cast<std::uint32_t>(field[0].size()),
                          static_cast<std::uint32_t>(field[1].size())};
        if (coarse && !field[1].empty()) piece.parts[2].push_back(part);
    }
}

// What is farther outside hides the rest, so it comes first.
void StaticGeometry::SortOutside(const glm::vec3& normal, std::span<std::uint32_t> triangles) const {
    std::vector<std::pair<long, std::size_t>> order;  // by millimetres, equals stay as they are
    for (std::size_t i = 0; i < triangles.size(); i += 3)
        order.emplace_back(std::lround(glm::dot(normal, vertices_[triangles[i]].position) * -1000), i);
    std::ranges::sort(order);
    const std::vector<std::uint32_t> all(triangles.begin(), triangles.end());
    auto to = triangles.begin();
    for (const auto& [outside, i] : order) to = std::copy_n(all.begin() + static_cast<long>(i), 3, to);
}

void StaticGeometry::BakeGroundLightMap() {
    constexpr float kPixel = 0.3f;  // metres
    LightMap& light = groundLightMap_;
    light.area = {{region_.low.x, region_.low.z}, {region_.high.x, region_.high.z}};
    // Never a power of two: drivers have programs of their own for those.
    light.size = glm::clamp(glm::ivec2(light.area.Size() / kPixel), glm::ivec2(1), glm::ivec2(1021)) | 2;
    const glm::vec2 pixel = light.area.Size() / glm::vec2(light.size);
    const float height = groundHeight_.value_or(0);
    const glm::vec3 up(0, 1, 0);
    const auto index = [&](int x, int y) { return static_cast<std::size_t>(y * light.size.x + x); };
    const auto placeOf = [&](int x, int y) {
        const glm::vec2 at = light.area.low + (glm::vec2(x, y) + 0.5f) * pixel;
        return glm::vec3(at.x, height, at.y);
    };
    // Calls it for the pixels within this box.
    const auto within = [&](const glm::vec3& low, const glm::vec3& high, auto&& act) {
        const glm::ivec2 from = glm::max(glm::ivec2((glm::vec2(low.x, low.z) - light.area.low) / pixel), 0),
                         to = glm::min(glm::ivec2((glm::vec2(high.x, high.z) - light.area.low) / pixel) + 1,
                                       light.size);
        for (int y = from.y; y < to.y; ++y)
            for (int x = from.x; x < to.x; ++x) act(x, y);
    };
    std::vector<float> open(index(0, light.size.y), 1);
    if (lighting_.ambientOcclusion)
        for (const Occluder& block : occluders_) {
            if (block.box.low.y > height + 2 * kOcclusionRadius || block.box.high.y < height + 0.1f) continue;
            within(block.box.low - 2 * kOcclusionRadius, block.box.high + 2 * kOcclusionRadius,
                   [&](int x, int y) {
                       open[index(x, y)] *=
                           1 - Filled(block.pose, block.half, placeOf(x, y) + up * kOcclusionRadius);
                   });
        }
    const glm::vec3 around = lighting_.AmbientLight(up),
                    sun = lighting_.Sunlight(up) * Lighting::kSunlightInShadow;
    std::vector<glm::vec3> colours(open.size());
    for (std::size_t i = 0; i < open.size(); ++i)
        colours[i] = around * (1 - kMaxOcclusion * (1 - open[i])) + sun;
    for (std::size_t i = 0; i < lighting_.lamps.size(); ++i) {
        Lighting one;
        one.lamps = {lighting_.lamps[i]}, one.lampColours = {lighting_.lampColours[i]};
        const glm::vec3 place(one.lamps[0]), reach(one.lamps[0].w);
        within(place - reach, place + reach,
               [&](int x, int y) { colours[index(x, y)] += one.LampLight(placeOf(x, y), up); });
    }
    // The border goes on for ever, so it has no stains.
    for (int x = 0; x < light.size.x; ++x)
        colours[index(x, 0)] = colours[index(x, light.size.y - 1)] = around + sun;
    for (int y = 0; y < light.size.y; ++y)
        colours[index(0, y)] = colours[index(light.size.x - 1, y)] = around + sun;
    light.pixels.resize(open.size());
    for (std::size_t i = 0; i < open.size(); ++i) light.pixels[i] = PackColour(colours[i] / 2.0f, 1023, 10);
    light.isEven = std::ranges::equal(light.pixels | std::views::drop(1),
                                      light.pixels | std::views::take(light.pixels.size() - 1));
}

}  // namespace engine
