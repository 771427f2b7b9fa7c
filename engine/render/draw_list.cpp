#include "engine/render/draw_list.h"

#include <algorithm>
#include <glm/ext/matrix_clip_space.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>
#include <tuple>

#include "engine/render/active_list.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "engine/scene/scene_object.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

constexpr float kShadowDepth = 150;  // metres before and behind the middle that cast and catch shadows

const std::shared_ptr<Material>& DefaultMaterial() {
    static const auto usual = std::make_shared<Material>();
    return usual;
}

// None where a slot has been emptied: then nothing is drawn.
const Material* MaterialOf(const Renderer& renderer, std::size_t index) {
    if (renderer.materials.empty()) return DefaultMaterial().get();
    return renderer.materials[std::min(index, renderer.materials.size() - 1)].get();
}

float Number(const Material& material, const char* name) {
    const auto found = material.numbers.empty() ? material.numbers.end() : material.numbers.find(name);
    return found == material.numbers.end() ? 0 : found->second;
}

void SetStyle(const Material& material, DrawList::Instance& instance) {
    instance.colour = PackColour(material.colour);
    instance.lit = material.shader == "shade" ? 2
                                              : material.shader != "unlit" && material.shader != "add" &&
                                                    material.shader != "outline";
    instance.additive = material.shader == "add";
    if (Number(material, "_HighlightedOn") <= 0) return;
    const auto colour = material.colours.find("_HighlightColor");
    instance.highlight =
        PackColour(colour == material.colours.end() ? Colour{1, 1, 1, 0.35f} : colour->second);
}

// A thing, and all that its shadow may fall on.
Aabb WithShadow(Aabb box, const glm::vec3& sunWay) {
    constexpr float kDeepest = 12, kLongest = 40;  // metres
    const glm::vec3 way = -sunWay * std::min((box.Size().y + kDeepest) / std::max(sunWay.y, 0.1f), kLongest);
    box.Include(box.low + way), box.Include(box.high + way);
    return box;
}

// A little larger all around; turned inside out, only what lies behind the thing itself is seen of it.
void GrowOutline(const Mesh& mesh, float width, std::array<glm::vec4, 3>& rows) {
    const Aabb& box = mesh.Bounds();
    const glm::vec3 middle = box.Centre(), half = glm::max(box.Size() / 2.0f, 1e-3f);
    glm::vec3 times;
    for (int axis = 0; axis < 3; ++axis) {
        const float scale = glm::length(glm::vec3(rows[0][axis], rows[1][axis], rows[2][axis]));
        times[axis] = 1 + width / std::max(scale * half[axis], 1e-3f);
    }
    for (glm::vec4& row : rows) {
        const glm::vec3 grown = glm::vec3(row) * times;
        row = glm::vec4(grown, row.w + glm::dot(glm::vec3(row) - grown, middle));
    }
}

std::uint32_t Times(std::uint32_t colour, std::uint32_t tint) {
    std::uint32_t all = 0;
    for (int shift = 0; shift < 32; shift += 8)
        all |= ((colour >> shift & 255) * (tint >> shift & 255) + 127) / 255 << shift;
    return all;
}

float Largest(const glm::vec3& colour) { return std::max({colour.r, colour.g, colour.b}); }

}  // namespace

std::uint32_t PackColour(const Colour& colour) {
    const auto byte = [](float part) {
        return static_cast<std::uint32_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f);
    };
    return byte(colour.r) | byte(colour.g) << 8 | byte(colour.b) << 16 | byte(colour.a) << 24;
}

std::span<const std::uint32_t> DrawList::Drawable::Triangles() const {
    if (lod == 0 || mesh->lowDetailTriangles.empty()) return mesh->triangles;
    return std::span(mesh->lowDetailTriangles)
        .first(lod == 1 ? mesh->lowDetailTriangles.size() : mesh->farIndexCount);
}

// ---- what can be drawn in any order ----

std::size_t DrawList::DynamicBatch::Hash::operator()(const Key& key) const {
    return (std::hash<const void*>()(key.mesh) * 31 + std::hash<const void*>()(key.texture)) * 16 +
           static_cast<std::size_t>(key.plain * 8 + key.mirrored * 4 + key.detail);
}

void DrawList::DynamicBatch::Add(const Drawable& look, const Instance& instance) {
    const bool plain =
        !look.texture && instance.lit == 1 && instance.additive == 0 && instance.highlight == 0;
    const Key key{look.mesh.get(), look.texture.get(), look.mirrored, look.lod, plain};
    if (draws.empty() || key != last_) {
        const auto [place, isNew] = places_.try_emplace(key, draws.size());
        if (isNew) draws.push_back({look, 0, 0, {}, plain});
        last_ = key;
        lastPlace_ = place->second;
    }
    ++draws[lastPlace_].count;
    waiting_.emplace_back(lastPlace_, instance);
}

