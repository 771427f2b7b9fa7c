// What players do in a match. A client reports it with an UPDATE_ message, and the server passes it on to the
// other players as the SYNC_ message of the same name.
#pragma once

#include "client/net/protocol/drop_item.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// ---- moving ----

// Where the player is, and is going.
struct UPDATE_VELOCITY_ROTATION : UPDATE_BASE {
    float3 vPos;  // position
    float3 vVel;  // velocity
    float4 rot;   // view direction
    HAS_FIELDS(UPDATE_VELOCITY_ROTATION)
};

struct SYNC_VELOCITY_ROTATION {
    std::int16_t charIndex = 0;  // the player's index in the match
    float3 vPos;                 // position
    float3 vVel;                 // velocity
    float4 rot;                  // view direction
    HAS_FIELDS(SYNC_VELOCITY_ROTATION)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_VELOCITY_ROTATION_FOR_P2P {
    std::int16_t charIndex = 0;
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(SYNC_VELOCITY_ROTATION_FOR_P2P)
};

// The player stands, crouches, walks or runs.
struct UPDATE_PLAYER_POS_STATE : UPDATE_BASE {
    std::int16_t state = 0;  // pose, a CharPoseState
    HAS_FIELDS(UPDATE_PLAYER_POS_STATE)
};

struct SYNC_PLAYER_POS_STATE {
    std::int16_t charIndex = 0;  // the player's index in the match
    std::int16_t state = 0;      // pose, a CharPoseState
    HAS_FIELDS(SYNC_PLAYER_POS_STATE)
};

// The player does something that others see as an animation, for example a melee attack.
struct UPDATE_SYNC_GV_ANIM_TYPE : UPDATE_BASE {
    int animType = 0;
    HAS_FIELDS(UPDATE_SYNC_GV_ANIM_TYPE)
};

struct SYNC_SYNC_GV_ANIM_TYPE {
    std::int16_t charIndex = 0;  // the player's index in the match
    int animType = 0;
    HAS_FIELDS(SYNC_SYNC_GV_ANIM_TYPE)
};

// A player appears at a spawn point.
struct SYNC_RESPAWN {
    std::int16_t charIndex = 0;  // the player's index in the match
    float3 vPos;                 // position
    float4 rot;                  // view direction
    float superModeTime = 0;     // seconds for which the player is invulnerable
    HAS_FIELDS(SYNC_RESPAWN)
};

// ---- weapons ----

// Ignored by the client, and never sent by this project's servers.
struct SYNC_SACK_INFO_ALL {
    std::vector<int> Sack1WeaponList, Sack2WeaponList, Sack3WeaponList;
    HAS_FIELDS(SYNC_SACK_INFO_ALL)
};

// A player takes another weapon in hand.
struct SYNC_WEAPON_INFO {
    std::int16_t charIndex = 0;  // the player's index in the match
    int weaponIndex = 0;         // item id of the weapon
    int WS = 0;                  // slot, an eEquipSlot
    HAS_FIELDS(SYNC_WEAPON_INFO)

    int Slot() const { return WS; }
    void SetSlot(int slot) { WS = slot; }
};

// The player takes another weapon in hand.
struct UPDATE_CHANGE_WEAPON_SLOT : UPDATE_BASE {
    int slot = 0;  // eEquipSlot
    HAS_FIELDS(UPDATE_CHANGE_WEAPON_SLOT)
};

// The player attacks or plants the bomb for the first time in this match.
struct UPDATE_START_BATTLE_ENGAGEMENT : UPDATE_BASE {
    int EquipSlot = 0;  // slot of the weapon in hand, an eEquipSlot
    HAS_FIELDS(UPDATE_START_BATTLE_ENGAGEMENT)
};

// A bullet or pellet of a shot.
struct FIREBULLETINFO {
    float3 shotDir;                 // direction
    std::int16_t hitCharIndex = 0;  // index of the player who was hit
    std::int16_t hitNodeType = 0;   // where the player was hit, an eHitBoxType
    HAS_FIELDS(FIREBULLETINFO)
};

// The player fires a gun.
struct UPDATE_FIRE : UPDATE_BASE {
    std::int16_t UID = 0;  // index of the player; only the zombie raid fills it in
    int weaponIndex = 0;   // item id of the weapon
    int shotCount = 0;     // number of bullets; only raids fill it in
    std::vector<FIREBULLETINFO> bulletList;
    HAS_FIELDS(UPDATE_FIRE)

