#include "client/data/tables/weapon_table.h"

#include <algorithm>
#include <cstdlib>

#include "client/data/tables/damage_rules.h"
#include "engine/core/maths.h"

namespace QivData::WeaponInfo {
FIELDS(Info, void, Use, ID, Class, TargetSlot, Season, BundleName, HudBundleName, KillLogBundleName,
       SoundBundleName, KillLogIcon, HudIcon, Status_Damage, Status_Speed, Status_Recoil, Status_Accuracy,
       GvModelSacle, PVManAnimController, PVWomanAnimController, PVWeaponModel, GVManAnimController,
       GVWomanAnimController, GVWeaponModel, GVDualWeaponModel, GunAttributeType_LeftClick,
       GunAttributeType_RightClick, GunAttributeType_Zoom, GunAttributeType_Reload, ReloadSpeed,
       KnifeAttributeType_LeftClick, KnifeAttributeType_RightClick, Range, MaxAmmo, AmmoPerMagazine,
       AmmoDamage, FullReactYaw1, FullReactPitch1, FullReactYaw2, FullReactPitch2, FullReactYaw3,
       FullReactPitch3, ZoomInMoveSpeedPenalty, MoveSpeedPenalty, DamageFactorByDistance,
       DamageVariantionFactor, ShotsPerMinute, DelayOneShootTime, CameraYawAndPitch1, CameraYawAndPitch2,
       CameraYawAndPitch3, CameraYawAndPitch4, CameraYawAndPitch5, CameraYawAndPitch6, CameraYawAndPitch7,
       CameraYawAndPitch8, CameraYawAndPitch9, CameraYawAndPitch10, CameraYawAndPitch11, CameraYawAndPitch12,
       CameraYawAndPitch13, ChangeMovingRealSize, CrossHairRatioPerRealSize, SideReactDirect0,
       SideReactDirect1, SideReactDirect2, SideReactDirect3, SideReactDirect4, SideReactDirect5,
       SideReactDirect6, SideReactDirect7, SideReactDirect8, SideReactDirect9, SideReactDirect10,
       SideReactDirect11, SideReactDirect12, DamageCameraPenalty, Knockback, ZoomAction, DamageRatioPerNode,
       SimpleDamageRatioPerNode, KnifeNormalRange, KnifeNormalAngle, KnifeBigshotRange, KnifeBigshotAngle,
       KnifeNormalAmmoDamage, KnifeBigshotAmmoDamage, KnifeMarkAngle, ThrowVelAngleGravityAirResTime,
       ZoomInFireAnimMultiplier, ShotReactYaw1_1, ShotReactYaw1_2, ShotReactYaw1_3, ShotReactYaw1_4,
       ShotReactYaw1_5, ShotReactPitch1_1, ShotReactPitch1_2, ShotReactPitch1_3, ShotReactPitch1_4,
       ShotReactPitch1_5, ShotReactPitch1_6, ShotReactYaw2_1, ShotReactYaw2_2, ShotReactYaw2_3,
       ShotReactYaw2_4, ShotReactPitch2_1, ShotReactPitch2_2, ShotReactPitch2_3, ShotReactPitch2_4,
       ShotReactPitch2_5, ShotReactPitch2_6, ShotReactPitch2_7, ShotReactYaw3_1, ShotReactPitch3_1,
       DetailPerturbShot1, DetailPerturbShot2, DetailPerturbShot3, DetailReactPitchShot1,
       DetailReactPitchShot2, DetailReactPitchShot3, DetailReactYawShot1, DetailReactYawShot2,
       DetailReactYawShot3, PerturbMin1, PerturbMin2, PerturbMin3, PerturbMax1, PerturbMax2, PerturbMax3,
       PairWeapon, grenadeType, ZoomReactRate, ModelPos, ModelRot, ZoomPos, ZoomRot, IsZoomAnimationAction,
       PvGunFireSound, GvGunFireSound, ShotsPerAmmo, PVModelFov, PVModelScale, sound_Fire, sound_Reload,
       sound_Select, sound_ZoomIn, sound_ZoomOut, LobbyIdleAnimation, sound_GrenadeReady, Projectile,
       ActionType, ActionValue)

namespace {

double NumberAt(const std::string& list, int place, double otherwise) {
    std::size_t at = 0;
    for (; place > 0 && at < list.size(); --place) at = std::min(list.find(',', at), list.size() - 1) + 1;
    return place == 0 && at < list.size() ? std::atof(list.c_str() + at) : otherwise;
}

}  // namespace

double Info::DamageAt(double distance, int part) const {
    constexpr double kUsual = 1.2;
    return (DamageVariantionFactor + kUsual) * std::max(1 - DamageFactorByDistance * distance, 0.0) *
           HitBoxDamageFactor(part) * AmmoDamage;
}

double Info::HitBoxDamageFactor(int part) const { return NumberAt(SimpleDamageRatioPerNode, part, 1); }

double Info::MeleeDamage(int blow, int part) const {
    const double damage = blow == kHeavyMeleeAttack ? NumberAt(KnifeBigshotAmmoDamage, 0, 0)
                                                    : NumberAt(KnifeNormalAmmoDamage, blow == 1 ? 1 : 0, 0);
    return damage * HitBoxDamageFactor(part);
}
double Info::MeleeRange(int blow) const {
    return NumberAt(blow == kHeavyMeleeAttack ? KnifeBigshotRange : KnifeNormalRange, 0, 0);
}

double Info::ExplosionDamage(double distance) const {
    return DamageRules::ExplosionDamage(AmmoDamage, Range, distance);
}

Trajectory Info::TrajectoryTo(const glm::vec3& from, const glm::vec3& to) const {
    const auto number = [&](int place) { return NumberAt(ThrowVelAngleGravityAirResTime, place, 0); };
    return {from, engine::Normalised(to - from), static_cast<float>(number(0)), number(2) > 0};
}

}  // namespace QivData::WeaponInfo
