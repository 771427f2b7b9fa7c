// The older raid, and supply items.
#pragma once

#include "client/net/protocol/action_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

struct Monster_Info {
    int UID = 0;
    std::int16_t CI = 0;
    std::uint8_t ID = 0, RP = 0, WC = 0;
    HAS_FIELDS(Monster_Info)
};

struct Monster_Pick_Info {
    int UID = 0;
    std::int16_t CI = 0;
    HAS_FIELDS(Monster_Pick_Info)
};

struct SYNC_RAID_MONSTER_INFO : SYNC_BASE {
    std::vector<Monster_Info> ml;
    bool IH = false;
    HAS_FIELDS(SYNC_RAID_MONSTER_INFO)
};

struct UPDATE_CHANGE_MONSTER_PICK : UPDATE_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(UPDATE_CHANGE_MONSTER_PICK)
};

struct SYNC_CHANGE_MONSTER_PICK : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(SYNC_CHANGE_MONSTER_PICK)
};

struct SYNC_RAID_MONSTER_DATA : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(SYNC_RAID_MONSTER_DATA)
};

struct UPDATE_RAID_FIRE : UPDATE_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(UPDATE_RAID_FIRE)
};

struct SYNC_RAID_FIRE : SYNC_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(SYNC_RAID_FIRE)
};

struct UPDATE_RAID_DAMAGE : UPDATE_BASE {
    std::int16_t AI = 0, D = 0, VI = 0;
    HAS_FIELDS(UPDATE_RAID_DAMAGE)
};

struct SYNC_RAID_DAMAGE : SYNC_DAMAGE {
    std::int16_t AI = 0, D = 0, VI = 0;
    HAS_FIELDS(SYNC_RAID_DAMAGE)
};

struct SYNC_RAID_MONSTER_DAMAGE {
    std::int16_t UID = 0, AI = 0, MD = 0, MH = 0;
    int WID = 0;
    HAS_FIELDS(SYNC_RAID_MONSTER_DAMAGE)
};

struct SYNC_RAID_MONSETER_DIE {
    std::int16_t UID = 0;
    HAS_FIELDS(SYNC_RAID_MONSETER_DIE)
};

struct UPDATE_RAID_MONSTER_SUICIDE : UPDATE_BASE {
    std::int16_t UID = 0;
    HAS_FIELDS(UPDATE_RAID_MONSTER_SUICIDE)
};

struct REQ_RAID_RESPAWN_DECIDE : REQ_BASE {
    std::uint8_t T = 0, CI = 0;
    std::int64_t V = 0;
    HAS_FIELDS(REQ_RAID_RESPAWN_DECIDE)
};

struct ANS_RAID_RESPAWN_DECIDE : ANS_BASE {
    std::uint8_t C = 0;
    HAS_FIELDS(ANS_RAID_RESPAWN_DECIDE)
};

struct UPDATE_RAID_SUPPLY : UPDATE_BASE {
    std::uint8_t T = 0;
    int V = 0, V1 = 0;
    HAS_FIELDS(UPDATE_RAID_SUPPLY)
};

struct SYNC_RAID_SUPPLY : SYNC_BASE {
    std::int16_t CI = 0;
    int T = 0, V = 0, V1 = 0;
    HAS_FIELDS(SYNC_RAID_SUPPLY)
};

struct REQ_RAID_GET_DROP_ITEM : REQ_BASE {
    int WI = 0, WS = 0;
    HAS_FIELDS(REQ_RAID_GET_DROP_ITEM)
};

struct ANS_RAID_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0, ID = 0, CA = 0, MA = 0, WS = 0;
    HAS_FIELDS(ANS_RAID_GET_DROP_ITEM)
};

struct REQ_USE_SUPPLY_ITEM : REQ_BASE {
    std::uint8_t T = 0;
    int GI = 0, CI = 0, C = 0;
    HAS_FIELDS(REQ_USE_SUPPLY_ITEM)
};

struct ANS_USE_SUPPLY_ITEM : ANS_BASE {
    std::uint8_t T = 0;
    int GI = 0, CI = 0, V = 0, C = 0;
    HAS_FIELDS(ANS_USE_SUPPLY_ITEM)
};

struct SYNC_USE_SUPPLY_ITEM : SYNC_BASE {
    std::uint8_t T = 0;
    int CI = 0, V = 0, C = 0;
    HAS_FIELDS(SYNC_USE_SUPPLY_ITEM)
};

}  // namespace QivServerCommon::GameProtocol
