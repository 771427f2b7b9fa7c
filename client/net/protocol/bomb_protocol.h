// The bomb of a match: who carries, plants and defuses it.
#pragma once

#include "client/net/protocol/drop_item.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

struct UPDATE_START_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_START_SETUP_C4)
};

struct SYNC_START_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float ST = 0;
    HAS_FIELDS(SYNC_START_SETUP_C4)
};

struct UPDATE_CANCEL_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_CANCEL_SETUP_C4)
};

struct UPDATE_FINISH_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_FINISH_SETUP_C4)
};

struct SYNC_FINISH_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float bombTime = 0;
    float3 Pos, Rot;
    HAS_FIELDS(SYNC_FINISH_SETUP_C4)
};

struct UPDATE_START_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_START_DEFUSE_C4)
};

struct SYNC_START_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float defuseTime = 0;
    HAS_FIELDS(SYNC_START_DEFUSE_C4)
};

struct UPDATE_CANCEL_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_CANCEL_DEFUSE_C4)
};

struct SYNC_CANCEL_DEFUSE_C4 : SYNC_BASE {
    HAS_FIELDS(SYNC_CANCEL_DEFUSE_C4)
};

struct UPDATE_FINISH_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_FINISH_DEFUSE_C4)
};

struct SYNC_FINISH_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    HAS_FIELDS(SYNC_FINISH_DEFUSE_C4)
};

struct UPDATE_GET_DROP_C4 : UPDATE_BASE {
    HAS_FIELDS(UPDATE_GET_DROP_C4)
};

struct SYNC_GET_DROP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    HAS_FIELDS(SYNC_GET_DROP_C4)
};

struct UPDATE_FIND_OUT_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_FIND_OUT_C4)
};

struct SYNC_FIND_OUT_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(SYNC_FIND_OUT_C4)
};

struct SYNC_BLASTING_MODE_STATE_INFO {
    int RBT = 0;
    std::uint8_t BS = 0;
    std::int16_t HBCI = 0;
    float PX = 0, PY = 0, PZ = 0;
    bool FO = false;  // the defenders have found it
    HAS_FIELDS(SYNC_BLASTING_MODE_STATE_INFO)
};

struct UPDATE_DROP_C4_POS : UPDATE_BASE {
    std::int16_t CI = 0;
    InGamePos Pos;
    HAS_FIELDS(UPDATE_DROP_C4_POS)
};

struct SYNC_DROP_C4_POS : SYNC_BASE {
    std::int16_t CI = 0;
    InGamePos Pos;
    HAS_FIELDS(SYNC_DROP_C4_POS)
};

}  // namespace QivServerCommon::GameProtocol
