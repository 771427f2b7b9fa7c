// Builds meshes from a few primitives, as sources describe them:
//
//     { "box": [0.3, 0.1, 0.05], "bevel": 0.12, "taper": 0.9 }
//         a box with bevelled edges; taper narrows its lower end
//     { "tube": [0.1, 0.1, 0.5], "sides": 10 }
//         lower radius, upper radius, height
//     { "ball": [0.1, 0.2, 0.1] }
//         half its size along each axis
//     { "limb": [0, 0, 0, 0, 1, 0, 0.2, 0.2] }
//         a box from one point to another, with a width and a depth
//     { "shape": "crate" }
//         the group of that name in content/shapes
//
// Each shape may have "at" (a position), "turn" (degrees), "size" (a scale) and "colour". "times": 3 with
// "step": [2, 0, 0] makes a row of three copies, each two units from the next. Shapes without a colour take
// the colour of the group around them. A colour without # is a name, for which "colours" of a group around
// the shape has a value. If that value is null, the shape is left out.
//
// A group lists its "shapes", and may have simpler "solids" for collisions. If a group is "open", shots
// collide with the visible shapes, so that they pass where a player sees through. A figure, which is a
// character's model, lists its shapes under "bones", relative to each bone.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/assets/mesh.h"
#include "engine/core/colour.h"
#include "engine/scene/transform.h"
#include "tools/json_node.h"

namespace tools {

// A primitive: a box, a cylinder or a sphere.
struct Shape {
    enum class Kind { Box, Cylinder, Sphere };

    Kind kind = Kind::Box;
    // Box: width, height and depth. Cylinder: lower radius, upper radius and height. Sphere: the radius along
    // each axis.
    glm::vec3 size{1, 1, 1};
    float bevel = 0.12f;    // width of a box's bevelled edges, as a fraction of its shortest side
    float bottomScale = 1;  // "taper": width of a box's lower end, as a fraction of the upper end's
    int sides = 10;         // number of sides around a cylinder or sphere
    engine::Colour colour;
    engine::Pose pose;

    glm::vec3 HalfExtents() const;
};

class ShapeGroups {
public:
    // Throws a SourceError if another file has a group of the same name.
    void Add(const std::string& file, JsonNode groups);

    enum class Usage { Rendering, PlayerCollisions, ShotCollisions };

    // Returns the primitives that a source's shapes and groups stand for. `palette` says which colour each
    // colour name in the shapes stands for.
    std::vector<Shape> Expand(const std::string& file, const JsonNode& shapes,
                              const JsonNode* palette = nullptr, Usage usage = Usage::Rendering) const;

    // Returns the shapes of the character's model that `figure` names. Each member has the name of a bone,
    // and the shapes that this bone moves. Throws a SourceError if there is no such model.
    const std::vector<JsonNode::Member>& ShapesByBone(const std::string& file, const JsonNode& figure) const;

private:
    struct Group {
        std::string file;
        JsonNode source;
    };
    struct InheritedSettings;
    void AppendPrimitives(std::vector<Shape>& result, const std::string& file, const JsonNode& shapes,
                          const InheritedSettings& inherited) const;
    void AppendShape(std::vector<Shape>& result, const std::string& file, const JsonNode& source,
                     const InheritedSettings& inherited) const;
    void ExpandGroup(std::vector<Shape>& result, const std::string& file, const JsonNode& groupReference,
                     const engine::Colour& colour, const InheritedSettings& inherited) const;
    const Group& FindGroup(const std::string& file, const JsonNode& source) const;
    const JsonNode* FindShapesForUsage(const Group& group, Usage usage) const;

    std::map<std::string, Group> groups_;  // by name
};

engine::Mesh MakeMesh(const std::vector<Shape>& shapes);

}  // namespace tools
