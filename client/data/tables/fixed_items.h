// The ids of the items that everybody has a count of, by eFixedItem. Their table fills the list.
#pragma once

#include <vector>

#include "engine/core/process_state.h"

inline std::vector<int>& FixedItemIds() {
    struct Ids : std::vector<int> {};
    return engine::ProcessState::Of<Ids>();
}
