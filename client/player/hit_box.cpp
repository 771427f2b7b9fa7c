/*
 * Gathers a character's hit boxes once, stamps each with its owner's index, tag and team layer,
 * then switches their colliders or looks boxes up by type. Init fills the list that the other
 * methods walk, so it has to run first. Boxes added to the model later are not picked up until
 * Init runs again.
 */
#include "client/player/hit_box.h"

#include <algorithm>

#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(HitBox, void, ParentCharacterIndex, type, RelativeRagdoll)
REGISTER_COMPONENT(HitBox)

// Finds the hit boxes in the character's model. Their layer tells to which team they belong.
void HitBoxManager::Init(const Ref<SceneObject>& character, int characterIndex, int team,
                         int /*characterID*/) {
    _HitBoxs = character->FindAllInDescendants<HitBox>();
    // Team 0 gets HitBox_GR; any other value, such as 1 or 2, gets HitBox_BL.
    const int teamLayer = World::current->layers.IndexOf(team != 0 ? "HitBox_BL" : "HitBox_GR");
    for (const auto& hitBox : _HitBoxs) {
        hitBox->ParentCharacterIndex = characterIndex;
        hitBox->Owner().tag = "HitBox";
        hitBox->Owner().layer = teamLayer;
    }
    SetActiveCollider(true);
}

// Entries that are null or have no Collider are skipped, so a partly destroyed model doesn't stop
// the loop.
void HitBoxManager::SetActiveCollider(bool active) {
    for (const auto& hitBox : _HitBoxs)
        if (const auto collider = hitBox ? hitBox->Owner().Get<Collider>() : nullptr)
            collider->SetEnabled(active);
}

void HitBoxManager::IgnoreCollision(const Ref<Collider>& other) {
    for (const auto& hitBox : _HitBoxs)
        if (const auto collider = hitBox ? hitBox->Owner().Get<Collider>() : nullptr)
            collider->IgnoreCollision(other);
}

// Returns the first match in list order, so further boxes of the same type are never reached; null
// if none matches.
Ref<HitBox> HitBoxManager::GetHitBox(eHitBoxType type) const {
    const auto found =
        std::ranges::find_if(_HitBoxs, [&](const auto& hitBox) { return hitBox && hitBox->type == type; });
    return found == _HitBoxs.end() ? nullptr : *found;
}
