// Casts find the first collider that a ray or a moving shape hits.
//
//     const LayerMask walls = World::current->layers.Mask({"WorldModel"});
//     if (const Hit hit = CastRay(eye, forward, 30, walls)) Spark(hit.point, hit.normal);
//
// Colliders that the ray or shape already touches at its start are not hit, and neither are inactive ones.
// Objects can be moved right before a cast, without waiting for the next physics step.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <limits>

#include "engine/physics/collider.h"
#include "engine/scene/layers.h"
#include "engine/scene/scene_object.h"

namespace engine {

struct Hit {
    Ref<Collider> collider;  // null if nothing was hit
    glm::vec3 point{0, 0, 0};
    glm::vec3 normal{0, 0, 0};  // points away from the surface that was hit
    float distance = 0;         // from the start of the ray or shape

    explicit operator bool() const { return bool(collider); }
    SceneObject& Object() const { return collider->Owner(); }
};

enum class Triggers { Skip, Hit };
inline constexpr float kUnlimited = std::numeric_limits<float>::infinity();

// Selects the colliders that a cast can hit.
struct CastFilter {
    LayerMask layers = kAllLayers;
    Triggers triggers = Triggers::Skip;

    CastFilter(LayerMask layers = kAllLayers, Triggers triggers = Triggers::Skip)
        : layers(layers), triggers(triggers) {}
};

// All casts return the nearest hit, or a null hit. `direction` doesn't need to be normalised.
Hit CastRay(const glm::vec3& start, const glm::vec3& direction, float length = kUnlimited,
            CastFilter filter = {});
Hit CastSphere(const glm::vec3& centre, float radius, const glm::vec3& direction, float length = kUnlimited,
               CastFilter filter = {});
Hit CastBox(const glm::vec3& centre, const glm::vec3& halfSize, const glm::quat& rotation,
            const glm::vec3& direction, float length = kUnlimited, CastFilter filter = {});
// `end1` and `end2` are the centres of the capsule's round ends.
Hit CastCapsule(const glm::vec3& end1, const glm::vec3& end2, float radius, const glm::vec3& direction,
                float length = kUnlimited, CastFilter filter = {});

}  // namespace engine
