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

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

namespace {

constexpr int kTileCells = 64;        // a change rebuilds the tiles that it touches
constexpr int kTilesAcross = 32;      // a greater map gets coarser cells
constexpr int kTallest = 8000;        // cells, a little below Recast's limit
constexpr std::size_t kBuilders = 4;  // threads
constexpr int kLongest = 2048;        // of a path, in pieces of the mesh
constexpr int kCorners = 6;           // of a piece at most
constexpr int kNodes = 4096;          // that a search looks at
constexpr float kFinest = 0.05f;      // the height of a cell

const dtQueryFilter kAnywhere;

template <class T, void (*free)(T*)>
struct Freed {
    void operator()(T* what) const { free(what); }
};
template <class T, void (*free)(T*)>
using Held = std::unique_ptr<T, Freed<T, free>>;

void Need(bool works) {
    if (!works) throw std::runtime_error("no memory for a navigation mesh");
}

bool Touch(const Aabb& a, const Aabb& b) {
    return glm::all(glm::lessThanEqual(a.low, b.high)) && glm::all(glm::lessThanEqual(b.low, a.high));
}

}  // namespace

struct NavMesh::Impl {
    Aabb bounds;
    float cell = 0, cellHeight = 0;
    glm::ivec2 tiles{0, 0};
    std::vector<Aabb> reaches;  // of each triangle
    Held<dtNavMesh, dtFreeNavMesh> mesh{dtAllocNavMesh()};
    Held<dtNavMeshQuery, dtFreeNavMeshQuery> query{dtAllocNavMeshQuery()};
    std::future<void> growing;  // the tiles; none once they are there
    std::atomic<bool> unwanted = false;

    struct Place {
        dtPolyRef piece = 0;
        glm::vec3 point{0, 0, 0};
    };
    // The piece of the mesh nearest to a point, no farther away than this on any axis.
    Place Find(const glm::vec3& point, const glm::vec3& reach) const {
        Place place;
        if (!std::isfinite(point.x + point.y + point.z)) return place;
        query->findNearestPoly(&point.x, &reach.x, &kAnywhere, &place.piece, &place.point.x);
        return place;
    }

    Aabb TileAt(int x, int y) const {
        const float size = kTileCells * cell;
        return {{bounds.low.x + static_cast<float>(x) * size, bounds.low.y,
                 bounds.low.z + static_cast<float>(y) * size},
                {bounds.low.x + static_cast<float>(x + 1) * size, bounds.high.y,
                 bounds.low.z + static_cast<float>(y + 1) * size}};
    }
};

NavMesh::NavMesh() : impl_(std::make_unique<Impl>()) {}
NavMesh::~NavMesh() {
    impl_->unwanted = true;
    if (impl_->growing.valid()) impl_->growing.wait();
}

