// What glm leaves out or does otherwise. Angles are degrees.
#pragma once

#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>

namespace engine {

inline constexpr float kDegrees = 57.29577951f;  // in a radian

inline float Clamp01(float part) { return part > 0 ? part < 1 ? part : 1 : 0; }  // none reads as 0
template <class T>
T Lerp(const T& from, const T& to, float part) {
    return from + (to - from) * Clamp01(part);
}
inline double RoundHalfToEven(double number) { return std::nearbyint(number); }

// 0 stays 0.
inline glm::vec3 Normalised(const glm::vec3& v) {
    const float length = glm::length(v);
    return length > 1e-5f ? v / length : glm::vec3(0);
}

float AngleBetween(const glm::vec3& a, const glm::vec3& b);  // 0 to 180; with a zero vector 0
float AngleBetween(const glm::quat& a, const glm::quat& b);
float AngleDifference(float from, float to);  // the short way round, from -180 to 180

// x pitches down, y turns right, z rolls. The roll comes first, the turn last.
glm::quat FromEuler(const glm::vec3& degrees);
glm::vec3 ToEuler(const glm::quat& rotation);  // each from 0 to 360

glm::quat AxisAngle(const glm::vec3& axis, float degrees);
glm::quat RotationFacing(const glm::vec3& forward,
                         const glm::vec3& up = {0, 1, 0});                // no rotation for a zero vector
glm::quat RotationBetween(const glm::vec3& from, const glm::vec3& to);    // turns the one onto the other
glm::quat Slerp(const glm::quat& from, const glm::quat& to, float part);  // the short way
glm::quat Nlerp(const glm::quat& from, const glm::quat& to, float part);  // cheaper; uneven in speed

}  // namespace engine
