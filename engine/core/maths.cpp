#include "engine/core/maths.h"

#define GLM_ENABLE_EXPERIMENTAL
#include <glm/gtx/euler_angles.hpp>

namespace engine {

float AngleBetween(const glm::vec3& a, const glm::vec3& b) {
    // The arc cosine of the dot product would be imprecise for small angles.
    return std::atan2(glm::length(glm::cross(a, b)), glm::dot(a, b)) * kDegreesPerRadian;
}

float AngleBetween(const glm::quat& a, const glm::quat& b) {
    return 2 * std::acos(std::min(std::abs(glm::dot(a, b)), 1.0f)) * kDegreesPerRadian;
}

float AngleDifference(float from, float to) { return std::remainder(to - from, 360.0f); }

glm::quat FromEuler(const glm::vec3& degrees) {
    const glm::vec3 angles = glm::radians(degrees);
    return glm::quat_cast(glm::eulerAngleYXZ(angles.y, angles.x, angles.z));
}

glm::vec3 ToEuler(const glm::quat& rotation) {
    glm::vec3 angles;
    glm::extractEulerAngleYXZ(glm::mat4_cast(rotation), angles.y, angles.x, angles.z);
    return glm::mod(glm::degrees(angles), 360.0f);
}

glm::quat AxisAngle(const glm::vec3& axis, float degrees) {
    const glm::vec3 unit = Normalised(axis);
    return unit == glm::vec3(0) ? glm::quat(1, 0, 0, 0) : glm::angleAxis(degrees / kDegreesPerRadian, unit);
}

// Returns the rotation that turns the z axis to `forward`, and the y axis as near to `up` as possible.
glm::quat RotationFacing(const glm::vec3& forward, const glm::vec3& up) {
    const glm::vec3 z = Normalised(forward);
    if (z == glm::vec3(0)) return {1, 0, 0, 0};
    const glm::vec3 x = Normalised(glm::cross(up, z));
    const bool isParallelToUp = x == glm::vec3(0);  // `up` can't decide the roll in this case
    if (isParallelToUp) return RotationBetween({0, 0, 1}, z);
    return glm::normalize(glm::quat_cast(glm::mat3(x, glm::cross(z, x), z)));
}

glm::quat RotationBetween(const glm::vec3& from, const glm::vec3& to) { return {from, to}; }

glm::quat Slerp(const glm::quat& from, const glm::quat& to, float fraction) {
    return glm::slerp(from, to, Clamp01(fraction));
}

glm::quat Nlerp(const glm::quat& from, const glm::quat& to, float fraction) {
    const float weight = Clamp01(fraction);
    // A quaternion and its negative are the same rotation. The nearer one gives the shorter way round.
    const glm::quat nearer = glm::dot(from, to) < 0 ? -to : to;
    return glm::normalize(from * (1 - weight) + nearer * weight);
}

}  // namespace engine