bool NavMesh::IsBuilding() const {
    return impl_->growing.valid() &&
           impl_->growing.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

std::shared_ptr<NavMesh> NavMesh::Build(std::vector<glm::vec3> corners, std::vector<std::uint32_t> triangles,
                                        const AgentSettings& walker) {
    auto made = Prepare(std::move(corners), std::move(triangles), walker);
    made->BuildTiles();
    return made;
}

std::shared_ptr<NavMesh> NavMesh::Prepare(std::vector<glm::vec3> corners,
                                          std::vector<std::uint32_t> triangles, const AgentSettings& walker) {
    const auto isNumber = [](const glm::vec3& v) { return glm::length(v) < 1e6f; };
    const auto isCorner = [&](std::uint32_t corner) { return corner < corners.size(); };
    if (triangles.empty() || triangles.size() % 3 != 0 || !std::ranges::all_of(triangles, isCorner) ||
        !std::ranges::all_of(corners, isNumber))
        throw std::runtime_error("a navigation mesh needs whole triangles");
    if (!(walker.radius > 0.01f && walker.radius < 1000 && walker.height > 0.01f && walker.height < 1000 &&
          walker.stepHeight >= 0 && walker.stepHeight < 1000 && walker.slopeLimit >= 0 &&
          walker.slopeLimit < 90))
        throw std::runtime_error("nobody of that size walks");

    const std::shared_ptr<NavMesh> made(new NavMesh);
    made->walker_ = walker;
    made->corners_ = std::move(corners);
    made->triangles_ = std::move(triangles);
    Impl& inside = *made->impl_;
    for (std::size_t i = 0; i < made->triangles_.size(); i += 3) {
        Aabb reach;
        reach.low = reach.high = made->corners_[made->triangles_[i]];
        for (std::size_t corner : {1, 2}) reach.Include(made->corners_[made->triangles_[i + corner]]);
        inside.reaches.push_back(reach);
        if (i == 0) inside.bounds = reach;
        inside.bounds.Include(reach.low), inside.bounds.Include(reach.high);
    }
    const glm::vec3 size = inside.bounds.Size();
    inside.cell = std::max(walker.radius / 2, std::max(size.x, size.z) / (kTileCells * (kTilesAcross - 1)));
    inside.cellHeight = std::max(kFinest, (size.y + walker.height) / kTallest);
    inside.tiles = {static_cast<int>(size.x / (kTileCells * inside.cell)) + 1,
                    static_cast<int>(size.z / (kTileCells * inside.cell)) + 1};

    dtNavMeshParams params{};
    std::copy_n(&inside.bounds.low.x, 3, params.orig);
    params.tileWidth = params.tileHeight = kTileCells * inside.cell;
    params.maxTiles = inside.tiles.x * inside.tiles.y;
    // A reference to a piece has 22 bits for its tile and its number there.
    params.maxPolys = 1 << (22 - dtIlog2(dtNextPow2(static_cast<unsigned>(params.maxTiles))));
    Need(inside.mesh && inside.query && dtStatusSucceed(inside.mesh->init(&params)) &&
         dtStatusSucceed(inside.query->init(inside.mesh.get(), kNodes)));
    return made;
}

void NavMesh::BuildTiles() {
    std::vector<glm::ivec2> all;
    for (int y = 0; y < impl_->tiles.y; ++y)
        for (int x = 0; x < impl_->tiles.x; ++x) all.emplace_back(x, y);
    if (!MakeTiles(all)) throw std::runtime_error("there is no ground that one can walk on");
}

// Several at once. They are put in their places one by one, so that the mesh is always the same. Answers
// whether there is anything to walk on.
bool NavMesh::MakeTiles(const std::vector<glm::ivec2>& places) {
    std::vector<TileData> made(places.size());
    std::atomic<std::size_t> next = 0;
    const auto make = [&] {
        for (std::size_t i = next++; i < places.size() && !impl_->unwanted; i = next++)
            made[i] = MakeTile(places[i].x, places[i].y);
    };
    std::vector<std::future<void>> others;
    for (std::size_t i = 1; i < std::min(kBuilders, places.size()); ++i)
        others.push_back(std::async(std::launch::async, make));
    make();
    for (auto& other : others) other.get();
    bool any = false;
    for (std::size_t i = 0; i < places.size(); ++i)
        any |= PutTile(places[i].x, places[i].y, std::move(made[i]));
    return any;
}

NavMesh::Impl& NavMesh::WaitForBuild() const {
    if (impl_->growing.valid()) impl_->growing.get();
    return *impl_;
}

// Empty where there is nothing to walk on.
NavMesh::TileData NavMesh::MakeTile(int x, int y) const {
    const Impl& inside = *impl_;
    rcContext context(false);
    rcConfig config{};
    config.cs = inside.cell;
    config.ch = inside.cellHeight;
    config.walkableSlopeAngle = walker_.slopeLimit;
    config.walkableHeight = static_cast<int>(std::ceil(walker_.height / config.ch));
    config.walkableClimb = static_cast<int>(walker_.stepHeight / config.ch + 0.01f);
    config.walkableRadius = static_cast<int>(std::ceil(walker_.radius / config.cs));
    config.maxEdgeLen = kTileCells / 2;
    config.maxSimplificationError = 1.3f;
    config.minRegionArea = 60;  // pockets between things are no ground
    config.mergeRegionArea = 20;
    config.maxVertsPerPoly = kCorners;
    config.detailSampleDist = 6 * config.cs;
    config.detailSampleMaxError = 2 * config.ch;
    config.borderSize = config.walkableRadius + 3;
    config.width = config.height = kTileCells + 2 * config.borderSize;
    Aabb tile = inside.TileAt(x, y);
    const float border = static_cast<float>(config.borderSize) * config.cs;
    tile.low -= glm::vec3(border, 0, border);
    tile.high += glm::vec3(border, walker_.height, border);
    std::copy_n(&tile.low.x, 3, config.bmin);
    std::copy_n(&tile.high.x, 3, config.bmax);

    const Held<rcHeightfield, rcFreeHeightField> solid(rcAllocHeightfield());
    Need(solid && rcCreateHeightfield(&context, *solid, config.width, config.height, config.bmin, config.bmax,
                                      config.cs, config.ch));
    for (std::size_t i = 0; i < inside.reaches.size(); ++i) {
        if (!Touch(inside.reaches[i], tile)) continue;
        const glm::vec3* corner[3];
        for (std::size_t k = 0; k < 3; ++k) corner[k] = &corners_[triangles_[3 * i + k]];
        const glm::vec3 normal = glm::cross(*corner[1] - *corner[0], *corner[2] - *corner[0]);
        const bool isFlat = normal.y > glm::length(normal) * std::cos(glm::radians(walker_.slopeLimit));
        Need(rcRasterizeTriangle(&context, &corner[0]->x, &corner[1]->x, &corner[2]->x,
                                 isFlat ? RC_WALKABLE_AREA : RC_NULL_AREA, *solid, config.walkableClimb));
    }
    rcFilterLowHangingWalkableObstacles(&context, config.walkableClimb, *solid);
    rcFilterLedgeSpans(&context, config.walkableHeight, config.walkableClimb, *solid);
    rcFilterWalkableLowHeightSpans(&context, config.walkableHeight, *solid);

    const Held<rcCompactHeightfield, rcFreeCompactHeightfield> open(rcAllocCompactHeightfield());
    Need(open &&
         rcBuildCompactHeightfield(&context, config.walkableHeight, config.walkableClimb, *solid, *open));
    for (const Aabb& obstacle : obstacles_) {
        const glm::vec3 low = obstacle.low - glm::vec3(0, walker_.stepHeight + 2 * config.ch, 0);
        if (Touch({low, obstacle.high}, tile))
            rcMarkBoxArea(&context, &low.x, &obstacle.high.x, RC_NULL_AREA, *open);
    }
    Need(rcErodeWalkableArea(&context, config.walkableRadius, *open) &&
         rcBuildDistanceField(&context, *open) &&
         rcBuildRegions(&context, *open, config.borderSize, config.minRegionArea, config.mergeRegionArea));
    const Held<rcContourSet, rcFreeContourSet> contours(rcAllocContourSet());
    const Held<rcPolyMesh, rcFreePolyMesh> flat(rcAllocPolyMesh());
    const Held<rcPolyMeshDetail, rcFreePolyMeshDetail> detail(rcAllocPolyMeshDetail());
    Need(contours && flat && detail &&
         rcBuildContours(&context, *open, config.maxSimplificationError, config.maxEdgeLen, *contours));
    if (contours->nconts == 0) return {};
    Need(rcBuildPolyMesh(&context, *contours, kCorners, *flat) &&
         rcBuildPolyMeshDetail(&context, *flat, *open, config.detailSampleDist, config.detailSampleMaxError,
                               *detail));
    if (flat->npolys == 0) return {};
    std::fill_n(flat->flags, flat->npolys, kPlainGround);

    dtNavMeshCreateParams params{};
    params.verts = flat->verts;
    params.vertCount = flat->nverts;
    params.polys = flat->polys;
    params.polyFlags = flat->flags;
    params.polyAreas = flat->areas;
    params.polyCount = flat->npolys;
    params.nvp = flat->nvp;
    params.detailMeshes = detail->meshes;
    params.detailVerts = detail->verts;
    params.detailVertsCount = detail->nverts;
    params.detailTris = detail->tris;
    params.detailTriCount = detail->ntris;
    params.tileX = x;
    params.tileY = y;
    std::copy_n(flat->bmin, 3, params.bmin);
    std::copy_n(flat->bmax, 3, params.bmax);
    params.walkableHeight = walker_.height;
    params.walkableRadius = walker_.radius;
    params.walkableClimb = walker_.stepHeight;
    params.cs = config.cs;
    params.ch = config.ch;
    params.buildBvTree = true;

    std::vector<glm::vec3> ends;
    std::vector<unsigned short> linkAreas;
    std::vector<unsigned> numbers;
    const Aabb place = inside.TileAt(x, y);
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const glm::vec3& from = links_[i].from;
        if (from.x < place.low.x || from.x >= place.high.x || from.z < place.low.z || from.z >= place.high.z)
            continue;
        ends.insert(ends.end(), {from, links_[i].to});
        linkAreas.push_back(links_[i].area);
        numbers.push_back(static_cast<unsigned>(i));
    }
    const std::vector<float> reaches(numbers.size(), std::max(2 * walker_.radius, 1.0f));
    const std::vector<unsigned char> kinds(numbers.size(), RC_WALKABLE_AREA),
        directions(numbers.size(), DT_OFFMESH_CON_BIDIR);
    params.offMeshConCount = static_cast<int>(numbers.size());
    if (!numbers.empty()) params.offMeshConVerts = &ends[0].x;
    params.offMeshConRad = reaches.data();
    params.offMeshConFlags = linkAreas.data();
    params.offMeshConAreas = kinds.data();
    params.offMeshConDir = directions.data();
    params.offMeshConUserID = numbers.data();

    unsigned char* data = nullptr;
    int size = 0;
    if (!dtCreateNavMeshData(&params, &data, &size)) return {};
    return {{data, &dtFree}, size};
}

