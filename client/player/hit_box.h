// The parts of a character that shots can hit.
#pragma once

#include <vector>

#include "client/net/protocol/weapon_types.h"
#include "engine/scene/component.h"

enum class RagdollInfo : int;

class HitBox : public engine::Component {
public:
    int ParentCharacterIndex = -1;  // index of the player or monster to whom the hit box belongs
    eHitBoxType type = eHitBoxType::Max;
    RagdollInfo RelativeRagdoll{};  // the limb of the ragdoll that moves when this part is hit
    HAS_FIELDS(HitBox)
};

// All hit boxes of one character.
class HitBoxManager {
public:
    // Finds the hit boxes in the character's model, and assigns them to its team.
    void Init(const engine::Ref<engine::SceneObject>& character, int characterIndex, int team,
              int characterID);
    void SetActiveCollider(bool active);
    void IgnoreCollision(const engine::Ref<engine::Collider>& other);
    engine::Ref<HitBox> GetHitBox(eHitBoxType type) const;  // the first of this type, or null

private:
    std::vector<engine::Ref<HitBox>> _HitBoxs;
};
