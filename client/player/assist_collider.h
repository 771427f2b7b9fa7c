// Invisible spheres around an enemy's head and body. When the cross-hair touches one, aim assist turns the
// view towards the enemy.
#pragma once

#include <vector>

#include "client/player/hit_box.h"
#include "engine/physics/collider.h"

namespace engine {
class SphereCollider;
}

class AssistCollider : public engine::Component {
public:
    int ParentCharacterIndex = -1;  // index of the enemy to whom the sphere belongs
    eHitBoxType type = eHitBoxType::Max;
    HAS_FIELDS(AssistCollider)

    // Creates the sphere by which aim assist finds the enemy, around the hit box that this component belongs
    // to. `centre` is relative to that hit box.
    void SetHitBox(float radius, int characterIndex, const glm::vec3& centre);
    void ActiveCollider(bool active);
    void SetRadius(float radius);

private:
    void CreateSphere(float radius, const glm::vec3& centre);
    void OnDestroyed() override;

    engine::Ref<engine::SphereCollider> _collider;
};

// The spheres around one enemy's head and body, by which aim assist finds him.
class AssistColliderManager {
public:
    // Creates the spheres, if the character is an enemy of the local player.
    void Init(int characterIndex, const HitBoxManager& hitBoxes);
    void SetAllColliderRadius(float ratio);  // relative to the normal radius
    void SetActiveCollider(bool active);
    void ClearAssistCollider();

private:
    void AddAssistColliders(int characterIndex, const HitBoxManager& hitBoxes);
    void AddSphere(HitBox& hitBox, eHitBoxType type, int characterIndex);

    std::vector<engine::Ref<AssistCollider>> _HitCols;  // the enemy's spheres
};
