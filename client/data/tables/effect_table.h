// What flashes, smokes and leaves marks in a match.
#pragma once

#include "client/data/tables/records.h"

namespace QivData::EffectDataTable {

struct Info {
    std::string effectType, prefabPath, eventName, attachTarget;
    int poolCount = 0;  // how many of them there can be at once
    HAS_FIELDS(Info)
};

}  // namespace QivData::EffectDataTable