    void SetShooterIndex(int index) { UID = static_cast<std::int16_t>(index); }
};

struct SYNC_FIRE {
    std::int16_t charIndex = 0;       // the player's index in the match
    int weaponIndex = 0;              // item id of the weapon
    int shotCount = 0;                // number of bullets; only raids fill it in
    std::vector<float3> shotDirList;  // directions of the bullets
    HAS_FIELDS(SYNC_FIRE)
};

// The player attacks with a melee weapon.
struct UPDATE_KNIFE_ATTACK : UPDATE_BASE {
    int weaponIndex = 0;            // item id of the weapon
    std::int16_t attackType = 0;    // which of the weapon's attacks, see QivData::WeaponInfo
    float3 shotDir;                 // direction
    std::int16_t hitCharIndex = 0;  // index of the player who was hit
    std::int16_t hitNodeType = 0;   // where the player was hit, an eHitBoxType
    HAS_FIELDS(UPDATE_KNIFE_ATTACK)
};

struct SYNC_KNIFE_ATTACK {
    std::int16_t charIndex = 0;   // the player's index in the match
    std::int16_t attackType = 0;  // which of the weapon's attacks, see QivData::WeaponInfo
    int weaponIndex = 0;          // item id of the weapon
    HAS_FIELDS(SYNC_KNIFE_ATTACK)
};

// The player throws a grenade.
struct UPDATE_THROW_GRENADE : UPDATE_BASE {
    static constexpr float kThrowForce = 9000;  // force with which the client throws a grenade
    int weaponIndex = 0;                        // item id of the grenade
    float3 shotPos;                             // where the grenade leaves the hand
    float3 shotVel;                             // velocity at that moment
    HAS_FIELDS(UPDATE_THROW_GRENADE)
};

struct SYNC_THROW_GRENADE {
    std::int16_t charIndex = 0;  // the player's index in the match
    int weaponIndex = 0;         // item id of the grenade
    float3 shotPos;              // where the grenade leaves the hand
    float3 shotVel;              // velocity at that moment
    HAS_FIELDS(SYNC_THROW_GRENADE)
};

// A grenade of the player has exploded close to a player.
struct UPDATE_HIT_GRENADE : UPDATE_BASE {
    float3 boomPos;                 // position of the explosion
    int weaponIndex = 0;            // item id of the grenade
    std::int16_t hitCharIndex = 0;  // index of the player who was hit
    HAS_FIELDS(UPDATE_HIT_GRENADE)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_HIT_GRENADE {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_HIT_GRENADE)
};

// The player fires a grenade launcher.
struct UPDATE_FIRE_LAUNCHER : UPDATE_BASE {
    int WI = 0;  // item id of the weapon
    float3 SP;   // where the projectile starts
    float3 DP;   // where the projectile is aimed at
    HAS_FIELDS(UPDATE_FIRE_LAUNCHER)

    int WeaponId() const { return WI; }
    glm::vec3 Start() const { return SP; }
    glm::vec3 Target() const { return DP; }
    void SetShot(int weaponId, const glm::vec3& start, const glm::vec3& target) {
        WI = weaponId;
        SP = start;
        DP = target;
    }
};

struct SYNC_FIRE_LAUNCHER {
    std::int16_t CI = 0;  // the player's index in the match
    int WI = 0;           // item id of the weapon
    float3 SP;            // where the projectile starts
    float3 DP;            // where the projectile is aimed at
    HAS_FIELDS(SYNC_FIRE_LAUNCHER)

