// What lies in the way: of a line, or of a shape that is moved along one.
//
//     const LayerMask walls = World::current->layers.Mask({"WorldModel"});
//     if (const Hit hit = CastRay(eye, forward, 30, walls)) Spark(hit.point, hit.normal);
//
// What a shape touches at its start is no hit, nor is what is switched off. Colliders stand where their
// objects stand now.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <limits>

#include "engine/physics/collider.h"
#include "engine/scene/layers.h"
#include "engine/scene/scene_object.h"

namespace engine {

struct Hit {
    Ref<Collider> collider;
    glm::vec3 point{0, 0, 0};
    glm::vec3 normal{0, 0, 0};  // away from the surface
    float distance = 0;         // that the ray or shape went

    explicit operator bool() const { return bool(collider); }
    SceneObject& Object() const { return collider->Owner(); }
};

enum class Triggers { Skip, Hit };
inline constexpr float kUnlimited = std::numeric_limits<float>::infinity();

// Which colliders a cast can hit.
struct CastFilter {
    LayerMask layers = kAllLayers;
    Triggers triggers = Triggers::Skip;

    CastFilter(LayerMask layers = kAllLayers, Triggers triggers = Triggers::Skip)
        : layers(layers), triggers(triggers) {}
};

// The nearest hit, or none. The length of `direction` doesn't matter.
Hit CastRay(const glm::vec3& from, const glm::vec3& direction, float length = kUnlimited,
            CastFilter hits = {});
Hit CastSphere(const glm::vec3& middle, float radius, const glm::vec3& direction, float length = kUnlimited,
               CastFilter hits = {});
Hit CastBox(const glm::vec3& middle, const glm::vec3& halfSize, const glm::quat& rotation,
            const glm::vec3& direction, float length = kUnlimited, CastFilter hits = {});
// `one` and `other`: the middles of its round ends.
Hit CastCapsule(const glm::vec3& one, const glm::vec3& other, float radius, const glm::vec3& direction,
                float length = kUnlimited, CastFilter hits = {});

}  // namespace engine
