// The player's figure in the lobby: it holds a weapon, and a finger turns it.
#pragma once

#include "client/core/ui/ui_widgets.h"

class QivGVModelObject;

class LobbyCharacterViewr : public engine::Component {
public:
    engine::Ref<UiDrag> DragObject;
    engine::Ref<engine::SceneObject> ModelPos;  // the figure stands on it
    HAS_FIELDS(LobbyCharacterViewr)

    void Show(int characterItemID, int weaponItemID);  // 0: the one before
    void SetLobbymain(const glm::vec3& position);      // what the player has on, at that place
    void ShowCurrentCharacterEquipment();
    void Off();

private:
    void OnCreated() override;
    void Rotate(float velocity);
    void SetCharacter(int id);
    void TakeModel();
    void SetWeapon(int id, bool isNewCharacter);
    bool HoldWeapon();
    engine::Routine WaitForWeapon();
    void ShowCharacter();
    std::string GetLobbyIdleName() const;

    engine::Ref<QivGVModelObject> characterObj;
    int characterID = 0, weaponID = -1;
    bool isShown = false;
    engine::RoutineHandle coWaitWeaponDownloadAssets;
};
