/*
 * Answers queries about one weapon's parsed data: its attribute flags, event sounds, kind of zoom,
 * movement penalty and row in the tables by zoom step.
 */
#include "client/player/weapons/weapon_info.h"

#include "client/data/json_loader.h"

bool WEAPONINFO::CheckGunAttribute(GunAttributeType type, int bits) const {
    return GetGunAttribute(type) & bits;
}

const std::string& WEAPONINFO::SoundOf(eAnimationSoundEvent event) const {
    // Static, because the returned reference must outlive the call.
    static const std::string kNoSound;
    const auto index = static_cast<std::size_t>(event);  // eAnimationSoundEvent::None is out of range
    return index < soundNameByEvent.size() ? soundNameByEvent[index] : kNoSound;
}

// Only eNoZoom rules zoom out, so a weapon whose zoom flags are all 0 counts as having it.
bool WEAPONINFO::HasZoom() const { return !(tGunAttributes.iZoomAttr & GUN_ZOOM::eNoZoom); }
bool WEAPONINFO::HasScope() const { return tGunAttributes.iZoomAttr & GUN_ZOOM::eFullZoom; }

// Returns the gun's flags of one type: those of GUN_LEFTCLICK, GUN_RIGHTCLICK, GUN_ZOOM or GUN_RELOAD.
int WEAPONINFO::GetGunAttribute(GunAttributeType type) const {
    switch (type) {
        case eGunTypeLeftClick:
            return tGunAttributes.iLeftClickAttr;
        case eGunTypeRightClick:
            return tGunAttributes.iRightClickAttr;
        case eGunTypeZoom:
            return tGunAttributes.iZoomAttr;
        case eGunTypeReload:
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
    // The tables have three rows, so step 5 uses row 2. Clamping precedes the cast because a
    // negative step would become a huge index.
    return HasZoom() ? static_cast<std::size_t>(std::clamp(zoomStep, 0, 2)) : 0;
}

void WEAPONINFO::InitWeaponPassive(int itemID) {
    // Copies of this WEAPONINFO made earlier keep sharing the previous Passive.
    weaponPassive = std::make_shared<ActionManager::Passive>(itemID);
}
