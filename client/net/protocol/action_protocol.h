// What players do in a match: each UPDATE_ reaches the others as the SYNC_ of that name.
#pragma once

#include "client/net/protocol/drop_item.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// ---- moving ----

struct UPDATE_VELOCITY_ROTATION : UPDATE_BASE {
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(UPDATE_VELOCITY_ROTATION)
};

struct SYNC_VELOCITY_ROTATION {
    std::int16_t charIndex = 0;
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(SYNC_VELOCITY_ROTATION)
};

struct SYNC_VELOCITY_ROTATION_FOR_P2P {
    std::int16_t charIndex = 0;
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(SYNC_VELOCITY_ROTATION_FOR_P2P)
};

struct UPDATE_PLAYER_POS_STATE : UPDATE_BASE {
    std::int16_t state = 0;
    HAS_FIELDS(UPDATE_PLAYER_POS_STATE)
};

struct SYNC_PLAYER_POS_STATE {
    std::int16_t charIndex = 0, state = 0;
    HAS_FIELDS(SYNC_PLAYER_POS_STATE)
};

struct UPDATE_SYNC_GV_ANIM_TYPE : UPDATE_BASE {
    int animType = 0;
    HAS_FIELDS(UPDATE_SYNC_GV_ANIM_TYPE)
};

struct SYNC_SYNC_GV_ANIM_TYPE {
    std::int16_t charIndex = 0;
    int animType = 0;
    HAS_FIELDS(SYNC_SYNC_GV_ANIM_TYPE)
};

struct SYNC_RESPAWN {
    std::int16_t charIndex = 0;
    float3 vPos;
    float4 rot;
    float superModeTime = 0;
    HAS_FIELDS(SYNC_RESPAWN)
};

// ---- weapons ----

struct SYNC_SACK_INFO_ALL {
    std::vector<int> Sack1WeaponList, Sack2WeaponList, Sack3WeaponList;
    HAS_FIELDS(SYNC_SACK_INFO_ALL)
};

struct SYNC_WEAPON_INFO {
    std::int16_t charIndex = 0;
    int weaponIndex = 0, WS = 0;
    HAS_FIELDS(SYNC_WEAPON_INFO)
};

struct UPDATE_CHANGE_WEAPON_SLOT : UPDATE_BASE {
    int slot = 0;
    HAS_FIELDS(UPDATE_CHANGE_WEAPON_SLOT)
};

struct UPDATE_START_BATTLE_ENGAGEMENT : UPDATE_BASE {
    int EquipSlot = 0;
    HAS_FIELDS(UPDATE_START_BATTLE_ENGAGEMENT)
};

struct FIREBULLETINFO {
    float3 shotDir;
    std::int16_t hitCharIndex = 0, hitNodeType = 0;
    HAS_FIELDS(FIREBULLETINFO)
};

struct UPDATE_FIRE : UPDATE_BASE {
    std::int16_t UID = 0;
    int weaponIndex = 0, shotCount = 0;
    std::vector<FIREBULLETINFO> bulletList;
    HAS_FIELDS(UPDATE_FIRE)
};

struct SYNC_FIRE {
    std::int16_t charIndex = 0;
    int weaponIndex = 0, shotCount = 0;
    std::vector<float3> shotDirList;
    HAS_FIELDS(SYNC_FIRE)
};

struct UPDATE_KNIFE_ATTACK : UPDATE_BASE {
    int weaponIndex = 0;
    std::int16_t attackType = 0;
    float3 shotDir;
    std::int16_t hitCharIndex = 0, hitNodeType = 0;
    HAS_FIELDS(UPDATE_KNIFE_ATTACK)
};

struct SYNC_KNIFE_ATTACK {
    std::int16_t charIndex = 0, attackType = 0;
    int weaponIndex = 0;
    HAS_FIELDS(SYNC_KNIFE_ATTACK)
};

struct UPDATE_THROW_GRENADE : UPDATE_BASE {
    static constexpr float kThrowForce = 9000;  // of every throw
    int weaponIndex = 0;
    float3 shotPos, shotVel;
    HAS_FIELDS(UPDATE_THROW_GRENADE)
};

struct SYNC_THROW_GRENADE {
    std::int16_t charIndex = 0;
    int weaponIndex = 0;
    float3 shotPos, shotVel;
    HAS_FIELDS(SYNC_THROW_GRENADE)
};

struct UPDATE_HIT_GRENADE : UPDATE_BASE {
    float3 boomPos;
    int weaponIndex = 0;
    std::int16_t hitCharIndex = 0;
    HAS_FIELDS(UPDATE_HIT_GRENADE)
};

struct SYNC_HIT_GRENADE {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_HIT_GRENADE)
};

struct UPDATE_FIRE_LAUNCHER : UPDATE_BASE {
    int WI = 0;
    float3 SP, DP;
    HAS_FIELDS(UPDATE_FIRE_LAUNCHER)
};

struct SYNC_FIRE_LAUNCHER {
    std::int16_t CI = 0;
    int WI = 0;
    float3 SP, DP;
    HAS_FIELDS(SYNC_FIRE_LAUNCHER)
};

struct UPDATE_EXPLOSION_LAUNCHER : UPDATE_BASE {
    int WI = 0;
    float3 EP;
    std::vector<std::int16_t> CIL;
    HAS_FIELDS(UPDATE_EXPLOSION_LAUNCHER)
};

