// Visual effects of a match: muzzle flashes, smoke, impacts and decals.
#pragma once

#include "client/data/tables/records.h"

namespace QivData::EffectDataTable {

struct Info {
    // "TargetEffect" is attached to an object, "NonTargetEffect" stays where it starts.
    std::string effectType;
    std::string prefabPath;    // asset of the effect
    std::string eventName;     // an eEventName, by which the program starts the effect
    std::string attachTarget;  // name of the child object that a TargetEffect is attached to
    int poolCount = 0;         // how many of this effect can be visible at once
    HAS_FIELDS(Info)
};

}  // namespace QivData::EffectDataTable
