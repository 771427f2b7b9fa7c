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
        parts = subdivider.SubdivideNearEdges({triangle[0], triangle[1], triangle[2], indices[first + 5]});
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
void StaticGeometry::AddSurface(StaticObject& object, bool isLowLod) {
    const bool hasOnlyFullDetail = object.mesh->lowDetailIndices.empty();
    if (isLowLod && hasOnlyFullDetail) {
        object.groupsByLod[1] = object.groupsByLod[2] = object.groupsByLod[0];
        return;
    }
    Surface surface = BuildSurface(object, isLowLod);
    const bool isLarge = std::max(object.box.Size().x, object.box.Size().z) > kLargeSize;
    // The shader takes the colours of the ground from this vertex.
    if (isLarge && surface.groundVertex) groundVertex_ = vertices_[*surface.groundVertex];
    // Details have to be drawn first, because they hide the surface that they lie on. In ObjectPart they come
    // last, so the loop goes backwards. The order of surface kinds and sides doesn't matter.
    for (std::size_t part = kObjectParts; part-- > 0;)
        for (std::size_t kind = kSurfaceKinds; kind-- > 0;)
            for (std::size_t boxSide = kBoxSides; boxSide-- > 0;) {
                Triangles& triangles = surface.triangles[part][kind][boxSide];
                if (triangles.body.empty() && triangles.decorations.empty()) continue;
                TriangleGroup group{.surface = static_cast<SurfaceKind>(kind), .triangles = {}};
                group.detailHeight = part == NoDetail ? 0 : surface.detailHeight;
                group.isDetailFront = part == DetailFront;
                AddBoxSide(object, isLowLod, boxSide, group, triangles);
            }
}

// Adds the triangles that are parallel to one side of the object's box, or to none of them. What `common`
// contains is true for all of the triangles.
void StaticGeometry::AddBoxSide(StaticObject& object, bool isLowLod, std::size_t boxSide,
                                TriangleGroup common, Triangles& triangles) {
    if (boxSide != kNoBoxSide) {
        const glm::vec3 normal = NormalOf(boxSide, object.pose.rotation);
        SetCullingPlane(common, normal, triangles);
        const bool hideEachOther = !IsGround(common.surface);
        if (hideEachOther) {
            SortOutermostFirst(normal, triangles.body);
            SortOutermostFirst(normal, triangles.decorations);
        }
    }
    DivideIntoGroups(object, isLowLod, common, triangles);
}

// Builds an object's surface from its mesh. Each triangle is divided where its light changes unevenly, and
// gets vertices with baked light.
StaticGeometry::Surface StaticGeometry::BuildSurface(const StaticObject& object, bool isLowLod) {
    const auto& indices = isLowLod ? object.mesh->lowDetailIndices : object.mesh->indices;
    const glm::vec3& scale = object.pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    Subdivider subdivider(object, lighting_, mainRegion_, isLowLod);
    Surface surface;
    for (const MeshPolygon& polygon : ListPolygons(object, subdivider.points, isLowLod)) {
        const auto& [surfaceKind, part, boxSide, detailHeight] = polygon.key;
        const auto dividedTriangles = DivideTriangle(subdivider, indices, polygon.firstIndex,
                                                     polygon.isRectangle, isMirrored, IsGround(surfaceKind));
        Triangles& triangles = surface.triangles[part][surfaceKind][boxSide];
        std::vector<std::uint32_t>& vertexIndices =
            polygon.isDecoration ? triangles.decorations : triangles.body;
        BakeTriangles(object, surfaceKind, dividedTriangles, subdivider.points, vertexIndices);
        surface.detailHeight = std::max(surface.detailHeight, detailHeight);
        if (surfaceKind == Ground) surface.groundVertex = vertexIndices.back();  // any of them will do
    }
    return surface;
}

