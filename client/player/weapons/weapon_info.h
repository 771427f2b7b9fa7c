// Everything that a match needs to know about a kind of weapon, parsed from its row in the weapon table.
// In names, PV stands for the player's own first-person view and GV for how others see him, in third person.
#pragma once

#include <array>
#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>

#include "client/player/weapons/action_manager.h"

// Selects one of the numbers in tGunAttributeChunk. Each consists of flags, see client/data/json_loader.h.
enum GunAttributeType : int { eGunTypeLeftClick, eGunTypeRightClick, eGunTypeZoom, eGunTypeReload };
enum KnifeAttributeType : int { eKnifeTypeLeftClick, eKnifeTypeRightClick };

// The sounds that a weapon's animation clips play. The clips store these numbers.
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
// How fast recoil builds up and fades during one part of a burst.
struct SHOTREACT {
    std::uint8_t nShotRepeatNum = 0;  // the last shot of the burst that this applies to
    float fDecrease = 0, fIncrease = 0;
};
// How much of the recoil moves the camera during one part of a burst.
struct CAMERAYAWPITCH {
    std::uint8_t nShotRepeatNum = 0;  // the last shot of the burst that this applies to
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
    bool bPairWeapon = false;  // a weapon in each hand, fired in turns

    std::string szKillLogIcon, szHudIcon;
    std::string _PVManAnimController, _PVWomanAnimController, _PVWeaponModel, _PVDualWeaponModel;
    std::string _GVManAnimController, _GVWomanAnimController, _GVWeaponModel, _GVDualWeaponModel;
    std::string Projectile;
    float _GVModelScale = 0;
    glm::vec3 vModelPos{0}, ZoomPos{0}, vModelScale{0};
    glm::quat qModelRot{1, 0, 0, 0}, ZoomRot{1, 0, 0, 0};

    int _soundCount = -1;  // highest index in use in _GVGunSoundName; -1: the weapon table hasn't been read
    std::array<std::string, 4> _PVGunSoundName, _GVGunSoundName;
    std::array<std::string, 14> soundNameByEvent;  // by eAnimationSoundEvent

    float fRange = 0;    // how far a bullet flies, or the radius in which a grenade does damage
    int u16MaxAmmo = 0;  // at the start of a match, magazine included
    int u16AmmoPerMagazine = 0;
    float fAmmoDamage = 0;
    std::uint8_t shotsPerAmmo = 0;               // pellets of one shot
    std::array<float, 7> fDamageRatioPerNode{};  // by eHitBoxType
    float fDamageFactorByDistance = 0, fDamageVariantionFactor = 0, fDamageCameraPenalty = 0;
    std::array<float, 3> fKnockback{};
    float fMoveSpeedPenalty = 0, fZoomInMoveSpeedPenalty = 0;
    float ReloadRate = 1;

    // ---- zoom; step 0 is the normal view ----

    std::uint16_t uZoomFOVFullStep = 0;  // number of zoom steps, with step 0
    std::array<float, 10> fZoomFOV{};    // magnification of each step
    float fZoomInSpeedFOV = 0, fZoomOutSpeedFOV = 0, fZoomInFireAnimMultiplier = 0;
    std::array<float, 3> _zoomReactRate{};  // fraction of the recoil that is left at each step
    std::array<float, 3> _pvModelFov{};     // field of view for the arms at each step, in degrees
    // Whether the arms visibly raise the weapon to the eye while the view zooms in. For other weapons the
    // view zooms at once.
    bool isZoomAnimationAction = false;

    // ---- rate of fire ----

    float fShootPerMin_Save = 0;          // shots per minute
    float fShootPerMilliseconds = 0;      // milliseconds between two shots
    float fZoomShootPerMilliseconds = 0;  // milliseconds between two shots through the scope
    std::uint32_t dwDelayOneShootTimeMin = 0, dwDelayOneShootNum = 0;
    std::uint32_t dwDelayOneShootTimeMax = 0;  // within so many milliseconds, a new press continues the burst
    std::uint32_t dwContinuousShotKeyInterval = 0, dwContinuousShotInterval = 0;

    // ---- spread and recoil ----

    // A row for each zoom step (see ZoomTableRow), a column for each CrossHairState::m_nCurDetailMoveIndex.
    static constexpr std::size_t kNormalView = 0;    // the row without zoom
    Grid<float, 3, 5> fMinPerturb{}, fMaxPerturb{};  // smallest and largest miss, per unit of distance
    // How far the cross-hair can close: 0 keeps it fully open, 1 lets it close completely.
    Grid<float, 3, 5> fDetailPerturbShotRatio{};
    // Recoil of a single shot, and the limit for the sum of the recoil of a burst, in radians.
    Grid<float, 3, 5> fDetailReactPitchShotRatio{}, fDetailReactYawShotRatio{};
    Grid<float, 3, 5> fFullReactPitch{}, fFullReactYaw{};

    // The next tables have an entry for each part of a burst.
    Grid<SHOTREACT, 3, 13> ShotReactYaw{}, ShotReactPitch{};
    std::array<CAMERAYAWPITCH, 13> CameraYawPitch{};
    // To which side the recoil goes. Each row holds the last shot that it applies to, then the chances in
    // percent for left, centre and right. Of row 0 only the second number counts: the chance that a burst
    // keeps to this order; otherwise left and right are swapped.
    Grid<std::uint8_t, 13, 4> uSideReactDirect{};

    // ---- the cross-hair ----

    std::array<float, 3>
        fChangeMovingRealSizeIncrease{};      // first number: how much a shot opens the cross-hair
    float fChangeMovingRealSizeDecrease = 0;  // how much the cross-hair closes per second
    float fChangeMovingRealSizeMin = 0;       // how far shots can open it at most, in spite of the name
    std::array<float, 5> fCrossHairSizeRatioPerRealSize{};

    // ---- grenades, and knives by combo step ----

    float fThrowVelocity = 0, fThrowAngle = 0, fGravity = 0, fAirResistance = 0, fBoomTime = 0;
    std::array<float, 3> fKnifeNormalRange{}, fKnifeNormalAngle{}, fKnifeBigshotRange{}, fKnifeBigshotAngle{},
        fKnifeNormalAmmoDamage{}, fKnifeBigshotAmmoDamage{}, fKnifeMarkAngle{};

    int WeaponStatus_Damage = 0, WeaponStatus_RapidSpeed = 0, WeaponStatus_RecoilControl = 0,
        WeaponStatus_Accuracy = 0;                          // only shown in the inventory
    int ActionType = 0, ActionValue = 0;                    // see ActionManager::DoWeaponAction
    std::shared_ptr<ActionManager::Passive> weaponPassive;  // null until a match loads the weapon

    bool CheckGunAttribute(GunAttributeType type, int bits) const;  // whether any of these flags is set
    const std::string& SoundOf(
        eAnimationSoundEvent event) const;  // name of the sound; empty if there is none
    bool HasZoom() const;                   // by a scope, or by the gun's own sights
    bool HasScope() const;                  // like sniper rifles; other guns are aimed with their own sights
    int GetGunAttribute(GunAttributeType type) const;  // flags, see client/data/json_loader.h
    int GetKnifeAttribute(KnifeAttributeType type) const;
    float GetWeaponWeightPenalty(int zoomStep) const;  // by how much the weapon slows its owner down
    std::size_t ZoomTableRow(int zoomStep) const;      // the row in the spread and recoil tables
    void InitWeaponPassive(int itemID);
};