    int ShooterIndex() const { return CI; }
    int WeaponId() const { return WI; }
    glm::vec3 Start() const { return SP; }
    glm::vec3 Target() const { return DP; }
    void SetShooterIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetShot(int weaponId, const glm::vec3& start, const glm::vec3& target) {
        WI = weaponId;
        SP = start;
        DP = target;
    }
};

// A projectile of the player's launcher explodes.
struct UPDATE_EXPLOSION_LAUNCHER : UPDATE_BASE {
    int WI = 0;                     // item id of the weapon
    float3 EP;                      // position of the explosion
    std::vector<std::int16_t> CIL;  // indices of the players who were hit
    HAS_FIELDS(UPDATE_EXPLOSION_LAUNCHER)

    int WeaponId() const { return WI; }
    glm::vec3 Position() const { return EP; }
    const std::vector<std::int16_t>& HitPlayers() const { return CIL; }
    void SetWeapon(int weaponId) { WI = weaponId; }
    void SetPosition(const glm::vec3& position) { EP = position; }
    void AddHitPlayer(int index) { CIL.push_back(static_cast<std::int16_t>(index)); }
};

struct SYNC_EXPLOSION_LAUNCHER {
    std::int16_t CI = 0;            // index of the player who fired
    float3 EP;                      // position of the explosion
    std::vector<std::int16_t> CIL;  // indices of the players who were hit
    HAS_FIELDS(SYNC_EXPLOSION_LAUNCHER)

    int ShooterIndex() const { return CI; }
    glm::vec3 Position() const { return EP; }
    void SetShooterIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetPosition(const glm::vec3& position) { EP = position; }
    void SetHitPlayers(const std::vector<std::int16_t>& indices) { CIL = indices; }
};

// The player starts to reload.
struct UPDATE_RELOAD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_RELOAD)
};

struct SYNC_RELOAD {
    std::int16_t charIndex = 0;  // the player's index in the match
    HAS_FIELDS(SYNC_RELOAD)
};

// The player has reloaded.
struct UPDATE_RELOAD_FINISH : UPDATE_BASE {
    int characterIndex = 0;  // the player's index in the match
    HAS_FIELDS(UPDATE_RELOAD_FINISH)
};

struct SYNC_RELOAD_FINISH : SYNC_BASE {
    int characterIndex = 0;  // the player's index in the match
    HAS_FIELDS(SYNC_RELOAD_FINISH)
};

// The player looks through the scope, or stops doing so.
struct UPDATE_USER_ZOOM_STEP : UPDATE_BASE {
    std::int16_t zoomStep = 0;  // magnification step of the scope; 0 if the player doesn't look through it
    HAS_FIELDS(UPDATE_USER_ZOOM_STEP)
};

struct SYNC_USER_ZOOM_STEP {
    std::int16_t charIndex = 0;  // the player's index in the match
    std::int16_t zoomStep = 0;   // magnification step of the scope; 0 if the player doesn't look through it
    HAS_FIELDS(SYNC_USER_ZOOM_STEP)
};

// ---- damage and death ----

// This message is unused, and only kept because the protocol has it.
struct UPDATE_DAMAGE : UPDATE_BASE {
    HAS_FIELDS(UPDATE_DAMAGE)
};

// A player was hurt.
struct SYNC_DAMAGE {
    std::int16_t victimCharIndex = 0;  // index of the player who was hurt
    std::int16_t attackerIndex = 0;    // index of the attacker
    std::int16_t damage = 0;
    std::int16_t hitNodeType = 0;  // where the player was hit, an eHitBoxType
    std::int16_t health = 0;       // health that is left
    int WID = 0;                   // item id of the weapon
    std::uint8_t AC = 0;           // armour that is left
    HAS_FIELDS(SYNC_DAMAGE)

    int WeaponId() const { return WID; }
    int Armour() const { return AC; }
    void SetWeapon(int weaponId) { WID = weaponId; }
    void SetArmour(int armour) { AC = static_cast<std::uint8_t>(armour); }
};

