#include "tools/shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

#include "engine/core/maths.h"
#include "tools/colour_code.h"

using namespace engine;

namespace tools {

// ---- reading descriptions ----

// What shapes inherit from the groups around them.
struct ShapeGroups::InheritedSettings {
    Usage usage;                        // whether the shapes are for drawing or for collisions
    const JsonNode* palette = nullptr;  // colours by name; null if the shapes have no palette
    Pose pose{};
    Colour colour{0.6f, 0.6f, 0.6f, 1};  // for shapes without a colour
    int depth = 0;                       // number of groups around the shapes

    // Returns what the shapes in a group inherit. `groupReference` is the description that refers to the
    // group, and gives it a colour and a pose.
    InheritedSettings SettingsForCopy(const JsonNode& groupReference, const Colour& groupColour,
                                      const Pose& groupPose) const {
        InheritedSettings inner = *this;
        ++inner.depth;
        inner.pose = pose.FromLocal(groupPose);
        inner.colour = groupColour;
        if (const JsonNode* newPalette = groupReference.Find("colours")) inner.palette = newPalette;
        return inner;
    }
};

namespace {

// Reads a list of three numbers, or a single number that counts for all axes.
glm::vec3 ReadVector(const std::string& file, const JsonNode* source, const glm::vec3& fallback) {
    if (!source) return fallback;
    const auto numbers = source->Numbers();
    if (numbers.size() == 1) return glm::vec3(static_cast<float>(numbers[0]));
    if (numbers.size() != 3) throw SourceError(file, source->line, "write three numbers here, or one");
    return {numbers[0], numbers[1], numbers[2]};
}

// Returns the palette's entry for the colour name of a shape. Returns null if the shape's colour is no name,
// or if the palette doesn't have the name.
const JsonNode* FindInPalette(const JsonNode& shape, const JsonNode* palette) {
    const std::string colour = shape.Text("colour");
    const bool isName = !colour.empty() && colour[0] != '#';
    return isName && palette ? palette->Find(colour) : nullptr;
}

// Returns whether the palette has null for the name of a shape's colour, which hides the shape. So models can
// share a group of shapes and leave some of them out.
bool IsHiddenByPalette(const JsonNode& shape, const JsonNode* palette) {
    const JsonNode* paletteEntry = FindInPalette(shape, palette);
    return paletteEntry && paletteEntry->kind == JsonNode::Kind::Null;
}

// Reads a shape's colour, which is "#rrggbb" or a name from the palette. A shape without a colour gets the
// inherited one.
Colour ReadColour(const std::string& file, const JsonNode& shape, const JsonNode* palette,
                  const Colour& inherited) {
    const JsonNode* paletteEntry = FindInPalette(shape, palette);
    const std::string colourCode = paletteEntry ? paletteEntry->text : shape.Text("colour");
    if (colourCode.empty()) return inherited;
    const auto colour = ParseColourCode(colourCode);
    if (!colour)
        throw SourceError(
            file, shape.line,
            '"' + colourCode + "\" is no colour: write it like #f1b62d, or use a name in \"colours\"");
    return *colour;
}

// Reads the position, rotation and scale that a source gives to a shape or to a group of shapes.
Pose ReadPose(const std::string& file, const JsonNode& source) {
    constexpr const char *kPosition = "at", *kRotation = "turn", *kScale = "size";  // keys of the source
    const glm::vec3 angles = ReadVector(file, source.Find(kRotation), {0, 0, 0});   // degrees
    Pose pose;
    pose.scale = ReadVector(file, source.Find(kScale), {1, 1, 1});
    pose.rotation = FromEuler(angles);
    pose.position += ReadVector(file, source.Find(kPosition), {0, 0, 0});
    return pose;
}

// Returns the rotation whose y axis has the direction `up`, and whose z axis points as far towards `forward`
// as possible.
glm::quat RotationFromUpAndForward(const glm::vec3& up, const glm::vec3& forward) {
    const glm::vec3 right = Normalised(glm::cross(up, forward));
    return glm::quat_cast(glm::mat3(right, up, glm::cross(right, up)));
}

// Reads a limb, like an arm: a box between two points. The box's y axis goes from one point to the other. The
// box's z axis, along which the depth is measured, points to the front of the character. `shape` already has
// the values of the source's other keys.
Shape ReadLimb(const std::string& file, const JsonNode& shapeSource, Shape shape) {
    const std::vector<double> limbNumbers = shapeSource.Find("limb")->Numbers();
    if (limbNumbers.size() != 8)
        throw SourceError(file, shapeSource.line,
                          "a limb has 8 numbers: two points, the width and the depth");
    const glm::vec3 from(limbNumbers[0], limbNumbers[1], limbNumbers[2]);
    const glm::vec3 to(limbNumbers[3], limbNumbers[4], limbNumbers[5]);
    const double width = limbNumbers[6], depth = limbNumbers[7];
    shape.size = {width, glm::length(to - from), depth};
    shape.pose.position += (from + to) / 2.0f;  // the source can also move the limb, with "at"
    const glm::vec3 alongLimb = Normalised(to - from);
    // Not exactly (0, 0, 1), because a limb that points to the front would then have no defined rotation.
    const glm::vec3 forwardHint(0, 0.01f, 1);
    shape.pose.rotation = RotationFromUpAndForward(alongLimb, forwardHint);

    constexpr float kDefaultLimbBevel = 0.25f;  // rounder than other boxes
    if (!shapeSource.Find("bevel")) shape.bevel = kDefaultLimbBevel;
    return shape;
}

// A key like "box", which says what kind of shape a source describes. The key's value is the shape's size.
struct KindKey {
    const char* name;
    Shape::Kind kind;
};
constexpr KindKey kKindKeys[] = {
    {"box", Shape::Kind::Box}, {"tube", Shape::Kind::Cylinder}, {"ball", Shape::Kind::Sphere}};

// Returns the key "box" for a source like { "box": [1, 2, 1] }. Returns null for a limb, whose size follows
// from its two ends.
const KindKey* FindKindKey(const JsonNode& source) {
    for (const KindKey& key : kKindKeys)
        if (source.Find(key.name)) return &key;
    return nullptr;
}

// Reads a single shape. Its pose is relative to the group that contains it.
Shape ReadShape(const std::string& file, const JsonNode& source, const Colour& colour) {
    constexpr double kDefaultBevel = 0.12;  // fraction of the shortest side
    constexpr double kDefaultSides = 10;    // around a cylinder or sphere
    Shape shape;
    shape.colour = colour;
    shape.bevel = static_cast<float>(source.Number("bevel", kDefaultBevel));
    shape.bottomScale = static_cast<float>(source.Number("taper", 1));  // narrows the lower end of a box
    shape.sides = static_cast<int>(std::clamp(source.Number("sides", kDefaultSides), 3.0, 64.0));
    shape.pose = ReadPose(file, source);

    const KindKey* kindKey = FindKindKey(source);
    const bool isLimb = !kindKey;
    if (isLimb) return ReadLimb(file, source, shape);
    shape.kind = kindKey->kind;
    shape.size = ReadVector(file, source.Find(kindKey->name), {1, 1, 1});
    return shape;
}

// Returns the poses of a shape and its copies, which form a row. For a source with "times": 3 and
// "step": [2, 0, 0], returns three poses, each two units from the next one.
std::vector<Pose> ReadPosesOfCopies(const std::string& file, const JsonNode& source, const Pose& firstPose) {
    const glm::vec3 offsetPerCopy = ReadVector(file, source.Find("step"), {0, 0, 0});
    const int count = static_cast<int>(std::clamp(source.Number("times", 1), 0.0, 1000.0));
    std::vector<Pose> poses;
    for (int i = 0; i < count; ++i) {
        Pose& pose = poses.emplace_back(firstPose);
        pose.position += offsetPerCopy * static_cast<float>(i);
    }
    return poses;
}

// Returns whether a source describes a primitive. Any other source names a group of shapes.
bool IsPrimitive(const JsonNode& source) {
    const auto has = [&](const char* key) { return source.Find(key) != nullptr; };
    return has("box") || has("tube") || has("ball") || has("limb");
}

void RejectUnknownShapeKeys(const std::string& file, const JsonNode& source) {
    source.RejectUnknownKeys({"box", "tube", "ball", "limb", "shape", "at", "turn", "size", "colour",
                              "colours", "times", "step", "bevel", "taper", "sides"},
                             file);
}

// Throws a SourceError if groups are nested so deeply that one of them must contain itself.
void RejectEndlessGroup(const std::string& file, const JsonNode& source, int depth) {
    constexpr int kMaxDepth = 20;
    if (depth > kMaxDepth) throw SourceError(file, source.line, "this group of shapes contains itself");
}

// Appends a primitive and its copies. `groupPose` is the pose of the group that contains them.
void AppendPrimitiveAndCopies(std::vector<Shape>& result, const std::string& file, const JsonNode& source,
                              const Colour& colour, const Pose& groupPose) {
    Shape shape = ReadShape(file, source, colour);
    for (const Pose& poseInGroup : ReadPosesOfCopies(file, source, shape.pose)) {
        shape.pose = groupPose.FromLocal(poseInGroup);
        result.push_back(shape);
    }
}

}  // namespace

glm::vec3 Shape::HalfExtents() const {
    if (kind == Kind::Box) return size / 2.0f;
    if (kind == Kind::Sphere) return size;
    const float radius = std::max(size.x, size.y);
    return {radius, size.z / 2, radius};
}

void ShapeGroups::Add(const std::string& file, JsonNode groups) {
    for (auto& [name, group] : groups.members) {
        const auto [existing, isNew] = groups_.emplace(name, Group{file, std::move(group)});
        if (!isNew)
            throw SourceError(
                file, group.line,
                existing->second.file + " already has a shape called " + name + ": choose another name");
    }
}

const std::vector<JsonNode::Member>& ShapeGroups::ShapesByBone(const std::string& file,
                                                               const JsonNode& figure) const {
    const auto group = groups_.find(figure.text);
    const JsonNode* bones = group == groups_.end() ? nullptr : group->second.source.Find("bones");
    if (!bones)
        throw SourceError(file, figure.line, "there is no figure \"" + figure.text + "\" in content/shapes");
    return bones->members;
}

std::vector<Shape> ShapeGroups::Expand(const std::string& file, const JsonNode& shapes,
                                       const JsonNode* palette, Usage usage) const {
    std::vector<Shape> result;
    AppendPrimitives(result, file, shapes, {.usage = usage, .palette = palette});
    return result;
}

// Returns the group that a description names under the key "shape". Throws a SourceError if there is none.
const ShapeGroups::Group& ShapeGroups::FindGroup(const std::string& file, const JsonNode& source) const {
    const std::string name = source.Text("shape");
    if (name.empty())
        throw SourceError(file, source.line,
                          "a shape needs \"box\", \"tube\", \"ball\", \"limb\" or \"shape\"");
    const auto found = groups_.find(name);
    if (found == groups_.end())
        throw SourceError(file, source.line, "there is no shape \"" + name + "\" in content/shapes");
    return found->second;
}

// Appends the primitives that a shape or a list of shapes stands for.
void ShapeGroups::AppendPrimitives(std::vector<Shape>& result, const std::string& file,
                                   const JsonNode& shapes, const InheritedSettings& inherited) const {
    if (shapes.kind != JsonNode::Kind::List) return AppendShape(result, file, shapes, inherited);
    for (const JsonNode& shape : shapes.items) AppendPrimitives(result, file, shape, inherited);
}

// Appends the primitives that a single shape stands for: a primitive with its copies, or the contents of a
// group.
void ShapeGroups::AppendShape(std::vector<Shape>& result, const std::string& file, const JsonNode& source,
                              const InheritedSettings& inherited) const {
    RejectUnknownShapeKeys(file, source);
    RejectEndlessGroup(file, source, inherited.depth);
    if (IsHiddenByPalette(source, inherited.palette)) return;
    const Colour colour = ReadColour(file, source, inherited.palette, inherited.colour);

    if (IsPrimitive(source))
        AppendPrimitiveAndCopies(result, file, source, colour, inherited.pose);
    else
        ExpandGroup(result, file, source, colour, inherited);
}

// Appends the primitives of the group that a source refers to, once for each copy that the source asks for.
void ShapeGroups::ExpandGroup(std::vector<Shape>& result, const std::string& file,
                              const JsonNode& groupReference, const Colour& colour,
                              const InheritedSettings& inherited) const {
    const Group& group = FindGroup(file, groupReference);
    const Pose firstPose = ReadPose(file, groupReference);
    const std::vector<Pose> copyPoses = ReadPosesOfCopies(file, groupReference, firstPose);
    if (copyPoses.empty()) return;  // the source has "times": 0
    const JsonNode* shapes = FindShapesForUsage(group, inherited.usage);
    if (!shapes)
        throw SourceError(file, groupReference.line,
                          "the shape \"" + groupReference.Text("shape") + "\" has no \"shapes\"");
    for (const Pose& copyPose : copyPoses)
        AppendPrimitives(result, group.file, *shapes,
                         inherited.SettingsForCopy(groupReference, colour, copyPose));
}

// Returns the shapes in a group that fit the usage. For collisions, these are the simpler shapes under the
// key "solids" if there are any, and otherwise the visible shapes. Shots always collide with the visible
// shapes of an "open" group, like a fence, because players see through it.
const JsonNode* ShapeGroups::FindShapesForUsage(const Group& group, Usage usage) const {
    const JsonNode& source = group.source;
    if (source.kind != JsonNode::Kind::Object) return &source;
    const bool usesVisibleShapes =
        usage == Usage::Rendering || (usage == Usage::ShotCollisions && source.Find("open"));
    const JsonNode* solids = source.Find("solids");
    return solids && !usesVisibleShapes ? solids : source.Find("shapes");
}

// ---- building meshes ----

namespace {

using Polygon = std::vector<glm::vec3>;

std::uint32_t PackColour(const Colour& colour) {
    const auto toByte = [](float value) {
        return static_cast<std::uint32_t>(std::lround(Clamp01(value) * 255));
    };
    return toByte(colour.r) | toByte(colour.g) << 8 | toByte(colour.b) << 16 | toByte(colour.a) << 24;
}

enum class LevelOfDetail { Full, Low };  // low detail is drawn from afar

class MeshBuilder {
public:
    Mesh mesh;
    // Faces inside these boxes are left out, because nobody sees them.
    std::vector<Mesh::Occluder> hidingBoxes;

