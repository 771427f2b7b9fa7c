// How the triangles of static objects are sorted into groups that can be culled together.
#include <algorithm>
#include <map>

#include "engine/core/maths.h"
#include "engine/render/static_geometry.h"
#include "engine/render/subdivider.h"

namespace engine {

namespace {

constexpr std::size_t kNoFacingSide =
    6;  // for triangles that aren't parallel to any side of the object's box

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
// axis, and 1 more if the normal points along it. Returns kNoFacingSide if no side has it.
std::size_t FacingSideOf(const glm::vec3& normal, const glm::quat& objectRotation) {
    const glm::vec3 local = glm::inverse(objectRotation) * normal;
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(local[axis]) > 0.99999f) return static_cast<std::size_t>(axis * 2 + (local[axis] > 0));
    return kNoFacingSide;
}

// Returns the normal of a side of the object's box. This is the reverse of FacingSideOf().
glm::vec3 NormalOf(std::size_t facingSide, const glm::quat& objectRotation) {
    glm::vec3 local(0);
    local[static_cast<int>(facingSide / 2)] = facingSide % 2 ? 1 : -1;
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

// Adds all triangles of an object in full or in low detail, in groups that are drawn or culled together. Full
// detail has to be added first, because a mesh without triangles for low detail uses the same groups again.
void StaticGeometry::AddSurface(StaticObject& object, bool isLowLod) {
    const bool hasOnlyFullDetail = object.mesh->lowDetailIndices.empty();
    if (isLowLod && hasOnlyFullDetail) {
        object.groupsByLod[1] = object.groupsByLod[2] = object.groupsByLod[0];
        return;
    }
    Surface surface = BuildSurface(object, isLowLod);
    const bool isLarge = std::max(object.box.Size().x, object.box.Size().z) > kLargeSize;
    // Shaders take the colours of the ground from a single vertex. It belongs to a large object, because a
    // small one, such as a carpet, can have another colour than the rest of the ground.
    if (isLarge && surface.groundColourVertex) groundColourVertex_ = vertices_[*surface.groundColourVertex];
    // Details are drawn first, because they hide the surface that they lie on.
    for (const DetailPart detailPart : {DetailFront, DetailSide, NoDetail})
        AddDetailPart(object, isLowLod, detailPart, surface);
}

// Adds either the fronts of details, or their narrow sides, or all that isn't a detail.
void StaticGeometry::AddDetailPart(StaticObject& object, bool isLowLod, DetailPart detailPart,
                                   Surface& surface) {
    for (const SurfaceKind kind : {GroundLines, Ground, Shaded, SunFacing})
        for (std::size_t facingSide = kFacingSides; facingSide-- > 0;) {
            Triangles& triangles = surface.triangles[detailPart][kind][facingSide];
            if (triangles.mainIndices.empty() && triangles.decorationIndices.empty()) continue;
            TriangleGroup groupTemplate{.surfaceKind = kind, .triangles = {}};
            groupTemplate.detailHeight = detailPart == NoDetail ? 0 : surface.maxDetailHeight;
            groupTemplate.isDetailFront = detailPart == DetailFront;
            AddFacingSide(object, isLowLod, facingSide, groupTemplate, triangles);
        }
}

// Adds the triangles that are parallel to one side of the object's box, or to none of them. `groupTemplate`
// is what their groups have in common.
void StaticGeometry::AddFacingSide(StaticObject& object, bool isLowLod, std::size_t facingSide,
                                   TriangleGroup groupTemplate, Triangles& triangles) {
    if (facingSide != kNoFacingSide) {
        const glm::vec3 normal = NormalOf(facingSide, object.pose.rotation);
        SetCullingPlane(groupTemplate, normal, triangles);
        const bool canHideEachOther = !IsGround(groupTemplate.surfaceKind);
        if (canHideEachOther) {  // the graphics card skips pixels that are hidden by earlier ones
            SortOutermostFirst(normal, triangles.mainIndices);
            SortOutermostFirst(normal, triangles.decorationIndices);
        }
    }
    DivideIntoGroups(object, isLowLod, groupTemplate, triangles);
}

// Builds an object's surface from its mesh. Each triangle is divided where its light changes unevenly, and
// gets vertices with baked light. The triangles are sorted by their key, because those with the same key are
// culled together.
StaticGeometry::Surface StaticGeometry::BuildSurface(const StaticObject& object, bool isLowLod) {
    const auto& indices = isLowLod ? object.mesh->lowDetailIndices : object.mesh->indices;
    const glm::vec3& scale = object.pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    Subdivider subdivider(object, lighting_, mainRegion_, isLowLod);
    Surface surface;
    for (const MeshPolygon& polygon : ListPolygons(object, subdivider.points, isLowLod)) {
        const auto& [surfaceKind, detailPart, facingSide, detailHeight] = polygon.key;
        const auto dividedTriangles = DivideTriangle(subdivider, indices, polygon.firstIndex,
                                                     polygon.isRectangle, isMirrored, IsGround(surfaceKind));
        Triangles& triangles = surface.triangles[detailPart][surfaceKind][facingSide];
        std::vector<std::uint32_t>& vertexIndices =
            polygon.isDecoration ? triangles.decorationIndices : triangles.mainIndices;
        BakeTriangles(object, surfaceKind, dividedTriangles, subdivider.points, vertexIndices);
        surface.maxDetailHeight = std::max(surface.maxDetailHeight, detailHeight);
        // Shaders take the colours of the ground from one of its vertices, no matter which.
        if (surfaceKind == Ground) surface.groundColourVertex = vertexIndices.back();
    }
    return surface;
}

// Whether the triangle at `first` and the next one are halves of a rectangle that Subdivider divides as a
// whole. It separates strips along the rectangle's edges, because ambient occlusion darkens them. Without
// ambient occlusion, and on the ground, which has a light map, single triangles are enough.
bool StaticGeometry::IsDividedAsRectangle(const std::vector<std::uint32_t>& indices, std::size_t first,
                                          SurfaceKind kind) const {
    const bool hasDarkEdges = !IsGround(kind) && lighting_.ambientOcclusion;
    return hasDarkEdges && IsRectangle(indices, first);
}

// Lists the triangles of an object's mesh that can be seen. Each has a key, which says with which others it
// is culled: those of the same surface kind that face the same side. `points` are the mesh's vertices in the
// world.
std::vector<StaticGeometry::MeshPolygon> StaticGeometry::ListPolygons(const StaticObject& object,
                                                                      const std::vector<SurfacePoint>& points,
                                                                      bool isLowLod) const {
    const Mesh& mesh = *object.mesh;
    const auto& indices = isLowLod ? mesh.lowDetailIndices : mesh.indices;
    // In the mesh, the triangles of decorations, such as ribs and handles, come last.
    const std::size_t firstDecorationIndex =
        isLowLod ? mesh.distantIndexCount : indices.size() - mesh.decorationIndexCount;
    std::vector<MeshPolygon> polygons;
    std::size_t first = 0;
    while (first < indices.size()) {
        const bool isDecoration = first >= firstDecorationIndex;
        const Colour& mainColour = points[indices[0]].colour;
        const auto key = FindCullingKey(points, {indices[first], indices[first + 1], indices[first + 2]},
                                        object.pose.rotation, isDecoration, mainColour);
        if (!key) {  // the triangle can't be seen
            first += 3;
            continue;
        }
        const bool isNextDecoration = first + 3 >= firstDecorationIndex;
        const bool isRectangle =
            isDecoration == isNextDecoration && IsDividedAsRectangle(indices, first, key->surfaceKind);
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
    // Triangles that face the same side of the object's box are culled together when the camera is behind
    // them.
    CullingKey key{.surfaceKind = *kind, .facingSide = FacingSideOf(first.normal, objectRotation)};
    if (!isDecoration || IsGround(*kind)) return key;
    const float width = TriangleWidth(a, b, c);
    if (width < kMaxDetailHeight) {
        key.detailPart = DetailSide;
        key.detailHeight = width;  // the narrow side of a rib is as wide as the rib is high
    } else if (key.facingSide != kNoFacingSide && first.colour == mainColour) {
        key.detailPart = DetailFront;
    }
    return key;
}

// Decides which kind of surface a triangle belongs to: the ground, a line painted on it, or another surface
// that faces the sun or is shaded. Returns null for surfaces that face down onto the ground, because nobody
// can see them. `triangleSize` is the sum of two sides, in metres.
std::optional<StaticGeometry::SurfaceKind> StaticGeometry::FindSurfaceKind(const SurfacePoint& vertex,
                                                                           float triangleSize) const {
    constexpr float kPaintHeight = 0.1f;  // metres above the ground where lines are painted
    constexpr float kMinSeaSize =
        kLargeSize * 2;  // metres; below the ground, only the sea has such large triangles
    const float heightAboveGround = vertex.position.y - groundHeight_.value_or(0);
    if (groundHeight_ && heightAboveGround < kPaintHeight) {
        const bool facesDown = vertex.normal.y < -0.99f, facesUp = vertex.normal.y > 0.99f;
        if (facesDown) return std::nullopt;
        const bool isSea = triangleSize > kMinSeaSize;  // which is far below, but also counts as ground
        const bool isGround = heightAboveGround > -kPaintHeight || isSea;
        if (facesUp && isGround) return vertex.IsOnPaintedLine() ? GroundLines : Ground;
    }
    const bool facesSun = glm::dot(vertex.normal, lighting_.directionToSun) > 0.01f;
    return facesSun ? SunFacing : Shaded;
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
    for (const auto* vertexIndices : {&triangles.mainIndices, &triangles.decorationIndices})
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

// Divides triangles into groups that can be culled one by one. Each group is a copy of `groupTemplate` with
// its own triangles.
void StaticGeometry::DivideIntoGroups(StaticObject& object, bool isLowLod, const TriangleGroup& groupTemplate,
                                      const Triangles& triangles) {
    constexpr float kLargeObjectCell = 20, kDetailCell = 1;  // metres
    constexpr float kMinDividedSize =
        1.5f * kLargeObjectCell;  // metres; smaller objects are culled as a whole
    const bool isDetail = groupTemplate.detailHeight > 0;
    const bool isLarge = !isDetail && std::max(object.box.Size().x, object.box.Size().z) > kMinDividedSize;
    std::map<GroupKey, Triangles> trianglesByGroup;
    if (isDetail)  // small cells and separate normals, so that each rib has groups of its own
        trianglesByGroup = SortByGroup(triangles, kDetailCell, /*separatesNormals=*/true);
    else if (isLarge)  // a camera sees only few cells of a large object
        trianglesByGroup = SortByGroup(triangles, kLargeObjectCell, /*separatesNormals=*/false);
    else
        trianglesByGroup[GroupKey()] = triangles;

    for (const auto& [key, groupTriangles] : trianglesByGroup) {
        TriangleGroup group = groupTemplate;
        group.triangles = StoreTriangles(groupTriangles);
        if (isDetail) SetDetailCulling(group);
        if (isLarge) {
            // The vertices of painted lines lie on the centre of the line, and the line is wider.
            const Aabb box = BoundsOf(group.triangles);
            group.box = {box.min - kMaxLineHalfWidth, box.max + kMaxLineHalfWidth};
        }
        AddToLods(object, isLowLod, group, groupTriangles);
    }
}

// Sorts triangles into groups, which are culled one by one. The triangles of a group have their first vertex
// in the same cell of a grid. With `separatesNormals`, they also have the same normal.
std::map<StaticGeometry::GroupKey, StaticGeometry::Triangles> StaticGeometry::SortByGroup(
    const Triangles& triangles, float cellSize, bool separatesNormals) const {
    const auto keyOf = [&](std::uint32_t firstVertex) -> GroupKey {
        const Vertex& vertex = vertices_[firstVertex];
        const glm::ivec3 cell(glm::floor(vertex.position / cellSize));
        return {cell.x, cell.z, separatesNormals ? vertex.normal : 0};
    };
    std::map<GroupKey, Triangles> groups;
    const auto& [mainIndices, decorationIndices] = triangles;
    for (std::size_t i = 0; i < mainIndices.size(); i += 3)
        AppendTriangle(mainIndices, i, groups[keyOf(mainIndices[i])].mainIndices);
    for (std::size_t i = 0; i < decorationIndices.size(); i += 3)
        AppendTriangle(decorationIndices, i, groups[keyOf(decorationIndices[i])].decorationIndices);
    return groups;
}

// Appends triangles to indices_, and returns where they are. Decorations are drawn first, because they hide
// the surface that they lie on.
StaticGeometry::Range StaticGeometry::StoreTriangles(const Triangles& triangles) {
    const Range range{.first = static_cast<std::uint32_t>(indices_.size()),
                      .count = static_cast<std::uint32_t>(triangles.decorationIndices.size() +
                                                          triangles.mainIndices.size())};
    for (const auto* indices : {&triangles.decorationIndices, &triangles.mainIndices})
        indices_.insert(indices_.end(), indices->begin(), indices->end());
    return range;
}

// Adds a group to the object's level of detail 0 or 1. The lowest level, 2, is like 1 without the
// decorations.
void StaticGeometry::AddToLods(StaticObject& object, bool isLowLod, TriangleGroup group,
                               const Triangles& triangles) {
    object.groupsByLod[isLowLod].push_back(group);
    if (!isLowLod || triangles.mainIndices.empty()) return;
    const auto decorationIndices = static_cast<std::uint32_t>(triangles.decorationIndices.size());
    group.triangles.first += decorationIndices;
    group.triangles.count -= decorationIndices;
    object.groupsByLod[2].push_back(group);
}

Aabb StaticGeometry::BoundsOf(const Range& triangles) const {
    const glm::vec3& firstPosition = vertices_[indices_[triangles.first]].position;
    Aabb box{firstPosition, firstPosition};
    for (std::uint32_t i = 0; i < triangles.count; ++i)
        box.Include(vertices_[indices_[triangles.first + i]].position);
    return box;
}

// Sets how a detail, such as a rib on a wall, is culled: it isn't drawn if it would look less than a pixel
// high, or half a pixel with multisampling, see StaticBatch::ApparentHeight(). The narrow sides of a rib are
// as wide as the rib stands out from the wall, which is its height. Its front doesn't show that, so the group
// of a front keeps the height of the object's highest detail.
void StaticGeometry::SetDetailCulling(TriangleGroup& group) const {
    group.detailCentre = BoundsOf(group.triangles).Centre();
    group.normal = UnpackNormal(vertices_[indices_[group.triangles.first]].normal);
    group.minEyeDistance = -1e30f;  // details are only culled by their apparent height
    if (group.isDetailFront) return;
    group.detailHeight = 0;
    for (std::uint32_t i = 0; i < group.triangles.count; i += 3) {
        const std::uint32_t* const triangle = &indices_[group.triangles.first + i];
        const float width = TriangleWidth(vertices_[triangle[0]].position, vertices_[triangle[1]].position,
                                          vertices_[triangle[2]].position);
        group.detailHeight = std::max(group.detailHeight, width);
    }
}

}  // namespace engine
