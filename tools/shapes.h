// Models out of a few simple shapes, as sources write them:
//
//     { "box": [0.3, 0.1, 0.05], "bevel": 0.12, "taper": 0.9 }
//         with cut edges; taper narrows its lower end
//     { "tube": [0.1, 0.1, 0.5], "sides": 10 }
//         radius below, radius above, height
//     { "ball": [0.1, 0.2, 0.1] }
//         half its size each way
//     { "limb": [0, 0, 0, 0, 1, 0, 0.2, 0.2] }
//         a box from here to there, so wide and deep
//     { "shape": "crate" }
//         what content/shapes calls so
//
// Each may say "at", "turn" (degrees), "size" (times), "colour", and "times" with "step" for a row of them.
// Shapes without a colour take that of the group around them. A colour without # is a name, which "colours"
// around it explains; where that says null the shape is left out.
//
// A group lists its shapes, and may say with "solids" what things bump into instead of them. Through one that
// is "open" shots fly wherever one sees through it. A figure lists them under "bones", each around its bone.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/assets/mesh.h"
#include "engine/core/colour.h"
#include "engine/scene/transform.h"
#include "tools/json_node.h"

namespace tools {

struct Shape {
    enum class Kind { Box, Tube, Ball };

    Kind kind = Kind::Box;
    glm::vec3 size{1, 1, 1};  // as its source says
    float bevel = 0.12f, taper = 1;
    int sides = 10;
    engine::Colour colour;
    engine::Pose pose;

    glm::vec3 Half() const;  // its size, each way from the middle
};

class ShapeGroups {
public:
    void Add(const std::string& file, JsonNode groups);  // refuses a name with two meanings

    enum class Meets { Eyes, Bodies, Shots };

    // What eyes see of them, bodies bump into, or shots hit. Throws a SourceError.
    std::vector<Shape> Expand(const std::string& file, const JsonNode& shapes,
                              const JsonNode* colours = nullptr, Meets meets = Meets::Eyes) const;
    // The shapes on each bone. Throws if there is no such figure.
    const std::vector<JsonNode::Member>& Bones(const std::string& file, const JsonNode& figure) const;

private:
    struct Group {
        std::string file;
        JsonNode source;
    };
    struct Around;
    void Expand(const std::string& file, const JsonNode& shapes, const Around& around, Meets meets,
                std::vector<Shape>& out) const;

    std::map<std::string, Group> groups_;
};

engine::Mesh MakeMesh(const std::vector<Shape>& shapes);

}  // namespace tools
