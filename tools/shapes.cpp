#include "tools/shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/core/maths.h"

using namespace engine;

namespace tools {

namespace {

glm::vec3 Vector(const std::string& file, const JsonNode* source, const glm::vec3& usual) {
    if (!source) return usual;
    const auto numbers = source->Numbers();
    if (numbers.size() == 1) return glm::vec3(static_cast<float>(numbers[0]));
    if (numbers.size() != 3) throw SourceError(file, source->line, "here should be three numbers, or one");
    return {numbers[0], numbers[1], numbers[2]};
}

constexpr int kDeepest = 20;

}  // namespace

glm::vec3 Shape::Half() const {
    if (kind == Kind::Box) return size / 2.0f;
    if (kind == Kind::Ball) return size;
    const float radius = std::max(size.x, size.y);
    return {radius, size.z / 2, radius};
}

// ---- reading ----

struct ShapeGroups::Around {
    Pose pose;
    Colour colour{0.6f, 0.6f, 0.6f, 1};
    const JsonNode* colours = nullptr;  // by name
    int depth = 0;
};

void ShapeGroups::Add(const std::string& file, JsonNode groups) {
    for (auto& [name, group] : groups.members) {
        const auto [other, isNew] = groups_.emplace(name, Group{file, std::move(group)});
        if (!isNew)
            throw SourceError(file, group.line,
                              "there is a shape called " + name + " in " + other->second.file);
    }
}

const std::vector<JsonNode::Member>& ShapeGroups::Bones(const std::string& file,
                                                        const JsonNode& figure) const {
    const auto found = groups_.find(figure.text);
    const JsonNode* bones = found == groups_.end() ? nullptr : found->second.source.Find("bones");
    if (!bones) throw SourceError(file, figure.line, "no such figure: " + figure.text);
    return bones->members;
}

std::vector<Shape> ShapeGroups::Expand(const std::string& file, const JsonNode& shapes,
                                       const JsonNode* colours, Meets meets) const {
    std::vector<Shape> all;
    Around around;
    around.colours = colours;
    Expand(file, shapes, around, meets, all);
    return all;
}

void ShapeGroups::Expand(const std::string& file, const JsonNode& shapes, const Around& around, Meets meets,
                         std::vector<Shape>& out) const {
    if (shapes.kind == JsonNode::Kind::List) {
        for (const JsonNode& shape : shapes.items) Expand(file, shape, around, meets, out);
        return;
    }
    shapes.RefuseOthersThan({"box", "tube", "ball", "limb", "shape", "at", "turn", "size", "colour",
                             "colours", "times", "step", "bevel", "taper", "sides"},
                            file);
    const auto fail = [&](const std::string& text) { throw SourceError(file, shapes.line, text); };
    if (around.depth > kDeepest) fail("shapes within shapes without end");
    Around inner = around;
    ++inner.depth;
    if (const JsonNode* colours = shapes.Find("colours")) inner.colours = colours;
    std::string colour = shapes.Text("colour");
    if (!colour.empty() && colour[0] != '#' && around.colours) {
        const JsonNode* meant = around.colours->Find(colour);
        if (meant && meant->kind == JsonNode::Kind::Null) return;
        if (meant) colour = meant->text;
    }
    if (!colour.empty()) {
        const auto read =
            colour.starts_with('#') ? ParseColour(std::string_view(colour).substr(1)) : std::nullopt;
        if (!read) fail("no colour: " + colour);
        inner.colour = *read;
    }
    Pose pose;
    pose.rotation = FromEuler(Vector(file, shapes.Find("turn"), {0, 0, 0}));
    pose.scale = Vector(file, shapes.Find("size"), {1, 1, 1});

    Shape shape;
    shape.colour = inner.colour;
    shape.bevel = static_cast<float>(shapes.Number("bevel", 0.12));
    shape.taper = static_cast<float>(shapes.Number("taper", 1));
    shape.sides = static_cast<int>(std::clamp(shapes.Number("sides", 10), 3.0, 64.0));
    const Group* group = nullptr;
    if (const JsonNode* box = shapes.Find("box")) {
        shape.size = Vector(file, box, {1, 1, 1});
    } else if (const JsonNode* tube = shapes.Find("tube")) {
        shape.kind = Shape::Kind::Tube;
        shape.size = Vector(file, tube, {1, 1, 1});
    } else if (const JsonNode* ball = shapes.Find("ball")) {
        shape.kind = Shape::Kind::Ball;
        shape.size = Vector(file, ball, {1, 1, 1});
    } else if (const JsonNode* limb = shapes.Find("limb")) {
        const auto numbers = limb->Numbers();
        if (numbers.size() != 8) fail("a limb is [from, to, width, depth]");
        const glm::vec3 from(numbers[0], numbers[1], numbers[2]), to(numbers[3], numbers[4], numbers[5]);
        shape.size = {numbers[6], glm::length(to - from), numbers[7]};
        if (!shapes.Find("bevel")) shape.bevel = 0.25f;
        pose.position = (from + to) / 2.0f;
        const glm::vec3 y = Normalised(to - from), x = Normalised(glm::cross(y, {0, 0.01f, 1}));
        pose.rotation = glm::quat_cast(glm::mat3(x, y, glm::cross(x, y)));  // its depth stays in front
    } else {
        const auto found = groups_.find(shapes.Text("shape"));
        if (found == groups_.end()) fail("no such shape: " + shapes.Text("shape", "(none said)"));
        group = &found->second;
    }

    const glm::vec3 start = pose.position + Vector(file, shapes.Find("at"), {0, 0, 0});
    const glm::vec3 step = Vector(file, shapes.Find("step"), {0, 0, 0});
    const int times = static_cast<int>(std::clamp(shapes.Number("times", 1), 0.0, 1000.0));
    for (int i = 0; i < times; ++i) {
        pose.position = start + step * static_cast<float>(i);
        inner.pose = around.pose.FromLocal(pose);
        if (!group) {
            shape.pose = inner.pose;
            out.push_back(shape);
            continue;
        }
        const JsonNode* parts = &group->source;
        const JsonNode *solids = parts->Find("solids"), *open = parts->Find("open");
        const bool isSeenThrough = meets == Meets::Eyes || (meets == Meets::Shots && open);
        if (parts->kind == JsonNode::Kind::Object)
            parts = solids && !isSeenThrough ? solids : parts->Find("shapes");
        if (!parts) fail("that shape lists no \"shapes\"");
        Expand(group->file, *parts, inner, meets, out);
    }
}

// ---- surfaces ----

namespace {

using Corners = std::vector<glm::vec3>;

// All shapes are convex and stand around their middle, so faces look away from it.
class Builder {
public:
    Mesh mesh;

