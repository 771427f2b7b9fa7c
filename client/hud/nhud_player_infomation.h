// The player's name, health and armour.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Picture;
class ProgressBar;
}  // namespace engine

class NHUDPlayerInfomation : public NHUDBase {
public:
    engine::Ref<engine::ProgressBar> PlayerHp, PlayerAP;
    engine::Ref<engine::Label> PlayerHpText, PlayerApText, UserName;
    engine::Ref<engine::Picture> _characterThumbnail;
    engine::Ref<engine::SceneObject> _bombMark;  // he carries the bomb
    HAS_FIELDS(NHUDPlayerInfomation)

    void InitWeaponSlot();  // he has come by other weapons
    void SetC4Slot(bool isGet);

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;

private:
    void SetupCharacterThumbnail();

    int _shownCharacter = 0;  // each mode gives him his own at another time
};