    std::vector<std::uint32_t>& IndicesOf(LevelOfDetail detail) {
        return detail == LevelOfDetail::Low ? mesh.lowDetailIndices : mesh.indices;
    }

    // Begins a shape, which gives the next faces their pose and colour.
    void BeginShape(const Shape& shape, LevelOfDetail detail) {
        triangles_ = &IndicesOf(detail);
        shape_ = &shape;
        colour_ = PackColour(shape.colour);
    }

    // Adds a convex polygon in the shape's space to the mesh, and turns its visible side outwards. Leaves out
    // polygons that nobody could see.
    void AddFace(Polygon polygon) {
        constexpr float kMinLength = 1e-12f;
        const glm::vec3 localNormal = TurnOutwards(polygon);
        if (glm::length(localNormal) < kMinLength) return;  // the polygon has no area
        // Normals are divided by the scale, so that they stay perpendicular to a stretched face.
        const glm::vec3 normal =
            Normalised(shape_->pose.rotation * (localNormal / glm::length(localNormal) / shape_->pose.scale));
        for (glm::vec3& vertex : polygon) vertex = shape_->pose.FromLocal(vertex);
        if (IsHidden(polygon)) return;
        AppendTriangles(polygon, normal);
    }

    // Adds the side faces between polygons that lie above each other and have equally many vertices, like the
    // rings of a barrel.
    void AddFacesBetween(const std::vector<Polygon>& rings) {
        for (std::size_t ring = 0; ring + 1 < rings.size(); ++ring) {
            const Polygon &from = rings[ring], &to = rings[ring + 1];
            for (std::size_t i = 0; i < from.size(); ++i) {
                const std::size_t next = (i + 1) % from.size();
                AddFace({from[i], from[next], to[next], to[i]});
            }
        }
    }

private:
    // Puts the polygon's vertices into the order in which its visible side is outside, and returns its
    // normal, whose length isn't 1. All shapes are convex and have the origin inside, so outside is the side
    // that is turned away from the origin.
    static glm::vec3 TurnOutwards(Polygon& polygon) {
        glm::vec3 normal(0), sum(0);  // the sum of all vertices points from the origin to the polygon
        for (std::size_t i = 0; i < polygon.size(); ++i) {
            normal += glm::cross(polygon[i], polygon[(i + 1) % polygon.size()]);
            sum += polygon[i];
        }
        const bool isInwards = glm::dot(normal, sum) < 0;
        if (!isInwards) return normal;
        std::reverse(polygon.begin(), polygon.end());
        return -normal;
    }