struct SYNC_EXPLOSION_LAUNCHER {
    std::int16_t CI = 0;
    float3 EP;
    std::vector<std::int16_t> CIL;
    HAS_FIELDS(SYNC_EXPLOSION_LAUNCHER)
};

struct UPDATE_RELOAD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_RELOAD)
};

struct SYNC_RELOAD {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_RELOAD)
};

struct UPDATE_RELOAD_FINISH : UPDATE_BASE {
    int characterIndex = 0;
    HAS_FIELDS(UPDATE_RELOAD_FINISH)
};

struct SYNC_RELOAD_FINISH : SYNC_BASE {
    int characterIndex = 0;
    HAS_FIELDS(SYNC_RELOAD_FINISH)
};

struct UPDATE_USER_ZOOM_STEP : UPDATE_BASE {
    std::int16_t zoomStep = 0;
    HAS_FIELDS(UPDATE_USER_ZOOM_STEP)
};

struct SYNC_USER_ZOOM_STEP {
    std::int16_t charIndex = 0, zoomStep = 0;
    HAS_FIELDS(SYNC_USER_ZOOM_STEP)
};

// ---- wounds ----

struct UPDATE_DAMAGE : UPDATE_BASE {
    HAS_FIELDS(UPDATE_DAMAGE)
};

struct SYNC_DAMAGE {
    std::int16_t victimCharIndex = 0, attackerIndex = 0, damage = 0, hitNodeType = 0, health = 0;
    int WID = 0;  // weapon
    std::uint8_t AC = 0;
    HAS_FIELDS(SYNC_DAMAGE)
};

struct UPDATE_SUICIDE : UPDATE_BASE {
    std::int16_t charIndex = 0;
    HAS_FIELDS(UPDATE_SUICIDE)
};

struct UPDATE_SPECIAL_KILL : UPDATE_BASE {
    std::int16_t charIndex = 0, type = 0;
    HAS_FIELDS(UPDATE_SPECIAL_KILL)
};

struct SYNC_DIE {
    std::int16_t charIndex = 0, killerIndex = 0;
    int killWeaponIndex = 0;
    std::int16_t hitNode = 0, assistCharIndex = 0;
    DropItem dp;  // what falls from his hands
    std::uint8_t RDW = 0;
    int RCC = 0;
    HAS_FIELDS(SYNC_DIE)
};

// ---- dropping weapons and taking them ----

struct UPDATE_DROP_ITEM : UPDATE_BASE {
    int NEWSI = 0;  // in hand now
    int SI = 0;     // from this slot
    int CA = 0;     // bullets in the magazine
    int MA = 0;     // and besides
    InGamePos pos;
    HAS_FIELDS(UPDATE_DROP_ITEM)
};

struct SYNC_DROP_ITEM {
    std::int16_t charIndex = 0;
    int WID = 0, NEWSI = 0, dropWSI = 0;
    DropItem dp;
    HAS_FIELDS(SYNC_DROP_ITEM)
};

struct REQ_GET_DROP_ITEM : REQ_BASE {
    int GUID = 0, WS = 0;
    bool ISCW = false;
    HAS_FIELDS(REQ_GET_DROP_ITEM)
};

struct ANS_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0, ID = 0, CA = 0, MA = 0, WS = 0, MZ = 0;
    bool ISCW = false;
    HAS_FIELDS(ANS_GET_DROP_ITEM)
};

struct SYNC_REMOVE_DROP_ITEM {
    int GUID = 0;
    HAS_FIELDS(SYNC_REMOVE_DROP_ITEM)
};

// ---- breaking things of the map ----

struct UPDATE_BREAK_OBJECT : UPDATE_BASE {
    int ON = 0;  // its number among them all
    HAS_FIELDS(UPDATE_BREAK_OBJECT)
};

struct SYNC_BREAK_OBJECT {
    int ON = 0;
    HAS_FIELDS(SYNC_BREAK_OBJECT)
};

// ---- moving things of the map ----

struct UPDATE_USE_OBJECT : UPDATE_BASE {
    int ON = 0, S = 0;  // see QivTriggeredEvent: its number, and the state it is in now
    HAS_FIELDS(UPDATE_USE_OBJECT)
};

struct SYNC_USE_OBJECT {
    int ON = 0, S = 0;
    HAS_FIELDS(SYNC_USE_OBJECT)
};

// ---- calls ----

struct UPDATE_PLAYER_VOICE : UPDATE_BASE {
    int VoiceType = 0;
    HAS_FIELDS(UPDATE_PLAYER_VOICE)
};

struct SYNC_PLAYER_VOICE {
    std::int16_t charIndex = 0;
    int VoiceType = 0;
    HAS_FIELDS(SYNC_PLAYER_VOICE)
};

struct UPDATE_RADIO_MESSAGE : UPDATE_BASE {
    std::int16_t voiceCategory = 0, voiceType = 0;
    HAS_FIELDS(UPDATE_RADIO_MESSAGE)
};

struct SYNC_RADIO_MESSAGE {
    std::int16_t charIndex = 0;
    int VT = 0, VC = 0;
    HAS_FIELDS(SYNC_RADIO_MESSAGE)
};

}  // namespace QivServerCommon::GameProtocol
