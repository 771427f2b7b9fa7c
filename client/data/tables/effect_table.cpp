#include "client/data/tables/effect_table.h"

namespace QivData::EffectDataTable {
FIELDS(Info, void, effectType, prefabPath, eventName, attachTarget, poolCount)
}
