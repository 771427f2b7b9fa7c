// What of a figure can be hit.
#pragma once

#include <vector>

#include "client/net/protocol/weapon_types.h"
#include "engine/scene/component.h"

enum class RagdollInfo : int;

class HitBox : public engine::Component {
public:
    int ParentCharacterIndex = -1;
    eHitBoxType type = eHitBoxType::Max;
    RagdollInfo RelativeRagdoll{};
    HAS_FIELDS(HitBox)
};

class HitBoxManager {
public:
    void Init(const engine::Ref<engine::SceneObject>& character, int characterIndex, int team,
              int characterID);
    void SetActiveCollider(bool active);
    void IgnoreCollision(const engine::Ref<engine::Collider>& other);
    engine::Ref<HitBox> GetHitBox(eHitBoxType type) const;

private:
    std::vector<engine::Ref<HitBox>> _HitBoxs;
};
