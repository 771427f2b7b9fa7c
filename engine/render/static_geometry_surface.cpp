// How the triangles of static objects are sorted into groups that can be culled together.
#include <algorithm>
#include <map>
#include <tuple>

#include "engine/core/maths.h"
#include "engine/render/static_geometry.h"
#include "engine/render/subdivider.h"

namespace engine {

namespace {

constexpr std::size_t kNoBoxSide = 6;  // for triangles that aren't parallel to any side of the object's box

bool IsGround(StaticGeometry::SurfaceKind kind) {
    return kind == StaticGeometry::Ground || kind == StaticGeometry::GroundLines;
}

glm::vec3 UnpackNormal(std::uint32_t normal) {
    const auto axis = [&](int shift) {
        return static_cast<float>(static_cast<std::int8_t>(normal >> shift)) / 127;
    };
    return {axis(0), axis(8), axis(16)};
}

// Returns the height of a triangle above its longest side.
float TriangleWidth(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) {
    const float longestSide = std::max({glm::distance(a, b), glm::distance(b, c), glm::distance(c, a)});
    return glm::length(glm::cross(b - a, c - a)) / std::max(longestSide, 1e-3f);
}

// Returns which side of a box along the object's axes has this normal, as a number from 0 to 5: twice the
// axis, and 1 more if the normal points along it. Returns kNoBoxSide if no side has it.
std::size_t BoxSideOf(const glm::vec3& normal, const glm::quat& objectRotation) {
    const glm::vec3 local = glm::inverse(objectRotation) * normal;
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(local[axis]) > 0.99999f) return static_cast<std::size_t>(axis * 2 + (local[axis] > 0));
    return kNoBoxSide;
}

// Returns the normal of a side of the object's box. This is the reverse of BoxSideOf().
glm::vec3 NormalOf(std::size_t boxSide, const glm::quat& objectRotation) {
    glm::vec3 local(0);
    local[static_cast<int>(boxSide / 2)] = boxSide % 2 ? 1 : -1;
    return objectRotation * local;
}

// Whether the triangle at `first` and the next one are the halves of a rectangle, and not part of a larger
// polygon. The triangles of a polygon all begin with the same vertex.
bool IsRectangle(const std::vector<std::uint32_t>& indices, std::size_t first) {
    const std::size_t second = first + 3, third = first + 6;
    return third <= indices.size() && indices[second] == indices[first] &&
           indices[second + 1] == indices[first + 2] &&
           (third == indices.size() || indices[third] != indices[first]);
}

// Divides the triangle at `first` into parts, so that the light, which is baked per vertex, changes evenly.
// If `isRectangle` is set, the next triangle belongs to the same rectangle, and is divided with it.
std::vector<Subdivider::Triangle> DivideTriangle(Subdivider& subdivider,
                                                 const std::vector<std::uint32_t>& indices, std::size_t first,
                                                 bool isRectangle, bool isMirrored, bool isGround) {
    const Subdivider::Triangle triangle{indices[first], indices[first + 1], indices[first + 2]};
    std::vector<Subdivider::Triangle> parts{triangle};
    if (isRectangle)
        parts = subdivider.SeparateEdges({triangle[0], triangle[1], triangle[2], indices[first + 5]});
    if (isMirrored)  // otherwise the triangles would face backwards
        for (auto& [corner0, corner1, corner2] : parts) std::swap(corner1, corner2);
    // The ground needs no more vertices, because it has a light map.
    return isGround ? parts : subdivider.Subdivide(parts);
}

void AppendTriangle(const std::vector<std::uint32_t>& indices, std::size_t first,
                    std::vector<std::uint32_t>& target) {
    target.insert(target.end(), {indices[first], indices[first + 1], indices[first + 2]});
}

}  // namespace