    std::vector<Mesh::Occluder> filled;  // nobody sees what lies inside

    void Begin(const Shape& shape, bool coarse) {
        triangles_ = coarse ? &mesh.lowDetailTriangles : &mesh.triangles;
        shape_ = &shape;
        const auto part = [](float value) {
            return static_cast<std::uint32_t>(std::lround(Clamp01(value) * 255));
        };
        const Colour& c = shape.colour;
        colour_ = part(c.r) | part(c.g) << 8 | part(c.b) << 16 | part(c.a) << 24;
    }

    void Face(Corners corners) {
        glm::vec3 normal(0), middle(0);
        for (std::size_t i = 0; i < corners.size(); ++i) {
            normal += glm::cross(corners[i], corners[(i + 1) % corners.size()]);
            middle += corners[i];
        }
        if (glm::length(normal) < 1e-12f) return;
        if (glm::dot(normal, middle) < 0) {
            std::reverse(corners.begin(), corners.end());
            normal = -normal;
        }
        // A shape may be squeezed, so its normals are not just turned.
        normal = Normalised(shape_->pose.rotation * (normal / glm::length(normal) / shape_->pose.scale));
        for (glm::vec3& corner : corners) corner = shape_->pose.FromLocal(corner);
        if (IsInside(corners)) return;
        const auto first = static_cast<std::uint32_t>(mesh.vertices.size());
        for (const glm::vec3& corner : corners) mesh.vertices.push_back({corner, normal, {0, 0}, colour_});
        for (std::uint32_t i = 1; i + 1 < corners.size(); ++i)
            triangles_->insert(triangles_->end(), {first, first + i, first + i + 1});
    }

private:
    bool IsInside(const Corners& corners) const {
        return std::ranges::any_of(filled, [&](const Mesh::Occluder& block) {
            return std::ranges::all_of(corners, [&](const glm::vec3& corner) {
                const glm::vec3 at = glm::abs(glm::inverse(block.rotation) * (corner - block.centre));
                return at.x < block.half.x && at.y < block.half.y && at.z < block.half.z;
            });
        });
    }