// One look after the other: each gets its stretch of the list, then everybody goes to his place.
void DrawList::DynamicBatch::Build() {
    std::vector<Corners> small;
    std::size_t first = 0;
    for (DrawCall& draw : draws) {
        small.push_back(CornersOf(draw));
        draw.first = first;
        const std::size_t count = std::exchange(draw.count, 0);
        if (!small.back().count) first += count;
    }
    instances.resize(first);
    for (const auto& [place, instance] : waiting_) {
        DrawCall& draw = draws[place];
        if (small[place].count)
            Place(draw.drawable, small[place], instance);
        else
            instances[draw.first + draw.count++] = instance;
    }
    std::erase_if(draws, [](const DrawCall& draw) { return draw.count == 0; });
}

DrawList::DynamicBatch::Corners DrawList::DynamicBatch::CornersOf(const DrawCall& draw) const {
    constexpr std::size_t kMost = 1500;  // of all copies
    if (!draw.plain) return {};
    const auto triangles = draw.drawable.Triangles();
    if (triangles.empty() || triangles.size() / 3 * draw.count > kMost) return {};
    const auto [low, high] = std::ranges::minmax(triangles);
    const std::uint32_t count = high - low + 1;
    return count * draw.count > kMost ? Corners() : Corners{low, count};
}

void DrawList::DynamicBatch::Place(const Drawable& look, const Corners& from, const Instance& instance) {
    const auto& [rowX, rowY, rowZ] = instance.rows;
    const glm::vec3 x(rowX), y(rowY), z(rowZ);
    // A thing may be squeezed, so its normals are not just turned.
    const glm::vec3 scale = 1.0f / glm::max(x * x + y * y + z * z, 1e-9f);
    const glm::vec3 normalX = x * scale, normalY = y * scale, normalZ = z * scale;
    const auto first = static_cast<std::uint32_t>(vertices.size());
    vertices.resize(first + from.count);
    for (std::uint32_t i = 0; i < from.count; ++i) {
        const Mesh::Vertex& own = look.mesh->vertices[from.first + i];
        Mesh::Vertex& placed = vertices[first + i];
        const glm::vec3 &place = own.position, &normal = own.normal;
        placed.position = {glm::dot(x, place) + rowX.w, glm::dot(y, place) + rowY.w,
                           glm::dot(z, place) + rowZ.w};
        placed.normal = {glm::dot(normalX, normal), glm::dot(normalY, normal), glm::dot(normalZ, normal)};
        placed.colour = instance.colour == ~0u ? own.colour : Times(own.colour, instance.colour);
    }
    const auto all = look.Triangles();
    for (std::size_t i = 0; i < all.size(); i += 3)
        for (const std::size_t corner : {i, look.mirrored ? i + 2 : i + 1, look.mirrored ? i + 1 : i + 2})
            triangles.push_back(all[corner] - from.first + first);
}

void DrawList::DynamicBatch::Clear() {
    draws.clear();
    instances.clear();
    vertices.clear();
    triangles.clear();
    places_.clear();
    waiting_.clear();
}

// ---- gathering ----

void DrawList::Collect(const Camera& from) {
    const long frame = World::current->clock.frame;
    const std::uint32_t layers = from.LayerBits();
    camera = &from;
    const Pose& pose = from.Owner().Global();
    view = from.ViewFrustum();
    eye = pose.position;
    right = pose.rotation * glm::vec3(1, 0, 0);
    up = pose.rotation * glm::vec3(0, 1, 0);
    forward = pose.Forward();
    constexpr float kUsualView = 60;  // degrees from top to bottom
    lens_ = std::min(from.TanHalfFieldOfView() / std::tan(glm::radians(kUsualView) / 2), 1.0f);
    opaque.Clear(), shadowCasters.Clear();
    transparent.clear(), transparentInstances.clear(), transparentVertices.clear(), shadowAreas.clear();
    waiting_.clear(), waitingInstances_.clear();
    lastShading_ = nullptr;
    lighting = Lighting::Current();
    const auto& skies = ActiveList<Sky>::All();
    sky = skies.empty() ? nullptr : skies.back();

    staticBatch.Update(frame, lighting);
    isFirstPerson = from.clear == Camera::Clear::Depth && worldFrame_ == frame && !staticBatch.Empty();
    if (!isFirstPerson) {
        const glm::vec2 size = Screen::Instance().size;
        staticBatch.FindVisible(view, eye, layers, size.y * Quality::Instance().ResolutionScale(size),
                                staticTriangles);
        viewerPose = {eye, pose.rotation, {1, 1, 1}};
        worldFrame_ = from.clear == Camera::Clear::Everything ? frame : -1;
        FitShadowFrustum();
        FindFlashes(layers);
    }
    for (const Renderer* renderer : ActiveList<Renderer>::All())
        if (layers >> renderer->Owner().layer & 1) renderer->AddDrawCalls(*this);
    opaque.Build(), shadowCasters.Build();
    CullHiddenSmoke();
    SortTransparent();
}