// Lists the triangles of an object's mesh that can be seen, each with the key by which it is culled.
// Triangles that are the halves of a rectangle are one polygon. `points` are the mesh's vertices in the
// world.
std::vector<StaticGeometry::MeshPolygon> StaticGeometry::ListPolygons(const StaticObject& object,
                                                                      const std::vector<SurfacePoint>& points,
                                                                      bool isLowLod) const {
    const Mesh& mesh = *object.mesh;
    const auto& indices = isLowLod ? mesh.lowDetailIndices : mesh.indices;
    // In the mesh, the triangles of decorations come last.
    const std::size_t bodyIndexCount = isLowLod ? mesh.distantIndexCount : indices.size() - mesh.decorationIndexCount;
    std::vector<MeshPolygon> polygons;
    std::size_t first = 0;
    while (first < indices.size()) {
        const bool isDecoration = first >= bodyIndexCount;
        const Colour& mainColour = points[indices[0]].colour;
        const auto key = FindCullingKey(points, {indices[first], indices[first + 1], indices[first + 2]},
                                        object.pose.rotation, isDecoration, mainColour);
        if (!key) {  // the triangle can't be seen
            first += 3;
            continue;
        }
        // Only rectangles with ambient occlusion are divided as a whole, because it darkens their edges.
        const bool hasOcclusion = !IsGround(key->surfaceKind) && lighting_.ambientOcclusion;
        const bool isLastOfBody = first + 3 == bodyIndexCount;  // the next triangle belongs to a decoration
        const bool isRectangle = hasOcclusion && !isLastOfBody && IsRectangle(indices, first);
        polygons.push_back(
            {.firstIndex = first, .isRectangle = isRectangle, .isDecoration = isDecoration, .key = *key});
        first += isRectangle ? 6 : 3;
    }
    return polygons;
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

// Decides with which other triangles a triangle is culled. Details, such as ribs on a wall, aren't drawn from
// afar, so they have keys of their own: one for their narrow sides, and one for their fronts. A front in
// another colour than the wall would be missed from afar, so it doesn't count as a detail. Returns null for
// triangles that can't be seen.
std::optional<StaticGeometry::CullingKey> StaticGeometry::FindCullingKey(
    const std::vector<SurfacePoint>& points, const std::array<std::uint32_t, 3>& triangle,
    const glm::quat& objectRotation, bool isDecoration, const Colour& mainColour) const {
    constexpr float kMaxDetailHeight = 0.25f;  // metres
    const SurfacePoint& first = points[triangle[0]];
    const glm::vec3 &a = first.position, &b = points[triangle[1]].position, &c = points[triangle[2]].position;
    const float triangleSize = glm::distance(a, b) + glm::distance(a, c);
    const auto kind = FindSurfaceKind(first, triangleSize);
    if (!kind) return std::nullopt;
    CullingKey key{.surfaceKind = *kind, .boxSide = BoxSideOf(first.normal, objectRotation)};
    if (!isDecoration || IsGround(*kind)) return key;
    // The narrow side of a rib is as wide as the rib is high.
    const float height = TriangleWidth(a, b, c);
    if (height < kMaxDetailHeight) {
        key.part = DetailEdge;
        key.detailHeight = height;
    } else if (key.boxSide != kNoBoxSide && first.colour == mainColour) {
        key.part = DetailFront;
    }
    return key;
}

// Decides from where a surface gets its light: from the ground's light map, or from its vertices. Returns
// null for surfaces that face down onto the ground, because nobody can see them. `triangleSize` is the sum of
// two sides, in metres.
std::optional<StaticGeometry::SurfaceKind> StaticGeometry::FindSurfaceKind(const SurfacePoint& vertex,
                                                                           float triangleSize) const {
    constexpr float kPaintHeight = 0.1f;  // metres above the ground where lines are painted
    const float heightAboveGround = vertex.position.y - groundHeight_.value_or(0);
    if (groundHeight_ && heightAboveGround < kPaintHeight) {
        const bool facesDown = vertex.normal.y < -0.99f, facesUp = vertex.normal.y > 0.99f;
        if (facesDown) return std::nullopt;
        const bool isSea = triangleSize > kLargeSize * 2;  // which is far below, but also counts as ground
        const bool isGround = heightAboveGround > -kPaintHeight || isSea;
        const bool isPaintedLine = vertex.toLineCentre != glm::vec3(0);
        if (facesUp && isGround) return isPaintedLine ? GroundLines : Ground;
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

// Sets the plane by which StaticBatch culls a group whose triangles all have the same normal. The camera is
// behind all triangles if it is behind the innermost one.
void StaticGeometry::SetCullingPlane(TriangleGroup& group, const glm::vec3& normal,
                                     const Triangles& triangles) const {
    group.normal = normal;
    group.minEyeDistance = 1e30f;
    for (const auto* vertexIndices : {&triangles.body, &triangles.decorations})
        for (const std::uint32_t i : *vertexIndices)
            group.minEyeDistance = std::min(group.minEyeDistance, glm::dot(normal, vertices_[i].position));
}

// Sorts triangles with the same normal. Those that lie further out along the normal hide the others, and come
// first, so that the graphics card can skip the hidden ones.
void StaticGeometry::SortOutermostFirst(const glm::vec3& normal,
                                        std::vector<std::uint32_t>& triangles) const {
    std::vector<std::pair<long, std::size_t>> order;  // by the negative height in millimetres, then by index
    for (std::size_t i = 0; i < triangles.size(); i += 3)
        order.emplace_back(std::lround(glm::dot(normal, vertices_[triangles[i]].position) * -1000), i);
    std::ranges::sort(order);
    const std::vector<std::uint32_t> unsorted = triangles;
    auto end = triangles.begin();
    for (const auto& [negativeHeight, i] : order)
        end = std::copy_n(unsorted.begin() + static_cast<long>(i), 3, end);
}

// Divides triangles into groups that can be culled one by one. Those of a large object are divided by the
// cells of a grid, because a camera sees only few cells. Details are divided by small cells and by their
// normal, so that each rib has groups of its own. Each group is a copy of `common` with its own triangles.
void StaticGeometry::DivideIntoGroups(StaticObject& object, bool isLowLod, const TriangleGroup& common,
                                      const Triangles& triangles) {
    constexpr float kLargeObjectCell = 20, kDetailCell = 1;  // metres
    const bool isDetail = common.detailHeight > 0;
    const bool isLarge =
        !isDetail && std::max(object.box.Size().x, object.box.Size().z) > 1.5f * kLargeObjectCell;
    std::map<Cell, Triangles> cells;
    if (isDetail || isLarge)
        cells = SortIntoCells(triangles, isDetail ? kDetailCell : kLargeObjectCell,
                              /*separatesNormals=*/isDetail);
    else
        cells[Cell()] = triangles;

    for (const auto& [cell, cellTriangles] : cells) {
        TriangleGroup group = common;
        group.triangles = StoreTriangles(cellTriangles);
        if (isDetail) SetDetailSize(group);
        if (isLarge) {
            // The vertices of painted lines lie on the centre of the line, and the line is wider.
            const Aabb box = BoundsOf(group.triangles);
            group.box = {box.min - kMaxLineHalfWidth, box.max + kMaxLineHalfWidth};
        }
        AddToLods(object, isLowLod, group, cellTriangles);
    }
}

// Sorts triangles into the cells of a grid by their first vertex. With `separatesNormals`, triangles in the
// same cell are also separated by their normal.
std::map<StaticGeometry::Cell, StaticGeometry::Triangles> StaticGeometry::SortIntoCells(
    const Triangles& triangles, float cellSize, bool separatesNormals) const {
    const auto cellOf = [&](std::uint32_t vertexIndex) -> Cell {
        const Vertex& vertex = vertices_[vertexIndex];
        const glm::ivec3 position(glm::floor(vertex.position / cellSize));
        return {position.x, position.z, separatesNormals ? vertex.normal : 0};
    };
    std::map<Cell, Triangles> cells;
    for (std::size_t i = 0; i < triangles.body.size(); i += 3)
        AppendTriangle(triangles.body, i, cells[cellOf(triangles.body[i])].body);
    for (std::size_t i = 0; i < triangles.decorations.size(); i += 3)
        AppendTriangle(triangles.decorations, i, cells[cellOf(triangles.decorations[i])].decorations);
    return cells;
}

// Appends triangles to triangles_, and returns where they are. Decorations are drawn first, because they hide
// the surface that they lie on.
StaticGeometry::Range StaticGeometry::StoreTriangles(const Triangles& triangles) {
    const Range range{
        .first = static_cast<std::uint32_t>(triangles_.size()),
        .count = static_cast<std::uint32_t>(triangles.decorations.size() + triangles.body.size())};
    for (const auto* indices : {&triangles.decorations, &triangles.body})
        triangles_.insert(triangles_.end(), indices->begin(), indices->end());
    return range;
}

// Adds a group to the object's level of detail 0 or 1. The lowest level, 2, is like 1 without the
// decorations.
void StaticGeometry::AddToLods(StaticObject& object, bool isLowLod, TriangleGroup group,
                               const Triangles& triangles) {
    object.groupsByLod[isLowLod].push_back(group);
    if (!isLowLod || triangles.body.empty()) return;
    const auto decorationIndices = static_cast<std::uint32_t>(triangles.decorations.size());
    group.triangles.first += decorationIndices;
    group.triangles.count -= decorationIndices;
    object.groupsByLod[2].push_back(group);
}

Aabb StaticGeometry::BoundsOf(const Range& triangles) const {
    const glm::vec3& firstPosition = vertices_[triangles_[triangles.first]].position;
    Aabb box{firstPosition, firstPosition};
    for (std::uint32_t i = 0; i < triangles.count; ++i)
        box.Include(vertices_[triangles_[triangles.first + i]].position);
    return box;
}

// Sets what StaticBatch::ApparentHeight() needs to tell whether a detail is large enough on the screen to be
// drawn. The height of a detail is the width of its narrow sides. A front doesn't show how high it is, so its
// group keeps the height of the object's highest detail.
void StaticGeometry::SetDetailSize(TriangleGroup& group) const {
    group.detailCentre = BoundsOf(group.triangles).Centre();
    group.normal = UnpackNormal(vertices_[triangles_[group.triangles.first]].normal);
    group.minEyeDistance = -1e30f;  // isn't culled by the camera's position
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
