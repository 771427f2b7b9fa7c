// How the triangles of static objects are sorted into groups that can be culled together.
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

// Whether a surface that isn't above the ground belongs to the ground. The sea is far below, but also counts
// as ground. `lengthOfTwoSides` of the surface's triangle is in metres.
bool IsGroundOrSea(float heightAboveGround, float lengthOfTwoSides) {
    // Metres. Below the ground, only the sea has such large triangles.
    constexpr float kMinSeaSize = StaticGeometry::kLargeSize * 2;
    return heightAboveGround > -kGroundTolerance || lengthOfTwoSides > kMinSeaSize;
}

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

// Whether the triangle at `firstIndex` and the next one are the halves of a rectangle, and not a part of a
// polygon with more triangles. All triangles of a polygon begin with the same vertex.
bool IsRectangle(const std::vector<std::uint32_t>& indices, std::size_t firstIndex) {
    const std::size_t second = firstIndex + 3, third = firstIndex + 6;
    return third <= indices.size() && indices[second] == indices[firstIndex] &&
           indices[second + 1] == indices[firstIndex + 2] &&
           (third == indices.size() || indices[third] != indices[firstIndex]);
}

void AppendTriangle(const std::vector<std::uint32_t>& indices, std::size_t firstIndex,
                    std::vector<std::uint32_t>& target) {
    target.insert(target.end(), {indices[firstIndex], indices[firstIndex + 1], indices[firstIndex + 2]});
}

}  // namespace

// Adds all triangles of an object in groups that are drawn or culled together, either for full detail, or for
// low and lowest detail. Full detail has to be added first, because a mesh without triangles for low detail
// uses the same groups again.
void StaticGeometry::AddSurface(StaticObject& object, bool isLowLod) {
    const bool hasOnlyFullDetail = object.mesh->lowDetailIndices.empty();
    if (isLowLod && hasOnlyFullDetail) {
        auto& [fullDetail, lowDetail, lowestDetail] = object.groupsByLod;
        lowDetail = lowestDetail = fullDetail;
        return;
    }
    Surface surface = BuildSurface(object, isLowLod);
    RememberGroundColours(object, surface);
    // Details, such as ribs on a wall, are drawn first. They hide parts of the surface that they lie on, and
    // the graphics card then skips these pixels.
    for (const DetailPart detailPart : {DetailFront, DetailSide, NoDetail})
        AddDetailPart(object, isLowLod, detailPart, surface);
}

// Stores the vertex from which shaders take the colours of the ground, if this object has one. Only large
// objects count, because a small one, such as a carpet, can have another colour than the rest of the ground.
void StaticGeometry::RememberGroundColours(const StaticObject& object, const Surface& surface) {
    const bool isLarge = std::max(object.box.Size().x, object.box.Size().z) > kLargeSize;
    if (isLarge && surface.groundColourVertexIndex)
        groundColourVertex_ = vertices_[*surface.groundColourVertexIndex];
}

// Adds one part of an object's surface to the object: either the fronts of all details, such as ribs on a
// wall, or their narrow sides, or all that isn't a detail.
void StaticGeometry::AddDetailPart(StaticObject& object, bool isLowLod, DetailPart detailPart,
                                   Surface& surface) {
    for (const SurfaceKind kind : {GroundLines, Ground, Shaded, SunFacing})
        for (std::size_t boxSide = kBoxSides; boxSide-- > 0;) {
            Triangles& triangles = surface.triangles[detailPart][kind][boxSide];
            if (triangles.mainIndices.empty() && triangles.decorationIndices.empty()) continue;
            TriangleGroup groupTemplate{.surfaceKind = kind, .triangles = {}};
            groupTemplate.detailHeight = detailPart == NoDetail ? 0 : surface.maxDetailHeight;
            groupTemplate.isDetailFront = detailPart == DetailFront;
            AddTrianglesOfBoxSide(object, isLowLod, boxSide, groupTemplate, triangles);
        }
}