    // Divides the polygon into triangles that all begin at its first vertex.
    void AppendTriangles(const Polygon& polygon, const glm::vec3& normal) {
        const auto first = static_cast<std::uint32_t>(mesh.vertices.size());
        for (const glm::vec3& vertex : polygon) mesh.vertices.push_back({vertex, normal, {0, 0}, colour_});
        for (std::uint32_t i = 1; i + 1 < polygon.size(); ++i)
            triangles_->insert(triangles_->end(), {first, first + i, first + i + 1});
    }

    // Returns whether the polygon is inside one of the hiding boxes.
    bool IsHidden(const Polygon& polygon) const {
        return std::ranges::any_of(hidingBoxes, [&](const Mesh::Occluder& box) {
            return std::ranges::all_of(polygon, [&](const glm::vec3& vertex) {
                const glm::vec3 offset = glm::abs(glm::inverse(box.rotation) * (vertex - box.centre));
                return offset.x < box.halfSize.x && offset.y < box.halfSize.y && offset.z < box.halfSize.z;
            });
        });
    }

    std::vector<std::uint32_t>* triangles_ = &mesh.indices;
    const Shape* shape_ = nullptr;
    std::uint32_t colour_ = 0;  // 0xaabbggrr
};

// Returns whether a shape is a marking that is painted on the ground, like a white line. Sources describe
// these as very flat boxes.
bool IsGroundMarking(const Shape& shape) {
    constexpr float kMaxHeight = 0.005f;
    const glm::vec3 up = shape.pose.rotation * glm::vec3(0, 1, 0);
    return shape.kind == Shape::Kind::Box && shape.size.y <= kMaxHeight && up.y > 0.999f;
}

// Stores in each vertex of a painted line, in place of texture coordinates, the offset from the vertex to the
// line's centre line. From afar, the renderer moves the vertices in the opposite direction, which widens the
// line, because thin lines would break into dashes.
void StoreOffsetsToCentreLine(MeshBuilder& builder, std::size_t firstVertex, const Shape& line,
                              int widthAxis) {
    for (std::size_t i = firstVertex; i < builder.mesh.vertices.size(); ++i) {
        Mesh::Vertex& vertex = builder.mesh.vertices[i];
        glm::vec3 pointOnCentreLine = line.pose.ToLocal(vertex.position);
        pointOnCentreLine[widthAxis] = 0;
        const glm::vec3 offset = line.pose.FromLocal(pointOnCentreLine) - vertex.position;
        vertex.uv = {offset.x, offset.z};
    }
}

// Adds a horizontal rectangle between two opposite corners, at the height of the upper one.
void AddHorizontalRectangle(MeshBuilder& builder, const glm::vec3& min, const glm::vec3& max) {
    builder.AddFace(
        {{min.x, max.y, min.z}, {min.x, max.y, max.z}, {max.x, max.y, max.z}, {max.x, max.y, min.z}});
}

// Adds a painted line in pieces, because the renderer computes the light per vertex, and a line in one piece
// would only have vertices at its ends.
void AddPaintedLine(MeshBuilder& builder, const Shape& line, int lengthAxis, int widthAxis) {
    constexpr float kMaxPieceLength = 3;
    const glm::vec3 halfSize = line.size / 2.0f;
    const std::size_t firstVertex = builder.mesh.vertices.size();
    const int pieceCount = static_cast<int>(line.size[lengthAxis] / kMaxPieceLength) + 1;
    const auto pieceBoundary = [&](int piece) {
        const float fraction = static_cast<float>(piece) / static_cast<float>(pieceCount);
        return halfSize[lengthAxis] * (2.0f * fraction - 1);
    };
    for (int piece = 0; piece < pieceCount; ++piece) {
        glm::vec3 min = -halfSize, max = halfSize;
        min[lengthAxis] = pieceBoundary(piece);
        max[lengthAxis] = pieceBoundary(piece + 1);
        AddHorizontalRectangle(builder, min, max);
    }
    // The renderer widens distant lines by these offsets, so that they stay visible.
    StoreOffsetsToCentreLine(builder, firstVertex, line, widthAxis);
}

// Adds a marking on the ground, of which only the upper side is drawn: a line, or a wider area.
void AddGroundMarking(MeshBuilder& builder, const Shape& shape) {
    constexpr float kMaxLineWidth = 0.3f;
    constexpr int kAxisX = 0, kAxisZ = 2;
    const bool isLongerInX = shape.size.x > shape.size.z;
    const int lengthAxis = isLongerInX ? kAxisX : kAxisZ, widthAxis = isLongerInX ? kAxisZ : kAxisX;
    const float length = shape.size[lengthAxis], width = shape.size[widthAxis];
    const bool isLine = width <= kMaxLineWidth && length > 2 * width;
    if (isLine)
        AddPaintedLine(builder, shape, lengthAxis, widthAxis);
    else
        AddHorizontalRectangle(builder, -shape.size / 2.0f, shape.size / 2.0f);
}

// Returns the width of a box's bevelled edges. A long wall gets 0, because very narrow bevels would break
// into dashes on the screen.
float BevelWidth(const Shape& shape) {
    constexpr float kMinFraction = 1 / 250.0f;  // fraction of the longest side
    const auto [shortest, longest] = std::minmax({shape.size.x, shape.size.y, shape.size.z});
    const float width = shortest * shape.bevel;
    return width < longest * kMinFraction ? 0 : width;
}

// A box with bevelled edges. A corner is given by -1 or 1 on each axis. Because the bevels cut off each
// corner, a corner has three vertices, one on each of its three sides.
struct BevelledBox {
    glm::vec3 halfSize;
    float bevel, bottomScale;

