#include "engine/render/static_geometry.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "engine/core/maths.h"
#include "engine/render/subdivider.h"
#include "engine/render/texture_size.h"

namespace engine {

namespace {

constexpr float kRegionMargin = 25;     // metres by which the main region reaches beyond most of the objects
constexpr float kOccluderCellSize = 8;  // metres; the width of a cell in the grid of occluders

// Ambient occlusion is the fraction of a sphere, resting on a surface, that occluders fill. The point of the
// sphere that is farthest from the surface is two radii away. Occluders beyond that don't darken the surface.
constexpr float kOcclusionSphereRadius = 1.3f, kMaxOcclusionDistance = 2 * kOcclusionSphereRadius;  // metres
// The largest fraction of the ambient light that occluders can keep away from a surface.
constexpr float kMaxOcclusion = 0.8f;
constexpr int kGroundLightBits = 10;  // for each colour channel of the ground's light map
constexpr int kVertexColourBits = 8;  // for each colour channel of a vertex

// Returns the packed colour for channels from 0 to 1. The first channel has the lowest bits.
std::uint32_t PackChannels(const glm::vec3& colour, int bitsPerChannel) {
    const auto maxValue = static_cast<float>((1 << bitsPerChannel) - 1);
    const glm::uvec3 channels(glm::clamp(colour, 0.0f, 1.0f) * maxValue + 0.5f);
    return channels.x | channels.y << bitsPerChannel | channels.z << 2 * bitsPerChannel;
}

std::uint32_t PackNormal(const glm::vec3& normal) {
    std::uint32_t packed = 0;
    for (int axis = 0; axis < 3; ++axis)
        packed |= (static_cast<std::uint32_t>(std::lround(normal[axis] * 127)) & 255) << axis * 8;
    return packed;
}

// Returns roughly which fraction of a sphere around this position an occluder fills. That is how much ambient
// light the occluder keeps away. The sphere is treated as a cube, so the result is the product of the
// fractions along the occluder's three axes.
float OccludedFraction(const Pose& occluder, const glm::vec3& halfSize, const glm::vec3& position) {
    const glm::vec3 offset = glm::abs(occluder.ToLocal(position));
    const glm::vec3 overlap =
        glm::min((halfSize + kOcclusionSphereRadius - offset) / (2 * kOcclusionSphereRadius),
                 glm::min(halfSize / kOcclusionSphereRadius, 1.0f));
    return overlap.x <= 0 || overlap.y <= 0 || overlap.z <= 0 ? 0 : overlap.x * overlap.y * overlap.z;
}

// Whether an occluder with this box may reach into the sphere by which the ambient occlusion of a surface is
// calculated, see kOcclusionSphereRadius.
bool IsNear(const Aabb& box, const glm::vec3& sphereCentre) {
    // The distance from the box along each axis, negative between its sides.
    const glm::vec3 distances = glm::max(box.min - sphereCentre, sphereCentre - box.max);
    return std::max({distances.x, distances.y, distances.z}) < kMaxOcclusionDistance;
}

// Returns the fraction of the ambient light that reaches a point of a surface. `unoccludedFraction` is the
// fraction of the space around the point that occluders leave free. Even without free space, some light
// remains.
float AmbientLightFraction(float unoccludedFraction) { return 1 - kMaxOcclusion * (1 - unoccludedFraction); }

// Converts between pixels of the ground's light map and positions in the world.
struct GroundLightMapGrid {
    Rect area;  // x and z in the world
    glm::ivec2 sizeInPixels;
    float height;  // the ground's y in the world
    glm::vec2 metresPerPixel = area.Size() / glm::vec2(sizeInPixels);

