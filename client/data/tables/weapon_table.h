// The weapon table: a row for each kind of weapon. Columns whose text holds several numbers are comma lists,
// which JsonLoader parses into a WEAPONINFO. Distances are in units, angles in degrees unless a comment says
// otherwise. In names, PV stands for the player's own first-person view and GV for how others see him.
#pragma once

#include <algorithm>

#include "client/data/tables/records.h"
#include "client/data/tables/trajectory.h"

namespace QivData::WeaponInfo {

// Attacks with a blade, as messages and the Knife… columns number them: 0 and 1 are the first and second
// slash of a combo, 2 is the heavy attack, charged or not.
inline constexpr int kHeavyMeleeAttack = 2;

// The rounds that a weapon starts with, in the magazine and in reserve. Its MaxAmmo is the sum of the two.
struct Ammo {
    Ammo(int maxAmmo, int magazine) : magazine(magazine), reserve(std::max(maxAmmo - magazine, 0)) {}

    int magazine, reserve;
};

struct Info {
    bool Use = false;    // the weapon is in the game
    int ID = 0;          // the LinkID of the weapon's item
    int Class = 0;       // an eWeaponClass
    int TargetSlot = 0;  // the eEquipSlot that carries the weapon
    std::string Season;  // unused

    // ---- bundles, icons and ratings ----

    std::string BundleName;                        // unused
    std::string HudBundleName, KillLogBundleName;  // bundles of HudIcon and KillLogIcon
    std::string SoundBundleName;                   // bundle that holds the weapon's own sounds
    std::string KillLogIcon;                       // texture in the list of kills
    std::string HudIcon;                           // texture on the weapon buttons of a match
    int Status_Damage = 0, Status_Speed = 0;       // ratings from 0 to 100 that the inventory shows
    int Status_Recoil = 0, Status_Accuracy = 0;    // ratings from 0 to 100 that the inventory shows

    // ---- models and their animations ----

    float GvModelSacle = 0;                                  // scale of the third-person model
    std::string PVManAnimController, PVWomanAnimController;  // clips of the first-person arms
    std::string PVWeaponModel;                               // first-person model
    std::string GVManAnimController, GVWomanAnimController;  // clips of the third-person character
    std::string GVWeaponModel;                               // third-person model
    std::string GVDualWeaponModel;  // third-person model in the left hand, if PairWeapon

    // ---- abilities: comma lists of words that JsonLoader turns into flags ----

    // What the fire button and the second button do.
    std::string GunAttributeType_LeftClick, GunAttributeType_RightClick;
    std::string GunAttributeType_Zoom, GunAttributeType_Reload;
    float ReloadSpeed = 0;  // speed factor of reloading, 1 is normal
    std::string KnifeAttributeType_LeftClick, KnifeAttributeType_RightClick;

    // ---- ammunition and damage ----

    int Range = 0;            // how far a bullet flies, or the radius of an explosion
    int MaxAmmo = 0;          // rounds at the start, magazine included
    int AmmoPerMagazine = 0;  // rounds in a full magazine
    int AmmoDamage = 0;       // damage points of a bullet or pellet, or of an explosion at its centre

    // The limit for the total recoil of a burst, in radians. Each column holds five negative numbers: for a
    // player who stands, crouches, runs, walks or is in the air. Only FullReactYaw1 and FullReactPitch1 are
    // used.
    std::string FullReactYaw1, FullReactPitch1, FullReactYaw2, FullReactPitch2, FullReactYaw3,
        FullReactPitch3;

    // ---- movement, damage over distance and rate of fire ----

    float ZoomInMoveSpeedPenalty = 0, MoveSpeedPenalty = 0;  // fraction of the speed lost, zoomed and not
    float DamageFactorByDistance = 0;  // fraction of the damage that a bullet loses per unit of distance
    float DamageVariantionFactor = 0;  // added to the factor 1.2 that all bullet damage is multiplied by
    int ShotsPerMinute = 0;
    // Three numbers, of which only the second is used: the milliseconds within which a new press of the
    // trigger continues the burst.
    std::string DelayOneShootTime;