// Adds triangles to the object's groups, which are culled one by one. All of the triangles are parallel to
// one side of the object's box, or, with kNoBoxSide, to none of them. `groupTemplate` is what their groups
// have in common.
void StaticGeometry::AddTrianglesOfBoxSide(StaticObject& object, bool isLowLod, std::size_t boxSide,
                                           TriangleGroup groupTemplate, Triangles& triangles) {
    if (boxSide != kNoBoxSide) {
        const glm::vec3 normal = NormalOf(boxSide, object.pose.rotation);
        SetCullingPlane(groupTemplate, normal, triangles);  // saves drawing triangles that face away
        // The triangles of the ground lie side by side at the same height, so their order doesn't matter.
        const bool canHideEachOther = !IsGround(groupTemplate.surfaceKind);
        if (canHideEachOther) {  // the graphics card skips pixels that are hidden by earlier ones
            SortOutermostFirst(normal, triangles.mainIndices);
            SortOutermostFirst(normal, triangles.decorationIndices);
        }
    }
    DivideIntoGroups(object, isLowLod, groupTemplate, triangles);
}

// Builds an object's surface from its mesh. Each triangle is divided where its light changes unevenly, and
// gets vertices with baked light. The triangles are sorted by their CullingKey, because those with the same
// key are culled together.
StaticGeometry::Surface StaticGeometry::BuildSurface(const StaticObject& object, bool isLowLod) {
    const auto& indices = isLowLod ? object.mesh->lowDetailIndices : object.mesh->indices;
    const glm::vec3& scale = object.pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    Subdivider subdivider(object, lighting_, mainRegion_, isLowLod);
    Surface surface;
    for (const MeshFace& face : ListVisibleFaces(object, subdivider.points, isLowLod)) {
        const SurfaceKind surfaceKind = face.cullingKey.surfaceKind;
        const auto dividedTriangles = SubdivideFace(subdivider, indices, face, isMirrored);
        // Decorations have a list of their own, because the lowest level of detail leaves them out.
        Triangles& triangles = surface.TrianglesOf(face.cullingKey);
        std::vector<std::uint32_t>& vertexIndices =
            face.isDecoration ? triangles.decorationIndices : triangles.mainIndices;
        BakeTriangles(object, surfaceKind, dividedTriangles, subdivider.points, vertexIndices);
        // Details that look too low from afar aren't drawn. The front of a rib doesn't show how high the rib
        // is, so it later gets the greatest height, and isn't left out too early.
        surface.maxDetailHeight = std::max(surface.maxDetailHeight, face.cullingKey.detailHeight);
        // Shaders take the colours of the ground from one of its vertices, no matter which.
        if (surfaceKind == Ground) surface.groundColourVertexIndex = vertexIndices.back();
    }
    return surface;
}

// Divides a face of a mesh into triangles that are so small that the baked light can be interpolated between
// their vertices. Rectangles are first divided near their edges, where ambient occlusion changes most.
std::vector<std::array<std::uint32_t, 3>> StaticGeometry::SubdivideFace(
    Subdivider& subdivider, const std::vector<std::uint32_t>& indices, const MeshFace& face,
    bool isMirrored) {
    const std::size_t first = face.firstIndex;
    const Subdivider::Triangle triangle{indices[first], indices[first + 1], indices[first + 2]};
    std::vector<Subdivider::Triangle> parts{triangle};
    if (face.isRectangle) {
        const std::uint32_t fourthCorner = indices[first + 5];  // the last one of the second triangle
        parts = subdivider.SubdivideNearEdges({triangle[0], triangle[1], triangle[2], fourthCorner});
    }
    if (isMirrored)  // otherwise the triangles would face backwards
        for (auto& [corner0, corner1, corner2] : parts) std::swap(corner1, corner2);
    const bool hasLightMap = IsGround(face.cullingKey.surfaceKind);
    if (hasLightMap) return parts;  // the light isn't stored in vertices, so no more of them are needed
    return subdivider.Subdivide(parts);
}

