// The parts of a body that can be hit.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/scene/component.h"

enum class eHitBoxType : std::int16_t { Head, Body, UpperArm, ForeArm, Thigh, Calf, Foot, Max };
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
