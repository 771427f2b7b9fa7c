/*
 * Checks a three-point curve: halfway it is at 0.25 P0 + 0.5 P1 + 0.25 P2 = (2, 2, 0), and 4 steps
 * give 5 positions.
 */
#include "client/ai/zombieraid/bezier.h"

#include <gtest/gtest.h>

TEST(Bezier, LeadsFromTheFirstPointToTheLast) {
    const std::vector<glm::vec3> points{{0, 0, 0}, {2, 4, 0}, {4, 0, 0}};
    EXPECT_EQ(Bezier::GetPosition(points, 0.5f), glm::vec3(2, 2, 0));
    const std::vector<glm::vec3> positions = Bezier::GetPositions(points, 4);
    ASSERT_EQ(positions.size(), 5u);
    EXPECT_EQ(positions.front(), points.front());
    EXPECT_EQ(positions.back(), points.back());
}