void DrawList::FitShadowFrustum() {
    const Light* const sun = lighting.sunLight;
    if (!sun || sun->shadows == Light::Shadows::None) return;
    if (!staticBatch.Empty()) {
        shadowFrustum = staticBatch.ShadowFrustum();
        shadowAreaSize = staticBatch.ShadowAreaSize();
        return;
    }
    // What lies before the camera, seen from the sun. It moves by whole pixels, or edges would crawl.
    const float reach = std::min(sun->shadowDistance, camera->farthest);
    const glm::quat turned = sun->Owner().Global().rotation;
    const float width = reach * 1.1f, half = width / 2;
    shadowAreaSize = glm::vec2(width);
    const float pixel = width / static_cast<float>(Quality::Instance().shadowMapSize);
    glm::vec3 middle = glm::inverse(turned) * (eye + forward * reach * 0.45f);
    middle = glm::vec3(glm::round(glm::vec2(middle) / pixel) * pixel, middle.z);
    const glm::mat4 stands = Pose{turned * middle, turned, {1, 1, 1}}.Matrix();
    shadowFrustum = Frustum(glm::orthoLH_NO(-half, half, -half, half, -kShadowDepth, kShadowDepth) *
                            glm::inverse(stands));
}

void DrawList::FindFlashes(std::uint32_t layers) {
    constexpr float kArm = 2;  // metres
    flashes.clear();
    if (!Quality::Instance().flashes) return;
    for (const Light* light : ActiveList<Light>::All()) {
        const float strength = light->kind == Light::Kind::Flash ? light->Strength() : 0;
        if (strength <= 0) continue;
        const bool isHere = layers >> light->Owner().layer & 1;
        const glm::vec3 place = isHere ? light->Owner().Global().position : eye + forward * kArm;
        if (view.Intersects({place - light->range, place + light->range}))
            flashes.push_back({place, glm::vec3(light->colour.r, light->colour.g, light->colour.b) * strength,
                               light->range});
    }
    // Those that burn beside one another share the light of the brightest: many shots at once blind nobody.
    const std::vector<Flash> alone = flashes;
    for (Flash& flash : flashes) {
        float all = 0, most = 0;
        for (const Flash& other : alone) {
            const float apart = glm::distance(flash.place, other.place) / std::max(flash.range, other.range);
            const float light = Largest(other.colour) * std::max(1 - apart, 0.0f);
            all += light, most = std::max(most, light);
        }
        if (all > 0) flash.colour *= most / all;
    }
}

// One part of the sun's picture for each renderer.
void DrawList::AddShadowArea(const Renderer& from, const Aabb& box) {
    if (std::exchange(lastShading_, &from) != &from) shadowAreas.push_back({{1, 1}, {0, 0}});
    const Rect own = shadowFrustum.ProjectedRect(box);
    Rect& part = shadowAreas.back();
    part = {glm::min(part.low, own.low), glm::max(part.high, own.high)};
}

