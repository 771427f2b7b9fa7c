// The player's figure in the lobby: it holds a weapon, and a finger turns it.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_widgets.h"

class QivGVModelObject;

class LobbyCharacterViewr : public engine::Component {
public:
    engine::Ref<UiDrag> DragObject;
    engine::Ref<engine::SceneObject> ModelPos;  // the figure stands on it
    HAS_FIELDS(LobbyCharacterViewr)

    void Show(int characterItemID, int weaponItemID);  // 0: the one before
    void PreviewCostume(int costumeItemID);            // over what the player has on; 0: only that
    void SetLobbymain(const glm::vec3& position);      // what the player has on, at that place
    void Off();

    // What the arms do beside that, over and over or once.
    enum class LobbyCharacterAnimation : int { Idle, InvenIdel, Ready, Lose, Win, Max };
    LobbyCharacterAnimation CurrentAnimationState = LobbyCharacterAnimation::Max;  // nothing
    engine::Coroutine AnimationStart();

private:
    void OnCreated() override;
    void OnDestroyed() override;
    void Rotate(float velocity);

    void SetCharacter(int id);
    bool AttachModel();
    void ReleaseModel();
    engine::Coroutine LoadAndEquipWeapon();
    void ShowCharacter();
    std::string GetLobbyIdleName() const;

    engine::Ref<QivGVModelObject> characterObj;
    int characterID = 0, weaponID = 0;  // item ids of what is wanted; it may still be on its way
    std::vector<int> costumes;          // item ids
    bool isShown = false;               // once all is there
    engine::CoroutineHandle coWaitWeaponDownloadAssets;
};
