// How the triangles of static objects get baked vertices, and are divided into culling groups.
#include <algorithm>
#include <map>

#include "engine/core/maths.h"
#include "engine/render/static_geometry.h"
#include "engine/render/subdivider.h"

namespace engine {

namespace {

// For triangles that aren't parallel to any side of the object's box.
constexpr std::size_t kNoBoxSide = 6;
// Metres. Large objects and details are divided into groups by the cells of a grid.
constexpr float kLargeObjectCellSize = 20, kDetailCellSize = 1;

bool IsGround(StaticGeometry::SurfaceKind kind) {
    return kind == StaticGeometry::Ground || kind == StaticGeometry::GroundLines;
}

// Surfaces up to this many metres above or below the ground belong to it, such as lines painted on it.
constexpr float kGroundTolerance = 0.1f;

glm::vec3 UnpackNormal(std::uint32_t normal) {
    const auto axis = [&](int shift) {
        return static_cast<float>(static_cast<std::int8_t>(normal >> shift)) / 127;
    };
    return {axis(0), axis(8), axis(16)};
}

// Returns the width of a triangle, which is its height above the longest side.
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

// Whether the first two triangles are the halves of a rectangle, and not a part of a polygon with more
// triangles. All triangles of a polygon begin with the same vertex.
bool StartsWithRectangle(std::span<const std::uint32_t> indices) {
    return indices.size() >= 6 && indices[3] == indices[0] && indices[4] == indices[2] &&
           (indices.size() == 6 || indices[6] != indices[0]);
}

void AppendTriangle(const std::vector<std::uint32_t>& indices, std::size_t firstIndex,
                    std::vector<std::uint32_t>& target) {
    target.insert(target.end(), {indices[firstIndex], indices[firstIndex + 1], indices[firstIndex + 2]});
}

// Returns the column and the row of a grid over the world in which a position lies.
std::pair<int, int> GridCellOf(const glm::vec3& position, float cellSize) {
    const glm::ivec3 cell(glm::floor(position / cellSize));
    return {cell.x, cell.z};
}

struct MeshParts {
    std::span<const std::uint32_t> allIndices, bodyIndices, decorationIndices;
};

// Returns the triangles of a level of detail. Those of the body come first in the mesh.
MeshParts PartsOf(const Mesh& mesh, bool isLowDetail) {
    const std::span<const std::uint32_t> indices = isLowDetail ? mesh.lowDetailIndices : mesh.indices;
    const std::size_t bodyIndexCount =
        isLowDetail ? mesh.lowDetailBodyIndexCount : indices.size() - mesh.decorationIndexCount;
    return {indices, indices.first(bodyIndexCount), indices.subspan(bodyIndexCount)};
}

// Puts triangles with the same key into one group. `keyOf` returns the key for the index of a triangle's
// first vertex.
template <class Triangles, class KeyOf>
auto GroupBy(const Triangles& triangles, const KeyOf& keyOf) {
    std::map<std::invoke_result_t<KeyOf, std::uint32_t>, Triangles> groups;
    const auto& [bodyIndices, decorationIndices] = triangles;
    for (std::size_t i = 0; i < bodyIndices.size(); i += 3)
        AppendTriangle(bodyIndices, i, groups[keyOf(bodyIndices[i])].bodyIndices);
    for (std::size_t i = 0; i < decorationIndices.size(); i += 3)
        AppendTriangle(decorationIndices, i, groups[keyOf(decorationIndices[i])].decorationIndices);
    return groups;
}

}  // namespace

// Divides an object's triangles into culling groups, for each level of detail.
void StaticGeometry::BuildLevelsOfDetail(StaticObject& object) {
    auto& [fullDetail, lowDetail, lowestDetail] = object.groupsByLod;
    fullDetail = BuildCullingGroups(object, /*isLowDetail=*/false).withDecorations;
    const bool hasOnlyFullDetail = object.mesh->lowDetailIndices.empty();
    if (hasOnlyFullDetail) {
        lowDetail = lowestDetail = fullDetail;
        return;
    }
    GroupLists groups = BuildCullingGroups(object, /*isLowDetail=*/true);
    lowDetail = std::move(groups.withDecorations);
    lowestDetail = std::move(groups.withoutDecorations);
}

// ---- from a mesh to baked triangles ----

// Bakes the light of an object's triangles, and sorts them by their CullingKey.
StaticGeometry::Surface StaticGeometry::BakeSurface(const StaticObject& object, bool isLowDetail) {
    const MeshParts mesh = PartsOf(*object.mesh, isLowDetail);
    Surface surface;
    if (mesh.allIndices.empty()) return surface;
    Subdivider subdivider(object, lighting_, mainRegion_, isLowDetail);
    const Colour bodyColour = subdivider.points[mesh.allIndices[0]].colour;
    BakeBody(object, mesh.bodyIndices, subdivider, surface);
    BakeDecorations(object, mesh.decorationIndices, bodyColour, subdivider, surface);
    return surface;
}

void StaticGeometry::BakeBody(const StaticObject& object, std::span<const std::uint32_t> indices,
                              Subdivider& subdivider, Surface& surface) {
    for (const MeshFace& face : GroupIntoFaces(indices, subdivider.points, object.pose.rotation))
        BakeFace(object, face, subdivider, surface.trianglesByCullingKey[face.cullingKey].bodyIndices);
}

// Bakes the decorations of an object, and finds out which of them are details.
void StaticGeometry::BakeDecorations(const StaticObject& object, std::span<const std::uint32_t> indices,
                                     const Colour& bodyColour, Subdivider& subdivider, Surface& surface) {
    for (MeshFace& face : GroupIntoFaces(indices, subdivider.points, object.pose.rotation)) {
        const bool hasBodyColour = subdivider.points[face.indices[0]].colour == bodyColour;
        face.cullingKey.detailPart = FindDetailPart(face, hasBodyColour);
        // The narrow side of a detail is as wide as the detail stands out from its surface.
        if (face.cullingKey.detailPart == DetailSide)
            surface.maxDetailProtrusion = std::max(surface.maxDetailProtrusion, face.width);
        BakeFace(object, face, subdivider, surface.trianglesByCullingKey[face.cullingKey].decorationIndices);
    }
}

// Returns the indices of the first face: of a whole rectangle, which is two triangles, if ambient occlusion
// darkens its edges, and otherwise of a single triangle.
std::span<const std::uint32_t> StaticGeometry::FirstFaceIndices(std::span<const std::uint32_t> indices,
                                                                SurfaceKind kind) const {
    const bool hasDarkEdges = lighting_.ambientOcclusion && !IsGround(kind);
    return indices.first(hasDarkEdges && StartsWithRectangle(indices) ? 6 : 3);
}

// Groups the triangles of a mesh into faces, which are single triangles or rectangles. Leaves out undersides
// that lie on the ground, because nobody can see them. `points` are the mesh's vertices in the world.
std::vector<StaticGeometry::MeshFace> StaticGeometry::GroupIntoFaces(std::span<const std::uint32_t> indices,
                                                                     const std::vector<SurfacePoint>& points,
                                                                     const glm::quat& objectRotation) const {
    std::vector<MeshFace> faces;
    std::span<const std::uint32_t> remainingIndices = indices;
    while (!remainingIndices.empty()) {
        const SurfacePoint &a = points[remainingIndices[0]], &b = points[remainingIndices[1]],
                           &c = points[remainingIndices[2]];
        const SurfaceKind kind = FindSurfaceKind(a, b, c);
        const MeshFace face{
            .indices = FirstFaceIndices(remainingIndices, kind),
            .width = TriangleWidth(a.position, b.position, c.position),
            .cullingKey = {.surfaceKind = kind, .boxSide = BoxSideOf(a.normal, objectRotation)}};
        if (!IsUndersideOnGround(a)) faces.push_back(face);
        remainingIndices = remainingIndices.subspan(face.indices.size());
    }
    return faces;
}

bool StaticGeometry::IsOnOrBelowGround(const SurfacePoint& point) const {
    return groundHeight_ && point.position.y - *groundHeight_ < kGroundTolerance;
}

// Whether a surface faces down onto the ground, so that nobody can see it. Any point of the surface will do,
// because the surface is almost level.
bool StaticGeometry::IsUndersideOnGround(const SurfacePoint& point) const {
    return IsOnOrBelowGround(point) && point.normal.y < -0.99f;
}

// Whether a triangle belongs to the ground, or to the sea far below it.
bool StaticGeometry::IsGroundOrSea(const SurfacePoint& a, const SurfacePoint& b,
                                   const SurfacePoint& c) const {
    const bool facesUp = a.normal.y > 0.99f;
    if (!facesUp || !IsOnOrBelowGround(a)) return false;
    const bool isAtGroundLevel = a.position.y - *groundHeight_ > -kGroundTolerance;
    if (isAtGroundLevel) return true;
    constexpr float kMinSeaSize = kLargeSize * 2;  // metres; below the ground, only the sea is that large
    return glm::distance(a.position, b.position) + glm::distance(a.position, c.position) > kMinSeaSize;
}

StaticGeometry::SurfaceKind StaticGeometry::FindSurfaceKind(const SurfacePoint& a, const SurfacePoint& b,
                                                            const SurfacePoint& c) const {
    if (IsGroundOrSea(a, b, c)) return a.IsOnPaintedLine() ? GroundLines : Ground;
    const bool facesSun = glm::dot(a.normal, lighting_.directionToSun) > 0.01f;
    return facesSun ? SunFacing : Shaded;
}

// Returns which part of a detail a decoration's face is, or NoDetail if the face has to be drawn from afar,
// too.
StaticGeometry::DetailPart StaticGeometry::FindDetailPart(const MeshFace& face, bool hasBodyColour) {
    constexpr float kMaxDetailProtrusion = 0.25f;  // metres
    if (IsGround(face.cullingKey.surfaceKind)) return NoDetail;
    if (face.width < kMaxDetailProtrusion) return DetailSide;
    // Players would notice if a front in another colour than the wall behind it disappeared.
    return hasBodyColour && face.cullingKey.boxSide != kNoBoxSide ? DetailFront : NoDetail;
}

// Bakes the light of a face, and appends the indices of its vertices in vertices_.
void StaticGeometry::BakeFace(const StaticObject& object, const MeshFace& face, Subdivider& subdivider,
                              std::vector<std::uint32_t>& vertexIndices) {
    const SurfaceKind kind = face.cullingKey.surfaceKind;
    const glm::vec3& scale = object.pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    for (const Subdivider::Triangle& triangle : SubdivideFace(subdivider, face, isMirrored))
        for (const std::uint32_t corner : triangle)
            vertexIndices.push_back(VertexIndex(object, subdivider.points[corner], kind));
    // Shaders take the colours of the ground from this vertex. Small objects, such as carpets, can have other
    // colours.
    if (kind == Ground && IsLarge(object.box)) groundColourVertex_ = vertices_[vertexIndices.back()];
}

// Divides a face into triangles that are so small that the baked light can be interpolated between their
// vertices.
std::vector<std::array<std::uint32_t, 3>> StaticGeometry::SubdivideFace(Subdivider& subdivider,
                                                                        const MeshFace& face,
                                                                        bool isMirrored) {
    std::vector<Subdivider::Triangle> triangles{{face.indices[0], face.indices[1], face.indices[2]}};
    if (face.IsRectangle())  // darker near its edges
        triangles = subdivider.SubdivideNearEdges(face.RectangleCorners());
    if (isMirrored)  // otherwise the triangles would face backwards
        for (auto& [corner0, corner1, corner2] : triangles) std::swap(corner1, corner2);
    const bool hasLightMap = IsGround(face.cullingKey.surfaceKind);  // and stores no light in vertices
    return hasLightMap ? triangles : subdivider.Subdivide(triangles);
}

// Returns the index of a point in vertices_. The point's light is baked when it is first needed.
std::uint32_t StaticGeometry::VertexIndex(const StaticObject& object, SurfacePoint& point, SurfaceKind kind) {
    if (point.vertexIndex == SurfacePoint::kNotBaked) {
        point.vertexIndex = static_cast<std::uint32_t>(vertices_.size());
        vertices_.push_back(BakeVertex(object, point, kind));
    }
    return point.vertexIndex;
}

// ---- from baked triangles to culling groups ----

// Divides an object's triangles into culling groups, each of which is drawn or left out as a whole. The
// groups are in the order in which they are drawn.
StaticGeometry::GroupLists StaticGeometry::BuildCullingGroups(const StaticObject& object, bool isLowDetail) {
    Surface surface = BakeSurface(object, isLowDetail);
    GroupLists groups;
    for (auto& [cullingKey, triangles] : surface.trianglesByCullingKey) {
        SortOccludingTrianglesFirst(object, cullingKey, triangles);
        if (surface.CanCullAsDetail(cullingKey))
            AddDetailGroups(cullingKey, triangles, surface.maxDetailProtrusion, groups);
        else
            AddSurfaceGroups(object, cullingKey, triangles, groups);
    }
    return groups;
}

// Sorts triangles on the same side of an object. The outermost ones hide the others, and come first, so that
// the graphics card can skip the hidden ones.
void StaticGeometry::SortOccludingTrianglesFirst(const StaticObject& object, const CullingKey& key,
                                                 Triangles& triangles) const {
    const bool canHideEachOther = key.boxSide != kNoBoxSide && !IsGround(key.surfaceKind);
    if (!canHideEachOther) return;
    const glm::vec3 normal = NormalOf(key.boxSide, object.pose.rotation);
    SortByHeight(normal, triangles.bodyIndices);
    SortByHeight(normal, triangles.decorationIndices);
}

// Sorts triangles by how far they lie out along a normal, the farthest first.
void StaticGeometry::SortByHeight(const glm::vec3& normal, std::vector<std::uint32_t>& triangles) const {
    std::vector<std::pair<long, std::size_t>> order;  // by the negative height in millimetres, then by index
    for (std::size_t i = 0; i < triangles.size(); i += 3)
        order.emplace_back(std::lround(glm::dot(normal, vertices_[triangles[i]].position) * -1000), i);
    std::ranges::sort(order);
    const std::vector<std::uint32_t> unsorted = triangles;
    auto end = triangles.begin();
    for (const auto& [negativeHeight, i] : order)
        end = std::copy_n(unsorted.begin() + static_cast<long>(i), 3, end);
}

// Adds culling groups for details, such as ribs on a wall, which aren't drawn while they are too small on the
// screen. Sides of nearby details that face the same way share a group, because they get too small at
// about the same distance.
void StaticGeometry::AddDetailGroups(const CullingKey& key, const Triangles& triangles,
                                     float maxDetailProtrusion, GroupLists& groups) {
    const auto cellAndNormalOf = [&](std::uint32_t firstVertexIndex) {
        const Vertex& vertex = vertices_[firstVertexIndex];
        const std::uint32_t packedNormal = vertex.normalAndPaintedLineWidth;  // details have no line width
        return std::pair(GridCellOf(vertex.position, kDetailCellSize), packedNormal);
    };
    for (const auto& [cellAndNormal, sideTriangles] : GroupBy(triangles, cellAndNormalOf)) {
        CullingGroup group{.surfaceKind = key.surfaceKind, .triangles = StoreTriangles(sideTriangles)};
        group.normal = UnpackNormal(cellAndNormal.second);
        group.isDetailFront = key.detailPart == DetailFront;
        group.detailProtrusion = DetailProtrusion(group, maxDetailProtrusion);
        group.detailCentre = BoundsOf(group.triangles).Centre();
        groups.withDecorations.push_back(group);  // because details are decorations
    }
}

// Adds triangles that aren't details: as one culling group, or as several if the object is so large that a
// camera may see only a part of it.
void StaticGeometry::AddSurfaceGroups(const StaticObject& object, const CullingKey& key,
                                      const Triangles& triangles, GroupLists& groups) {
    constexpr float kMinDividedSize = 1.5f * kLargeObjectCellSize;
    CullingGroup group{.surfaceKind = key.surfaceKind, .triangles = {}};
    const bool haveSameNormal = key.boxSide != kNoBoxSide;
    if (haveSameNormal) SkipWhenSeenFromBehind(NormalOf(key.boxSide, object.pose.rotation), triangles, group);
    const bool isDivided = std::max(object.box.Size().x, object.box.Size().z) > kMinDividedSize;
    if (isDivided)
        AddGroupPerCell(group, triangles, groups);
    else
        AddSingleGroup(group, triangles, groups);
}

void StaticGeometry::AddSingleGroup(CullingGroup group, const Triangles& triangles, GroupLists& groups) {
    group.triangles = StoreTriangles(triangles);
    groups.Add(group, triangles);
}

// Divides triangles by the cells of a grid. Each cell gets a copy of `group` with its own triangles and box.
void StaticGeometry::AddGroupPerCell(CullingGroup group, const Triangles& triangles, GroupLists& groups) {
    const auto cellOf = [&](std::uint32_t vertexIndex) {
        return GridCellOf(vertices_[vertexIndex].position, kLargeObjectCellSize);
    };
    for (const auto& [cell, cellTriangles] : GroupBy(triangles, cellOf)) {
        group.triangles = StoreTriangles(cellTriangles);
        // The vertices of painted lines lie on the centre of the line, and the line is wider.
        const Aabb box = BoundsOf(group.triangles);
        group.box = {box.min - kMaxLineHalfWidth, box.max + kMaxLineHalfWidth};
        groups.Add(group, cellTriangles);
    }
}

// Adds a group to both lists. StoreTriangles() has stored its triangles, those of decorations first.
void StaticGeometry::GroupLists::Add(CullingGroup group, const Triangles& triangles) {
    withDecorations.push_back(group);
    const auto decorationIndexCount = static_cast<std::uint32_t>(triangles.decorationIndices.size());
    group.triangles.first += decorationIndexCount;
    group.triangles.count -= decorationIndexCount;
    if (group.triangles.count > 0) withoutDecorations.push_back(group);
}

// Lets a group of triangles with the same normal be culled while the camera is behind all of them.
void StaticGeometry::SkipWhenSeenFromBehind(const glm::vec3& normal, const Triangles& triangles,
                                            CullingGroup& group) const {
    group.normal = normal;
    group.minEyePosition = InnermostPosition(normal, triangles);
}

// Returns the position along a normal of the vertex that lies farthest back.
float StaticGeometry::InnermostPosition(const glm::vec3& normal, const Triangles& triangles) const {
    float innermost = 1e30f;
    for (const auto* vertexIndices : {&triangles.bodyIndices, &triangles.decorationIndices})
        for (const std::uint32_t i : *vertexIndices)
            innermost = std::min(innermost, glm::dot(normal, vertices_[i].position));
    return innermost;
}

// Appends triangles to indices_, and returns where they are. Decorations are drawn first, because they hide
// the surface that they lie on.
StaticGeometry::Range StaticGeometry::StoreTriangles(const Triangles& triangles) {
    const Range range{.first = static_cast<std::uint32_t>(indices_.size()),
                      .count = static_cast<std::uint32_t>(triangles.decorationIndices.size() +
                                                          triangles.bodyIndices.size())};
    for (const auto* indices : {&triangles.decorationIndices, &triangles.bodyIndices})
        indices_.insert(indices_.end(), indices->begin(), indices->end());
    return range;
}

Aabb StaticGeometry::BoundsOf(const Range& triangles) const {
    const glm::vec3& firstPosition = vertices_[indices_[triangles.first]].position;
    Aabb box{firstPosition, firstPosition};
    for (std::uint32_t i = 0; i < triangles.count; ++i)
        box.Include(vertices_[indices_[triangles.first + i]].position);
    return box;
}

// Returns by how many metres a detail stands out from its surface, which is the width of its sides. A front
// doesn't show that, so it gets the greatest protrusion, and isn't culled too early.
float StaticGeometry::DetailProtrusion(const CullingGroup& detail, float maxDetailProtrusion) const {
    if (detail.isDetailFront) return maxDetailProtrusion;
    float widest = 0;
    for (std::uint32_t i = 0; i < detail.triangles.count; i += 3) {
        const std::uint32_t* const triangle = &indices_[detail.triangles.first + i];
        const float width = TriangleWidth(vertices_[triangle[0]].position, vertices_[triangle[1]].position,
                                          vertices_[triangle[2]].position);
        widest = std::max(widest, width);
    }
    return widest;
}

}  // namespace engine