void DrawList::Add(const Renderer& from, const std::shared_ptr<Mesh>& mesh, const CachedTransform& placement,
                   std::size_t material) {
    const Aabb& box = placement.box;
    const Light* const sun = lighting.sunLight;
    const bool seen = from.shadows != Renderer::Shadows::Only && view.Intersects(box) &&
                      (isFirstPerson || staticBatch.Empty() || !staticBatch.IsOccluded(box));
    const bool casts = !isFirstPerson && from.shadows != Renderer::Shadows::Off && sun &&
                       sun->shadows != Light::Shadows::None && shadowFrustum.Intersects(box) &&
                       view.Intersects(WithShadow(box, lighting.directionToSun));
    if (!seen && !casts) return;
    const Material* const surface = MaterialOf(from, material);
    if (!surface) return;
    Instance instance;
    instance.rows = placement.rows;
    SetStyle(*surface, instance);
    const bool isSheer = surface->colour.a < 1 || instance.additive > 0;
    if (surface->shader == "outline") {
        if (!seen) return;
        const float least = glm::distance(box.Centre(), eye) * 0.004f;  // it is seen from afar, too
        instance.highlight = instance.colour;  // hides the colours that the thing has itself
        GrowOutline(*mesh, std::max(Number(*surface, "_OutlineWidth"), least), instance.rows);
        return opaque.Add({mesh, nullptr, !placement.mirrored}, instance);
    }
    const auto figure =
        isSheer && instance.additive <= 0 ? from.Owner().FindInAncestors<SkinnedRenderer>() : nullptr;
    if (casts && surface->colour.a > 0 && (!isSheer || figure)) {
        // No shadow is paler than others: that of a figure that fades sinks into the ground.
        const float sunk = figure ? (1 - surface->colour.a) * figure->Bounds().Size().y : 0;
        Instance caster = instance;
        caster.rows[1].w -= sunk;
        shadowCasters.Add({mesh, nullptr, placement.mirrored, staticBatch.Empty() ? 0 : 2}, caster);
        AddShadowArea(from, {box.low - glm::vec3(0, sunk, 0), box.high - glm::vec3(0, sunk, 0)});
    }
    if (!seen || surface->colour.a <= 0) return;
    const int detail =
        isFirstPerson ? 0 : Quality::Instance().LodAt(glm::distance(box.Centre(), eye) * lens_ * 2);
    const Drawable look{mesh, surface->texture, placement.mirrored, detail};
    if (!isSheer) return opaque.Add(look, instance);
    // Of a figure with all that it wears and holds only the nearest shows: depths come before colours.
    const float distance = glm::dot((figure ? figure->Bounds() : box).Centre() - eye, forward);
    const auto wait = [&](bool unseen) {
        const DrawCall draw{look, waitingInstances_.size(), 1, 0, false, unseen};
        waiting_.push_back({&from, surface->queue, distance, waiting_.size(), draw});
        waitingInstances_.push_back(instance);
    };
    if (figure) wait(true);
    wait(false);
}

void DrawList::Add(const Renderer& from, std::span<const Mesh::Vertex> rectangles, const glm::vec3& middle,
                   const std::shared_ptr<Texture>& texture, float soft) {
    const Material* const surface = MaterialOf(from, 0);
    if (!surface || rectangles.empty()) return;
    Instance style;
    SetStyle(*surface, style);
    if (from.materials.empty()) style.lit = 0;
    style.softDistance = soft;
    const Drawable look{nullptr, texture ? texture : surface->texture};
    waiting_.push_back({&from,
                        surface->queue,
                        glm::dot(middle - eye, forward),
                        waiting_.size(),
                        {look, transparentVertices.size(), rectangles.size(), waitingInstances_.size()}});
    waitingInstances_.push_back(style);
    transparentVertices.insert(transparentVertices.end(), rectangles.begin(), rectangles.end());
}

// How opaque a puff is at least, in rings from its middle to its edge.
const DrawList::Rings& DrawList::RingsOf(const std::shared_ptr<const Texture>& puff) {
    static constexpr Rings kWhole{1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    if (!puff) return kWhole;
    if (std::exchange(lastPuff_, puff) == puff) return rings_;
    rings_ = kWhole;
    const glm::ivec2 size = puff->Size();
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x) {
            const float away = glm::length((glm::vec2(x, y) + 0.5f) / glm::vec2(size) * 2.0f - 1.0f);
            const auto ring = static_cast<std::size_t>(away * rings_.size());
            const int alpha = (y * size.x + x + 1) * puff->PixelBytes() - 1;
            if (ring < rings_.size())
                rings_[ring] =
                    std::min(rings_[ring], puff->Pixels()[static_cast<std::size_t>(alpha)] / 255.0f);
        }
    return rings_;
}