// Whether the triangle at `firstIndex` and the next one are halves of a rectangle that is divided as a whole.
// Strips along the rectangle's edges are then separated from the rest, because ambient occlusion darkens
// them. Without ambient occlusion, and on the ground, which has a light map, single triangles are enough.
bool StaticGeometry::IsDividedAsRectangle(const std::vector<std::uint32_t>& indices, std::size_t firstIndex,
                                          SurfaceKind kind) const {
    const bool hasDarkEdges = !IsGround(kind) && lighting_.ambientOcclusion;
    return hasDarkEdges && IsRectangle(indices, firstIndex);
}

// Lists the faces of an object's mesh, except for those on the ground that face down, because nobody sees
// them. A face is a triangle, or two triangles that form a rectangle and are subdivided together for the
// baked light. `points` are the mesh's vertices in the world.
std::vector<StaticGeometry::MeshFace> StaticGeometry::ListVisibleFaces(
    const StaticObject& object, const std::vector<SurfacePoint>& points, bool isLowLod) const {
    const Mesh& mesh = *object.mesh;
    const auto& indices = isLowLod ? mesh.lowDetailIndices : mesh.indices;
    // In the mesh, the triangles of decorations, such as ribs and handles, come last.
    const std::size_t firstDecorationIndex =
        isLowLod ? mesh.lowDetailBodyIndexCount : indices.size() - mesh.decorationIndexCount;
    std::vector<MeshFace> faces;
    std::size_t firstIndex = 0;
    while (firstIndex < indices.size()) {
        const std::optional<MeshFace> face =
            FindVisibleFace(points, indices, firstIndex, firstDecorationIndex, object.pose.rotation);
        if (face) faces.push_back(*face);
        const std::size_t triangleCount = face && face->isRectangle ? 2 : 1;
        firstIndex += triangleCount * 3;
    }
    return faces;
}

