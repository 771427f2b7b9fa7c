// Rotations, interpolation and random numbers.
#include "engine/core/maths.h"

#include <gtest/gtest.h>

#include "engine/core/random.h"

using namespace engine;

namespace {

TEST(Rotations, FaceTheRequestedDirection) {
    const glm::vec3 up(0, 1, 0), forward(0, 0, 1);
    for (const glm::vec3 direction :
         {glm::vec3(1, 0, 0), glm::vec3(0, 0, -2), glm::vec3(1, 2, -3), up, -up}) {
        EXPECT_LT(AngleBetween(RotationFacing(direction) * forward, direction), 0.1f);
        EXPECT_LT(AngleBetween(RotationBetween(forward, direction) * forward, direction), 0.1f);
    }
    EXPECT_EQ(RotationFacing({0, 0, 0}), glm::quat(1, 0, 0, 0));
    EXPECT_LT(AngleBetween(AxisAngle(up, 90) * forward, {1, 0, 0}), 0.1f) << "doesn't turn to the right";
    EXPECT_FLOAT_EQ(AngleDifference(350, 10), 20);
    EXPECT_FLOAT_EQ(Lerp(1.0f, 3.0f, 7.0f), 3);
    EXPECT_FLOAT_EQ(Clamp01(std::nanf("")), 0);
}

TEST(RandomNumbers, DependOnTheSeedAndStayInTheirRange) {
    Random first(7), second(7);
    for (int i = 0; i < 1000; ++i) {
        const int number = first.NextInt(-2, 3);
        EXPECT_EQ(number, second.NextInt(-2, 3));
        EXPECT_TRUE(number >= -2 && number < 3);
    }
    EXPECT_EQ(first.NextInt(5, 5), 5);
    EXPECT_GE(first.Next(), 0);
    EXPECT_LE(glm::length(first.PointInUnitSphere()), 1.0001f);
}

}  // namespace
