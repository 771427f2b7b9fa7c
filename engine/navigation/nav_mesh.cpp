#include "engine/navigation/nav_mesh.h"

#include <recastnavigation/DetourAlloc.h>
#include <recastnavigation/DetourCommon.h>
#include <recastnavigation/DetourNavMesh.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/DetourNavMeshQuery.h>
#include <recastnavigation/Recast.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <future>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <glm/vec2.hpp>
#include <span>

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

namespace {

// The mesh is built from square tiles, which consist of cells. When obstacles or links change, only their
// tiles are built again.
constexpr int kCellsPerTileSide = 64;
// Tiles overlap their neighbours by an agent's radius and this many cells, so that their edges match.
constexpr int kExtraBorderCells = 3;
constexpr int kMaxTilesPerSide = 32;   // a larger map gets larger cells
constexpr int kMaxHeightCells = 8000;  // a little below Recast's limit; a higher map gets higher cells
constexpr float kMinCellHeight = 0.05f;
constexpr std::size_t kBuildThreadCount = 4;
constexpr int kMaxPolygonVertices = 6;
constexpr int kMaxPathPolygons = 2048;
constexpr int kMaxSearchNodes = 4096;  // the most nodes that a path search visits

const dtQueryFilter kAnyAreaFilter;

// Frees an object of Recast or Detour with the library's function for objects of this type.
template <class T, void (*free)(T*)>
struct RecastDeleter {
    void operator()(T* object) const { free(object); }
};
template <class T, void (*free)(T*)>
using RecastPointer = std::unique_ptr<T, RecastDeleter<T, free>>;
using HeightfieldPointer = RecastPointer<rcHeightfield, rcFreeHeightField>;
using CompactHeightfieldPointer = RecastPointer<rcCompactHeightfield, rcFreeCompactHeightfield>;
using ContoursPointer = RecastPointer<rcContourSet, rcFreeContourSet>;
using PolygonsPointer = RecastPointer<rcPolyMesh, rcFreePolyMesh>;
using PolygonHeightsPointer = RecastPointer<rcPolyMeshDetail, rcFreePolyMeshDetail>;

void ThrowUnless(bool isSuccessful) {
    if (!isSuccessful) throw std::runtime_error("not enough memory for a navigation mesh");
}

bool IsFinite(const glm::vec3& v) { return std::isfinite(v.x + v.y + v.z); }

bool Intersects(const Aabb& a, const Aabb& b) {
    return glm::all(glm::lessThanEqual(a.min, b.max)) && glm::all(glm::lessThanEqual(b.min, a.max));
}

// Whether the point is inside, above or below the box. Of two adjacent boxes, only one contains a point on
// their border.
bool ContainsHorizontally(const Aabb& box, const glm::vec3& point) {
    return point.x >= box.min.x && point.x < box.max.x && point.z >= box.min.z && point.z < box.max.z;
}

Aabb BoundsOfTriangle(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) {
    Aabb bounds{a, a};
    bounds.Include(b);
    bounds.Include(c);
    return bounds;
}

// Throws if these triangles would crash Recast or make it run for ever.
void ThrowIfTrianglesInvalid(const std::vector<glm::vec3>& vertices,
                             const std::vector<std::uint32_t>& vertexIndices) {
    constexpr float kMaxVertexDistance = 1e6f;  // in metres; no real map comes near it
    const auto isValidVertex = [](const glm::vec3& vertex) {
        return glm::length(vertex) < kMaxVertexDistance;  // false for NaN, too
    };
    const auto isValidIndex = [&](std::uint32_t index) { return index < vertices.size(); };
    const bool hasValidTriangles = !vertexIndices.empty() && vertexIndices.size() % 3 == 0 &&
                                   std::ranges::all_of(vertexIndices, isValidIndex);
    if (!hasValidTriangles || !std::ranges::all_of(vertices, isValidVertex))
        throw std::runtime_error("invalid triangles for a navigation mesh");
}

// Throws if these settings would crash Recast or make it run for ever. NaN is invalid, too, because all
// comparisons with it are false.
void ThrowIfAgentInvalid(const NavMesh::AgentSettings& agent) {
    constexpr float kMinAgentSize = 0.01f, kMaxAgentSize = 1000;  // in metres; no real agent comes near them
    const auto isValidSize = [](float size) { return size > kMinAgentSize && size < kMaxAgentSize; };
    const bool isValidStep = agent.stepHeight >= 0 && agent.stepHeight < kMaxAgentSize;
    const bool isValidSlope = agent.slopeLimit >= 0 && agent.slopeLimit < 90;
    if (!isValidSize(agent.radius) || !isValidSize(agent.height) || !isValidStep || !isValidSlope)
        throw std::runtime_error("invalid agent settings for a navigation mesh");
}

}  // namespace

// ---- the mesh in Detour's format ----

struct NavMesh::DetourMesh {
    Aabb mapBounds;
    float cellSize = 0, cellHeight = 0;
    glm::ivec2 tileCount{0, 0};
    std::vector<Aabb> triangleBounds;  // the bounding box of each triangle of the map
    RecastPointer<dtNavMesh, dtFreeNavMesh> mesh{dtAllocNavMesh()};
    RecastPointer<dtNavMeshQuery, dtFreeNavMeshQuery> query{dtAllocNavMeshQuery()};
    std::future<void> build;  // builds the tiles in the background; invalid after the first WaitForBuild()
    std::atomic<bool> isBuildCancelled = false;

