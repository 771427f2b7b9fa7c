// The 3D character in the lobby, with his weapon. The player turns him with a finger.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_widgets.h"

class QivGVModelObject;

class LobbyCharacterViewr : public engine::Component {
public:
    engine::Ref<UiDrag> DragObject;             // the area in which the player drags to turn the character
    engine::Ref<engine::SceneObject> ModelPos;  // parent of the character's model
    HAS_FIELDS(LobbyCharacterViewr)

    void Show(int characterItemID, int weaponItemID);  // 0 keeps the present character or weapon
    void PreviewCostume(int costumeItemID);            // 0: only what the player wears
    void SetLobbymain(const glm::vec3& position);      // the player's own character, at that position
    void Off();

    // The character's situation. It decides how AnimationStart() moves his arms: repeatedly for Idle and
    // Ready, not at all for Max, and once for the others. Stop that coroutine before changing the state,
    // because it doesn't notice the change.
    enum class LobbyCharacterAnimation : int { Idle, InvenIdel, Ready, Lose, Win, Max };
    LobbyCharacterAnimation CurrentAnimationState = LobbyCharacterAnimation::Max;
    engine::Coroutine AnimationStart();

private:
    void OnCreated() override;
    void OnDestroyed() override;
    void Rotate(float velocity);

    void SetCharacter(int id);
    bool AttachModel();
    void DressModel(QivGVModelObject& model) const;
    void PlaceModel(engine::SceneObject& model);
    bool TryAttachCharacter();
    void ReleaseModel();
    engine::Coroutine ShowCharacterWithWeapon();
    bool TryShowCharacterWithWeapon();
    void EquipWeaponAndShow();
    void ShowCharacter();
    void PlayArmsIdle();
    engine::Coroutine RepeatArmsIdle();
    std::string GetLobbyIdleName() const;

    engine::Ref<QivGVModelObject> characterObj;
    int characterID = 0, weaponID = 0;  // item ids of what Show() asked for; they may still be downloading
    std::vector<int> costumes;          // item ids of what the character wears
    bool shouldBeVisible = false;       // whether the character appears as soon as he has been downloaded
    engine::CoroutineHandle coWaitWeaponDownloadAssets;
};