    std::size_t PixelCount() const { return static_cast<std::size_t>(sizeInPixels.x * sizeInPixels.y); }
    std::size_t Index(int x, int y) const { return static_cast<std::size_t>(y * sizeInPixels.x + x); }
    glm::vec3 WorldPosition(int x, int y) const {
        const glm::vec2 xz = area.min + (glm::vec2(x, y) + 0.5f) * metresPerPixel;
        return {xz.x, height, xz.y};
    }
    glm::ivec2 PixelAt(const glm::vec3& position) const {
        return glm::ivec2((glm::vec2(position.x, position.z) - area.min) / metresPerPixel);
    }
    // Calls `function(x, y)` for all pixels that a box of the world may touch, seen from above.
    template <class Function>
    void ForEachPixelTouching(const Aabb& box, const Function& function) const {
        const glm::ivec2 first = glm::max(PixelAt(box.min), 0);
        const glm::ivec2 end = glm::min(PixelAt(box.max) + 1, sizeInPixels);
        for (int y = first.y; y < end.y; ++y)
            for (int x = first.x; x < end.x; ++x) function(x, y);
    }
};

// Whether an occluder is at a height at which it can darken the ground.
bool CanOccludeGround(const Aabb& occluderBox, float groundHeight) {
    const bool isHighAbove = occluderBox.min.y > groundHeight + kMaxOcclusionDistance;
    const bool isBelow = occluderBox.max.y < groundHeight + 0.1f;  // such as the ground itself
    return !isHighAbove && !isBelow;
}

// Imagines a sphere on the ground at each pixel, and returns which fraction of it is outside all occluders.
// The smaller the fraction, the darker the ground.
std::vector<float> UnoccludedGroundFractions(const GroundLightMapGrid& grid,
                                             const std::vector<StaticGeometry::Occluder>& occluders) {
    std::vector<float> unoccludedFractions(grid.PixelCount(), 1);
    for (const auto& [pose, halfSize, bounds] : occluders) {
        if (!CanOccludeGround(bounds, grid.height)) continue;
        const Aabb affectedBox{bounds.min - kMaxOcclusionDistance, bounds.max + kMaxOcclusionDistance};
        grid.ForEachPixelTouching(affectedBox, [&](int x, int y) {
            const glm::vec3 sphereCentre = grid.WorldPosition(x, y) + glm::vec3(0, kOcclusionSphereRadius, 0);
            // Multiplied, because occluders that overlap can't fill more than the whole sphere.
            unoccludedFractions[grid.Index(x, y)] *= 1 - OccludedFraction(pose, halfSize, sphereCentre);
        });
    }
    return unoccludedFractions;
}

// Returns which fraction of the ambient light reaches each pixel of the ground.
std::vector<float> GroundAmbientLightFractions(const GroundLightMapGrid& grid, const Lighting& lighting,
                                               const std::vector<StaticGeometry::Occluder>& occluders) {
    if (!lighting.ambientOcclusion) return std::vector<float>(grid.PixelCount(), 1);
    std::vector<float> fractions = UnoccludedGroundFractions(grid, occluders);
    for (float& fraction : fractions) fraction = AmbientLightFraction(fraction);
    return fractions;
}

// Adds the light of each point light to the pixels in its range.
void AddPointLights(const GroundLightMapGrid& grid, const std::vector<PointLight>& pointLights,
                    std::vector<glm::vec3>& light) {
    for (const PointLight& pointLight : pointLights) {
        const glm::vec3 &position = pointLight.position, range(pointLight.range);
        grid.ForEachPixelTouching({position - range, position + range}, [&](int x, int y) {
            light[grid.Index(x, y)] += pointLight.LightAt(grid.WorldPosition(x, y), {0, 1, 0});
        });
    }
}

// Gives the outermost pixels of the light map the same light. All ground up to the horizon gets their light,
// which a point light or a wall mustn't change.
void SetBorderLight(const GroundLightMapGrid& grid, const glm::vec3& borderLight,
                    std::vector<glm::vec3>& light) {
    const int right = grid.sizeInPixels.x - 1, top = grid.sizeInPixels.y - 1;
    for (int x = 0; x <= right; ++x) light[grid.Index(x, 0)] = light[grid.Index(x, top)] = borderLight;
    for (int y = 0; y <= top; ++y) light[grid.Index(0, y)] = light[grid.Index(right, y)] = borderLight;
}

// Returns the light that each pixel of the ground has even in a shadow. The shader adds the sunlight outside
// shadows.
std::vector<glm::vec3> GroundLightInShadow(const GroundLightMapGrid& grid, const Lighting& lighting,
                                           const std::vector<StaticGeometry::Occluder>& occluders) {
    const glm::vec3 up(0, 1, 0), ambientLight = lighting.AmbientLight(up);
    const glm::vec3 sunlightInShadow = lighting.Sunlight(up) * Lighting::kSunFractionInShadow;
    std::vector<glm::vec3> light;
    for (const float ambientLightFraction : GroundAmbientLightFractions(grid, lighting, occluders))
        light.push_back(ambientLight * ambientLightFraction + sunlightInShadow);
    AddPointLights(grid, lighting.pointLights, light);
    SetBorderLight(grid, ambientLight + sunlightInShadow, light);
    return light;
}

// Returns the range that contains most of these positions along an axis, with a margin. The outermost three
// of a hundred on each side are left out, because single distant objects would make the region too large.
std::pair<float, float> PercentileRange(std::vector<float>& positions) {
    if (positions.empty()) positions = {0};
    std::ranges::sort(positions);
    const auto last = static_cast<float>(positions.size() - 1);
    return {positions[static_cast<std::size_t>(last * 0.03f)] - kRegionMargin,
            positions[static_cast<std::size_t>(last * 0.97f)] + kRegionMargin};
}

// Returns the area of the shadow map that a region of the world needs, in metres. `shear` is by how much a
// point moves in the map for each metre of its height.
Rect ShadowAreaOf(const Aabb& region, const glm::vec2& shear) {
    constexpr float kMaxShadowHeight = 14;  // metres; the map needn't cover surfaces higher than this
    Rect area{{1e9f, 1e9f}, {-1e9f, -1e9f}};
    for (int corner = 0; corner < 8; ++corner) {  // each bit selects the side along one axis
        const float x = corner & 1 ? region.max.x : region.min.x;
        const float y = corner & 2 ? std::min(region.max.y, kMaxShadowHeight) : region.min.y;
        const float z = corner & 4 ? region.max.z : region.min.z;
        const glm::vec2 mapPosition = glm::vec2(x, z) + shear * y;
        area = {glm::min(area.min, mapPosition), glm::max(area.max, mapPosition)};
    }
    return area;
}

// Returns the part of the main region that gets shadows. The region reaches kRegionMargin beyond most of the
// objects, and shadows needn't reach that far.
Aabb ShadowedRegion(const Aabb& mainRegion) {
    constexpr float kShadowMargin = 10;  // metres by which the shadow map reaches beyond most of the objects
    constexpr float kInset = kRegionMargin - kShadowMargin;
    Aabb region = mainRegion;
    region.min.x += kInset, region.min.z += kInset;
    region.max.x -= kInset, region.max.z -= kInset;
    return region;
}

// Returns the matrix of a view from straight above that is sheared: a point moves by `shear` for each metre
// of its height. `area` is what the view covers at the height 0. `low` and `high` are the lowest and the
// highest point in view, in metres.
glm::mat4 ShearedViewFromAbove(const Rect& area, const glm::vec2& shear, float low, float high) {
    // In clip space, all coordinates go from -1 to 1.
    const glm::vec2 scale = 2.0f / area.Size(), centre = (area.min + area.max) / 2.0f * scale;
    const float depthScale = 2 / (high - low);
    // What each coordinate of the world adds to the position and the depth in clip space.
    const glm::vec4 fromX(scale.x, 0, 0, 0), fromY(shear.x * scale.x, shear.y * scale.y, -depthScale, 0),
        fromZ(0, scale.y, 0, 0), translation(-centre.x, -centre.y, (low + high) / 2 * depthScale, 1);
    return {fromX, fromY, fromZ, translation};
}

// Returns the height at which most objects stand, in metres, or null without objects.
std::optional<float> MostCommonBaseHeight(const std::vector<float>& baseHeights) {
    if (baseHeights.empty()) return std::nullopt;
    std::map<int, int> countByHeight;  // in decimetres
    for (const float height : baseHeights) ++countByHeight[static_cast<int>(std::lround(height * 10))];
    const auto mostObjects = std::ranges::max_element(
        countByHeight, {}, [](const auto& heightAndCount) { return heightAndCount.second; });
    return static_cast<float>(mostObjects->first) / 10;
}

// Turns a baked vertex into a vertex of a painted line. The shader draws distant lines wider, so it gets the
// centre of the line, the direction to the vertex, and half the width in the fourth byte of the normal.
void ConvertToLineVertex(const glm::vec3& toLineCentre, StaticGeometry::Vertex& vertex) {
    constexpr float kMaxHalfWidth = StaticGeometry::kMaxLineHalfWidth;
    const float halfWidth = std::min(glm::length(toLineCentre), kMaxHalfWidth);
    const auto packedWidth = static_cast<std::uint32_t>(std::lround(halfWidth / kMaxHalfWidth * 127));
    vertex.position += toLineCentre;
    vertex.normalAndPaintedLineWidth = PackNormal(-Normalised(toLineCentre)) | packedWidth << 24;
}

// Packs a vertex with half of each colour, so that a byte can contain colours up to 2.
StaticGeometry::Vertex PackVertex(const SurfacePoint& point, const glm::vec3& colourInShadow,
                                  const glm::vec3& sunContribution) {
    return {.position = point.position,
            .normalAndPaintedLineWidth = PackNormal(point.normal),
            .colourInShadow = PackChannels(colourInShadow / 2.0f, kVertexColourBits),
            .sunContribution = PackChannels(sunContribution / 2.0f, kVertexColourBits)};
}

// Returns the box in the world around a box with this pose and size.
Aabb BoundsOfBox(const Pose& pose, const glm::vec3& halfSize) {
    Aabb bounds{pose.position, pose.position};
    for (int i = 0; i < 8; ++i) {  // each bit selects the side along one axis
        const glm::vec3 corner(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1);
        bounds.Include(pose.FromLocal(halfSize * corner));
    }
    return bounds;
}

// Returns the size of the light map for an area of the ground, in pixels.
glm::ivec2 LightMapSize(const Rect& area) {
    constexpr float kMetresPerPixel = 0.3f;
    constexpr int kMaxSize = 1021;  // stays below 1024 in AvoidPowersOfTwo()
    const glm::ivec2 exactSize(area.Size() / kMetresPerPixel);
    // Some drivers compile shaders again for textures whose size is a power of two.
    return AvoidPowersOfTwo(glm::clamp(exactSize, glm::ivec2(1), glm::ivec2(kMaxSize)));
}

// Returns the surface's own colour, without light.
glm::vec3 Albedo(const SurfacePoint& point) { return {point.colour.r, point.colour.g, point.colour.b}; }

}  // namespace

// Bakes the light of all objects. StaticBatch calls this on a thread of its own, because it takes long.
StaticGeometry::StaticGeometry(std::vector<StaticObject> objects, Lighting lighting)
    : objects_(std::move(objects)), lighting_(std::move(lighting)) {
    for (StaticObject& object : objects_) AddOccluders(object);
    FindHeights();
    FindMainRegion();
    FitShadowFrustum();
    BuildAmbientOccluderGrid();
    for (StaticObject& object : objects_) {
        BuildLevelsOfDetail(object);
        object.mesh = nullptr;
    }
    BakeGroundLightMap();
}

// Adds the boxes in an object's mesh that hide what is behind them, transformed into the world. A box that is
// rotated inside its mesh only fits if the object has the same scale along all axes.
void StaticGeometry::AddOccluders(StaticObject& object) {
    const auto first = static_cast<std::uint32_t>(occluders_.size());
    for (const Mesh::Occluder& source : object.mesh->occluders) {
        const Pose pose{
            object.pose.FromLocal(source.centre), object.pose.rotation * source.rotation, {1, 1, 1}};
        const glm::vec3 halfSize = source.halfSize * glm::abs(object.pose.scale);
        occluders_.push_back({pose, halfSize, BoundsOfBox(pose, halfSize)});
    }
    object.occluders = {first, static_cast<std::uint32_t>(occluders_.size()) - first};
}

// Finds the height of the ground, on which most objects stand, and the highest point of those objects.
void StaticGeometry::FindHeights() {
    std::vector<float> baseHeights;
    for (const StaticObject& object : objects_) {
        if (IsLarge(object.box)) continue;  // such as the ground itself
        baseHeights.push_back(object.box.min.y);
        highestPoint_ = std::max(highestPoint_, object.box.max.y);
    }
    groundHeight_ = MostCommonBaseHeight(baseHeights);
}

// Finds the region that contains most objects, which the shadow map and the light map of the ground cover.
void StaticGeometry::FindMainRegion() {
    constexpr float kBottom = -5, kMaxTop = 45;  // metres; the vertical limits of the region
    std::vector<float> positionsX, positionsZ;
    for (const StaticObject& object : objects_) {
        if (IsLarge(object.box)) continue;  // ground and water reach far beyond the region
        positionsX.push_back(object.box.Centre().x);
        positionsZ.push_back(object.box.Centre().z);
    }
    const auto [minX, maxX] = PercentileRange(positionsX);
    const auto [minZ, maxZ] = PercentileRange(positionsZ);
    mainRegion_ = {{minX, kBottom, minZ}, {maxX, std::min(highestPoint_, kMaxTop), maxZ}};
}

// Sets the part of the world that the shadow map covers. The map is a view from above that is sheared along
// the sunlight: each point of the world appears where its shadow meets the height 0. Most walls are parallel
// to the x or z axis. The shadows of their edges then run along the rows and columns of the map's pixels, and
// aren't jagged.
void StaticGeometry::FitShadowFrustum() {
    constexpr float kDepthBelow = 10, kDepthAbove = 20;  // metres beyond static objects, for moving ones
    constexpr float kMinSunHeight = 0.2f;                // a lower sun would make endless shadows
    const glm::vec3& toSun = lighting_.directionToSun;
    // How far a shadow moves for each metre of height.
    const glm::vec2 shear = -glm::vec2(toSun.x, toSun.z) / std::max(toSun.y, kMinSunHeight);
    const Rect area = ShadowAreaOf(ShadowedRegion(mainRegion_), shear);
    shadowAreaSize_ = area.Size();
    shadowFrustum_ = Frustum(
        ShearedViewFromAbove(area, shear, mainRegion_.min.y - kDepthBelow, highestPoint_ + kDepthAbove));
}

// ---- ambient occlusion ----

glm::ivec2 StaticGeometry::OccluderGridSize() const {
    return glm::ivec2(glm::vec2(mainRegion_.Size().x, mainRegion_.Size().z) / kOccluderCellSize + 1.0f);
}

glm::ivec2 StaticGeometry::OccluderGridCell(const glm::vec3& position) const {
    const glm::vec3 offset = position - mainRegion_.min;
    return glm::ivec2(glm::floor(glm::vec2(offset.x, offset.z) / kOccluderCellSize));
}

// Sorts the occluders, so that AmbientLightFractionAt() only has to look at those near a point. Large ones
// would be in most cells of the grid, so they have a list of their own.
void StaticGeometry::BuildAmbientOccluderGrid() {
    const glm::ivec2 gridSize = OccluderGridSize();
    occluderGrid_.assign(static_cast<std::size_t>(gridSize.x * gridSize.y), {});
    largeOccluders_.clear();
    for (std::uint32_t i = 0; i < occluders_.size(); ++i) {
        if (IsLarge(occluders_[i].worldBounds))
            largeOccluders_.push_back(i);
        else
            AddToOccluderGrid(i);
    }
}

// Adds an occluder to all cells in which it can darken surfaces. One outside the grid gets into an outermost
// cell, where IsNear() tells whether it matters.
void StaticGeometry::AddToOccluderGrid(std::uint32_t occluderIndex) {
    const Aabb& box = occluders_[occluderIndex].worldBounds;
    const glm::ivec2 gridSize = OccluderGridSize(), lastCell = gridSize - 1;
    const glm::ivec2 minCell =
        glm::clamp(OccluderGridCell(box.min - kMaxOcclusionDistance), glm::ivec2(0), lastCell);
    const glm::ivec2 maxCell =
        glm::clamp(OccluderGridCell(box.max + kMaxOcclusionDistance), glm::ivec2(0), lastCell);
    for (int row = minCell.y; row <= maxCell.y; ++row)
        for (int column = minCell.x; column <= maxCell.x; ++column)
            occluderGrid_[static_cast<std::size_t>(row * gridSize.x + column)].push_back(occluderIndex);
}

// Returns the indices of the occluders in the position's cell of the grid.
const std::vector<std::uint32_t>& StaticGeometry::SmallOccludersNear(const glm::vec3& position) const {
    static const std::vector<std::uint32_t> none;
    const glm::ivec2 cell = OccluderGridCell(position), gridSize = OccluderGridSize();
    const bool isInGrid = cell.x >= 0 && cell.y >= 0 && cell.x < gridSize.x && cell.y < gridSize.y;
    return isInGrid ? occluderGrid_[static_cast<std::size_t>(cell.y * gridSize.x + cell.x)] : none;
}

// Returns how much of a sphere that rests on the object's surface an occluder leaves free.
float StaticGeometry::UnoccludedFraction(std::uint32_t occluderIndex, const StaticObject& object,
                                         const glm::vec3& sphereCentre) const {
    // The object's own occluders are right under its surface, and would darken all of it.
    if (object.occluders.Contains(occluderIndex)) return 1;
    const auto& [pose, halfSize, bounds] = occluders_[occluderIndex];
    return IsNear(bounds, sphereCentre) ? 1 - OccludedFraction(pose, halfSize, sphereCentre) : 1;
}

// Returns which fraction of the ambient light reaches a point. The more other objects fill of a sphere that
// rests on the surface at this point, the less light is left.
float StaticGeometry::AmbientLightFractionAt(const StaticObject& object, const SurfacePoint& point) const {
    if (!lighting_.ambientOcclusion) return 1;
    const glm::vec3 sphereCentre = point.position + point.normal * kOcclusionSphereRadius;
    // Multiplied, because occluders that overlap can't fill more than the whole sphere.
    float unoccludedFraction = 1;
    for (const std::uint32_t i : largeOccluders_)
        unoccludedFraction *= UnoccludedFraction(i, object, sphereCentre);
    for (const std::uint32_t i : SmallOccludersNear(sphereCentre))
        unoccludedFraction *= UnoccludedFraction(i, object, sphereCentre);
    return AmbientLightFraction(unoccludedFraction);
}

// ---- baked light ----

// Returns the light that a point has even in a shadow: ambient light, a part of the sunlight, and the light
// of point lights. `ambientLightFraction` is the fraction of the ambient light that reaches the point.
glm::vec3 StaticGeometry::LightInShadow(const SurfacePoint& point, float ambientLightFraction) const {
    return lighting_.AmbientLight(point.normal) * ambientLightFraction +
           lighting_.Sunlight(point.normal) * Lighting::kSunFractionInShadow +
           lighting_.PointLightsAt(point.position, point.normal);
}

// Returns what the sun adds to a surface's colour outside shadows. The rest of the sunlight reaches shadows,
// too.
glm::vec3 StaticGeometry::SunContribution(const SurfacePoint& point) const {
    return Albedo(point) * lighting_.Sunlight(point.normal) * (1 - Lighting::kSunFractionInShadow);
}

StaticGeometry::Vertex StaticGeometry::BakeVertex(const StaticObject& object, const SurfacePoint& point,
                                                  SurfaceKind kind) const {
    const bool isGround = kind == Ground || kind == GroundLines;
    if (!isGround) return BakeObjectVertex(object, point);
    Vertex vertex = BakeGroundVertex(point);
    if (kind == GroundLines) ConvertToLineVertex(point.toLineCentre, vertex);
    return vertex;
}

// Returns a vertex with the ground's own colour, because the light map contains the light in shadows.
StaticGeometry::Vertex StaticGeometry::BakeGroundVertex(const SurfacePoint& point) const {
    return PackVertex(point, Albedo(point), SunContribution(point));
}

StaticGeometry::Vertex StaticGeometry::BakeObjectVertex(const StaticObject& object,
                                                        const SurfacePoint& point) const {
    const float ambientLightFraction = AmbientLightFractionAt(object, point);
    const glm::vec3 colourInShadow = Albedo(point) * LightInShadow(point, ambientLightFraction);
    // Occluders also block up to half of the sunlight, so that corners stay visible in bright sun.
    const float unblockedSunlight = 0.5f + 0.5f * ambientLightFraction;
    return PackVertex(point, colourInShadow, SunContribution(point) * unblockedSunlight);
}

// Bakes the light that the ground has in shadows into a light map, because the vertices of the ground are too
// far apart to store its light.
void StaticGeometry::BakeGroundLightMap() {
    constexpr float kMaxStoredLight = 2;  // the shaders multiply the pixels by it
    LightMap& map = groundLightMap_;
    map.area = {{mainRegion_.min.x, mainRegion_.min.z}, {mainRegion_.max.x, mainRegion_.max.z}};
    map.size = LightMapSize(map.area);
    const GroundLightMapGrid grid{map.area, map.size, groundHeight_.value_or(0)};
    for (const glm::vec3& light : GroundLightInShadow(grid, lighting_, occluders_))
        map.pixels.push_back(PackChannels(light / kMaxStoredLight, kGroundLightBits));
    // If all pixels are the same, the shader gets the light as a single colour, which is faster.
    map.isConstant =
        std::ranges::all_of(map.pixels, [&](std::uint32_t pixel) { return pixel == map.pixels[0]; });
}

}  // namespace engine
