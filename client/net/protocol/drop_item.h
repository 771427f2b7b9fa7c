// Items on the ground of a match, as several messages carry them.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// How a dropped item or the bomb starts to fall.
struct InGamePos {
    float3 vP;    // position
    float3 vVel;  // velocity
    float4 rot;   // rotation
    HAS_FIELDS(InGamePos)

    glm::vec3 Position() const { return vP; }
    void SetPosition(const glm::vec3& position) { vP = position; }
};

// An item that lies on the ground, or is falling there.
struct DropItem {
    int GUID = 0;   // number that identifies the item in this match
    int ID = 0;     // item id
    int RM = 0;     // seconds until the item disappears
    InGamePos pos;  // where the item starts to fall, and its velocity
    HAS_FIELDS(DropItem)

    int Uid() const { return GUID; }
    int ItemID() const { return ID; }
    int SecondsLeft() const { return RM; }

    void SetItem(int uid, int itemID) {
        GUID = uid;
        ID = itemID;
    }
    void SetSecondsLeft(int seconds) { RM = seconds; }
};

}  // namespace QivServerCommon::GameProtocol
