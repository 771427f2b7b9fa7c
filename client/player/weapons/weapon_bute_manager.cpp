#include "client/player/weapons/weapon_bute_manager.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/data/json_loader.h"
#include "client/data/tables/damage_rules.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"

using QivData::GameData;
using Row = QivData::WeaponInfo::Info;
using Column = std::string Row::*;

namespace {

struct WeaponRegistry {
    std::unordered_map<int, WEAPONINFO> weapons;  // by weapon id
};

float MillisecondsPerShot(float shotsPerMinute) {
    return shotsPerMinute > 0 ? 60 / shotsPerMinute * 1000 : 0;
}

glm::vec3 ParseVector(const std::string& list) {
    std::array<float, 3> numbers{};
    JsonLoader::SetArrData(list, numbers);
    return {numbers[0], numbers[1], numbers[2]};
}

// Fills a two-dimensional table of WEAPONINFO, for example that of the spread. Each of `columns` is a column
// of the weapon file, which holds a list of numbers for one row of the table.
template <class Table>
void ReadRows(const Row& row, std::initializer_list<Column> columns, Table& table) {
    std::size_t index = 0;
    for (const Column column : columns) JsonLoader::SetArrData(row.*column, table[index++]);
}

// The number of the last shot to which a recoil entry applies. Larger numbers become 255, because no burst is
// longer.
std::uint8_t ParseShotNumber(float number) {
    return static_cast<std::uint8_t>(std::clamp(number, 0.0f, 255.0f));
}

// Fills the speeds of recoil at one zoom step. Each column holds the entry for one part of a burst: the
// number of the last shot to which it applies, then the speeds at which recoil fades and builds up.
void ReadRecoilSpeeds(const Row& row, std::initializer_list<Column> columns,
                      std::array<SHOTREACT, 13>& entries) {
    std::size_t index = 0;
    for (const Column column : columns) {
        std::array<float, 3> numbers{};
        JsonLoader::SetArrData(row.*column, numbers);
        entries[index++] = {ParseShotNumber(numbers[0]), numbers[1], numbers[2]};
    }
}

// How much of the recoil moves the camera. Each column holds the entry for one part of a burst.
void ReadCameraRecoil(const Row& row, WEAPONINFO& weapon) {
    constexpr Column kColumns[] = {&Row::CameraYawAndPitch1, &Row::CameraYawAndPitch2,
                                   &Row::CameraYawAndPitch3, &Row::CameraYawAndPitch4,
                                   &Row::CameraYawAndPitch5};
    weapon.CameraYawPitch.fill({255, 1, 1});  // without an entry the camera follows all of the recoil
    for (std::size_t i = 0; i < std::size(kColumns); ++i) {
        std::array<float, 3> numbers{};
        if (JsonLoader::SetArrData(row.*kColumns[i], numbers))
            weapon.CameraYawPitch[i] = {ParseShotNumber(numbers[0]), numbers[1], numbers[2]};
    }
}

// The column holds the number of zoom steps, the speeds of zooming in and out, and the magnification of each
// step. That of step 0 is ignored, because it is always the normal view.
void ReadZoom(const Row& row, WEAPONINFO& weapon) {
    std::array<float, 13> numbers{};
    if (!JsonLoader::SetArrData(row.ZoomAction, numbers)) return;
    const std::size_t stepCount = static_cast<std::size_t>(std::clamp(numbers[0], 0.0f, 10.0f));
    weapon.uZoomFOVFullStep = static_cast<std::uint16_t>(stepCount);
    weapon.fZoomInSpeedFOV = numbers[1];
    weapon.fZoomOutSpeedFOV = numbers[2];
    weapon.fZoomFOV[0] = 1;
    for (std::size_t step = 1; step < stepCount; ++step) weapon.fZoomFOV[step] = numbers[step + 3];
}

// Reads the sounds of one action. Animation clips ask for the sounds by events, which are numbered from
// `first`.
void ReadEventSounds(const Row& row, Column column, eAnimationSoundEvent first, eAnimationSoundEvent last,
                     WEAPONINFO& weapon) {
    const int firstEvent = static_cast<int>(first), lastEvent = static_cast<int>(last);
    int event = firstEvent;
    for (std::string& name : DataUtil::StringToList(row.*column)) {
        if (event > lastEvent)
            return QivLog::LogError(engine::Format("Sound List is OutOfRange : {0} to {1} weaponID : {2}",
                                                   firstEvent, lastEvent, row.ID));
        weapon.soundNameByEvent[static_cast<std::size_t>(event++)] = std::move(name);
    }
}

void ReadAnimationSounds(const Row& row, WEAPONINFO& weapon) {
    using enum eAnimationSoundEvent;
    ReadEventSounds(row, &Row::sound_Fire, Fire0, Fire4, weapon);
    ReadEventSounds(row, &Row::sound_Reload, Reload0, Reload4, weapon);
    ReadEventSounds(row, &Row::sound_Select, Select0, Select0, weapon);
    ReadEventSounds(row, &Row::sound_ZoomIn, ZoomIn0, ZoomIn0, weapon);
    ReadEventSounds(row, &Row::sound_ZoomOut, ZoomOut0, ZoomOut0, weapon);
    ReadEventSounds(row, &Row::sound_GrenadeReady, GrenadeReady0, GrenadeReady0, weapon);
}

// Copies the names of sounds from a list into `names`, and returns how many there were.
int ParseFireSounds(const std::string& list, std::array<std::string, 4>& names) {
    std::size_t count = 0;
    for (std::string& name : DataUtil::StringToList(list))
        if (!name.empty() && count < names.size()) names[count++] = std::move(name);
    return static_cast<int>(count);
}

void ReadFireSounds(const Row& row, WEAPONINFO& weapon) {
    const int firstPersonCount = ParseFireSounds(row.PvGunFireSound, weapon._PVGunSoundName);
    const int thirdPersonCount = ParseFireSounds(row.GvGunFireSound, weapon._GVGunSoundName);
    weapon._soundCount = firstPersonCount == 0 || thirdPersonCount == 0 ? 0 : thirdPersonCount - 1;
}

// Reads how fast recoil turns the gun sideways during a burst. The name of a column ends with two numbers:
// ShotReactYaw1_2 is for the normal view (1) and the second part of a burst (2). The game uses the speeds
// for the normal view at every zoom step.
void ReadRecoilYawSpeeds(const Row& row, WEAPONINFO& weapon) {
    auto& [normalView, firstZoom, secondZoom] = weapon.ShotReactYaw;
    ReadRecoilSpeeds(row, {&Row::ShotReactYaw1_1, &Row::ShotReactYaw1_2}, normalView);
    ReadRecoilSpeeds(
        row, {&Row::ShotReactYaw2_1, &Row::ShotReactYaw2_2, &Row::ShotReactYaw2_3, &Row::ShotReactYaw2_4},
        firstZoom);
    ReadRecoilSpeeds(row, {&Row::ShotReactYaw3_1}, secondZoom);
}

// Reads how fast recoil lifts the gun during a burst. The columns are named like those for the yaw.
void ReadRecoilPitchSpeeds(const Row& row, WEAPONINFO& weapon) {
    auto& [normalView, firstZoom, secondZoom] = weapon.ShotReactPitch;
    ReadRecoilSpeeds(
        row,
        {&Row::ShotReactPitch1_1, &Row::ShotReactPitch1_2, &Row::ShotReactPitch1_3, &Row::ShotReactPitch1_4},
        normalView);
    ReadRecoilSpeeds(row, {&Row::ShotReactPitch2_1, &Row::ShotReactPitch2_2, &Row::ShotReactPitch2_3},
                     firstZoom);
    ReadRecoilSpeeds(row, {&Row::ShotReactPitch3_1}, secondZoom);
}

// Reads how far shots spread, which the weapon table calls "Perturb". There is a column for each zoom step,
// with a number for each way in which the player moves. "DetailPerturbShot" limits how far the cross-hair
// can close.
void ReadSpread(const Row& row, WEAPONINFO& weapon) {
    ReadRows(row, {&Row::PerturbMin1, &Row::PerturbMin2, &Row::PerturbMin3}, weapon.fMinPerturb);
    ReadRows(row, {&Row::PerturbMax1, &Row::PerturbMax2, &Row::PerturbMax3}, weapon.fMaxPerturb);
    ReadRows(row, {&Row::DetailPerturbShot1, &Row::DetailPerturbShot2, &Row::DetailPerturbShot3},
             weapon.fDetailPerturbShotRatio);
}

// Reads how far recoil turns the gun, which the weapon table calls "React": with each shot ("DetailReact"),
// and at most ("FullReact"). There is a column for each zoom step, with a number for each way in which the
// player moves.
void ReadRecoilAngles(const Row& row, WEAPONINFO& weapon) {
    ReadRows(row, {&Row::DetailReactPitchShot1, &Row::DetailReactPitchShot2, &Row::DetailReactPitchShot3},
             weapon.fDetailReactPitchShotRatio);
    ReadRows(row, {&Row::DetailReactYawShot1, &Row::DetailReactYawShot2, &Row::DetailReactYawShot3},
             weapon.fDetailReactYawShotRatio);
    ReadRows(row, {&Row::FullReactPitch1, &Row::FullReactPitch2, &Row::FullReactPitch3},
             weapon.fFullReactPitch);
    ReadRows(row, {&Row::FullReactYaw1, &Row::FullReactYaw2, &Row::FullReactYaw3}, weapon.fFullReactYaw);
}

// Reads the chances that recoil turns the gun to the left, to the right or to neither side. There is a
// column for each part of a burst. Column 0 has the chance that left and right aren't swapped.
void ReadRecoilSides(const Row& row, WEAPONINFO& weapon) {
    ReadRows(row,
             {&Row::SideReactDirect0, &Row::SideReactDirect1, &Row::SideReactDirect2, &Row::SideReactDirect3,
              &Row::SideReactDirect4, &Row::SideReactDirect5, &Row::SideReactDirect6, &Row::SideReactDirect7,
              &Row::SideReactDirect8},
             weapon.uSideReactDirect);
}

void ReadIcons(const Row& row, WEAPONINFO& weapon) {
    weapon.szKillLogIcon = row.KillLogIcon;
    weapon.szHudIcon = row.HudIcon;
}

// Reads the model and the animations for the player who holds the weapon ("PV"), and where his camera shows
// them: normally, and while he aims ("Zoom").
void ReadFirstPersonModel(const Row& row, WEAPONINFO& weapon) {
    weapon._PVManAnimController = row.PVManAnimController;
    weapon._PVWomanAnimController = row.PVWomanAnimController;
    weapon._PVWeaponModel = row.PVWeaponModel;
    weapon.vModelPos = ParseVector(row.ModelPos);
    weapon.qModelRot = engine::FromEuler(ParseVector(row.ModelRot));
    weapon.vModelScale = ParseVector(row.PVModelScale);
    weapon.ZoomPos = ParseVector(row.ZoomPos);
    weapon.ZoomRot = engine::FromEuler(ParseVector(row.ZoomRot));
    JsonLoader::SetArrData(row.PVModelFov, weapon._pvModelFov);  // the camera's field of view
}

// Reads the models and the animations that the other players see ("GV").
void ReadThirdPersonModel(const Row& row, WEAPONINFO& weapon) {
    weapon._GVManAnimController = row.GVManAnimController;
    weapon._GVWomanAnimController = row.GVWomanAnimController;
    weapon._GVWeaponModel = row.GVWeaponModel;
    weapon._GVDualWeaponModel = row.GVDualWeaponModel;  // in the left hand
    weapon._GVModelScale = row.GvModelSacle;
    weapon.Projectile = row.Projectile;  // the model of a rocket
}

// Reads how fast the weapon fires. The weapon table has shots per minute, and the game needs milliseconds
// between two shots.
void ReadRateOfFire(const Row& row, WEAPONINFO& weapon) {
    weapon.fShootPerMin_Save = static_cast<float>(row.ShotsPerMinute);
    weapon.fShootPerMilliseconds = MillisecondsPerShot(weapon.fShootPerMin_Save);
    // In spite of its name this column holds shots per minute, too: those through the scope.
    weapon.fZoomInFireAnimMultiplier = static_cast<float>(row.ZoomInFireAnimMultiplier);
    weapon.fZoomShootPerMilliseconds = MillisecondsPerShot(weapon.fZoomInFireAnimMultiplier);
    std::array<std::uint32_t, 3> delay{};  // the second: for how long a new press continues the last burst
    JsonLoader::SetArrData(row.DelayOneShootTime, delay);
    weapon.dwDelayOneShootTimeMin = delay[0];
    weapon.dwDelayOneShootTimeMax = delay[1];
    weapon.dwDelayOneShootNum = delay[2];
}

// Reads how far each shot opens the cross-hair, and how fast the cross-hair closes again. The last number of
// the column is called "Min", but is the widest opening that shots can cause.
void ReadCrossHair(const Row& row, WEAPONINFO& weapon) {
    std::array<float, 5> crossHair{};
    JsonLoader::SetArrData(row.ChangeMovingRealSize, crossHair);
    weapon.fChangeMovingRealSizeDecrease = crossHair[0];
    weapon.fChangeMovingRealSizeIncrease = {crossHair[1], crossHair[2], crossHair[3]};
    weapon.fChangeMovingRealSizeMin = crossHair[4];
    JsonLoader::SetArrData(row.CrossHairRatioPerRealSize, weapon.fCrossHairSizeRatioPerRealSize);
}

// Reads the flight of a grenade from one column: speed, angle, gravity, air resistance, and the time until it
// explodes.
void ReadGrenade(const Row& row, WEAPONINFO& weapon) {
    std::array<float, 5> flight{};
    JsonLoader::SetArrData(row.ThrowVelAngleGravityAirResTime, flight);
    weapon.fThrowVelocity = flight[0];
    weapon.fThrowAngle = flight[1];
    weapon.fGravity = flight[2];
    weapon.fAirResistance = flight[3];
    weapon.fBoomTime = flight[4];
}

// Reads range, angle and damage of the knife's normal strike and of its heavy one, which is called "Bigshot"
// here. Most values have a number for each strike of a combo, but the heavy strike has only one range.
void ReadKnife(const Row& row, WEAPONINFO& weapon) {
    JsonLoader::SetArrData(row.KnifeNormalRange, weapon.fKnifeNormalRange);
    JsonLoader::SetArrData(row.KnifeNormalAngle, weapon.fKnifeNormalAngle);
    JsonLoader::SetArrData(row.KnifeBigshotAngle, weapon.fKnifeBigshotAngle);
    JsonLoader::SetArrData(row.KnifeNormalAmmoDamage, weapon.fKnifeNormalAmmoDamage);
    JsonLoader::SetArrData(row.KnifeBigshotAmmoDamage, weapon.fKnifeBigshotAmmoDamage);
    JsonLoader::SetArrData(row.KnifeMarkAngle, weapon.fKnifeMarkAngle);
    weapon.fKnifeBigshotRange = {ParseVector(row.KnifeBigshotRange).x, 0, 0};
}

// Reads the weapon's class, its slot and, for a grenade, its type.
void ReadWeaponType(const Row& row, WEAPONINFO& weapon) {
    weapon.weaponItemID = row.ID;
    weapon._isUseWeapon = row.Use;  // the weapon is in the game
    weapon.nWeaponClass = static_cast<eWeaponClass>(row.Class);
    weapon.equipSlot = static_cast<eEquipSlot>(row.TargetSlot);
    weapon.grenadeType = static_cast<GRENADE_TYPE_e>(row.grenadeType);
    weapon.bPairWeapon = row.PairWeapon;  // a weapon in each hand
}

// Reads what the weapon does when the player fires ("LeftClick"), presses the second button ("RightClick"),
// zooms or reloads. ActionType and ActionValue are for weapons that use up an item: what happens, and the
// item's id.
void ReadFireModes(const Row& row, WEAPONINFO& weapon) {
    JsonLoader::SetGunAttributeType(weapon.tGunAttributes, row.GunAttributeType_LeftClick,
                                    row.GunAttributeType_RightClick, row.GunAttributeType_Zoom,
                                    row.GunAttributeType_Reload);
    JsonLoader::SetKnifeAttributeType(weapon.tKnifeAttributes, row.KnifeAttributeType_LeftClick,
                                      row.KnifeAttributeType_RightClick);
    weapon.isZoomAnimationAction = row.IsZoomAnimationAction;  // the arms raise the weapon to the eye
    weapon.ActionType = row.ActionType;
    weapon.ActionValue = row.ActionValue;
}

// Reads the numbers that the inventory shows to describe the weapon.
void ReadDisplayedStats(const Row& row, WEAPONINFO& weapon) {
    weapon.WeaponStatus_Damage = row.Status_Damage;
    weapon.WeaponStatus_RapidSpeed = row.Status_Speed;
    weapon.WeaponStatus_RecoilControl = row.Status_Recoil;
    weapon.WeaponStatus_Accuracy = row.Status_Accuracy;
}

void ReadAmmo(const Row& row, WEAPONINFO& weapon) {
    weapon.u16MaxAmmo = row.MaxAmmo;  // all rounds at the start of a match
    weapon.u16AmmoPerMagazine = row.AmmoPerMagazine;
    weapon.ReloadRate = row.ReloadSpeed;  // a factor
}

// Reads what a shot does to its target. The game doesn't use the penalty for the camera and the knockback.
void ReadDamage(const Row& row, WEAPONINFO& weapon) {
    weapon.fRange = static_cast<float>(row.Range);
    weapon.shotsPerAmmo = static_cast<std::uint8_t>(std::clamp(row.ShotsPerAmmo, 0, 255));  // pellets
    weapon.fAmmoDamage = static_cast<float>(row.AmmoDamage);
    weapon.fDamageFactorByDistance = row.DamageFactorByDistance;
    weapon.fDamageVariantionFactor = row.DamageVariantionFactor;
    JsonLoader::SetArrData(row.SimpleDamageRatioPerNode, weapon.fDamageRatioPerNode);  // by part of the body
    weapon.fDamageCameraPenalty = row.DamageCameraPenalty;
    JsonLoader::SetArrData(row.Knockback, weapon.fKnockback);
}

// Reads by how much the weapon slows its owner down.
void ReadWeight(const Row& row, WEAPONINFO& weapon) {
    weapon.fMoveSpeedPenalty = row.MoveSpeedPenalty;
    weapon.fZoomInMoveSpeedPenalty = row.ZoomInMoveSpeedPenalty;
}

// Reads how much of the recoil is left at each zoom step. The weapon table has percentages.
void ReadRecoilAtZoomSteps(const Row& row, WEAPONINFO& weapon) {
    constexpr float kFractionPerPercent = 0.01f;
    auto& recoilFractions = weapon._zoomReactRate;
    JsonLoader::SetArrData(row.ZoomReactRate, recoilFractions);
    for (float& fraction : recoilFractions) fraction *= kFractionPerPercent;
}

// Reads how the gun and the camera move with each shot.
void ReadRecoil(const Row& row, WEAPONINFO& weapon) {
    ReadRecoilAngles(row, weapon);
    ReadRecoilSides(row, weapon);
    ReadRecoilYawSpeeds(row, weapon);
    ReadRecoilPitchSpeeds(row, weapon);
    ReadRecoilAtZoomSteps(row, weapon);
    ReadCameraRecoil(row, weapon);
}

// Reads everything that the weapon table says about a weapon. The order of the calls doesn't matter.
WEAPONINFO ReadWeapon(const Row& row) {
    WEAPONINFO weapon;
    ReadWeaponType(row, weapon);
    ReadFireModes(row, weapon);
    ReadDisplayedStats(row, weapon);
    ReadAmmo(row, weapon);
    ReadDamage(row, weapon);
    ReadWeight(row, weapon);
    ReadIcons(row, weapon);
    ReadFirstPersonModel(row, weapon);
    ReadThirdPersonModel(row, weapon);
    ReadRateOfFire(row, weapon);
    ReadSpread(row, weapon);
    ReadRecoil(row, weapon);
    ReadCrossHair(row, weapon);
    ReadGrenade(row, weapon);
    ReadKnife(row, weapon);
    ReadZoom(row, weapon);
    ReadAnimationSounds(row, weapon);
    ReadFireSounds(row, weapon);
    return weapon;
}

const Row* FindRow(const WEAPONINFO& weapon) {
    const auto* table = GameData::getWeaponInfoTable();
    return table ? table->GetItem(weapon.weaponItemID) : nullptr;
}

}  // namespace