    // Returns the vertex of a corner that is on the side perpendicular to `sideAxis`.
    glm::vec3 VertexOnSide(const glm::ivec3& corner, int sideAxis) const {
        glm::vec3 position;
        for (int i = 0; i < 3; ++i)
            position[i] = static_cast<float>(corner[i]) * (halfSize[i] - (i == sideAxis ? 0 : bevel));
        if (position.y < 0) {
            position.x *= bottomScale;
            position.z *= bottomScale;
        }
        return position;
    }
};

// Returns a corner of a box as -1 or 1 on each axis. The three signs are for `axis` and the two axes that
// follow it, where x follows after z. So callers can use the same code for the sides of all three axes.
glm::ivec3 CornerOf(int axis, int sign, int secondSign, int thirdSign) {
    glm::ivec3 corner;
    corner[axis] = sign;
    corner[(axis + 1) % 3] = secondSign;
    corner[(axis + 2) % 3] = thirdSign;
    return corner;
}

// Adds one of the two sides of a box that are perpendicular to an axis: the side at the lower end of the axis
// if `sign` is -1, or the side at the upper end if `sign` is 1.
void AddBoxSide(MeshBuilder& builder, const BevelledBox& box, int axis, int sign) {
    builder.AddFace({box.VertexOnSide(CornerOf(axis, sign, -1, -1), axis),
                     box.VertexOnSide(CornerOf(axis, sign, 1, -1), axis),
                     box.VertexOnSide(CornerOf(axis, sign, 1, 1), axis),
                     box.VertexOnSide(CornerOf(axis, sign, -1, 1), axis)});
}

// Adds the bevels along two of the four edges of a side: the edges that it shares with the two sides
// perpendicular to the next axis. Called for all six sides, this adds the bevels of all twelve edges.
void AddEdgeBevels(MeshBuilder& builder, const BevelledBox& box, int axis, int sign) {
    const int nextAxis = (axis + 1) % 3;
    for (const int nextSign : {-1, 1}) {
        const glm::ivec3 begin = CornerOf(axis, sign, nextSign, -1), end = CornerOf(axis, sign, nextSign, 1);
        builder.AddFace({box.VertexOnSide(begin, axis), box.VertexOnSide(end, axis),
                         box.VertexOnSide(end, nextAxis), box.VertexOnSide(begin, nextAxis)});
    }
}

// Adds the triangles that are left between the bevels at the eight corners of a box.
void AddCornerTriangles(MeshBuilder& builder, const BevelledBox& box) {
    for (const int x : {-1, 1})
        for (const int y : {-1, 1})
            for (const int z : {-1, 1})
                builder.AddFace({box.VertexOnSide({x, y, z}, 0), box.VertexOnSide({x, y, z}, 1),
                                 box.VertexOnSide({x, y, z}, 2)});
}

// Adds a box. Bevels leave gaps between its six sides, which further faces fill.
void AddBox(MeshBuilder& builder, const Shape& shape) {
    const BevelledBox box{shape.size / 2.0f, BevelWidth(shape), shape.bottomScale};
    const bool isBevelled = box.bevel > 0;
    for (int axis = 0; axis < 3; ++axis)
        for (const int sign : {-1, 1}) {
            AddBoxSide(builder, box, axis, sign);
            if (isBevelled) AddEdgeBevels(builder, box, axis, sign);
        }
    if (isBevelled) AddCornerTriangles(builder, box);
}

Polygon HorizontalEllipse(int vertexCount, float radiusX, float radiusZ, float y) {
    Polygon ellipse;
    for (int i = 0; i < vertexCount; ++i) {
        const float angle =
            static_cast<float>(i) * 2 * std::numbers::pi_v<float> / static_cast<float>(vertexCount);
        ellipse.push_back({radiusX * std::cos(angle), y, radiusZ * std::sin(angle)});
    }
    return ellipse;
}

// Adds a cylinder or cone: two discs, and the surface between them.
void AddCylinder(MeshBuilder& builder, const Shape& shape) {
    const float lowerRadius = shape.size.x, upperRadius = shape.size.y, halfHeight = shape.size.z / 2;
    const Polygon bottom = HorizontalEllipse(shape.sides, lowerRadius, lowerRadius, -halfHeight);
    const Polygon top = HorizontalEllipse(shape.sides, upperRadius, upperRadius, halfHeight);
    builder.AddFace(bottom);
    builder.AddFace(top);
    builder.AddFacesBetween({bottom, top});
}

// Adds an ellipsoid as bands between horizontal rings, from the top to the bottom.
void AddSphere(MeshBuilder& builder, const Shape& shape) {
    const int bandCount = std::max(4, shape.sides * 3 / 5);  // makes the faces nearly square
    std::vector<Polygon> rings;
    for (int i = 0; i <= bandCount; ++i) {
        const float angle = static_cast<float>(i) * std::numbers::pi_v<float> / static_cast<float>(bandCount);
        rings.push_back(HorizontalEllipse(shape.sides, shape.size.x * std::sin(angle),
                                          shape.size.z * std::sin(angle), shape.size.y * std::cos(angle)));
    }
    builder.AddFacesBetween(rings);
}

// ---- meshes for a distance ----

struct HalfCrossSectionSize {
    float x, z;
};

// Returns half the size of a box's horizontal cross-section at the height `y`, which is 0 at the box's
// centre. A tapered box is narrower at its lower end. For simplicity, its whole lower half has the size of
// that end.
HalfCrossSectionSize HalfCrossSection(const Shape& box, float y) {
    const float scale = y < 0 ? box.bottomScale : 1;
    return {box.size.x / 2.0f * scale, box.size.z / 2.0f * scale};
}

// Adds a box that is higher than wide, as it is drawn from afar: to save triangles, only its four upright
// edges are bevelled, which are the longest. So its horizontal cross-section is a rectangle whose corners
// are cut off, which makes an octagon. The lower octagon of a tapered box is smaller.
void AddLowDetailPillar(MeshBuilder& builder, const Shape& shape) {
    const float halfHeight = shape.size.y / 2.0f, bevel = BevelWidth(shape);
    const auto octagonAt = [&](float y) {  // two vertices at each corner of the rectangle
        const auto [x, z] = HalfCrossSection(shape, y);
        return Polygon{{bevel - x, y, -z}, {x - bevel, y, -z}, {x, y, bevel - z},  {x, y, z - bevel},
                       {x - bevel, y, z},  {bevel - x, y, z},  {-x, y, z - bevel}, {-x, y, bevel - z}};
    };
    const Polygon bottom = octagonAt(-halfHeight), top = octagonAt(halfHeight);
    builder.AddFace(bottom);  // AddFace() itself turns each face outwards
    builder.AddFace(top);
    builder.AddFacesBetween({bottom, top});
}

// Returns a box's horizontal cross-section at the height `y`, made smaller by `inset` on each side.
Polygon InsetCrossSection(const Shape& box, float y, float inset) {
    const auto [halfX, halfZ] = HalfCrossSection(box, y);
    const float minX = inset - halfX, maxX = halfX - inset, minZ = inset - halfZ, maxZ = halfZ - inset;
    return {{minX, y, minZ}, {maxX, y, minZ}, {maxX, y, maxZ}, {minX, y, maxZ}};
}

// Adds a box that is wider than high, as it is drawn from afar: only its upper and lower edges are bevelled,
// because the light changes most there. From the side, it looks like this:
//
//       ______
//      /      \    upper bevel
//     |        |   upright part, which is left out if it is low
//      \______/    lower bevel
void AddLowDetailSlab(MeshBuilder& builder, const Shape& shape) {
    const float halfHeight = shape.size.y / 2.0f, bevel = BevelWidth(shape);
    const Polygon bottom = InsetCrossSection(shape, -halfHeight, bevel);
    const Polygon top = InsetCrossSection(shape, halfHeight, bevel);
    builder.AddFace(bottom);  // AddFace() itself turns each face outwards
    builder.AddFace(top);
    // An upright part that would take up less than this fraction of the box's height is left out, which saves
    // triangles. The two bevels then meet halfway up.
    constexpr float kMinUprightFraction = 0.3f;
    const float halfUprightHeight = std::max(halfHeight - bevel, 0.0f);
    const bool omitsUprightPart = halfUprightHeight < halfHeight * kMinUprightFraction;
    if (omitsUprightPart)
        builder.AddFacesBetween({bottom, InsetCrossSection(shape, 0, 0), top});
    else
        builder.AddFacesBetween({bottom, InsetCrossSection(shape, -halfUprightHeight, 0),
                                 InsetCrossSection(shape, halfUprightHeight, 0), top});
}

// Adds a box as it is drawn from afar, with only those bevels that players notice from there.
void AddLowDetailBevelledBox(MeshBuilder& builder, const Shape& shape) {
    const bool isPillar = shape.size.y > std::max(shape.size.x, shape.size.z);
    if (isPillar)
        AddLowDetailPillar(builder, shape);
    else
        AddLowDetailSlab(builder, shape);
}

// Returns a simpler shape to draw from afar, without bevels that are too small to be seen from there. Wide
// bevels stay, so that a bag doesn't look like a plank.
Shape ReduceDetail(Shape shape) {
    constexpr float kMinBevel = 0.15f, kMinBevelWidth = 0.05f;
    if (shape.bevel < kMinBevel || BevelWidth(shape) < kMinBevelWidth) shape.bevel = 0;
    if (shape.kind != Shape::Kind::Box) shape.sides = std::min(shape.sides, std::max(5, shape.sides * 3 / 5));
    return shape;
}

// ---- whole meshes ----

void AddShape(MeshBuilder& builder, const Shape& shape) {
    builder.BeginShape(shape, LevelOfDetail::Full);
    if (shape.kind == Shape::Kind::Cylinder)
        AddCylinder(builder, shape);
    else if (shape.kind == Shape::Kind::Sphere)
        AddSphere(builder, shape);
    else if (IsGroundMarking(shape))
        AddGroundMarking(builder, shape);
    else
        AddBox(builder, shape);
}

// Adds a simpler version of a shape, which is drawn from afar.
void AddLowDetailShape(MeshBuilder& builder, const Shape& fullShape) {
    const Shape shape = ReduceDetail(fullShape);  // with fewer sides, and without small bevels
    builder.BeginShape(shape, LevelOfDetail::Low);
    if (shape.kind == Shape::Kind::Cylinder)
        AddCylinder(builder, shape);
    else if (shape.kind == Shape::Kind::Sphere)
        AddSphere(builder, shape);
    else if (BevelWidth(shape) > 0)
        AddLowDetailBevelledBox(builder, shape);
    else if (IsGroundMarking(shape))
        AddGroundMarking(builder, shape);
    else
        AddBox(builder, shape);
}

// Returns whether a shape is inside a box, or sticks out of the box only a little, like a sign on a wall.
// Checks the eight corners of the shape's bounding box.
bool IsNearlyInside(const Shape& shape, const Shape& box) {
    constexpr float kMaxOverhang = 0.07f;  // how far the shape may stick out, in the box's own space
    const glm::vec3 halfSize = shape.HalfExtents(), limit = box.HalfExtents() + kMaxOverhang;
    for (int corner = 0; corner < 8; ++corner) {
        // The three bits of a corner's number tell at which end of each axis the corner is.
        const glm::vec3 signs(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1);
        const glm::vec3 position = shape.pose.FromLocal(halfSize * signs);
        const glm::vec3 offsetInBox = glm::abs(box.pose.ToLocal(position));
        if (offsetInBox.x > limit.x || offsetInBox.y > limit.y || offsetInBox.z > limit.z) return false;
    }
    return true;
}

glm::vec3 ScaledSize(const Shape& shape) { return shape.HalfExtents() * 2.0f * glm::abs(shape.pose.scale); }

float BoxVolume(const glm::vec3& size) { return size.x * size.y * size.z; }

float LargestFaceArea(const glm::vec3& size) {
    const float shortestSide = std::min({size.x, size.y, size.z});
    return BoxVolume(size) / shortestSide;  // the product of the two longer sides
}

// Returns whether a shape is only a detail on a larger box, which players don't miss from afar.
bool IsDetailOfBox(const Shape& shape, const Shape& box) {
    constexpr float kMaxInconspicuousArea = 0.03f;  // square units
    const glm::vec3 size = ScaledSize(shape);
    const bool isLarge = LargestFaceArea(size) > kMaxInconspicuousArea;
    // Players would notice from afar that a large detail of another colour is missing.
    const bool isNoticeable = isLarge && box.colour != shape.colour;
    return !isNoticeable && BoxVolume(ScaledSize(box)) > BoxVolume(size) && IsNearlyInside(shape, box);
}

// Returns whether a shape is a decoration: a small detail on a larger box, like a rib, a handle or a sign.
// Decorations aren't drawn from afar. `shape` has to be an element of `allShapes`.
bool IsDecoration(const Shape& shape, const std::vector<Shape>& allShapes) {
    // Markings on the ground are also drawn from afar, where the renderer widens them.
    if (IsGroundMarking(shape)) return false;
    return std::ranges::any_of(allShapes, [&](const Shape& other) {
        const bool isSameShape = &other == &shape;
        return !isSameShape && other.kind == Shape::Kind::Box && IsDetailOfBox(shape, other);
    });
}

struct MeshParts {
    std::vector<Shape> body, decorations;
};

MeshParts SplitOffDecorations(const std::vector<Shape>& shapes) {
    MeshParts parts;
    for (const Shape& shape : shapes)
        (IsDecoration(shape, shapes) ? parts.decorations : parts.body).push_back(shape);
    return parts;
}

// Returns the solid inside of each box: a slightly smaller box, without the corners that the bevels cut off.
// Faces inside or behind an opaque box can't be seen, so they don't have to be drawn.
std::vector<Mesh::Occluder> FindOpaqueBoxes(const std::vector<Shape>& shapes) {
    std::vector<Mesh::Occluder> boxes;
    for (const Shape& shape : shapes) {
        if (shape.kind != Shape::Kind::Box || shape.bottomScale != 1) continue;
        constexpr float kInset = 0.67f;  // how much smaller on each side, as a fraction of the bevel
        const glm::vec3 halfSize =
            (shape.size / 2.0f - BevelWidth(shape) * kInset) * glm::abs(shape.pose.scale);
        boxes.push_back({shape.pose.position, halfSize, shape.pose.rotation});
    }
    return boxes;
}

// Returns the boxes that are large enough to hide other objects behind them.
std::vector<Mesh::Occluder> SelectOccluders(const std::vector<Mesh::Occluder>& boxes) {
    constexpr float kMinOccluderSize = 0.3f;
    std::vector<Mesh::Occluder> occluders;
    for (const Mesh::Occluder& box : boxes)
        if (std::min({box.halfSize.x, box.halfSize.y, box.halfSize.z}) * 2 > kMinOccluderSize)
            occluders.push_back(box);
    return occluders;
}

// Adds shapes to the mesh's version in full detail, or to the simpler version that is drawn from afar. Faces
// inside the hiding boxes are left out.
void AddShapes(MeshBuilder& builder, const std::vector<Shape>& shapes,
               const std::vector<Mesh::Occluder>& hidingBoxes, LevelOfDetail detail) {
    builder.hidingBoxes = hidingBoxes;
    for (const Shape& shape : shapes)
        if (detail == LevelOfDetail::Low)
            AddLowDetailShape(builder, shape);
        else
            AddShape(builder, shape);
}

}  // namespace

// Builds the mesh of an object, in full detail and in a simpler version for a distance. Objects that are even
// farther away are drawn without decorations, which are small details on larger boxes, like handles. So the
// decorations come last in both lists of indices, where the renderer can leave them out.
Mesh MakeMesh(const std::vector<Shape>& shapes) {
    const MeshParts parts = SplitOffDecorations(shapes);
    const auto opaqueBoxes = FindOpaqueBoxes(shapes);
    // Decorations don't hide faces of the body, because these faces would be missing when the decorations
    // aren't drawn.
    const auto boxesHidingBodyFaces = FindOpaqueBoxes(parts.body);

    MeshBuilder builder;
    Mesh& mesh = builder.mesh;
    const auto addShapesAndCountBodyIndices = [&](LevelOfDetail detail) {
        AddShapes(builder, parts.body, boxesHidingBodyFaces, detail);
        const auto bodyIndexCount = static_cast<std::uint32_t>(builder.IndicesOf(detail).size());
        AddShapes(builder, parts.decorations, opaqueBoxes, detail);
        return bodyIndexCount;
    };
    const std::uint32_t bodyIndexCount = addShapesAndCountBodyIndices(LevelOfDetail::Full);
    mesh.decorationIndexCount = static_cast<std::uint32_t>(mesh.indices.size()) - bodyIndexCount;
    mesh.lowDetailBodyIndexCount = addShapesAndCountBodyIndices(LevelOfDetail::Low);

    // Occluders are boxes that hide other objects, which then needn't be drawn. They include decorations,
    // although these aren't drawn from afar, because the larger boxes around them hide nearly the same.
    mesh.occluders = SelectOccluders(opaqueBoxes);
    return std::move(mesh);
}

}  // namespace tools