// Answers whether there is anything to walk on.
bool NavMesh::PutTile(int x, int y, TileData tile) {
    dtNavMesh& mesh = *impl_->mesh;
    mesh.removeTile(mesh.getTileRefAt(x, y, 0), nullptr, nullptr);
    if (!tile.bytes ||
        dtStatusFailed(mesh.addTile(tile.bytes.get(), tile.size, DT_TILE_FREE_DATA, 0, nullptr)))
        return false;
    tile.bytes.release();  // the mesh frees it
    return true;
}

void NavMesh::SetObstacles(const std::vector<Aabb>& obstacles) {
    if (obstacles == obstacles_) return;
    const Impl& inside = WaitForBuild();
    const auto before = std::exchange(obstacles_, obstacles);
    std::vector<Aabb> changed;
    const auto addMissing = [&](const std::vector<Aabb>& from, const std::vector<Aabb>& in) {
        for (const Aabb& box : from)
            if (std::find(in.begin(), in.end(), box) == in.end()) changed.push_back(box);
    };
    addMissing(before, obstacles_);
    addMissing(obstacles_, before);
    const glm::vec3 border{walker_.radius + 4 * inside.cell, walker_.stepHeight + walker_.height,
                           walker_.radius + 4 * inside.cell};
    std::vector<glm::ivec2> touched;
    for (int y = 0; y < inside.tiles.y; ++y)
        for (int x = 0; x < inside.tiles.x; ++x) {
            const Aabb tile = inside.TileAt(x, y);
            if (std::ranges::any_of(changed, [&](const Aabb& box) {
                    return Touch({box.low - border, box.high + border}, tile);
                }))
                touched.emplace_back(x, y);
        }
    MakeTiles(touched);
    ++changes_;
}

