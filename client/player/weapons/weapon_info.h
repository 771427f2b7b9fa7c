// All that a match knows of one weapon, built from the weapon table.
#pragma once

#include <array>
#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>

#include "client/player/weapons/action_manager.h"

enum GunAttributeType : int { eGunTypeLeftClick, eGunTypeRightClick, eGunTypeZoom, eGunTypeReload };
enum KnifeAttributeType : int { eKnifeTypeLeftClick, eKnifeTypeRightClick };

// Which of a weapon's sounds a clip asks for. The numbers stand in the clips.
enum class eAnimationSoundEvent : int {
    None = -1,
    Fire0,
    Fire1,
    Fire2,
    Fire3,
    Fire4,
    Reload0,
    Reload1,
    Reload2,
    Reload3,
    Reload4,
    Select0,
    ZoomIn0,
    ZoomOut0,
    GrenadeReady0,
    Max
};
constexpr bool IsReload(eAnimationSoundEvent event) {
    return event >= eAnimationSoundEvent::Reload0 && event <= eAnimationSoundEvent::Reload4;
}

struct tGunAttributeChunk {
    int iLeftClickAttr = 0, iRightClickAttr = 0, iZoomAttr = 0, iReloadAttr = 0;
};
struct tKnifeAttributeChunk {
    int iLeftClickAttr = 0, iRightClickAttr = 0;
};
struct SHOTREACT {
    std::uint8_t nShotRepeatNum = 0;  // the shot from which it holds
    float fDecrease = 0, fIncrease = 0;
};
struct CAMERAYAWPITCH {
    std::uint8_t nShotRepeatNum = 0;
    float fCameraYaw = 0, fCameraPitch = 0;
};

struct WEAPONINFO {
    template <class T, std::size_t kRows, std::size_t kColumns>
    using Grid = std::array<std::array<T, kColumns>, kRows>;

    tGunAttributeChunk tGunAttributes;
    tKnifeAttributeChunk tKnifeAttributes;
    int weaponItemID = 0;
    eWeaponClass nWeaponClass = WEAPON_CLASS_PISTOL;
    eEquipSlot equipSlot = eEquipSlot::WEAPONSLOT_MAIN_1;
    GRENADE_TYPE_e grenadeType = GRENADE_TYPE_EXPLOSION;
    bool _isUseWeapon = false;
    bool bPairWeapon = false;

    std::string szKillLogIcon, szHudIcon;
    std::string _PVManAnimController, _PVWomanAnimController, _PVWeaponModel, _PVDualWeaponModel;
    std::string _GVManAnimController, _GVWomanAnimController, _GVWeaponModel, _GVDualWeaponModel;
    std::string Projectile;
    float _GVModelScale = 0;
    glm::vec3 vModelPos{0}, ZoomPos{0}, vModelScale{0};
    glm::quat qModelRot{1, 0, 0, 0}, ZoomRot{1, 0, 0, 0};

    int _soundCount = -1;  // the last one of the third-person fire sounds
    std::array<std::string, 4> _PVGunSoundName, _GVGunSoundName;
    std::array<std::string, 14> soundNameByEvent;  // by eAnimationSoundEvent

    float fRange = 0;  // of a bullet; the radius of a grenade's damage
    int u16MaxAmmo = 0, u16AmmoPerMagazine = 0;
    float fAmmoDamage = 0;
    std::uint8_t shotsPerAmmo = 0;
    std::array<float, 7> fDamageRatioPerNode{};  // by eHitBoxType
    float fDamageFactorByDistance = 0, fDamageVariantionFactor = 0, fDamageCameraPenalty = 0;
    std::array<float, 3> fKnockback{};
    float fMoveSpeedPenalty = 0, fZoomInMoveSpeedPenalty = 0;
    float ReloadRate = 1;

    // ---- zoom, by step ----

    std::uint16_t uZoomFOVFullStep = 0;  // how many steps, 0 included
    std::array<float, 10> fZoomFOV{};
    float fZoomInSpeedFOV = 0, fZoomOutSpeedFOV = 0, fZoomInFireAnimMultiplier = 0;
    std::array<float, 3> _zoomReactRate{}, _pvModelFov{};
    bool isZoomAnimationAction = false;

    // ---- rate of fire, in milliseconds ----

    float fShootPerMin_Save = 0, fShootPerMilliseconds = 0, fZoomShootPerMilliseconds = 0;
    std::uint32_t dwDelayOneShootTimeMin = 0, dwDelayOneShootTimeMax = 0, dwDelayOneShootNum = 0;
    std::uint32_t dwContinuousShotKeyInterval = 0, dwContinuousShotInterval = 0;

    // ---- spread and recoil: by zoom step, then by movement or shot ----

    Grid<float, 3, 5> fMinPerturb{}, fMaxPerturb{}, fFullReactPitch{}, fFullReactYaw{};
    Grid<float, 3, 5> fDetailPerturbShotRatio{}, fDetailReactPitchShotRatio{}, fDetailReactYawShotRatio{};
    Grid<SHOTREACT, 3, 13> ShotReactYaw{}, ShotReactPitch{};
    std::array<CAMERAYAWPITCH, 13> CameraYawPitch{};
    Grid<std::uint8_t, 13, 4> uSideReactDirect{};

    // ---- the cross-hair ----

    std::array<float, 3> fChangeMovingRealSizeIncrease{};
    float fChangeMovingRealSizeDecrease = 0, fChangeMovingRealSizeMin = 0;
    std::array<float, 5> fCrossHairSizeRatioPerRealSize{};

    // ---- grenades, and knives by combo step ----

    float fThrowVelocity = 0, fThrowAngle = 0, fGravity = 0, fAirResistance = 0, fBoomTime = 0;
    std::array<float, 3> fKnifeNormalRange{}, fKnifeNormalAngle{}, fKnifeBigshotRange{}, fKnifeBigshotAngle{},
        fKnifeNormalAmmoDamage{}, fKnifeBigshotAmmoDamage{}, fKnifeMarkAngle{};

    int WeaponStatus_Damage = 0, WeaponStatus_RapidSpeed = 0, WeaponStatus_RecoilControl = 0,
        WeaponStatus_Accuracy = 0;  // for show
    int ActionType = 0, ActionValue = 0;
    std::shared_ptr<ActionManager::Passive> weaponPassive;

    bool CheckGunAttribute(GunAttributeType type, int bits) const;
    int GetGunAttribute(GunAttributeType type) const;  // -1 if there is no such type
    int GetKnifeAttribute(KnifeAttributeType type) const;
    float GetWeaponWeightPenalty(int zoomStep) const;
    std::size_t ZoomTableRow(int zoomStep) const;  // of the tables that go by it
    void InitWeaponPassive(int itemID);
};