    // How much of the recoil turns the camera. Each column is for one part of a burst. The column holds the
    // number of the last shot in that part, then the fractions of the recoil's yaw and pitch that turn the
    // camera. Columns 1 to 5 are used.
    std::string CameraYawAndPitch1, CameraYawAndPitch2, CameraYawAndPitch3, CameraYawAndPitch4,
        CameraYawAndPitch5, CameraYawAndPitch6, CameraYawAndPitch7, CameraYawAndPitch8, CameraYawAndPitch9,
        CameraYawAndPitch10, CameraYawAndPitch11, CameraYawAndPitch12, CameraYawAndPitch13;

    // How the cross-hair moves: how much it closes per second, how much a shot opens it, two unused numbers,
    // and the widest that it opens.
    std::string ChangeMovingRealSize;
    std::string CrossHairRatioPerRealSize;  // size factors of the cross-hair by movement, see PerturbMin1

    // To which side the recoil goes. Columns 1 to 8 are each for one part of a burst: they hold the number of
    // the last shot in that part, then the chances of left, centre and right in percent. The second number in
    // column 0 is the chance in percent that a burst uses these columns as they are. Otherwise left and right
    // are swapped in all of them. The columns after 8 are unused.
    std::string SideReactDirect0, SideReactDirect1, SideReactDirect2, SideReactDirect3, SideReactDirect4,
        SideReactDirect5, SideReactDirect6, SideReactDirect7, SideReactDirect8, SideReactDirect9,
        SideReactDirect10, SideReactDirect11, SideReactDirect12;

    float DamageCameraPenalty = 0;  // unused
    std::string Knockback;          // unused

    // The number of zoom steps, the speeds of zooming in and out, then the magnification of each step. Step 0
    // is the normal view.
    std::string ZoomAction;
    std::string DamageRatioPerNode;        // unused
    std::string SimpleDamageRatioPerNode;  // damage factors by eHitBoxType

    // ---- knives: three numbers each, by attack (see kHeavyMeleeAttack) ----

    std::string KnifeNormalRange;  // reach of the slashes; only the first number is used
    std::string KnifeNormalAngle;  // rotation of the scratch on a wall, for other players' slashes
    std::string KnifeBigshotRange, KnifeBigshotAngle;  // reach and scratch of the heavy attack
    std::string KnifeNormalAmmoDamage;                 // damage points of the first and second slash
    std::string KnifeBigshotAmmoDamage;  // damage points of the heavy attack; only the first number is used
    std::string KnifeMarkAngle;          // rotation of the scratch on a wall, for the player's own attacks

    // Flight of a launcher's projectile: speed in units per second, angle, gravity, air resistance, and
    // seconds until it explodes. Only the speed counts, and whether the gravity is above 0: then it falls.
    std::string ThrowVelAngleGravityAirResTime;

    // In spite of its name: shots per minute while zoomed. 0 means that zooming changes nothing.
    int ZoomInFireAnimMultiplier = 0;

    // ---- recoil during a burst ----

    // How fast recoil builds up and fades. Each column is for one part of a burst. The column holds the
    // number of the last shot in that part, then the speeds of fading and building up, in radians per
    // hundredth of a second. Only ShotReactYaw1_1, ShotReactYaw1_2 and ShotReactPitch1_1 to
    // ShotReactPitch1_4 are used. The columns with 2 or 3 before the underscore were meant for the zoom
    // steps.
    std::string ShotReactYaw1_1, ShotReactYaw1_2, ShotReactYaw1_3, ShotReactYaw1_4, ShotReactYaw1_5;
    std::string ShotReactPitch1_1, ShotReactPitch1_2, ShotReactPitch1_3, ShotReactPitch1_4, ShotReactPitch1_5,
        ShotReactPitch1_6;
    std::string ShotReactYaw2_1, ShotReactYaw2_2, ShotReactYaw2_3, ShotReactYaw2_4;
    std::string ShotReactPitch2_1, ShotReactPitch2_2, ShotReactPitch2_3, ShotReactPitch2_4, ShotReactPitch2_5,
        ShotReactPitch2_6, ShotReactPitch2_7;
    std::string ShotReactYaw3_1, ShotReactPitch3_1;