void NavMesh::SetLinks(const std::vector<Link>& links) {
    if (links == links_) return;
    const Impl& inside = WaitForBuild();
    const auto before = std::exchange(links_, links);
    std::vector<glm::ivec2> touched;
    for (int y = 0; y < inside.tiles.y; ++y)
        for (int x = 0; x < inside.tiles.x; ++x) {
            const Aabb tile = inside.TileAt(x, y);
            const auto begins = [&](const Link& link) {
                return Touch(
                    {{link.from.x, tile.low.y, link.from.z}, {link.from.x, tile.high.y, link.from.z}}, tile);
            };
            if (std::ranges::any_of(before, begins) || std::ranges::any_of(links_, begins))
                touched.emplace_back(x, y);
        }
    MakeTiles(touched);
    ++changes_;
}

// ---- questions ----

float NavPath::Length() const {
    float length = 0;
    for (std::size_t i = 1; i < corners.size(); ++i) length += glm::distance(corners[i - 1], corners[i]);
    return length;
}

NavPath NavMesh::FindPath(const glm::vec3& from, const glm::vec3& to, NavAreas areas) const {
    const Impl& inside = WaitForBuild();
    const glm::vec3 reach{std::max(2 * walker_.radius, 1.0f), 2 * walker_.height,
                          std::max(2 * walker_.radius, 1.0f)};
    const auto start = inside.Find(from, reach), end = inside.Find(to, reach);
    if (!start.piece || !end.piece) return {};
    const dtNavMeshQuery& query = *inside.query;
    static dtPolyRef pieces[kLongest], ahead[kLongest];
    static unsigned char kinds[kLongest];
    int count = 0;
    dtQueryFilter filter;
    filter.setIncludeFlags(areas);
    query.findPath(start.piece, end.piece, &start.point.x, &end.point.x, &filter, pieces, &count, kLongest);
    if (count == 0) return {};
    NavPath path;
    path.status = pieces[count - 1] == end.piece ? NavPath::Complete : NavPath::Partial;
    glm::vec3 last = end.point;
    if (path.status == NavPath::Partial)
        query.closestPointOnPoly(pieces[count - 1], &end.point.x, &last.x, nullptr);
    path.corners.resize(kLongest);
    int corners = 0;
    query.findStraightPath(&start.point.x, &last.x, pieces, count, &path.corners[0].x, kinds, ahead, &corners,
                           kLongest);
    path.corners.resize(static_cast<std::size_t>(corners));
    for (std::size_t i = 0; i + 1 < path.corners.size(); ++i)
        if (kinds[i] & DT_STRAIGHTPATH_OFFMESH_CONNECTION)
            if (const auto* link = inside.mesh->getOffMeshConnectionByRef(ahead[i]))
                path.links[i] = static_cast<int>(link->userId);
    path.corners.shrink_to_fit();
    return path;
}

