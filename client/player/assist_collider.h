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
    int ParentCharacterIndex = -1;  // the enemy
    eHitBoxType type = eHitBoxType::Max;
    HAS_FIELDS(AssistCollider)

    // Creates the sphere around this object.
    void SetHitBox(float radius, int characterIndex, const glm::vec3& centre);
    void ActiveCollider(bool active);
    void SetRadius(float radius);

private:
    void OnDestroyed() override;

    engine::Ref<engine::SphereCollider> _collider;
};

// The spheres of one character.
class AssistColliderManager {
public:
    void Init(int characterIndex, const HitBoxManager& hitBoxes);  // creates them, if it is an enemy
    void SetAllColliderRadius(float ratio);                        // relative to the normal radius
    void SetActiveCollider(bool active);
    void ClearAssistCollider();

private:
    std::vector<engine::Ref<AssistCollider>> _HitCols;
};