    // ---- spread and recoil by movement ----

    // Each of these columns holds five numbers: for a player who stands, crouches, runs, walks or is in the
    // air. The number in the column's name is 1 without zoom, and 2 or 3 at zoom step 1 or 2.

    // How far the cross-hair closes again after shots. With 1, the spread returns to PerturbMin; with 0, it
    // stays at PerturbMax. If the first number of DetailPerturbShot1 is 0, the cross-hair has a fixed size.
    // The columns that end in 2 and 3 are only used for sniper rifles.
    std::string DetailPerturbShot1, DetailPerturbShot2, DetailPerturbShot3;
    // Recoil of one shot in radians, upwards and sideways. The columns that end in 2 and 3 are unused.
    std::string DetailReactPitchShot1, DetailReactPitchShot2, DetailReactPitchShot3;
    std::string DetailReactYawShot1, DetailReactYawShot2, DetailReactYawShot3;
    std::string PerturbMin1, PerturbMin2, PerturbMin3;  // smallest spread, per unit of distance
    std::string PerturbMax1, PerturbMax2, PerturbMax3;  // largest spread, per unit of distance

    // ---- handling, models and sounds ----

    bool PairWeapon = false;             // the player has one in each hand and fires them alternately
    int grenadeType = 0;                 // a GRENADE_TYPE_e
    std::string ZoomReactRate;           // percent of the recoil that is left, by zoom step
    std::string ModelPos, ModelRot;      // first-person model: position, and rotation as Euler angles
    std::string ZoomPos, ZoomRot;        // position and rotation of the model while zoomed
    bool IsZoomAnimationAction = false;  // the arms raise the weapon to the eye; otherwise it zooms at once
    std::string PvGunFireSound;          // sound that the player hears of a shot: the first in the list
    std::string GvGunFireSound;          // sound that others hear of a shot: the first in the list
    int ShotsPerAmmo = 0;                // pellets of one shot
    std::string PVModelFov;              // field of view of the first-person arms: normal, then zoomed
    std::string PVModelScale;            // first-person model: scale along each axis
    // Comma lists of the sounds that animation clips play: several for firing and reloading, one for the
    // others.
    std::string sound_Fire, sound_Reload, sound_Select, sound_ZoomIn, sound_ZoomOut;
    std::string LobbyIdleAnimation;  // clips of a character who holds the weapon in the lobby; one is chosen
    std::string sound_GrenadeReady;  // sound of pulling a grenade's pin
    std::string Projectile;          // model of what a launcher fires
    int ActionType = 0;              // an ActionManager::WeaponActionType: what using the weapon does
    int ActionValue = 0;             // the item that the action uses
    HAS_FIELDS(Info)

    // What an attack with this weapon does. `distance` is how far the victim is from the shooter or from the
    // explosion. `hitBox` is the part of the body that was hit, an eHitBoxType. For `attackType`, see
    // kHeavyMeleeAttack.
    double BulletDamage(double distance, int hitBox) const;
    double HitBoxDamageFactor(int hitBox) const;
    double MeleeDamage(int attackType, int hitBox) const;
    double MeleeRange(int attackType) const;
    double ExplosionDamage(double distance) const;
    // The flight of a launcher's projectile.
    Trajectory TrajectoryTo(const glm::vec3& from, const glm::vec3& to) const;
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::WeaponInfo
