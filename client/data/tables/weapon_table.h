// Weapons as their designers set them up. Texts with several numbers are comma lists, which JsonLoader reads;
// numbered columns are read with ColumnAfter.
#pragma once

#include <algorithm>

#include "client/data/tables/records.h"
#include "client/data/tables/trajectory.h"

namespace QivData::WeaponInfo {

inline constexpr int kHeavyMeleeAttack = 2;  // a blade's, charged or not; 0 and 1 follow each other

// What a weapon begins with. The most it can have, its MaxAmmo, counts what is in the magazine.
struct Ammo {
    Ammo(int most, int magazine) : magazine(magazine), reserve(std::max(most - magazine, 0)) {}

    int magazine, reserve;
};

struct Info {
    bool Use = false;
    int ID = 0, Class = 0, TargetSlot = 0;
    std::string Season, BundleName, HudBundleName, KillLogBundleName, SoundBundleName, KillLogIcon, HudIcon;
    int Status_Damage = 0, Status_Speed = 0, Status_Recoil = 0, Status_Accuracy = 0;
    float GvModelSacle = 0;
    std::string PVManAnimController, PVWomanAnimController, PVWeaponModel, GVManAnimController,
        GVWomanAnimController, GVWeaponModel, GVDualWeaponModel, GunAttributeType_LeftClick,
        GunAttributeType_RightClick, GunAttributeType_Zoom, GunAttributeType_Reload;
    float ReloadSpeed = 0;
    std::string KnifeAttributeType_LeftClick, KnifeAttributeType_RightClick;
    int Range = 0, MaxAmmo = 0, AmmoPerMagazine = 0, AmmoDamage = 0;
    std::string FullReactYaw1, FullReactPitch1, FullReactYaw2, FullReactPitch2, FullReactYaw3,
        FullReactPitch3;
    float ZoomInMoveSpeedPenalty = 0, MoveSpeedPenalty = 0, DamageFactorByDistance = 0,
          DamageVariantionFactor = 0;
    int ShotsPerMinute = 0;
    std::string DelayOneShootTime, CameraYawAndPitch1, CameraYawAndPitch2, CameraYawAndPitch3,
        CameraYawAndPitch4, CameraYawAndPitch5, CameraYawAndPitch6, CameraYawAndPitch7, CameraYawAndPitch8,
        CameraYawAndPitch9, CameraYawAndPitch10, CameraYawAndPitch11, CameraYawAndPitch12,
        CameraYawAndPitch13, ChangeMovingRealSize, CrossHairRatioPerRealSize, SideReactDirect0,
        SideReactDirect1, SideReactDirect2, SideReactDirect3, SideReactDirect4, SideReactDirect5,
        SideReactDirect6, SideReactDirect7, SideReactDirect8, SideReactDirect9, SideReactDirect10,
        SideReactDirect11, SideReactDirect12;
    float DamageCameraPenalty = 0;
    std::string Knockback, ZoomAction, DamageRatioPerNode, SimpleDamageRatioPerNode, KnifeNormalRange,
        KnifeNormalAngle, KnifeBigshotRange, KnifeBigshotAngle, KnifeNormalAmmoDamage, KnifeBigshotAmmoDamage,
        KnifeMarkAngle, ThrowVelAngleGravityAirResTime;
    int ZoomInFireAnimMultiplier = 0;
    std::string ShotReactYaw1_1, ShotReactYaw1_2, ShotReactYaw1_3, ShotReactYaw1_4, ShotReactYaw1_5,
        ShotReactPitch1_1, ShotReactPitch1_2, ShotReactPitch1_3, ShotReactPitch1_4, ShotReactPitch1_5,
        ShotReactPitch1_6, ShotReactYaw2_1, ShotReactYaw2_2, ShotReactYaw2_3, ShotReactYaw2_4,
        ShotReactPitch2_1, ShotReactPitch2_2, ShotReactPitch2_3, ShotReactPitch2_4, ShotReactPitch2_5,
        ShotReactPitch2_6, ShotReactPitch2_7, ShotReactYaw3_1, ShotReactPitch3_1, DetailPerturbShot1,
        DetailPerturbShot2, DetailPerturbShot3, DetailReactPitchShot1, DetailReactPitchShot2,
        DetailReactPitchShot3, DetailReactYawShot1, DetailReactYawShot2, DetailReactYawShot3, PerturbMin1,
        PerturbMin2, PerturbMin3, PerturbMax1, PerturbMax2, PerturbMax3;
    bool PairWeapon = false;
    int grenadeType = 0;
    std::string ZoomReactRate, ModelPos, ModelRot, ZoomPos, ZoomRot;
    bool IsZoomAnimationAction = false;
    std::string PvGunFireSound, GvGunFireSound;
    int ShotsPerAmmo = 0;
    std::string PVModelFov, PVModelScale, sound_Fire, sound_Reload, sound_Select, sound_ZoomIn, sound_ZoomOut,
        LobbyIdleAnimation, sound_GrenadeReady, Projectile;
    int ActionType = 0, ActionValue = 0;
    HAS_FIELDS(Info)

    // What a bullet does to a part of the body, numbered as hit boxes are.
    double DamageAt(double distance, int part) const;
    double HitBoxDamageFactor(int part) const;
    double MeleeDamage(int blow, int part) const;
    double MeleeRange(int blow) const;
    double ExplosionDamage(double distance) const;
    Trajectory TrajectoryTo(const glm::vec3& from, const glm::vec3& to) const;  // a launcher's
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::WeaponInfo