// The player has died by a fall, or by the command for suicide.
struct UPDATE_SUICIDE : UPDATE_BASE {
    std::int16_t charIndex = 0;  // unused, always 0
    HAS_FIELDS(UPDATE_SUICIDE)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_SPECIAL_KILL : UPDATE_BASE {
    std::int16_t charIndex = 0, type = 0;
    HAS_FIELDS(UPDATE_SPECIAL_KILL)
};

// A player has died.
struct SYNC_DIE {
    std::int16_t charIndex = 0;    // index of the player who died
    std::int16_t killerIndex = 0;  // index of the killer
    int killWeaponIndex = 0;       // item id of the weapon
    std::int16_t hitNode = 0;      // where the player was hit, an eHitBoxType
    // Index of the player who helped the killer. If nobody helped, the killer's own index.
    std::int16_t assistCharIndex = 0;
    DropItem dp;           // weapon that the dead player drops
    std::uint8_t RDW = 0;  // in a raid, seconds in which the player can decide about a revival
    int RCC = 0;           // unused
    HAS_FIELDS(SYNC_DIE)

    const DropItem& DroppedWeapon() const { return dp; }
    DropItem& DroppedWeapon() { return dp; }
    int RevivalDecisionTime() const { return RDW; }
    void SetRevivalDecisionTime(int seconds) { RDW = static_cast<std::uint8_t>(seconds); }
};

// ---- dropping and picking up weapons ----

// The player drops a weapon.
struct UPDATE_DROP_ITEM : UPDATE_BASE {
    int NEWSI = 0;  // slot of the weapon that is in hand now, an eEquipSlot
    int SI = 0;     // slot of the dropped weapon, an eEquipSlot
    int CA = 0;     // rounds in the weapon's magazine
    int MA = 0;     // rounds in reserve for the weapon
    InGamePos pos;  // where the weapon starts to fall, and its velocity
    HAS_FIELDS(UPDATE_DROP_ITEM)

    int NewSlot() const { return NEWSI; }
    int DroppedSlot() const { return SI; }
    int MagazineAmmo() const { return CA; }
    int ReserveAmmo() const { return MA; }
    void SetSlots(int newSlot, int droppedSlot) {
        NEWSI = newSlot;
        SI = droppedSlot;
    }
    void SetAmmo(int magazine, int reserve) {
        CA = magazine;
        MA = reserve;
    }
};

// A player has dropped a weapon.
struct SYNC_DROP_ITEM {
    std::int16_t charIndex = 0;  // the player's index in the match
    int WID = 0;                 // item id of the weapon that is in hand now
    int NEWSI = 0;               // slot of the weapon that is in hand now, an eEquipSlot
    int dropWSI = 0;             // slot of the dropped weapon, an eEquipSlot
    DropItem dp;                 // the dropped weapon
    HAS_FIELDS(SYNC_DROP_ITEM)

    int NewWeaponId() const { return WID; }
    int NewSlot() const { return NEWSI; }
    int DroppedSlot() const { return dropWSI; }
    const DropItem& DroppedWeapon() const { return dp; }
    void SetNewWeapon(int weaponId, int slot) {
        WID = weaponId;
        NEWSI = slot;
    }
    void SetDroppedWeapon(const DropItem& weapon, int slot) {
        dp = weapon;
        dropWSI = slot;
    }
};

// The player picks up an item from the ground.
struct REQ_GET_DROP_ITEM : REQ_BASE {
    int GUID = 0;       // number of the item on the ground, see DropItem
    int WS = 0;         // slot that the weapon gets, an eEquipSlot
    bool ISCW = false;  // the weapon goes into the player's hands at once
    HAS_FIELDS(REQ_GET_DROP_ITEM)

    int ItemUid() const { return GUID; }
    int Slot() const { return WS; }
    bool IsTakenInHand() const { return ISCW; }
    void SetItemUid(int uid) { GUID = uid; }
    void SetSlot(int slot) { WS = slot; }
    void SetTakenInHand(bool isTakenInHand) { ISCW = isTakenInHand; }
};

struct ANS_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0;       // number of the item on the ground, see DropItem
    int ID = 0;         // item id
    int CA = 0;         // rounds in the weapon's magazine
    int MA = 0;         // rounds in reserve for the weapon
    int WS = 0;         // slot that the weapon gets, an eEquipSlot
    int MZ = 0;         // rounds in a full magazine
    bool ISCW = false;  // the weapon goes into the player's hands at once
    HAS_FIELDS(ANS_GET_DROP_ITEM)

