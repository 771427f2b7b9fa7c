// The raid: stages, its host, monsters.
#pragma once

#include "client/net/protocol/action_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

struct AIGameUserData {
    std::string UKey;
    std::int16_t CI = 0;
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    std::string NN;  // nickname
    HAS_FIELDS(AIGameUserData)
};

struct MonsterInfo {
    int UID = 0;
    std::uint8_t ID = 0;
    std::int16_t RP = 0;
    int HP = 0;
    HAS_FIELDS(MonsterInfo)
};

struct BoxInfo {
    int UID = 0;
    std::uint8_t spawnType = 0;
    int ID = 0;
    std::int16_t SP = -1;
    HAS_FIELDS(BoxInfo)
};

struct StageInfo {
    std::int16_t ID = 0;
    std::vector<MonsterInfo> mil;
    std::vector<int> sml;
    std::vector<BoxInfo> bil;
    std::vector<int> sbil;
    int TGMUID = 0, TGMH = 0;
    HAS_FIELDS(StageInfo)
};

struct SYNC_STAGE_LIST_INFO : SYNC_BASE {
    std::vector<StageInfo> SI;
    int hostIndex = 0;
    std::vector<AIGameUserData> ul;
    HAS_FIELDS(SYNC_STAGE_LIST_INFO)
};

struct SYNC_STAGE_START_READY : SYNC_BASE {
    std::int16_t waitingTime = 0;
    int StartStageID = 0;
    HAS_FIELDS(SYNC_STAGE_START_READY)
};

struct SYNC_STAGE_START : SYNC_BASE {
    HAS_FIELDS(SYNC_STAGE_START)
};

struct SYNC_STAGE_END : SYNC_BASE {
    int NextStageID = 0;
    HAS_FIELDS(SYNC_STAGE_END)
};

struct SYNC_CHANGE_HOST : SYNC_BASE {
    int CI = 0;
    HAS_FIELDS(SYNC_CHANGE_HOST)
};

struct UPDATE_GAME_FRAME : UPDATE_BASE {
    int frame = 0;
    HAS_FIELDS(UPDATE_GAME_FRAME)
};

struct SYNC_MONSTER_RESPAWN : SYNC_BASE {
    std::vector<int> ml;
    int Frame = 0;
    HAS_FIELDS(SYNC_MONSTER_RESPAWN)
};

struct MONSERT_MOVE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(MONSERT_MOVE)
};

struct UPDATE_MONSTER_VELOCITY_ROTATION : UPDATE_BASE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION)
};

struct SYNC_MONSTER_VELOCITY_ROTATION : SYNC_BASE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION)
};

struct UPDATE_MONSTER_VELOCITY_ROTATION_LIST : UPDATE_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION_LIST)
};

struct SYNC_MONSTER_VELOCITY_ROTATION_LIST : SYNC_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION_LIST)
};

// What its leader's client may tell all others that a monster does now. The boss whirls; others never do.
struct MonsterAction {
    enum : std::int16_t { kEndWhirl, kStrike, kStrikeInPassing, kWhirl = kStrikeInPassing };
};

struct UPDATE_MONSTER_CHANGE_STATE : UPDATE_BASE {
    int UID = 0;
    std::int16_t State = 0;
    HAS_FIELDS(UPDATE_MONSTER_CHANGE_STATE)
};

struct SYNC_MONSTER_CHANGE_STATE : SYNC_BASE {
    int UID = 0;
    std::int16_t State = 0;
    HAS_FIELDS(SYNC_MONSTER_CHANGE_STATE)
};

struct UPDATE_PLAYER_ATTACK_MONSTER : UPDATE_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(UPDATE_PLAYER_ATTACK_MONSTER)
};

struct SYNC_PLAYER_ATTACK_MONSTER : SYNC_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(SYNC_PLAYER_ATTACK_MONSTER)
};

struct SYNC_MONSTER_DAMAGE {
    std::int16_t UID = 0, AI = 0, MD = 0;
    int MH = 0, WID = 0;
    std::vector<std::uint8_t> hbt;
    HAS_FIELDS(SYNC_MONSTER_DAMAGE)
};

struct SYNC_MONSTER_DIE : UPDATE_BASE {
    int UID = 0, DropItemUID = 0, MDC = 0;
    float3 DP;  // where the item lies; a server that doesn't say so leaves it at the monster's feet
    HAS_FIELDS(SYNC_MONSTER_DIE)
};

struct UPDATE_MONSTER_ATTACK_PLAYER : UPDATE_BASE {
    int UID = 0;
    std::int16_t VI = 0;
    HAS_FIELDS(UPDATE_MONSTER_ATTACK_PLAYER)
};

struct SYNC_MONSTER_ATTACK_PLAYER : SYNC_BASE {
    int UID = 0;
    std::int16_t VI = 0;
    HAS_FIELDS(SYNC_MONSTER_ATTACK_PLAYER)
};

struct UPDATE_STAGE_GET_ITEM : UPDATE_BASE {
    int UID = 0;
    HAS_FIELDS(UPDATE_STAGE_GET_ITEM)
};

struct SYNC_STAGE_GET_ITEM : SYNC_BASE {
    int UID = 0;
    std::int16_t CI = 0;
    int FT = 0, TV = 0;
    HAS_FIELDS(SYNC_STAGE_GET_ITEM)
};

struct SYNC_ITEM_RESPAWN : SYNC_BASE {
    int UID = 0, stageID = 0;
    HAS_FIELDS(SYNC_ITEM_RESPAWN)
};

struct REQ_PLAYER_REVIVAL : REQ_BASE {
    std::uint8_t UT = 0;
    HAS_FIELDS(REQ_PLAYER_REVIVAL)
};

struct ANS_PLAYER_REVIVAL : ANS_BASE {
    std::uint8_t UT = 0;
    int RaidCoin = 0;
    HAS_FIELDS(ANS_PLAYER_REVIVAL)
};

struct SYNC_PLAYER_REVIVAL : SYNC_BASE {
    std::uint8_t UT = 0;
    std::int16_t CI = 0;
    HAS_FIELDS(SYNC_PLAYER_REVIVAL)
};

}  // namespace QivServerCommon::GameProtocol