// Adds all triangles of an object at one level of detail, in groups that are drawn or culled together.
void StaticGeometry::AddSurface(StaticObject& object, bool isLowDetail) {
    const bool hasOnlyFullDetail = object.mesh->lowDetailTriangles.empty();
    if (isLowDetail && hasOnlyFullDetail) {
        object.groupsByLod[1] = object.groupsByLod[2] = object.groupsByLod[0];
        return;
    }
    Surface surface = BuildSurface(object, isLowDetail);
    const bool isLarge = std::max(object.box.Size().x, object.box.Size().z) > kLargeSize;
    // The shader takes the colours of the ground from this vertex.
    if (isLarge && surface.groundVertex) groundVertex_ = vertices_[*surface.groundVertex];
    // Details are the last parts. They are drawn first, because they hide the surface that they lie on.
    for (std::size_t part = kObjectParts; part-- > 0;)
        for (std::size_t kind = kSurfaceKinds; kind-- > 0;)
            for (std::size_t boxSide = kBoxSides; boxSide-- > 0;) {
                Triangles& triangles = surface.triangles[part][kind][boxSide];
                if (triangles.body.empty() && triangles.details.empty()) continue;
                TriangleGroup group{.surface = static_cast<SurfaceKind>(kind), .triangles = {}};
                group.detailHeight = part == Body ? 0 : surface.detailHeight;
                group.isDetailFront = part == DetailFront;
                if (boxSide != kNoBoxSide)
                    PrepareBoxSide(group, NormalOf(boxSide, object.pose.rotation), triangles);
                AddGroups(object, isLowDetail, group, triangles);
            }
}

// Builds an object's surface from its mesh. Each triangle is classified by how it can be culled, divided
// where its light changes unevenly, and gets vertices with baked light.
StaticGeometry::Surface StaticGeometry::BuildSurface(const StaticObject& object, bool isLowDetail) {
    const Mesh& mesh = *object.mesh;
    const auto& indices = isLowDetail ? mesh.lowDetailTriangles : mesh.triangles;
    // The indices of the object's body come first, then those of details such as ribs and handles.
    const std::size_t bodyIndexCount =
        isLowDetail ? mesh.farIndexCount : indices.size() - mesh.trimIndexCount;
    const glm::vec3& scale = object.pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    Subdivider subdivider(object, lighting_, region_, isLowDetail);
    Surface surface;
    std::size_t indexCount = 0;  // 3 for a triangle, or 6 for the two triangles of a rectangle
    for (std::size_t first = 0; first < indices.size(); first += indexCount) {
        indexCount = 3;
        const bool isDetail = first >= bodyIndexCount;
        const Colour& mainColour = subdivider.points[indices[0]].colour;
        const auto triangleClass =
            Classify(subdivider.points, {indices[first], indices[first + 1], indices[first + 2]},
                     object.pose.rotation, isDetail, mainColour);
        if (!triangleClass) continue;  // the triangle can't be seen
        const auto& [surfaceKind, part, boxSide, detailHeight] = *triangleClass;

        // Only rectangles with ambient occlusion are divided as a whole, because it darkens their edges.
        const bool hasOcclusion = !IsGround(surfaceKind) && lighting_.ambientOcclusion;
        const bool isLastOfBody = first + 3 == bodyIndexCount;  // the next triangle is a detail
        const bool isRectangle = hasOcclusion && !isLastOfBody && IsRectangle(indices, first);
        if (isRectangle) indexCount = 6;
        const auto dividedTriangles =
            DivideTriangle(subdivider, indices, first, isRectangle, isMirrored, IsGround(surfaceKind));

        Triangles& sameClass = surface.triangles[part][surfaceKind][boxSide];
        std::vector<std::uint32_t>& vertexIndices = isDetail ? sameClass.details : sameClass.body;
        BakeTriangles(object, surfaceKind, dividedTriangles, subdivider.points, vertexIndices);
        surface.detailHeight = std::max(surface.detailHeight, detailHeight);
        if (surfaceKind == Ground) surface.groundVertex = vertexIndices.back();
    }
    return surface;
}

// Bakes the light of triangles, whose corners are indices in `points`. Appends the indices of the baked
// vertices to `vertexIndices`.
void StaticGeometry::BakeTriangles(const StaticObject& object, SurfaceKind kind,
                                   const std::vector<std::array<std::uint32_t, 3>>& triangles,
                                   std::vector<SurfacePoint>& points,
                                   std::vector<std::uint32_t>& vertexIndices) {
    for (const auto& triangle : triangles)
        for (const std::uint32_t corner : triangle)
            vertexIndices.push_back(VertexIndex(object, points[corner], kind));
}

