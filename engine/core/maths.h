// Mathematics that glm doesn't have, or does differently. All angles are in degrees.
#pragma once

#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>

namespace engine {

inline constexpr float kDegreesPerRadian = 57.29577951f;

inline float Clamp01(float value) { return value > 0 ? value < 1 ? value : 1 : 0; }  // NaN becomes 0
template <class T>
T Lerp(const T& from, const T& to, float fraction) {
    return from + (to - from) * Clamp01(fraction);
}
inline double RoundHalfToEven(double number) { return std::nearbyint(number); }

// Returns a zero vector if the vector is too short to have a direction.
inline glm::vec3 Normalised(const glm::vec3& v) {
    constexpr float kMinLength = 1e-5f;
    const float length = glm::length(v);
    return length > kMinLength ? v / length : glm::vec3(0);
}

float AngleBetween(const glm::vec3& a, const glm::vec3& b);  // 0 to 180; 0 if one is a zero vector
float AngleBetween(const glm::quat& a, const glm::quat& b);
float AngleDifference(float from, float to);  // the shorter way round, -180 to 180

// Angles around the axes: x is the pitch (positive is down), y the yaw (positive is right), z the roll. They
// are applied in the order roll, pitch, yaw.
glm::quat FromEuler(const glm::vec3& degrees);
glm::vec3 ToEuler(const glm::quat& rotation);  // each angle from 0 to 360

glm::quat AxisAngle(const glm::vec3& axis, float degrees);
// Returns the rotation of an object that looks in this direction. A zero vector gives no rotation.
glm::quat RotationFacing(const glm::vec3& forward, const glm::vec3& up = {0, 1, 0});
// Returns the shortest rotation that turns one direction into the other.
glm::quat RotationBetween(const glm::vec3& from, const glm::vec3& to);

// Slerp and Nlerp interpolate between two rotations, the shorter way round. Nlerp is faster, but its speed
// isn't constant.
glm::quat Slerp(const glm::quat& from, const glm::quat& to, float fraction);
glm::quat Nlerp(const glm::quat& from, const glm::quat& to, float fraction);

}  // namespace engine