    struct Position {
        dtPolyRef polygon = 0;  // 0 if there is no ground
        glm::vec3 point{0, 0, 0};
    };
    // Returns the point of a polygon that is nearest to `point`.
    glm::vec3 ClosestPointOn(dtPolyRef polygon, const glm::vec3& point) const {
        glm::vec3 closest = point;
        query->closestPointOnPoly(polygon, &point.x, &closest.x, nullptr);
        return closest;
    }
    // Finds the point of the mesh that is nearest to `point`, at most `maxOffset` away on each axis.
    Position FindNearest(const glm::vec3& point, const glm::vec3& maxOffset) const {
        Position nearest;
        if (!IsFinite(point)) return nearest;
        query->findNearestPoly(&point.x, &maxOffset.x, &kAnyAreaFilter, &nearest.polygon, &nearest.point.x);
        return nearest;
    }

    Aabb TileBounds(int x, int y) const {
        const float size = kCellsPerTileSide * cellSize;
        return {{mapBounds.min.x + static_cast<float>(x) * size, mapBounds.min.y,
                 mapBounds.min.z + static_cast<float>(y) * size},
                {mapBounds.min.x + static_cast<float>(x + 1) * size, mapBounds.max.y,
                 mapBounds.min.z + static_cast<float>(y + 1) * size}};
    }

    std::span<const dtPolyRef> FindPolygonsTowards(const Position& start, const Position& goal,
                                                   NavAreas areas) const;
    NavPath FindCornersAndLinks(const glm::vec3& start, const glm::vec3& goal,
                                std::span<const dtPolyRef> polygons) const;
    std::optional<int> FindLinkIndexAtCorner(unsigned char cornerFlags, dtPolyRef cornerPolygon) const;
    glm::vec3 SlideTowards(const glm::vec3& goal, const Position& start) const;

    void Init(const std::vector<glm::vec3>& vertices, const std::vector<std::uint32_t>& vertexIndices,
              const AgentSettings& agent);
    void ComputeBounds(const std::vector<glm::vec3>& vertices,
                       const std::vector<std::uint32_t>& vertexIndices);
    void SetCellSize(const AgentSettings& agent);
    void AllocateTiles();
};

// Divides the map into tiles, which are still empty.
void NavMesh::DetourMesh::Init(const std::vector<glm::vec3>& vertices,
                               const std::vector<std::uint32_t>& vertexIndices, const AgentSettings& agent) {
    ComputeBounds(vertices, vertexIndices);
    SetCellSize(agent);
    AllocateTiles();
}

// Cells are half as wide as an agent's radius, or larger on a map that would need too many tiles.
void NavMesh::DetourMesh::SetCellSize(const AgentSettings& agent) {
    const glm::vec3 size = mapBounds.Size();
    // Each row has one more tile, for the rest of the map beside the full tiles.
    constexpr int kMaxFullTiles = kMaxTilesPerSide - 1;
    cellSize = std::max(agent.radius / 2, std::max(size.x, size.z) / (kCellsPerTileSide * kMaxFullTiles));
    // Tiles are higher than the map by the height of an agent that stands on the highest ground.
    cellHeight = std::max(kMinCellHeight, (size.y + agent.height) / kMaxHeightCells);
    tileCount = {static_cast<int>(size.x / (kCellsPerTileSide * cellSize)) + 1,
                 static_cast<int>(size.z / (kCellsPerTileSide * cellSize)) + 1};
}

// Makes room in Detour's mesh for all tiles.
void NavMesh::DetourMesh::AllocateTiles() {
    dtNavMeshParams params{};
    std::copy_n(&mapBounds.min.x, 3, params.orig);
    params.tileWidth = params.tileHeight = kCellsPerTileSide * cellSize;
    params.maxTiles = tileCount.x * tileCount.y;
    // Detour refers to a polygon by 22 bits: some for its tile's index, the others for its index in the tile.
    constexpr unsigned kReferenceBits = 22;
    const unsigned tileBits = dtIlog2(dtNextPow2(static_cast<unsigned>(params.maxTiles)));
    params.maxPolys = 1 << (kReferenceBits - tileBits);
    ThrowUnless(mesh && query && dtStatusSucceed(mesh->init(&params)) &&
                dtStatusSucceed(query->init(mesh.get(), kMaxSearchNodes)));
}

// Stores the bounding box of the whole map, and that of each triangle, so that each tile quickly finds its
// own triangles.
void NavMesh::DetourMesh::ComputeBounds(const std::vector<glm::vec3>& vertices,
                                        const std::vector<std::uint32_t>& vertexIndices) {
    for (std::size_t i = 0; i < vertexIndices.size(); i += 3)
        triangleBounds.push_back(BoundsOfTriangle(vertices[vertexIndices[i]], vertices[vertexIndices[i + 1]],
                                                  vertices[vertexIndices[i + 2]]));
    mapBounds = triangleBounds.front();  // a mesh has at least one triangle; see ThrowIfTrianglesInvalid()
    for (const Aabb& triangle : triangleBounds) {
        mapBounds.Include(triangle.min);
        mapBounds.Include(triangle.max);
    }
}

// ---- building ----

NavMesh::NavMesh() : detour_(std::make_unique<DetourMesh>()) {}
NavMesh::~NavMesh() {
    detour_->isBuildCancelled = true;
    if (detour_->build.valid()) detour_->build.wait();
}

