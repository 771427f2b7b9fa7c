// The weapon slots at the edge of the screen. Touching one selects its weapon.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"
#include "client/net/protocol/weapon_types.h"

namespace engine {
class Button;
class Label;
class Picture;
}  // namespace engine
class GameWeaponSlotMgr;
class PlayerWeapon;

class MobileWeaponSlot : public engine::Component {
public:
    eEquipSlot _slotType = eEquipSlot::None;
    engine::Ref<engine::Picture> _weaponTexture;
    engine::Ref<engine::Label> _weaponNameText;
    engine::Ref<engine::Label> _ammoText;  // like "30/90": in the magazine and in reserve
    engine::Ref<engine::SceneObject> _selectedSprite, _weaponInfomationRoot;
    engine::Ref<engine::Button> _selectButton;
    HAS_FIELDS(MobileWeaponSlot)

    void SetInfo(const PlayerWeapon& weapon, bool isSelected);
    void SetEmpty();

private:
    void SetSelect(bool isSelected);

    int _shownItemID = 0;  // item id of the weapon that shows, or 0
};

class NHUDMobileWeaponInfo : public NHUDBase {
public:
    std::vector<engine::Ref<MobileWeaponSlot>> _slotList;
    HAS_FIELDS(NHUDMobileWeaponInfo)

    void UpdateInfomation();
    void OnClickWeaponSlot(eEquipSlot slotType);

    void OnInit() override;
    void OnUpdate() override { UpdateInfomation(); }

private:
    void ShowWeapons(const GameWeaponSlotMgr* weapons, eEquipSlot selectedSlot);
};
