// What a player owns, as the lobby tells it.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct InventoryItem {
    std::int64_t UID = 0;  // this one; 0 is none
    int ID = 0;            // what it is
    int C = 1;             // how many
    int RemainTime = -1;   // seconds, -1 is for good
    bool IA = false;       // whether its time runs
    std::int16_t EH = -1;  // hours, -1 is for good
    HAS_FIELDS(InventoryItem)
};

struct RandomboxStackInfo {
    int BID = 0, SPC = 0;
    HAS_FIELDS(RandomboxStackInfo)
};

struct PurchasedPackageInfo {
    int GID = 0, CT = 0;
    HAS_FIELDS(PurchasedPackageInfo)
};

struct PackageInfo {
    int GID = 0;           // group
    bool IC = false;       // whether all is collected
    std::int64_t LD = 0;   // when it was collected last
    std::vector<int> LSL;  // levels whose reward was taken
    HAS_FIELDS(PackageInfo)
};

}  // namespace QivServerCommon::LobbyProtocol
