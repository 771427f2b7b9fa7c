// Fixed items: currencies and supplies of which every account has a count, also if it is 0.
#pragma once

#include <vector>

#include "engine/core/global_objects.h"

// The fixed items are amounts that every account has, such as experience and currencies. Messages and
// accounts list them in this order.
enum class eFixedItem : int {
    None = -1,
    Exp,
    Point1,  // gold
    Point2,  // cash
    Recovery,
    Revival_free,
    Revival_coin,
    RandomboxTicket,
    Syringe,
    RPG_7,
    GLM_revolver,
    C4,
    Price_KR,
    Price_US,
    Max
};

// The item ids of the fixed items, in the order of eFixedItem. FixedItemTable fills the list when it is
// loaded.
inline std::vector<int>& FixedItemIds() {
    struct Ids : std::vector<int> {};
    return engine::GlobalObjects::Get<Ids>();
}
