// Shorthands for rotations, vectors, time and scene objects. Only tests use them: the game uses
// `engine/core/maths.h` and the world's clock directly.
//
//     const glm::vec3 ahead = QuaternionExtensions::Forward(view);
#pragma once

#include <algorithm>
#include <cmath>
#include <glm/gtc/quaternion.hpp>
#include <string_view>

#include "engine/core/maths.h"
#include "engine/render/renderer.h"
#include "engine/scene/scene_object.h"
#include "engine/scene/world.h"

struct QuaternionExtensions {
    static glm::vec3 Right(const glm::quat& q) { return q * glm::vec3(1, 0, 0); }
    static glm::vec3 Up(const glm::quat& q) { return q * glm::vec3(0, 1, 0); }
    static glm::vec3 Forward(const glm::quat& q) { return q * glm::vec3(0, 0, 1); }

    // Rotates `q` further around an axis of the world. Angle in degrees.
    static glm::quat Rotate(const glm::quat& q, const glm::vec3& axis, float angle) {
        return engine::AxisAngle(axis, angle) * q;
    }
    static glm::quat RotateAround(const glm::quat& q, float angle, const glm::vec3& axis) {
        return Rotate(q, axis, angle);
    }

    static glm::quat Init(const glm::vec3& axis, float angle) {  // angle in radians
        return glm::angleAxis(angle, axis);
    }
    // Splits a rotation into its angles, in radians.
    static void EulerAngle(const glm::quat& q, float& yaw, float& pitch, float& roll) {
        pitch = std::asin(std::clamp(2 * (q.w * q.x - q.y * q.z), -1.0f, 1.0f));
        yaw = std::atan2(2 * (q.x * q.z + q.w * q.y), q.w * q.w + q.z * q.z - q.x * q.x - q.y * q.y);
        roll = std::atan2(2 * (q.x * q.y + q.w * q.z), q.w * q.w + q.y * q.y - q.x * q.x - q.z * q.z);
    }
    static glm::mat4 ToMatrix4x4(const glm::quat& q) { return glm::mat4_cast(glm::normalize(q)); }
    static glm::quat Conjugate(const glm::quat& q) { return glm::conjugate(q); }
    static glm::quat MakeMinusQuaternion(const glm::quat& q) { return -q; }
    static bool IsIdentity(const glm::quat& q) { return q == glm::quat(1, 0, 0, 0); }
};

struct VectorExtensions {
    template <class Vector>
    static bool NearlyEquals(const Vector& a, const Vector& b, float radius) {
        return Dot(a - b, a - b) <= radius * radius;
    }
    template <class Vector>
    static float Dot(const Vector& a, const Vector& b) {
        return glm::dot(a, b);
    }
    static glm::vec3 Multiply(const glm::vec3& a, const glm::vec3& b) { return a * b; }
    static glm::vec3 Divide(const glm::vec3& a, const glm::vec3& b) { return a / b; }
    static glm::vec3 Norm(const glm::vec3& v, float length) { return engine::Normalised(v) * length; }
};

struct QivTime {
    // Seconds since the program started.
    static double time() { return engine::World::current->clock.realTime; }
    static std::int64_t ms() { return static_cast<std::int64_t>(ToMilliseconds(time())); }
    static double deltaTime() { return engine::World::current->clock.deltaTime; }
    static unsigned deltaMS() { return static_cast<unsigned>(ToMilliseconds(deltaTime())); }
    static long frameCount() { return engine::World::current->clock.frameNumber; }

    static double ToMilliseconds(double seconds) { return seconds * 1000; }
    static double ToSeconds(double milliseconds) { return milliseconds / 1000; }
};

// Helpers for scene objects. All of them accept null.
struct QivSceneTools {
    using Object = engine::Ref<engine::SceneObject>;

    static Object GetChildObj(const Object& source, std::string_view name) {
        return source ? source->FindDescendant(name) : nullptr;
    }
    static void SetLayerRecursively(const Object& obj, int layer) {
        if (!obj) return;
        obj->VisitTree([layer](engine::SceneObject& descendant) {
            descendant.layer = layer;
            return false;  // false: continue with the next object
        });
    }
    // Sets the sorting layer of the object and its descendants. Sorting layers decide in which order
    // transparent objects are drawn.
    static void SetSortLayer(const Object& obj, const std::string& layerName) {
        if (!obj) return;
        for (const auto& renderer : obj->FindAllInDescendants<engine::Renderer>()) {
            renderer->sortingOrder = 0;
            renderer->sortingLayer = layerName;
        }
    }
};