// Returns the face that starts with the triangle at `firstIndex`: this triangle alone, or a rectangle
// together with the next one. Returns null if the triangle lies on the ground and faces down, so that nobody
// sees it. `firstDecorationIndex` is where the triangles of decorations start in `indices`.
std::optional<StaticGeometry::MeshFace> StaticGeometry::FindVisibleFace(
    const std::vector<SurfacePoint>& points, const std::vector<std::uint32_t>& indices,
    std::size_t firstIndex, std::size_t firstDecorationIndex, const glm::quat& objectRotation) const {
    const bool isDecoration = firstIndex >= firstDecorationIndex;
    const Colour& mainColour = points[indices[0]].colour;  // the main surface comes first in the mesh
    // The key of one triangle is enough for a rectangle, because both of its triangles begin with the same
    // vertex, and so have the same normal.
    const auto cullingKey =
        FindCullingKey(points, {indices[firstIndex], indices[firstIndex + 1], indices[firstIndex + 2]},
                       objectRotation, isDecoration, mainColour);
    if (!cullingKey) return std::nullopt;
    const bool isNextDecoration = firstIndex + 3 >= firstDecorationIndex;
    // The last triangle of the main surface and the first one of a decoration never form a rectangle.
    const bool areOnSameSurface = isDecoration == isNextDecoration;
    const bool isRectangle =
        areOnSameSurface && IsDividedAsRectangle(indices, firstIndex, cullingKey->surfaceKind);
    return MeshFace{.firstIndex = firstIndex,
                    .isRectangle = isRectangle,
                    .isDecoration = isDecoration,
                    .cullingKey = *cullingKey};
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

// Returns the key that a triangle shares with all triangles that are culled together with it, because they
// face the same way, or because they are ribs on a wall that are too small to be seen from afar. Returns null
// for triangles on the ground that face down, because nobody sees them. `mainColour` is the colour of the
// surface on which decorations, such as ribs, lie.
std::optional<StaticGeometry::CullingKey> StaticGeometry::FindCullingKey(
    const std::vector<SurfacePoint>& points, const std::array<std::uint32_t, 3>& triangle,
    const glm::quat& objectRotation, bool isDecoration, const Colour& mainColour) const {
    const SurfacePoint& first = points[triangle[0]];
    const glm::vec3 &a = first.position, &b = points[triangle[1]].position, &c = points[triangle[2]].position;
    // The length of two sides is enough to tell the huge triangles of the sea from all others.
    const float lengthOfTwoSides = glm::distance(a, b) + glm::distance(a, c);
    const auto kind = FindSurfaceKind(first, lengthOfTwoSides);
    if (!kind) return std::nullopt;
    CullingKey key{.surfaceKind = *kind, .boxSide = BoxSideOf(first.normal, objectRotation)};
    const bool canBeDetail = isDecoration && !IsGround(*kind);  // only decorations stand out from a surface
    const bool hasMainColour = first.colour == mainColour;      // fronts in other colours are always drawn
    if (canBeDetail) SetDetailPartAndHeight(TriangleWidth(a, b, c), hasMainColour, key);
    return key;
}

// Decides whether a triangle of a decoration, such as a rib on a wall, belongs to a detail: to one of its
// narrow sides or to its front. Details aren't drawn from afar. One would notice if a front in another colour
// than the wall disappeared, so such a front doesn't count as a part of a detail, and is always drawn.
void StaticGeometry::SetDetailPartAndHeight(float width, bool hasMainColour, CullingKey& key) {
    constexpr float kMaxDetailHeight = 0.25f;  // metres
    if (width < kMaxDetailHeight) {
        key.detailPart = DetailSide;
        key.detailHeight = width;  // the narrow side of a rib is as wide as the rib is high
    } else if (key.boxSide != kNoBoxSide && hasMainColour) {
        key.detailPart = DetailFront;
    }
}

// Decides which kind of surface a triangle belongs to: the ground, a line painted on it, or another surface
// that faces the sun or is shaded. Returns null for surfaces that face down onto the ground, because nobody
// can see them. `lengthOfTwoSides` of the triangle is in metres.
std::optional<StaticGeometry::SurfaceKind> StaticGeometry::FindSurfaceKind(const SurfacePoint& vertex,
                                                                           float lengthOfTwoSides) const {
    const float heightAboveGround = vertex.position.y - groundHeight_.value_or(0);
    const bool isOnOrBelowGround = groundHeight_ && heightAboveGround < kGroundTolerance;
    const bool facesDown = vertex.normal.y < -0.99f, facesUp = vertex.normal.y > 0.99f;
    if (isOnOrBelowGround && facesDown) return std::nullopt;
    if (isOnOrBelowGround && facesUp && IsGroundOrSea(heightAboveGround, lengthOfTwoSides))
        return vertex.IsOnPaintedLine() ? GroundLines : Ground;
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

// Sets the plane by which StaticBatch culls a group whose triangles all have the same normal. The innermost
// triangle lies in this plane, so a camera behind the plane sees none of the triangles.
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

// Divides triangles into groups that can be culled one by one, and adds these to the object. Each group is a
// copy of `groupTemplate` with its own triangles. Details, such as ribs on a wall, are the triangles that
// stand out from their surface by `detailHeight`.
void StaticGeometry::DivideIntoGroups(StaticObject& object, bool isLowLod, const TriangleGroup& groupTemplate,
                                      const Triangles& triangles) {
    // Smaller objects cover only few cells of the grid, so they are culled as a whole.
    constexpr float kMinDividedSize = 1.5f * kLargeObjectCellSize;
    const bool isDetail = groupTemplate.detailHeight > 0;  // culled by its size on the screen
    const bool isCulledByCell =
        !isDetail && std::max(object.box.Size().x, object.box.Size().z) > kMinDividedSize;
    for (const auto& [key, groupTriangles] : GroupForCulling(triangles, isDetail, isCulledByCell)) {
        TriangleGroup group = groupTemplate;
        group.triangles = StoreTriangles(groupTriangles);
        if (isDetail) SetDetailCulling(group);
        if (isCulledByCell) {  // other objects are culled by the box of the whole object
            // The vertices of painted lines lie on the centre of the line, and the line is wider.
            const Aabb box = BoundsOf(group.triangles);
            group.box = {box.min - kMaxLineHalfWidth, box.max + kMaxLineHalfWidth};
        }
        AddToLods(object, isLowLod, group, groupTriangles);
    }
}

// Divides triangles into groups that are culled together. Small objects are a single group. Large objects,
// and details such as ribs on a wall, have a group for each cell of a grid over the world, because a camera
// may see only some of these cells.
std::map<StaticGeometry::GroupKey, StaticGeometry::Triangles> StaticGeometry::GroupForCulling(
    const Triangles& triangles, bool isDetail, bool isCulledByCell) const {
    if (isDetail)  // small cells and separate normals, so that each side of a rib has a group of its own
        return GroupByCell(triangles, kDetailCellSize, /*splitsByNormal=*/true);
    if (isCulledByCell)  // a camera sees only few cells of a large object
        return GroupByCell(triangles, kLargeObjectCellSize, /*splitsByNormal=*/false);
    std::map<GroupKey, Triangles> singleGroup;
    singleGroup[GroupKey()] = triangles;
    return singleGroup;
}

// Puts triangles into groups by the cell of a grid in which their first vertex lies. The cells are columns
// without a limit in height, because worlds are much wider than high. With `splitsByNormal`, the triangles of
// a group also have the same normal, from which StaticBatch::ApparentHeight() calculates how large a detail
// looks.
std::map<StaticGeometry::GroupKey, StaticGeometry::Triangles> StaticGeometry::GroupByCell(
    const Triangles& triangles, float cellSize, bool splitsByNormal) const {
    const auto keyOf = [&](std::uint32_t firstVertex) -> GroupKey {
        const Vertex& vertex = vertices_[firstVertex];
        const glm::ivec3 cell(glm::floor(vertex.position / cellSize));
        const std::uint32_t packedNormal = vertex.normalAndLineWidth;  // details have no line width
        return {cell.x, cell.z, splitsByNormal ? packedNormal : 0};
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

// Adds a group to the object's full or low level of detail. The lowest level is like the low one without
// decorations, which StoreTriangles() has stored first. `triangles` are those of the group, and tell how many
// belong to decorations.
void StaticGeometry::AddToLods(StaticObject& object, bool isLowLod, TriangleGroup group,
                               const Triangles& triangles) {
    auto& [fullDetail, lowDetail, lowestDetail] = object.groupsByLod;
    (isLowLod ? lowDetail : fullDetail).push_back(group);
    if (!isLowLod || triangles.mainIndices.empty()) return;  // nothing to add to the lowest level
    const auto decorationIndices = static_cast<std::uint32_t>(triangles.decorationIndices.size());
    group.triangles.first += decorationIndices;
    group.triangles.count -= decorationIndices;
    lowestDetail.push_back(group);
}

Aabb StaticGeometry::BoundsOf(const Range& triangles) const {
    const glm::vec3& firstPosition = vertices_[indices_[triangles.first]].position;
    Aabb box{firstPosition, firstPosition};
    for (std::uint32_t i = 0; i < triangles.count; ++i)
        box.Include(vertices_[indices_[triangles.first + i]].position);
    return box;
}

// Sets how a detail, such as a rib on a wall, is culled: it isn't drawn if it would look too small, see
// StaticBatch::ApparentHeight(). The height of a rib above the wall is the width of its narrow sides. The
// triangles of a rib's front don't show this height, so for a front, `group.detailHeight` stays at the height
// of the object's highest detail.
void StaticGeometry::SetDetailCulling(TriangleGroup& group) const {
    group.detailCentre = BoundsOf(group.triangles).Centre();
    group.normal = UnpackNormal(vertices_[indices_[group.triangles.first]].normalAndLineWidth);
    constexpr float kNoLimit = -1e30f;
    group.minEyeDistance = kNoLimit;  // details are only culled by their apparent height
    if (!group.isDetailFront) group.detailHeight = WidestTriangle(group.triangles);
}

// Returns the width of the widest triangle, in metres.
float StaticGeometry::WidestTriangle(const Range& triangles) const {
    float widest = 0;
    for (std::uint32_t i = 0; i < triangles.count; i += 3) {
        const std::uint32_t* const triangle = &indices_[triangles.first + i];
        const float width = TriangleWidth(vertices_[triangle[0]].position, vertices_[triangle[1]].position,
                                          vertices_[triangle[2]].position);
        widest = std::max(widest, width);
    }
    return widest;
}

}  // namespace engine
