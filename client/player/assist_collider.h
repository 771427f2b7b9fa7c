// Invisible balls around an enemy's head and body: the cross-hair that meets one may turn towards him.
#pragma once

#include <vector>

#include "client/player/hit_box.h"
#include "engine/physics/collider.h"

namespace engine {
class SphereCollider;
}

class AssistCollider : public engine::Component {
public:
    int ParentCharacterIndex = -1;
    eHitBoxType type = eHitBoxType::Max;
    HAS_FIELDS(AssistCollider)

    void SetHitBox(float radius, int characterIndex, const glm::vec3& centre);
    void ActiveCollider(bool active);
    void SetRadius(float radius);

private:
    void OnDestroyed() override;

    engine::Ref<engine::SphereCollider> _collider;
};

class AssistColliderManager {
public:
    void Init(int characterIndex, const HitBoxManager& hitBoxes);  // none for whom one doesn't fight
    void SetAllColliderRadius(float ratio);                        // never below 0.3
    void SetActiveCollider(bool active);
    void ClearAssistCollider();

private:
    std::vector<engine::Ref<AssistCollider>> _HitCols;
};
