#include "tools/shapes.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>
#include <span>

using namespace tools;

// Its trimmings hide the ends of a container while one sees them. From afar they aren't drawn.
TEST(Shapes, WhatIsLeftOfThemFromAfarHasNoHoles) {
    Shape body, frame;
    body.size = {6, 2.5f, 2.4f};
    frame.size = {0.14f, 2.56f, 2.54f};
    frame.pose.position.x = -2.95f;
    std::vector<Shape> shapes{body, frame};
    frame.pose.position.x = 2.95f;
    shapes.push_back(frame);
    const engine::Mesh mesh = MakeMesh(shapes);
    ASSERT_LT(mesh.farCount, mesh.coarse.size()) << "there are trimmings";
    glm::vec3 open(0);  // the areas of a closed surface cancel each other
    for (std::size_t i = 0; i < mesh.farCount; i += 3) {
        const auto at = [&](std::size_t corner) { return mesh.corners[mesh.coarse[i + corner]].position; };
        const glm::vec3 area = glm::cross(at(1) - at(0), at(2) - at(0));
        open += area;
        EXPECT_GT(glm::length(area), 0);
    }
    EXPECT_LT(glm::length(open), 0.01f);
}