// Decides with which other triangles a triangle is culled. Details, such as ribs on a wall, have groups of
// their own, because they aren't drawn from afar: one for their narrow sides, and one for fronts in the
// colour of the wall. Returns null for triangles that can't be seen.
std::optional<StaticGeometry::TriangleClass> StaticGeometry::Classify(
    const std::vector<SurfacePoint>& points, const std::array<std::uint32_t, 3>& triangle,
    const glm::quat& objectRotation, bool isDetail, const Colour& mainColour) const {
    constexpr float kMaxDetailHeight = 0.25f;  // metres
    const SurfacePoint& first = points[triangle[0]];
    const glm::vec3 &a = first.position, &b = points[triangle[1]].position, &c = points[triangle[2]].position;
    const float triangleSize = glm::distance(a, b) + glm::distance(a, c);
    const auto kind = FindSurfaceKind(first, triangleSize);
    if (!kind) return std::nullopt;
    TriangleClass result{.surfaceKind = *kind, .boxSide = BoxSideOf(first.normal, objectRotation)};
    if (!isDetail || IsGround(*kind)) return result;
    const float width = TriangleWidth(a, b, c);
    if (width < kMaxDetailHeight) {
        result.part = DetailEdge;
        result.detailHeight = width;
    } else if (result.boxSide != kNoBoxSide && first.colour == mainColour) {
        result.part = DetailFront;
    }
    return result;
}

// Decides from where a surface gets its light: from the ground's light map, or from its vertices. Returns
// null for surfaces that face down onto the ground, because nobody can see them.
std::optional<StaticGeometry::SurfaceKind> StaticGeometry::FindSurfaceKind(const SurfacePoint& vertex,
                                                                           float triangleSize) const {
    constexpr float kPaintHeight = 0.1f;  // metres above the ground where lines are painted
    const float heightAboveGround = vertex.position.y - groundHeight_.value_or(0);
    if (groundHeight_ && heightAboveGround < kPaintHeight) {
        const bool facesDown = vertex.normal.y < -0.99f, facesUp = vertex.normal.y > 0.99f;
        if (facesDown) return std::nullopt;
        // A very large surface far below, like the sea, also counts as ground.
        const bool isGround = heightAboveGround > -kPaintHeight || triangleSize > kLargeSize * 2;
        if (facesUp && isGround) return vertex.toLineCentre == glm::vec3(0) ? Ground : GroundLines;
    }
    return glm::dot(vertex.normal, lighting_.directionToSun) > 0.01f ? SunFacing : Shaded;
}

// Returns the index of a point in vertices_. The point's light is baked when it is first needed.
std::uint32_t StaticGeometry::VertexIndex(const StaticObject& object, SurfacePoint& point, SurfaceKind kind) {
    if (point.vertexIndex == SurfacePoint::kNotBaked) {
        point.vertexIndex = static_cast<std::uint32_t>(vertices_.size());
        vertices_.push_back(BakeVertex(object, point, kind));
    }
    return point.vertexIndex;
}

// Prepares a group whose triangles lie on the same side of the object's box, and so have the same normal.
// StaticBatch can cull such a group when the camera is behind all of its triangles. They are also sorted, so
// that those that hide others are drawn first.
void StaticGeometry::PrepareBoxSide(TriangleGroup& group, const glm::vec3& normal,
                                    Triangles& triangles) const {
    group.normal = normal;
    // The camera is behind all triangles if it is behind the innermost one.
    group.minEyeDistance = 1e30f;
    for (const auto* vertexIndices : {&triangles.body, &triangles.details})
        for (const std::uint32_t i : *vertexIndices)
            group.minEyeDistance = std::min(group.minEyeDistance, glm::dot(normal, vertices_[i].position));
    if (IsGround(group.surface)) return;  // ground triangles don't hide each other
    SortOutermostFirst(normal, triangles.body);
    SortOutermostFirst(normal, triangles.details);
}

// Sorts triangles with the same normal. Those that lie further out along the normal hide the others, and come
// first, so that the graphics card can skip the hidden ones.
void StaticGeometry::SortOutermostFirst(const glm::vec3& normal,
                                        std::vector<std::uint32_t>& triangles) const {
    std::vector<std::pair<long, std::size_t>> order;  // in millimetres; equal ones keep their order
    for (std::size_t i = 0; i < triangles.size(); i += 3)
        order.emplace_back(std::lround(glm::dot(normal, vertices_[triangles[i]].position) * -1000), i);
    std::ranges::sort(order);
    const std::vector<std::uint32_t> unsorted = triangles;
    auto end = triangles.begin();
    for (const auto& [distance, i] : order)
        end = std::copy_n(unsorted.begin() + static_cast<long>(i), 3, end);
}

