#include "client/player/weapons/weapon_info.h"

#include "client/data/json_loader.h"

bool WEAPONINFO::CheckGunAttribute(GunAttributeType type, int bits) const {
    return GetGunAttribute(type) & bits;
}

const std::string& WEAPONINFO::SoundOf(eAnimationSoundEvent event) const {
    static const std::string kNoSound;
    const auto index = static_cast<std::size_t>(event);  // eAnimationSoundEvent::None is out of range
    return index < soundNameByEvent.size() ? soundNameByEvent[index] : kNoSound;
}

bool WEAPONINFO::HasScope() const { return CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eFullZoom); }

// The flags that describe how a gun works. `type` says which of its functions is meant.
int WEAPONINFO::GetGunAttribute(GunAttributeType type) const {
    constexpr auto kFiring = eGunTypeLeftClick, kSecondaryAction = eGunTypeRightClick;
    constexpr auto kZoom = eGunTypeZoom, kReloading = eGunTypeReload;
    switch (type) {
        case kFiring:
            return tGunAttributes.iLeftClickAttr;
        case kSecondaryAction:
            return tGunAttributes.iRightClickAttr;
        case kZoom:
            return tGunAttributes.iZoomAttr;
        case kReloading:
            return tGunAttributes.iReloadAttr;
    }
    return -1;  // never reached, because GunAttributeType has no other values
}

int WEAPONINFO::GetKnifeAttribute(KnifeAttributeType type) const {
    return type == eKnifeTypeRightClick ? tKnifeAttributes.iRightClickAttr : tKnifeAttributes.iLeftClickAttr;
}

float WEAPONINFO::GetWeaponWeightPenalty(int zoomStep) const {
    return zoomStep < 1 ? fMoveSpeedPenalty : fZoomInMoveSpeedPenalty;
}

std::size_t WEAPONINFO::ZoomTableRow(int zoomStep) const {
    return CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eNoZoom)
               ? 0
               : static_cast<std::size_t>(std::clamp(zoomStep, 0, 2));
}

void WEAPONINFO::InitWeaponPassive(int itemID) {
    weaponPassive = std::make_shared<ActionManager::Passive>(itemID);
}