    std::vector<std::uint32_t>* triangles_ = &mesh.triangles;
    const Shape* shape_ = nullptr;
    std::uint32_t colour_ = 0;
};

// What is painted on the ground is a top without sides. Lines are cut into pieces, and their corners know the
// way to the middle: from afar they are drawn wider, or they would break into dashes.
constexpr float kPaint = 0.005f, kLine = 0.3f;

bool IsPaint(const Shape& shape) {
    const glm::vec3 up = shape.pose.rotation * glm::vec3(0, 1, 0);
    return shape.kind == Shape::Kind::Box && shape.size.y <= kPaint && up.y > 0.999f;
}

void AddPaint(Builder& builder, const Shape& shape) {
    constexpr float kLongest = 3;  // light and width change along it
    const glm::vec3 half = shape.size / 2.0f;
    const int along = half.x > half.z ? 0 : 2;
    const bool isLine = half[2 - along] * 2 <= kLine && half[along] > half[2 - along] * 2;
    const int pieces = isLine ? static_cast<int>(half[along] * 2 / kLongest) + 1 : 1;
    for (int i = 0; i < pieces; ++i) {
        glm::vec3 low = -half, high = half;
        low[along] = half[along] * (2.0f * static_cast<float>(i) / static_cast<float>(pieces) - 1);
        high[along] = half[along] * (2.0f * static_cast<float>(i + 1) / static_cast<float>(pieces) - 1);
        const std::size_t first = builder.mesh.vertices.size();
        builder.Face({{low.x, half.y, low.z},
                      {low.x, half.y, high.z},
                      {high.x, half.y, high.z},
                      {high.x, half.y, low.z}});
        if (!isLine) continue;
        for (std::size_t corner = first; corner < builder.mesh.vertices.size(); ++corner) {
            auto& [position, normal, texel, colour] = builder.mesh.vertices[corner];
            glm::vec3 middle = shape.pose.ToLocal(position);
            middle[2 - along] = 0;
            const glm::vec3 way = shape.pose.FromLocal(middle) - position;
            texel = {way.x, way.z};
        }
    }
}

// How wide the cut edges of a box are. None where that would be a hair along a wall, which breaks into
// dashes.
float CutOf(const Shape& shape) {
    constexpr float kHair = 1 / 250.0f;  // of its length
    const auto [least, most] = std::minmax({shape.size.x, shape.size.y, shape.size.z});
    const float cut = least * shape.bevel;
    return cut < most * kHair ? 0 : cut;
}

void AddBox(Builder& builder, const Shape& shape) {
    if (IsPaint(shape)) return AddPaint(builder, shape);
    const glm::vec3 half = shape.size / 2.0f;
    const float cut = CutOf(shape);
    const auto at = [&](const glm::ivec3& sign, int axis) {
        glm::vec3 corner;
        for (int i = 0; i < 3; ++i)
            corner[i] = static_cast<float>(sign[i]) * (half[i] - (i == axis ? 0 : cut));
        if (corner.y < 0) corner.x *= shape.taper, corner.z *= shape.taper;
        return corner;
    };
    for (int axis = 0; axis < 3; ++axis) {
        const int u = (axis + 1) % 3, v = (axis + 2) % 3;
        const auto sign = [&](int a, int s, int t) {
            glm::ivec3 signs;
            signs[axis] = a, signs[u] = s, signs[v] = t;
            return signs;
        };
        for (const int a : {-1, 1}) {
            builder.Face({at(sign(a, -1, -1), axis), at(sign(a, 1, -1), axis), at(sign(a, 1, 1), axis),
                          at(sign(a, -1, 1), axis)});
            if (cut <= 0) continue;
            for (const int s : {-1, 1})
                builder.Face({at(sign(a, s, -1), axis), at(sign(a, s, 1), axis), at(sign(a, s, 1), u),
                              at(sign(a, s, -1), u)});
        }
    }
    if (cut <= 0) return;
    for (const int x : {-1, 1})
        for (const int y : {-1, 1})
            for (const int z : {-1, 1}) builder.Face({at({x, y, z}, 0), at({x, y, z}, 1), at({x, y, z}, 2)});
}

Corners Ring(int count, float radiusX, float radiusZ, float y) {
    Corners ring;
    for (int i = 0; i < count; ++i) {
        const float angle = static_cast<float>(i) * 2 * std::numbers::pi_v<float> / static_cast<float>(count);
        ring.push_back({radiusX * std::cos(angle), y, radiusZ * std::sin(angle)});
    }
    return ring;
}

void AddBands(Builder& builder, const std::vector<Corners>& rings) {
    for (std::size_t r = 0; r + 1 < rings.size(); ++r)
        for (std::size_t i = 0, count = rings[r].size(); i < count; ++i)
            builder.Face(
                {rings[r][i], rings[r][(i + 1) % count], rings[r + 1][(i + 1) % count], rings[r + 1][i]});
}

void AddTube(Builder& builder, const Shape& shape) {
    const float half = shape.size.z / 2;
    const Corners low = Ring(shape.sides, shape.size.x, shape.size.x, -half);
    const Corners high = Ring(shape.sides, shape.size.y, shape.size.y, half);
    builder.Face(low);
    builder.Face(high);
    AddBands(builder, {low, high});
}

void AddBall(Builder& builder, const Shape& shape) {
    const int rows = std::max(4, shape.sides * 3 / 5);
    std::vector<Corners> rings;
    for (int i = 0; i <= rows; ++i) {
        const float angle = static_cast<float>(i) * std::numbers::pi_v<float> / static_cast<float>(rows);
        rings.push_back(Ring(shape.sides, shape.size.x * std::sin(angle), shape.size.z * std::sin(angle),
                             shape.size.y * std::cos(angle)));
    }
    AddBands(builder, rings);
}

// Of what lies only the upper and lower edges are cut, for there the light changes most; of what stands,
// those that stand, too.
void AddCoarseBox(Builder& builder, const Shape& shape) {
    const glm::vec3 half = shape.size / 2.0f;
    const float cut = CutOf(shape);
    const bool stands = half.y > std::max(half.x, half.z);
    const float upright = std::max(half.y - cut, 0.0f);
    const auto ring = [&](float less, float y) {
        const float part = y < 0 ? shape.taper : 1, x = half.x * part, z = half.z * part;
        if (stands)
            return Corners{{cut - x, y, -z}, {x - cut, y, -z}, {x, y, cut - z},  {x, y, z - cut},
                           {x - cut, y, z},  {cut - x, y, z},  {-x, y, z - cut}, {-x, y, cut - z}};
        return Corners{{less - x, y, less - z},
                       {x - less, y, less - z},
                       {x - less, y, z - less},
                       {less - x, y, z - less}};
    };
    const Corners low = ring(cut, -half.y), high = ring(cut, half.y);
    builder.Face(low);
    builder.Face(high);
    if (stands)
        AddBands(builder, {low, high});
    else if (upright < half.y * 0.3f)
        AddBands(builder, {low, ring(0, 0), high});
    else
        AddBands(builder, {low, ring(0, -upright), ring(0, upright), high});
}

void Add(Builder& builder, const Shape& shape, bool coarse = false) {
    builder.Begin(shape, coarse);
    if (shape.kind == Shape::Kind::Box && coarse && CutOf(shape) > 0)
        AddCoarseBox(builder, shape);
    else if (shape.kind == Shape::Kind::Box)
        AddBox(builder, shape);
    if (shape.kind == Shape::Kind::Tube) AddTube(builder, shape);
    if (shape.kind == Shape::Kind::Ball) AddBall(builder, shape);
}

// A rib, a handle, a small sign: it lies on another shape so close that from afar only that one is seen.
bool IsTrimming(const Shape& shape, const std::vector<Shape>& all) {
    constexpr float kSticksOut = 0.07f, kSmall = 0.03f;
    if (IsPaint(shape)) return false;
    const glm::vec3 half = shape.Half(), size = half * 2.0f * glm::abs(shape.pose.scale);
    const float face = size.x * size.y * size.z / std::min({size.x, size.y, size.z});
    return std::ranges::any_of(all, [&](const Shape& other) {
        if (&other == &shape || other.kind != Shape::Kind::Box) return false;
        if (!(other.colour == shape.colour) && face > kSmall) return false;
        const glm::vec3 room = other.Half() + kSticksOut;  // larger things stick out further
        const glm::vec3 otherSize = other.size * glm::abs(other.pose.scale);
        if (otherSize.x * otherSize.y * otherSize.z <= size.x * size.y * size.z) return false;
        for (int corner = 0; corner < 8; ++corner) {
            const glm::vec3 side(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1);
            const glm::vec3 at = glm::abs(other.pose.ToLocal(shape.pose.FromLocal(half * side)));
            if (at.x > room.x || at.y > room.y || at.z > room.z) return false;
        }
        return true;
    });
}

Shape Coarse(Shape shape) {
    constexpr float kRound = 0.15f, kWide = 0.05f;  // enough to be seen from afar: a bag is no plank
    if (shape.bevel < kRound || CutOf(shape) < kWide) shape.bevel = 0;
    if (shape.kind != Shape::Kind::Box) shape.sides = std::min(shape.sides, std::max(5, shape.sides * 3 / 5));
    return shape;
}

// The largest box without corners that its cut edges leave.
Mesh::Occluder BlockOf(const Shape& shape) {
    const glm::vec3 half = shape.size / 2.0f;
    return {shape.pose.position, (half - CutOf(shape) * 0.67f) * glm::abs(shape.pose.scale),
            shape.pose.rotation};
}

}  // namespace

Mesh MakeMesh(const std::vector<Shape>& shapes) {
    constexpr float kLeast = 0.3f;  // less fills no corner
    std::vector<Shape> body, trimmings;
    for (const Shape& shape : shapes) (IsTrimming(shape, shapes) ? trimmings : body).push_back(shape);
    const auto blocksOf = [](const std::vector<Shape>& all) {
        std::vector<Mesh::Occluder> blocks;
        for (const Shape& shape : all)
            if (shape.kind == Shape::Kind::Box && shape.taper == 1) blocks.push_back(BlockOf(shape));
        return blocks;
    };
    Builder builder;
    for (const Mesh::Occluder& block : blocksOf(shapes))
        if (std::min({block.half.x, block.half.y, block.half.z}) * 2 > kLeast)
            builder.mesh.occluders.push_back(block);
    builder.filled = blocksOf(body);  // sometimes there is nothing else
    for (const Shape& shape : body) Add(builder, shape);
    const std::size_t bodyCount = builder.mesh.triangles.size();
    builder.filled = blocksOf(shapes);
    for (const Shape& shape : trimmings) Add(builder, shape);
    builder.mesh.trimIndexCount = static_cast<std::uint32_t>(builder.mesh.triangles.size() - bodyCount);
    builder.filled = blocksOf(body);
    for (const Shape& shape : body) Add(builder, Coarse(shape), true);
    builder.mesh.farIndexCount = static_cast<std::uint32_t>(builder.mesh.lowDetailTriangles.size());
    builder.filled = blocksOf(shapes);
    for (const Shape& shape : trimmings) Add(builder, Coarse(shape), true);
    return std::move(builder.mesh);
}

}  // namespace tools