// Each puff of smoke before one's eyes costs as much as all of the world behind it, and in thick smoke there
// are hundreds: those that nearer ones hide are left out.
void DrawList::CullHiddenSmoke() {
    constexpr int kWide = 32, kHigh = 18;
    constexpr float kHidden = 0.01f, kCorner = 1.42f;
    struct Puff {
        float away;
        glm::vec2 middle, half;  // in cells of the picture
        std::size_t first;       // of its corners
        Rings rings;
    };
    std::vector<Puff> puffs;
    const glm::mat4 rows = glm::transpose(view.ToClip());
    const glm::vec2 cells(kWide, kHigh),
        lens(glm::length(glm::vec3(rows[0])), glm::length(glm::vec3(rows[1])));
    for (const PendingDraw& one : waiting_) {
        const auto& [look, first, count, instance, plain, unseen] = one.draw;
        if (look.mesh || waitingInstances_[instance].softDistance <= 0 ||
            waitingInstances_[instance].additive > 0)
            continue;
        for (std::size_t corner = first; corner < first + count; corner += 4) {
            const glm::vec3 &low = transparentVertices[corner].position,
                            &high = transparentVertices[corner + 2].position;
            const glm::vec4 at = view.ToClip() * glm::vec4((low + high) / 2.0f, 1);
            if (at.w <= camera->nearest) continue;
            const float half = glm::distance(low, high) / 2 / kCorner;
            Rings rings = RingsOf(look.texture);
            for (float& ring : rings)
                ring *= static_cast<float>(transparentVertices[corner].colour >> 24) / 255;
            puffs.push_back({at.w, (glm::vec2(at) / at.w + 1.0f) / 2.0f * cells,
                             lens * half / at.w / 2.0f * cells, corner, rings});
        }
    }
    if (puffs.empty()) return;
    std::ranges::sort(puffs, {}, &Puff::away);

    std::array<float, kWide * kHigh> open;  // how much of what is behind still shows
    open.fill(1);
    std::vector<bool> hidden(transparentVertices.size());
    for (const Puff& puff : puffs) {
        const auto cell = [&](const glm::vec2& place) {
            return glm::ivec2(glm::clamp(place, glm::vec2(0), cells));
        };
        const glm::ivec2 low = cell(puff.middle - puff.half * kCorner),
                         high = cell(puff.middle + puff.half * kCorner + 1.0f);
        bool isSeen = false;
        for (int y = low.y; y < high.y; ++y)
            for (int x = low.x; x < high.x; ++x) {
                float& behind = open[static_cast<std::size_t>(y * kWide + x)];
                isSeen = isSeen || behind > kHidden;
                const glm::vec2 farthest = glm::abs(glm::vec2(x, y) + 0.5f - puff.middle) + 0.5f;
                const auto ring =
                    static_cast<std::size_t>(glm::length(farthest / puff.half) * puff.rings.size());
                if (ring < puff.rings.size()) behind *= 1 - puff.rings[ring];
            }
        hidden[puff.first] = !isSeen;
    }
    for (PendingDraw& one : waiting_) {
        if (one.draw.drawable.mesh) continue;
        const auto from = transparentVertices.begin() + static_cast<std::ptrdiff_t>(one.draw.first);
        auto to = from;
        for (std::size_t i = 0; i < one.draw.count; i += 4)
            if (!hidden[one.draw.first + i]) to = std::copy_n(from + static_cast<std::ptrdiff_t>(i), 4, to);
        one.draw.count = static_cast<std::size_t>(to - from);
    }
}

// From far to near, unless somebody says otherwise. What looks alike and follows one another is one draw.
void DrawList::SortTransparent() {
    const auto rank = [](const PendingDraw& one) {
        return std::tuple(one.queue, std::string_view(one.from->sortingLayer), one.from->sortingOrder,
                          -one.distance, !one.draw.depthOnly, one.place);
    };
    std::sort(waiting_.begin(), waiting_.end(),
              [&](const PendingDraw& a, const PendingDraw& b) { return rank(a) < rank(b); });
    std::swap(transparentVertices, waitingCorners_);
    transparentVertices.clear();
    for (const PendingDraw& one : waiting_) {
        if (one.draw.count == 0) continue;
        DrawCall draw = one.draw;
        const bool isMesh = draw.drawable.mesh != nullptr;
        const Instance& instance = waitingInstances_[isMesh ? draw.first : draw.instance];
        const bool goesOn = !transparent.empty() && transparent.back().drawable == draw.drawable &&
                            transparent.back().depthOnly == draw.depthOnly &&
                            (isMesh || transparentInstances[transparent.back().instance] == instance);
        if (isMesh || !goesOn) transparentInstances.push_back(instance);
        if (!isMesh) {
            const auto from = waitingCorners_.begin() + static_cast<std::ptrdiff_t>(draw.first);
            draw.first = transparentVertices.size();
            transparentVertices.insert(transparentVertices.end(), from,
                                       from + static_cast<std::ptrdiff_t>(draw.count));
        }
        if (goesOn) {
            transparent.back().count += draw.count;
        } else {
            (isMesh ? draw.first : draw.instance) = transparentInstances.size() - 1;
            transparent.push_back(std::move(draw));
        }
    }
}

}  // namespace engine
