/*
 * Works out what an attack with a weapon does, from the numbers in the weapon's row. Columns that
 * hold comma lists go through NumberAt, which reads the text anew on each call and supplies a
 * fallback for entries that a list lacks. Bullets and blades both end in HitBoxDamageFactor, while
 * explosions are left to DamageRules and ignore the hit box. Launchers get a Trajectory built from
 * the same row. The methods only read the row, so their order doesn't matter.
 */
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

// The number at a position of a comma list, counted from 0. `fallback` if the list is shorter.
double NumberAt(const std::string& list, int position, double fallback) {
    // Moves `start` behind one comma for each skipped entry. In "0.5,1,4", position 2 takes it
    // from 0 to 4 and then to 6, where the 4 is read.
    std::size_t start = 0;
    for (int skipped = 0; skipped < position; ++skipped) {
        const std::size_t comma = list.find(',', start);
        if (comma == list.npos) return fallback;
        start = comma + 1;
    }
    // A negative position skips nothing and would read the first number, so it gets the fallback.
    // So does an empty list, or the place after a comma that ends the list.
    const bool hasNumber = position >= 0 && start < list.size();
    // atof stops at the next comma. An entry that isn't a number gives 0, not the fallback.
    return hasNumber ? std::atof(list.c_str() + start) : fallback;
}

}  // namespace

// Damage points of a bullet that hits a part of the body after that distance. Bullets lose damage with the
// distance.
double Info::BulletDamage(double distance, int hitBox) const {
    constexpr double kBaseFactor = 1.2;
    // Without the lower limit, far hits would have negative damage. At a loss of 0.01 per unit, 20
    // units leave 0.8 of the damage, and 100 units or more leave none.
    const double distanceFactor = std::max(1 - DamageFactorByDistance * distance, 0.0);
    return (DamageVariantionFactor + kBaseFactor) * distanceFactor * HitBoxDamageFactor(hitBox) * AmmoDamage;
}

// A hit box that the list doesn't reach takes the plain damage, because the fallback is 1.
double Info::HitBoxDamageFactor(int hitBox) const { return NumberAt(SimpleDamageRatioPerNode, hitBox, 1); }

// Damage points of an attack with a blade. The second slash of a combo has a damage of its own.
double Info::MeleeDamage(int attackType, int hitBox) const {
    const auto& heavyAttackDamage = KnifeBigshotAmmoDamage;
    const auto& slashDamages = KnifeNormalAmmoDamage;
    constexpr int kSecondSlash = 1;
    // Attack types other than the heavy attack and the second slash count as the first slash. With
    // the fallback 0, an attack without a number in its list does no damage.
    const double damage = attackType == kHeavyMeleeAttack
                              ? NumberAt(heavyAttackDamage, 0, 0)
                              : NumberAt(slashDamages, attackType == kSecondSlash ? 1 : 0, 0);
    return damage * HitBoxDamageFactor(hitBox);
}
double Info::MeleeRange(int attackType) const {
    // Both slashes share the first number as their reach. An empty list gives a reach of 0.
    return NumberAt(attackType == kHeavyMeleeAttack ? KnifeBigshotRange : KnifeNormalRange, 0, 0);
}

double Info::ExplosionDamage(double distance) const {
    return DamageRules::ExplosionDamage(AmmoDamage, Range, distance);
}

// Returns the flight of a launcher's projectile that is aimed at `to`. ThrowVelAngleGravityAirResTime lists
// speed, angle, gravity, air resistance and time, of which only speed and gravity matter here.
Trajectory Info::TrajectoryTo(const glm::vec3& from, const glm::vec3& to) const {
    constexpr int kSpeed = 0, kGravity = 2;  // positions in the list
    const auto speed = static_cast<float>(NumberAt(ThrowVelAngleGravityAirResTime, kSpeed, 0));
    // The size of the number has no effect, as Trajectory falls with a gravity of its own: 5 and
    // 20 give the same arc.
    const bool falls = NumberAt(ThrowVelAngleGravityAirResTime, kGravity, 0) > 0;
    // `to` only gives the direction. Normalising keeps the distance to it from changing the speed,
    // and the flight doesn't end there.
    return {from, engine::Normalised(to - from), speed, falls};
}

}  // namespace QivData::WeaponInfo