    int ItemUid() const { return GUID; }
    int WeaponId() const { return ID; }
    int Slot() const { return WS; }
    int MagazineAmmo() const { return CA; }
    int ReserveAmmo() const { return MA; }
    int MagazineSize() const { return MZ; }
    bool IsTakenInHand() const { return ISCW; }
    void SetItemUid(int uid) { GUID = uid; }
    void SetWeapon(int weaponId, int slot) {
        ID = weaponId;
        WS = slot;
    }
    void SetAmmo(int magazine, int reserve, int magazineSize) {
        CA = magazine;
        MA = reserve;
        MZ = magazineSize;
    }
    void SetTakenInHand(bool isTakenInHand) { ISCW = isTakenInHand; }
};

// An item no longer lies on the ground.
struct SYNC_REMOVE_DROP_ITEM {
    int GUID = 0;  // number of the item on the ground, see DropItem
    HAS_FIELDS(SYNC_REMOVE_DROP_ITEM)

    int ItemUid() const { return GUID; }
    void SetItemUid(int uid) { GUID = uid; }
};

// ---- objects of the map that can break ----

// The player breaks an object of the map, for example a window.
struct UPDATE_BREAK_OBJECT : UPDATE_BASE {
    int ON = 0;  // number of the object in the map, see QivBreakableObject
    HAS_FIELDS(UPDATE_BREAK_OBJECT)

    int ObjectNumber() const { return ON; }
    void SetObjectNumber(int number) { ON = number; }
};

struct SYNC_BREAK_OBJECT {
    int ON = 0;  // number of the object in the map, see QivBreakableObject
    HAS_FIELDS(SYNC_BREAK_OBJECT)

    int ObjectNumber() const { return ON; }
    void SetObjectNumber(int number) { ON = number; }
};

// ---- objects of the map that can move ----

// The player moves an object of the map, for example a door.
struct UPDATE_USE_OBJECT : UPDATE_BASE {
    int ON = 0;  // number of the object in the map, see QivTriggeredEvent
    int S = 0;   // the object's new state: 1 for on, 0 for off
    HAS_FIELDS(UPDATE_USE_OBJECT)

    int ObjectNumber() const { return ON; }
    int State() const { return S; }
    void SetObjectNumber(int number) { ON = number; }
    void SetState(int state) { S = state; }
};

struct SYNC_USE_OBJECT {
    int ON = 0;  // number of the object in the map, see QivTriggeredEvent
    int S = 0;   // the object's new state: 1 for on, 0 for off
    HAS_FIELDS(SYNC_USE_OBJECT)

    int ObjectNumber() const { return ON; }
    int State() const { return S; }
    void SetObjectNumber(int number) { ON = number; }
    void SetState(int state) { S = state; }
};

// ---- voices and radio messages ----

// This message is unused, and only kept because the protocol has it.
struct UPDATE_PLAYER_VOICE : UPDATE_BASE {
    int VoiceType = 0;
    HAS_FIELDS(UPDATE_PLAYER_VOICE)
};

// A player shouts something.
struct SYNC_PLAYER_VOICE {
    std::int16_t charIndex = 0;  // the player's index in the match
    int VoiceType = 0;           // PlayerVoiceType
    HAS_FIELDS(SYNC_PLAYER_VOICE)
};

// The player sends a radio message to the team.
struct UPDATE_RADIO_MESSAGE : UPDATE_BASE {
    std::int16_t voiceCategory = 0;  // tab of the menu in which the message stands
    std::int16_t voiceType = 0;      // eVoiceType
    HAS_FIELDS(UPDATE_RADIO_MESSAGE)
};

struct SYNC_RADIO_MESSAGE {
    std::int16_t charIndex = 0;  // the player's index in the match
    int VT = 0;                  // eVoiceType
    int VC = 0;                  // tab of the menu in which the message stands
    HAS_FIELDS(SYNC_RADIO_MESSAGE)

    int VoiceType() const { return VT; }
    void SetVoice(int category, int type) {
        VC = category;
        VT = type;
    }
};

}  // namespace QivServerCommon::GameProtocol
