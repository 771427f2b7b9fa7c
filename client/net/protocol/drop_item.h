// Things in a match, as its messages carry them.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// How a thrown thing flies.
struct InGamePos {
    float3 vP;    // place
    float3 vVel;  // velocity
    float4 rot;
    HAS_FIELDS(InGamePos)
};

// What lies on the ground.
struct DropItem {
    int GUID = 0;  // this one
    int ID = 0;    // what it is
    int RM = 0;    // for so many seconds
    InGamePos pos;
    HAS_FIELDS(DropItem)
};

}  // namespace QivServerCommon::GameProtocol