// Divides triangles into groups that can be culled one by one. Those of a large object are divided by the
// cells of a grid, because a camera sees only few cells. Details are divided by small cells and by their
// normal, so that each rib has groups of its own. Each group is a copy of `common` with its own triangles.
void StaticGeometry::AddGroups(StaticObject& object, bool isLowDetail, const TriangleGroup& common,
                               const Triangles& triangles) {
    constexpr float kLargeObjectCell = 20, kDetailCell = 1;  // metres
    const bool isDetail = common.detailHeight > 0;
    const bool isLarge =
        !isDetail && std::max(object.box.Size().x, object.box.Size().z) > 1.5f * kLargeObjectCell;
    using Cell = std::tuple<int, int, std::uint32_t>;  // x, z and the normal of details
    const auto cellOf = [&](std::uint32_t vertexIndex) -> Cell {
        if (!isDetail && !isLarge) return {0, 0, 0};
        const Vertex& vertex = vertices_[vertexIndex];
        const glm::ivec3 position(glm::floor(vertex.position / (isDetail ? kDetailCell : kLargeObjectCell)));
        return {position.x, position.z, isDetail ? vertex.normal : 0};
    };
    // A triangle belongs to the cell of its first vertex.
    std::map<Cell, Triangles> cells;
    for (std::size_t i = 0; i < triangles.body.size(); i += 3)
        AppendTriangle(triangles.body, i, cells[cellOf(triangles.body[i])].body);
    for (std::size_t i = 0; i < triangles.details.size(); i += 3)
        AppendTriangle(triangles.details, i, cells[cellOf(triangles.details[i])].details);

    for (const auto& [cell, cellTriangles] : cells) {
        TriangleGroup group = common;
        group.triangles = StoreTriangles(cellTriangles);
        if (isDetail) MeasureDetail(group);
        if (isLarge) {
            const Aabb box = BoundsOf(group.triangles);  // reaches only to the centres of painted lines
            group.box = {box.min - kMaxLineHalfWidth, box.max + kMaxLineHalfWidth};
        }
        AddGroup(object, isLowDetail, group, cellTriangles);
    }
}

// Appends triangles to triangles_, and returns where they are. Details are drawn first, because they hide the
// surface that they lie on.
StaticGeometry::Range StaticGeometry::StoreTriangles(const Triangles& triangles) {
    const Range range{.first = static_cast<std::uint32_t>(triangles_.size()),
                      .count = static_cast<std::uint32_t>(triangles.details.size() + triangles.body.size())};
    for (const auto* indices : {&triangles.details, &triangles.body})
        triangles_.insert(triangles_.end(), indices->begin(), indices->end());
    return range;
}

// Adds a group to the object's level of detail 0 or 1. The lowest level, 2, is like 1 without the details.
void StaticGeometry::AddGroup(StaticObject& object, bool isLowDetail, TriangleGroup group,
                              const Triangles& triangles) {
    object.groupsByLod[isLowDetail].push_back(group);
    if (!isLowDetail || triangles.body.empty()) return;
    const auto detailCount = static_cast<std::uint32_t>(triangles.details.size());
    group.triangles = {group.triangles.first + detailCount, group.triangles.count - detailCount};
    object.groupsByLod[2].push_back(group);
}

Aabb StaticGeometry::BoundsOf(const Range& triangles) const {
    const glm::vec3& firstPosition = vertices_[triangles_[triangles.first]].position;
    Aabb box{firstPosition, firstPosition};
    for (std::uint32_t i = 0; i < triangles.count; ++i)
        box.Include(vertices_[triangles_[triangles.first + i]].position);
    return box;
}

// Sets what the static batch needs to tell whether a detail is large enough on the screen to be drawn.
void StaticGeometry::MeasureDetail(TriangleGroup& group) const {
    group.detailCentre = BoundsOf(group.triangles).Centre();
    group.normal = UnpackNormal(vertices_[triangles_[group.triangles.first]].normal);
    group.minEyeDistance = -1e30f;  // no limit
    if (group.isDetailFront) return;
    group.detailHeight = 0;
    for (std::uint32_t i = 0; i < group.triangles.count; i += 3) {
        const std::uint32_t* const triangle = &triangles_[group.triangles.first + i];
        const float width = TriangleWidth(vertices_[triangle[0]].position, vertices_[triangle[1]].position,
                                          vertices_[triangle[2]].position);
        group.detailHeight = std::max(group.detailHeight, width);
    }
}

}  // namespace engine