std::shared_ptr<NavMesh> NavMesh::Build(std::vector<glm::vec3> vertices,
                                        std::vector<std::uint32_t> vertexIndices,
                                        const AgentSettings& agent) {
    auto mesh = Prepare(std::move(vertices), std::move(vertexIndices), agent);
    mesh->BuildAllTiles();
    return mesh;
}

// Returns a mesh without built tiles. Building them takes long, so NavMesh::Read() starts that on another
// thread.
std::shared_ptr<NavMesh> NavMesh::Prepare(std::vector<glm::vec3> vertices,
                                          std::vector<std::uint32_t> vertexIndices,
                                          const AgentSettings& agent) {
    ThrowIfTrianglesInvalid(vertices, vertexIndices);
    ThrowIfAgentInvalid(agent);
    const std::shared_ptr<NavMesh> mesh(new NavMesh);
    mesh->agent_ = agent;
    mesh->vertices_ = std::move(vertices);
    mesh->vertexIndices_ = std::move(vertexIndices);
    mesh->detour_->Init(mesh->vertices_, mesh->vertexIndices_, agent);
    return mesh;
}

bool NavMesh::IsBuilding() const {
    return detour_->build.valid() &&
           detour_->build.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

// Waits until the tiles are built. If that has failed, the first call throws the exception, and later calls
// return the incomplete mesh.
NavMesh::DetourMesh& NavMesh::WaitForBuild() const {
    if (detour_->build.valid()) detour_->build.get();
    return *detour_;
}

void NavMesh::BuildAllTiles() {
    std::vector<glm::ivec2> tiles;
    for (int y = 0; y < detour_->tileCount.y; ++y)
        for (int x = 0; x < detour_->tileCount.x; ++x) tiles.emplace_back(x, y);
    const bool hasGround = BuildTiles(tiles);
    if (!hasGround) throw std::runtime_error("the map has no walkable ground");
}

// Rebuilds all tiles that overlap one of the boxes. The map is divided into tiles so that after a change,
// such as a new obstacle, only a few of them have to be built again.
void NavMesh::RebuildTilesInside(const std::vector<Aabb>& boxes) {
    std::vector<glm::ivec2> tiles;
    for (int y = 0; y < detour_->tileCount.y; ++y)
        for (int x = 0; x < detour_->tileCount.x; ++x) {
            const Aabb tile = detour_->TileBounds(x, y);
            if (std::ranges::any_of(boxes, [&](const Aabb& box) { return Intersects(box, tile); }))
                tiles.emplace_back(x, y);
        }
    BuildTiles(tiles);
}

// Builds Detour's data for one tile from the map's triangles.
struct NavMesh::TileBuilder {
    const NavMesh& navMesh;
    const int tileX, tileY;
    rcContext context{false};
    rcConfig config{};
    Aabb boundsWithBorder{};  // the border overlaps the neighbouring tiles

    TileBuilder(const NavMesh& navMesh, int tileX, int tileY) : navMesh(navMesh), tileX(tileX), tileY(tileY) {
        InitRecastConfig();
        InitBounds();
    }

    TileData Build();

private:
    // The links that begin in the tile. Detour wants one array for each property, instead of one array of
    // links.
    struct TileLinks {
        std::vector<glm::vec3> endpoints;           // the start and the end of each link
        std::vector<unsigned short> linkAreaFlags;  // Link::area; only agents with this area use the link
        std::vector<unsigned> linkIndices;          // in NavMesh::links_
        std::vector<float> snapRadii;               // how far from a link's ends Detour looks for the ground
        std::vector<unsigned char> costAreaIds;     // what a path over the link costs
        std::vector<unsigned char> directions;      // whether agents can also cross the link backwards
    };

    void InitRecastConfig();
    void SetAgentLimits();
    void SetPrecision();
    void InitBounds();
    HeightfieldPointer BuildHeightfield();
    HeightfieldPointer CreateEmptyHeightfield();
    void FilterWalkableGround(rcHeightfield& heightfield);
    const glm::vec3& Vertex(std::size_t triangleIndex, std::size_t vertexInTriangle) const;
    bool IsTooSteep(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) const;
    void RasterizeTriangle(std::size_t triangleIndex, rcHeightfield& heightfield);
    CompactHeightfieldPointer FindWalkableRegions(rcHeightfield& heightfield);
    ContoursPointer TraceContours(rcCompactHeightfield& regions);
    PolygonsPointer BuildPolygons(rcContourSet& contours);
    PolygonHeightsPointer MeasureHeights(const rcPolyMesh& polygons, const rcCompactHeightfield& regions);
    void BlockObstacles(rcCompactHeightfield& cells);
    TileLinks FindLinks() const;
    static void SetPolygons(const rcPolyMesh& polygons, const rcPolyMeshDetail& detailMesh,
                            dtNavMeshCreateParams& params);
    static void SetLinks(const TileLinks& links, dtNavMeshCreateParams& params);
    TileData CreateDetourData(const rcPolyMesh& polygons, const rcPolyMeshDetail& detailMesh);
};

// Sets the parameters with which Recast builds this tile.
void NavMesh::TileBuilder::InitRecastConfig() {
    const float cellWidth = navMesh.detour_->cellSize, cellHeight = navMesh.detour_->cellHeight;
    config.cs = cellWidth;
    config.ch = cellHeight;
    SetAgentLimits();
    SetPrecision();
    // Each tile also sees the ground of its neighbours up to this border, so that the tiles' edges match.
    config.borderSize = config.walkableRadius + kExtraBorderCells;
    config.width = config.height = kCellsPerTileSide + 2 * config.borderSize;
}

// Tells Recast where an agent can walk. Recast wants the agent's size in cells.
void NavMesh::TileBuilder::SetAgentLimits() {
    const AgentSettings& agent = navMesh.agent_;
    const float cellWidth = config.cs, cellHeight = config.ch;
    constexpr float kRoundingError = 0.01f;        // cells; a step of exactly 4 cells mustn't become 3
    config.walkableSlopeAngle = agent.slopeLimit;  // degrees
    config.walkableHeight = static_cast<int>(std::ceil(agent.height / cellHeight));
    config.walkableClimb = static_cast<int>(agent.stepHeight / cellHeight + kRoundingError);
    config.walkableRadius = static_cast<int>(std::ceil(agent.radius / cellWidth));
}

// Sets how exactly the mesh follows the map. With smaller errors and distances, the mesh is more exact, but
// has more polygons, so that building it takes longer.
void NavMesh::TileBuilder::SetPrecision() {
    const float cellWidth = config.cs, cellHeight = config.ch;
    config.maxEdgeLen = kCellsPerTileSide / 2;  // cells; longer edges are divided
    config.maxSimplificationError = 1.3f;  // cells by which an edge may differ from the ground's exact border
    // Smaller isolated areas, like gaps between objects, are left out, because no path leads there.
    config.minRegionArea = 60;    // cells
    config.mergeRegionArea = 20;  // cells; smaller areas are merged with their neighbours
    config.maxVertsPerPoly = kMaxPolygonVertices;
    // The ground's height is measured at points that are this far apart.
    config.detailSampleDist = 6 * cellWidth;
    config.detailSampleMaxError = 2 * cellHeight;  // how far the mesh may be above or below the ground
}

// Sets the part of the map from which the tile is built: the tile itself, a border around it, and room for an
// agent above the highest ground.
void NavMesh::TileBuilder::InitBounds() {
    boundsWithBorder = navMesh.detour_->TileBounds(tileX, tileY);
    const float border = static_cast<float>(config.borderSize) * config.cs;
    boundsWithBorder.min -= glm::vec3(border, 0, border);
    boundsWithBorder.max += glm::vec3(border, navMesh.agent_.height, border);
    std::copy_n(&boundsWithBorder.min.x, 3, config.bmin);
    std::copy_n(&boundsWithBorder.max.x, 3, config.bmax);
}

// Builds the tile in the steps that Recast prescribes. Returns no data if the tile has no walkable ground.
NavMesh::TileData NavMesh::TileBuilder::Build() {
    const HeightfieldPointer heightfield = BuildHeightfield();
    const CompactHeightfieldPointer regions = FindWalkableRegions(*heightfield);
    const ContoursPointer contours = TraceContours(*regions);
    if (contours->nconts == 0) return {};
    const PolygonsPointer polygons = BuildPolygons(*contours);
    const PolygonHeightsPointer detailMesh = MeasureHeights(*polygons, *regions);
    if (polygons->npolys == 0) return {};
    // Detour only leads paths over polygons whose flags are among the agent's areas.
    std::fill_n(polygons->flags, polygons->npolys, kWalkArea);
    return CreateDetourData(*polygons, *detailMesh);
}

// Finds the outlines of the walkable regions.
ContoursPointer NavMesh::TileBuilder::TraceContours(rcCompactHeightfield& regions) {
    ContoursPointer contours(rcAllocContourSet());
    ThrowUnless(contours != nullptr);
    const bool isBuilt =
        rcBuildContours(&context, regions, config.maxSimplificationError, config.maxEdgeLen, *contours);
    ThrowUnless(isBuilt);
    return contours;
}

// Divides the areas inside the contours into convex polygons.
PolygonsPointer NavMesh::TileBuilder::BuildPolygons(rcContourSet& contours) {
    PolygonsPointer polygons(rcAllocPolyMesh());
    ThrowUnless(polygons != nullptr);
    const bool isBuilt = rcBuildPolyMesh(&context, contours, kMaxPolygonVertices, *polygons);
    ThrowUnless(isBuilt);
    return polygons;
}

// Measures the height of the ground inside the polygons, which are flat themselves.
PolygonHeightsPointer NavMesh::TileBuilder::MeasureHeights(const rcPolyMesh& polygons,
                                                           const rcCompactHeightfield& regions) {
    PolygonHeightsPointer detailMesh(rcAllocPolyMeshDetail());
    ThrowUnless(detailMesh != nullptr);
    const bool isBuilt = rcBuildPolyMeshDetail(&context, polygons, regions, config.detailSampleDist,
                                               config.detailSampleMaxError, *detailMesh);
    ThrowUnless(isBuilt);
    return detailMesh;
}

const glm::vec3& NavMesh::TileBuilder::Vertex(std::size_t triangleIndex, std::size_t vertexInTriangle) const {
    return navMesh.vertices_[navMesh.vertexIndices_[3 * triangleIndex + vertexInTriangle]];
}

// Whether a triangle is too steep for agents to walk on it.
bool NavMesh::TileBuilder::IsTooSteep(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) const {
    const glm::vec3 normal = glm::cross(b - a, c - a);
    const float minNormalY = glm::length(normal) * std::cos(glm::radians(navMesh.agent_.slopeLimit));
    return !(normal.y > minNormalY);
}

// Adds a triangle of the map to the heightfield, as walkable ground unless it's too steep for agents.
void NavMesh::TileBuilder::RasterizeTriangle(std::size_t triangleIndex, rcHeightfield& heightfield) {
    const glm::vec3& a = Vertex(triangleIndex, 0);
    const glm::vec3& b = Vertex(triangleIndex, 1);
    const glm::vec3& c = Vertex(triangleIndex, 2);
    const unsigned char area = IsTooSteep(a, b, c) ? RC_NULL_AREA : RC_WALKABLE_AREA;
    // If two surfaces are at most `walkableClimb` apart, the walkable one counts.
    const bool isAdded =
        rcRasterizeTriangle(&context, &a.x, &b.x, &c.x, area, heightfield, config.walkableClimb);
    ThrowUnless(isAdded);
}

// Turns the triangles of the tile and its border into columns of solid cells, and marks the columns' tops as
// walkable or not. The border is needed so that the edges of neighbouring tiles match.
HeightfieldPointer NavMesh::TileBuilder::BuildHeightfield() {
    HeightfieldPointer heightfield = CreateEmptyHeightfield();
    const std::vector<Aabb>& triangleBounds = navMesh.detour_->triangleBounds;
    for (std::size_t i = 0; i < triangleBounds.size(); ++i)
        if (Intersects(triangleBounds[i], boundsWithBorder)) RasterizeTriangle(i, *heightfield);
    FilterWalkableGround(*heightfield);
    return heightfield;
}

HeightfieldPointer NavMesh::TileBuilder::CreateEmptyHeightfield() {
    HeightfieldPointer heightfield(rcAllocHeightfield());
    ThrowUnless(heightfield != nullptr);
    const bool isCreated = rcCreateHeightfield(&context, *heightfield, config.width, config.height,
                                               config.bmin, config.bmax, config.cs, config.ch);
    ThrowUnless(isCreated);
    return heightfield;
}

// Makes low steps walkable, but not ledges and the ground under low ceilings.
void NavMesh::TileBuilder::FilterWalkableGround(rcHeightfield& heightfield) {
    // The filter for steps comes first, because it could undo the one for ledges.
    rcFilterLowHangingWalkableObstacles(&context, config.walkableClimb, heightfield);
    rcFilterLedgeSpans(&context, config.walkableHeight, config.walkableClimb, heightfield);
    rcFilterWalkableLowHeightSpans(&context, config.walkableHeight, heightfield);
}

// Finds the cells where an agent can stand, away from walls and outside of obstacles, and
// groups them into regions.
CompactHeightfieldPointer NavMesh::TileBuilder::FindWalkableRegions(rcHeightfield& heightfield) {
    CompactHeightfieldPointer cells(rcAllocCompactHeightfield());
    ThrowUnless(cells && rcBuildCompactHeightfield(&context, config.walkableHeight, config.walkableClimb,
                                                   heightfield, *cells));
    BlockObstacles(*cells);
    ThrowUnless(
        rcErodeWalkableArea(&context, config.walkableRadius, *cells) &&
        rcBuildDistanceField(&context, *cells) &&
        rcBuildRegions(&context, *cells, config.borderSize, config.minRegionArea, config.mergeRegionArea));
    return cells;
}

// Marks the cells inside of obstacles as not walkable. An obstacle that floats a little above the ground
// blocks that ground, too, because no agent fits between them.
void NavMesh::TileBuilder::BlockObstacles(rcCompactHeightfield& cells) {
    const float depthBelow = navMesh.agent_.stepHeight + 2 * config.ch;
    for (const Aabb& obstacle : navMesh.obstacles_) {
        const glm::vec3 blockedMin = obstacle.min - glm::vec3(0, depthBelow, 0);
        if (Intersects({blockedMin, obstacle.max}, boundsWithBorder))
            rcMarkBoxArea(&context, &blockedMin.x, &obstacle.max.x, RC_NULL_AREA, cells);
    }
}

// Finds the links that begin in this tile, because Detour stores each link in the tile of its start. All
// links can be crossed in both directions. The result has one array for each property, as Detour wants it.
NavMesh::TileBuilder::TileLinks NavMesh::TileBuilder::FindLinks() const {
    TileLinks found;
    const Aabb tileBounds = navMesh.detour_->TileBounds(tileX, tileY);
    for (std::size_t i = 0; i < navMesh.links_.size(); ++i) {
        const Link& link = navMesh.links_[i];
        if (!ContainsHorizontally(tileBounds, link.from)) continue;
        found.endpoints.insert(found.endpoints.end(), {link.from, link.to});
        found.linkAreaFlags.push_back(link.area);
        found.linkIndices.push_back(static_cast<unsigned>(i));
    }

    // All links have these properties in common.
    const std::size_t count = found.linkIndices.size();
    found.snapRadii.assign(count, navMesh.SnapRadius());
    found.directions.assign(count, DT_OFFMESH_CON_BIDIR);
    found.costAreaIds.assign(count, RC_WALKABLE_AREA);
    return found;
}

// Passes the links on to Detour, which calls them off-mesh connections. `params` then refers to the arrays in
// `links`. Detour compares a link's flags with the areas that an agent may use, so they hold the link's area.
void NavMesh::TileBuilder::SetLinks(const TileLinks& links, dtNavMeshCreateParams& params) {
    params.offMeshConCount = static_cast<int>(links.linkIndices.size());
    if (!links.endpoints.empty()) params.offMeshConVerts = &links.endpoints[0].x;
    params.offMeshConRad = links.snapRadii.data();
    params.offMeshConFlags = links.linkAreaFlags.data();
    params.offMeshConAreas = links.costAreaIds.data();
    params.offMeshConDir = links.directions.data();
    params.offMeshConUserID = links.linkIndices.data();
}

// Passes the tile's polygons on to Detour, and the finer triangles of `detailMesh`, which follow the ground's
// height more exactly. `params` then refers to their arrays.
void NavMesh::TileBuilder::SetPolygons(const rcPolyMesh& polygons, const rcPolyMeshDetail& detailMesh,
                                       dtNavMeshCreateParams& params) {
    params.verts = polygons.verts;
    params.vertCount = polygons.nverts;
    params.polys = polygons.polys;
    params.polyFlags = polygons.flags;
    params.polyAreas = polygons.areas;
    params.polyCount = polygons.npolys;
    params.nvp = polygons.nvp;  // the most vertices that a polygon can have
    params.detailMeshes = detailMesh.meshes;
    params.detailVerts = detailMesh.verts;
    params.detailVertsCount = detailMesh.nverts;
    params.detailTris = detailMesh.tris;
    params.detailTriCount = detailMesh.ntris;
    std::copy_n(polygons.bmin, 3, params.bmin);
    std::copy_n(polygons.bmax, 3, params.bmax);
}

// Packs the tile's polygons and its links, which are places to jump or climb, into the format that Detour
// loads.
NavMesh::TileData NavMesh::TileBuilder::CreateDetourData(const rcPolyMesh& polygons,
                                                         const rcPolyMeshDetail& detailMesh) {
    dtNavMeshCreateParams params{};
    params.tileX = tileX;
    params.tileY = tileY;
    params.cs = config.cs;  // width of a cell
    params.ch = config.ch;  // height of a cell
    params.walkableHeight = navMesh.agent_.height;
    params.walkableRadius = navMesh.agent_.radius;
    params.walkableClimb = navMesh.agent_.stepHeight;
    params.buildBvTree = true;  // finds the polygons near a point faster
    SetPolygons(polygons, detailMesh, params);
    const TileLinks links = FindLinks();  // must exist until dtCreateNavMeshData() has read it
    SetLinks(links, params);

    unsigned char* data = nullptr;
    int size = 0;
    const bool isCreated = dtCreateNavMeshData(&params, &data, &size);
    if (!isCreated) return {};  // the tile has too many vertices for Detour, and counts as one without ground
    return {{data, &dtFree}, size};
}

// Builds the tiles and adds them to the mesh. Returns whether any of them has walkable ground.
bool NavMesh::BuildTiles(const std::vector<glm::ivec2>& tilePositions) {
    std::vector<TileData> builtTiles = BuildTilesInParallel(tilePositions);
    bool hasGround = false;
    // The order is fixed, so that the same map always gives the same mesh.
    for (std::size_t i = 0; i < tilePositions.size(); ++i)
        hasGround |= ReplaceTile(tilePositions[i].x, tilePositions[i].y, std::move(builtTiles[i]));
    return hasGround;
}

// Builds the tiles on several threads. If the mesh's destructor cancels that, some of the results are empty.
std::vector<NavMesh::TileData> NavMesh::BuildTilesInParallel(const std::vector<glm::ivec2>& tilePositions) {
    std::vector<TileData> builtTiles(tilePositions.size());
    std::atomic<std::size_t> nextTileIndex = 0;
    const auto buildNextTiles = [&] {
        while (!detour_->isBuildCancelled) {
            const std::size_t i = nextTileIndex++;
            if (i >= tilePositions.size()) return;
            builtTiles[i] = TileBuilder(*this, tilePositions[i].x, tilePositions[i].y).Build();
        }
    };
    std::vector<std::future<void>> threads;
    // The calling thread builds tiles, too, so one thread less is started.
    for (std::size_t i = 1; i < std::min(kBuildThreadCount, tilePositions.size()); ++i)
        threads.push_back(std::async(std::launch::async, buildNextTiles));
    buildNextTiles();
    for (auto& thread : threads) thread.get();
    return builtTiles;
}

// Replaces a tile of the mesh, and returns whether the new one has walkable ground.
bool NavMesh::ReplaceTile(int x, int y, TileData data) {
    dtNavMesh& mesh = *detour_->mesh;
    mesh.removeTile(mesh.getTileRefAt(x, y, 0), nullptr, nullptr);
    if (!data.bytes) return false;
    if (dtStatusFailed(mesh.addTile(data.bytes.get(), data.size, DT_TILE_FREE_DATA, 0, nullptr)))
        return false;
    data.bytes.release();  // the mesh frees the bytes from now on
    return true;
}

namespace {

// Returns the boxes that only one of the two lists contains: first those of `a`, then those of `b`.
std::vector<Aabb> FindChangedBoxes(const std::vector<Aabb>& a, const std::vector<Aabb>& b) {
    std::vector<Aabb> changed;
    const auto addMissing = [&](const std::vector<Aabb>& boxes, const std::vector<Aabb>& others) {
        for (const Aabb& box : boxes)
            if (std::find(others.begin(), others.end(), box) == others.end()) changed.push_back(box);
    };
    addMissing(a, b);
    addMissing(b, a);
    return changed;
}

}  // namespace

// Returns the area in which an obstacle changes the mesh. It's larger than the obstacle.
Aabb NavMesh::AreaAffectedBy(const Aabb& obstacle) const {
    // Tiles overlap their neighbours by a border: an agent's radius, rounded up to whole cells, and the extra
    // cells. So an obstacle also changes the tiles beside its own.
    const float horizontalMargin = agent_.radius + (kExtraBorderCells + 1) * detour_->cellSize;
    // BlockObstacles() also blocks the ground a step below an obstacle, and considers obstacles up to an
    // agent's height above the map.
    const float verticalMargin = agent_.stepHeight + agent_.height;
    const glm::vec3 margin{horizontalMargin, verticalMargin, horizontalMargin};
    return {obstacle.min - margin, obstacle.max + margin};
}

// Cuts these obstacles out of the mesh, instead of the previous ones. Rebuilds only the tiles around
// obstacles that were added or removed, because building a tile is slow.
void NavMesh::SetObstacles(const std::vector<Aabb>& obstacles) {
    if (obstacles == obstacles_) return;
    WaitForBuild();  // because the threads that build the mesh read obstacles_
    std::vector<Aabb> changedAreas;
    for (const Aabb& obstacle : FindChangedBoxes(obstacles_, obstacles))
        changedAreas.push_back(AreaAffectedBy(obstacle));
    obstacles_ = obstacles;
    RebuildTilesInside(changedAreas);
    ++revision_;  // makes agents look for new paths
}

// Rebuilds the tiles above or below these points. Tiles lie side by side, and each is as high as the whole
// map, so the height of a point doesn't matter.
void NavMesh::RebuildTilesAt(const std::vector<glm::vec3>& points) {
    const Aabb& map = detour_->mapBounds;
    std::vector<Aabb> verticalLines;
    for (const glm::vec3& point : points)
        verticalLines.push_back({{point.x, map.min.y, point.z}, {point.x, map.max.y, point.z}});
    RebuildTilesInside(verticalLines);
}

// Replaces the links of the mesh. Rebuilds the tiles in which an old or a new link begins, because Detour
// stores each link in the tile of its start.
void NavMesh::SetLinks(const std::vector<Link>& links) {
    if (links == links_) return;
    WaitForBuild();  // because the threads that build the mesh read links_
    std::vector<glm::vec3> starts;
    for (const Link& link : links_) starts.push_back(link.from);
    for (const Link& link : links) starts.push_back(link.from);
    links_ = links;
    RebuildTilesAt(starts);
    ++revision_;  // makes agents look for new paths
}

// ---- paths ----

float NavPath::Length() const {
    float length = 0;
    for (std::size_t i = 1; i < corners.size(); ++i) length += glm::distance(corners[i - 1], corners[i]);
    return length;
}

// Finds the polygons that a short path crosses. It may not be the shortest, because Detour only estimates the
// lengths when it chooses the polygons. If the goal can't be reached, the last polygon is the reachable one
// nearest to the goal. The result is valid until the next call.
std::span<const dtPolyRef> NavMesh::DetourMesh::FindPolygonsTowards(const Position& start,
                                                                    const Position& goal,
                                                                    NavAreas areas) const {
    static dtPolyRef polygons[kMaxPathPolygons];  // static, because the result refers to this array
    int count = 0;
    dtQueryFilter filter;
    filter.setIncludeFlags(areas);
    query->findPath(start.polygon, goal.polygon, &start.point.x, &goal.point.x, &filter, polygons, &count,
                    kMaxPathPolygons);
    return {polygons, static_cast<std::size_t>(count)};
}

// Returns the index of the link that begins at a corner of a path, or null if none does.
std::optional<int> NavMesh::DetourMesh::FindLinkIndexAtCorner(unsigned char cornerFlags,
                                                              dtPolyRef cornerPolygon) const {
    const bool isLinkStart = (cornerFlags & DT_STRAIGHTPATH_OFFMESH_CONNECTION) != 0;
    if (!isLinkStart) return std::nullopt;
    const dtOffMeshConnection* link = mesh->getOffMeshConnectionByRef(cornerPolygon);
    if (!link) return std::nullopt;
    return static_cast<int>(link->userId);  // CreateDetourData() has set this id to the link's index
}

// Finds the shortest path through the given polygons: its corners, where agents change their direction, and
// the links that begin at some of them, where agents jump or climb instead of walking.
NavPath NavMesh::DetourMesh::FindCornersAndLinks(const glm::vec3& start, const glm::vec3& goal,
                                                 std::span<const dtPolyRef> polygons) const {
    constexpr int kMaxCorners = kMaxPathPolygons;  // a path with more corners is cut off
    glm::vec3 corners[kMaxCorners];
    dtPolyRef cornerPolygons[kMaxCorners];
    unsigned char cornerFlags[kMaxCorners];
    int cornerCount = 0;
    query->findStraightPath(&start.x, &goal.x, polygons.data(), static_cast<int>(polygons.size()),
                            &corners[0].x, cornerFlags, cornerPolygons, &cornerCount, kMaxCorners);

    NavPath path;
    path.corners.assign(corners, corners + cornerCount);
    // No link begins at the last corner, because the path ends there.
    for (std::size_t i = 0; i + 1 < path.corners.size(); ++i) {
        const std::optional<int> linkIndex = FindLinkIndexAtCorner(cornerFlags[i], cornerPolygons[i]);
        if (linkIndex) path.linksByCorner[i] = *linkIndex;
    }
    return path;
}

// Returns how far from the mesh the ends of paths and links can be. They snap to the nearest ground.
float NavMesh::SnapRadius() const {
    constexpr float kMinSnapRadius = 1;
    return std::max(2 * agent_.radius, kMinSnapRadius);
}

// Finds a path between two points that only crosses `areas`. If the goal can't be reached, the path ends at
// the reachable point nearest to the goal. If one of the points is too far from the mesh, the path is empty.
NavPath NavMesh::FindPath(const glm::vec3& from, const glm::vec3& to, NavAreas areas) const {
    const DetourMesh& mesh = WaitForBuild();  // blocks the game while the mesh is still being built
    const glm::vec3 maxOffset{SnapRadius(), 2 * agent_.height, SnapRadius()};
    const auto start = mesh.FindNearest(from, maxOffset), end = mesh.FindNearest(to, maxOffset);
    const bool areBothOnMesh = start.polygon && end.polygon;
    if (!areBothOnMesh) return {};

    const std::span<const dtPolyRef> polygons = mesh.FindPolygonsTowards(start, end, areas);
    if (polygons.empty()) return {};

    const bool isGoalReached = polygons.back() == end.polygon;
    const glm::vec3 goal = isGoalReached ? end.point : mesh.ClosestPointOn(polygons.back(), end.point);
    NavPath path = mesh.FindCornersAndLinks(start.point, goal, polygons);
    path.status = isGoalReached ? NavPath::Complete : NavPath::Partial;
    return path;
}

std::optional<glm::vec3> NavMesh::NearestPoint(const glm::vec3& point, float radius) const {
    const auto nearest = WaitForBuild().FindNearest(point, glm::vec3(radius));
    if (!nearest.polygon || glm::distance(nearest.point, point) > radius) return std::nullopt;
    return nearest.point;
}

namespace {

// Whether a movement along the mesh has ended farther from its goal than it began. This happens if the start
// lies exactly on the edge between two polygons: Detour counts the start as outside of both, and may return a
// point at a wall far away.
bool HasMovedAwayFromGoal(const glm::vec3& start, const glm::vec3& end, const glm::vec3& goal) {
    return dtVdist2D(&end.x, &goal.x) > dtVdist2D(&start.x, &goal.x);
}

}  // namespace

// Moves from `start` towards `goal` until an edge of the mesh is in the way, and then along that edge.
// Returns where the movement ends, at the height of the ground.
glm::vec3 NavMesh::DetourMesh::SlideTowards(const glm::vec3& goal, const Position& start) const {
    constexpr int kMaxVisitedPolygons = 32;  // more than a short movement crosses
    dtPolyRef visited[kMaxVisitedPolygons];
    int visitedCount = 0;
    glm::vec3 end = start.point;
    query->moveAlongSurface(start.polygon, &start.point.x, &goal.x, &kAnyAreaFilter, &end.x, visited,
                            &visitedCount, kMaxVisitedPolygons);
    if (visitedCount > 0) query->getPolyHeight(visited[visitedCount - 1], &end.x, &end.y);
    return end;
}

// Returns where an agent arrives if it walks straight from one point towards another. At a wall, or at any
// other edge of the mesh, the agent slides along the edge. If `from` isn't near the mesh, the agent doesn't
// move.
glm::vec3 NavMesh::MoveAlongSurface(const glm::vec3& from, const glm::vec3& to) const {
    const DetourMesh& mesh = WaitForBuild();
    const auto start = mesh.FindNearest(from, {agent_.radius, agent_.height, agent_.radius});
    const bool canMove = start.polygon && IsFinite(to);
    if (!canMove) return from;
    glm::vec3 end = mesh.SlideTowards(to, start);
    // Detour can fail if the start lies exactly on the edge of a polygon. The movement then ends at the point
    // of that polygon that is nearest to the goal.
    if (HasMovedAwayFromGoal(start.point, end, to))
        mesh.query->closestPointOnPoly(start.polygon, &to.x, &end.x, nullptr);
    return end;
}

// Whether an agent can walk from one point to the other without a turn, because the straight line between the
// points never leaves the mesh.
bool NavMesh::HasStraightPath(const glm::vec3& from, const glm::vec3& to) const {
    const DetourMesh& mesh = WaitForBuild();
    const auto start = mesh.FindNearest(from, {agent_.radius, agent_.height, agent_.radius});
    if (!start.polygon) return false;
    // The fraction of the line before it meets an edge of the mesh. Greater than 1 if the line meets none.
    float edgeFraction = 0;
    glm::vec3 edgeNormal;
    mesh.query->raycast(start.polygon, &start.point.x, &to.x, &kAnyAreaFilter, &edgeFraction, &edgeNormal.x,
                        nullptr, nullptr, 0);
    return edgeFraction > 1;
}

// ---- files ----

// Writes the map's geometry instead of the finished tiles, because Detour doesn't check tiles from a file and
// a damaged one would crash it.
std::string NavMesh::Write() const {
    ByteWriter out;
    out.Write(agent_);
    out.WriteList(vertices_);
    out.WriteList(vertexIndices_);
    return out.bytes;
}

// Reads what Write() has written. The tiles are built on another thread, so that the game can go on.
// Functions that need the tiles wait until that thread has finished.
std::shared_ptr<NavMesh> NavMesh::Read(std::string_view bytes) {
    ByteReader in(bytes);
    const auto agent = in.Read<AgentSettings>();
    auto vertices = in.ReadList<glm::vec3>();
    auto vertexIndices = in.ReadList<std::uint32_t>();
    in.ExpectEnd();
    auto mesh = Prepare(std::move(vertices), std::move(vertexIndices), agent);
    mesh->detour_->build = std::async(std::launch::async, [mesh = mesh.get()] { mesh->BuildAllTiles(); });
    return mesh;
}

REGISTER_ASSET("ground", NavMesh)

}  // namespace engine
