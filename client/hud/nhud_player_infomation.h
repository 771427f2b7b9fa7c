// The local player's name, picture, health and armour.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Picture;
class ProgressBar;
}  // namespace engine

class NHUDPlayerInfomation : public NHUDBase {
public:
    engine::Ref<engine::ProgressBar> PlayerHp, PlayerAP;  // health and armour
    engine::Ref<engine::Label> PlayerHpText, PlayerApText, UserName;
    engine::Ref<engine::Picture> _characterThumbnail;
    engine::Ref<engine::SceneObject> _bombMark;  // visible while the player carries the bomb
    HAS_FIELDS(NHUDPlayerInfomation)

    void InitWeaponSlot();       // the player has got new weapons
    void SetC4Slot(bool isGet);  // the player has got the bomb, or no longer has it

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    void ShowPortrait(int characterID);

    int _shownCharacterID = 0;  // item id of the character whose picture shows
};
