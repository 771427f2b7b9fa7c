// The kinds of item that everybody has a count of.
#pragma once

#include <vector>

#include "engine/core/process_state.h"

// Counts are sent and kept in this order.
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

// Their ids, in the same order. Their table fills the list.
inline std::vector<int>& FixedItemIds() {
    struct Ids : std::vector<int> {};
    return engine::ProcessState::Of<Ids>();
}