void WeaponButeManager::Initialize() {
    auto& weapons = engine::GlobalObjects::Get<WeaponRegistry>().weapons;
    weapons.clear();
    if (const auto* table = GameData::getWeaponInfoTable())
        for (const Row& row : table->Infos.Info) weapons.insert_or_assign(row.ID, ReadWeapon(row));
}

const std::unordered_map<int, WEAPONINFO>& WeaponButeManager::weaponInfoMap() {
    return engine::GlobalObjects::Get<WeaponRegistry>().weapons;
}

const WEAPONINFO* WeaponButeManager::GetWeaponInfo(int itemID) {
    const auto* item = GameData::FindItem(itemID);
    const auto found = item ? weaponInfoMap().find(item->LinkID) : weaponInfoMap().end();
    return found == weaponInfoMap().end() ? nullptr : &found->second;
}

void WeaponButeManager::InitBuffs(int itemID) {
    if (const WEAPONINFO* weapon = GetWeaponInfo(itemID))
        engine::GlobalObjects::Get<WeaponRegistry>()
            .weapons.at(weapon->weaponItemID)
            .InitWeaponPassive(itemID);
}

int WeaponButeManager::GetGunAttribute(GunAttributeType type, int itemID) {
    const WEAPONINFO* weapon = GetWeaponInfo(itemID);
    return weapon ? weapon->GetGunAttribute(type) : -1;
}

bool WeaponButeManager::CheckGunAttribute(GunAttributeType type, int itemID, int bits) {
    return GetGunAttribute(type, itemID) & bits;
}

bool WeaponButeManager::CheckKnifeAttribute(KnifeAttributeType type, int itemID, int bits) {
    const WEAPONINFO* weapon = GetWeaponInfo(itemID);
    return (weapon ? weapon->GetKnifeAttribute(type) : -1) & bits;
}

float WeaponButeManager::GetDamage(const WEAPONINFO& weapon, float distance, int hitNode) {
    const Row* row = FindRow(weapon);
    if (!row) return 0;
    const bool isBlast = QivData::DamageRules::AttackKindOf(weapon.nWeaponClass) ==
                         QivData::DamageRules::AttackKind::Explosion;
    return static_cast<float>(isBlast ? row->ExplosionDamage(distance)
                                      : row->BulletDamage(distance, hitNode));
}

float WeaponButeManager::GetKnifeDamage(const WEAPONINFO& weapon, int attackType, int hitNode) {
    const Row* row = FindRow(weapon);
    return row ? static_cast<float>(row->MeleeDamage(attackType, hitNode)) : 0;
}