std::optional<glm::vec3> NavMesh::Nearest(const glm::vec3& point, float radius) const {
    const auto place = WaitForBuild().Find(point, glm::vec3(radius));
    if (!place.piece || glm::distance(place.point, point) > radius) return std::nullopt;
    return place.point;
}

glm::vec3 NavMesh::MoveAlongSurface(const glm::vec3& from, const glm::vec3& to) const {
    const Impl& inside = WaitForBuild();
    const auto start = inside.Find(from, {walker_.radius, walker_.height, walker_.radius});
    if (!start.piece || !std::isfinite(to.x + to.y + to.z)) return from;
    dtPolyRef visited[32];
    int count = 0;
    glm::vec3 end = start.point;
    inside.query->moveAlongSurface(start.piece, &start.point.x, &to.x, &kAnywhere, &end.x, visited, &count,
                                   static_cast<int>(std::size(visited)));
    // What lies right on the line between two pieces counts as outside both, and their next wall can be far.
    if (dtVdist2D(&end.x, &to.x) > dtVdist2D(&start.point.x, &to.x))
        inside.query->closestPointOnPoly(start.piece, &to.x, &end.x, nullptr);
    else if (count > 0)
        inside.query->getPolyHeight(visited[count - 1], &end.x, &end.y);
    return end;
}

bool NavMesh::HasStraightPath(const glm::vec3& from, const glm::vec3& to) const {
    const Impl& inside = WaitForBuild();
    const auto start = inside.Find(from, {walker_.radius, walker_.height, walker_.radius});
    float part = 0;  // of the way to the first edge
    glm::vec3 normal;
    if (start.piece)
        inside.query->raycast(start.piece, &start.point.x, &to.x, &kAnywhere, &part, &normal.x, nullptr,
                              nullptr, 0);
    return part > 1;
}

// ---- in files ----

// The ground itself, not what was made of it: Detour would believe whatever stands in a file.
std::string NavMesh::Write() const {
    ByteWriter out;
    out.Write(walker_);
    out.WriteList(corners_);
    out.WriteList(triangles_);
    return out.bytes;
}

std::shared_ptr<NavMesh> NavMesh::Read(std::string_view bytes) {
    ByteReader in(bytes);
    const auto walker = in.Read<AgentSettings>();
    auto corners = in.ReadList<glm::vec3>();
    auto triangles = in.ReadList<std::uint32_t>();
    in.End();
    auto made = Prepare(std::move(corners), std::move(triangles), walker);
    made->impl_->growing = std::async(std::launch::async, [mesh = made.get()] { mesh->BuildTiles(); });
    return made;
}

REGISTER_ASSET("ground", NavMesh)

}  // namespace engine
