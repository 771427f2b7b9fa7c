// What other screens show of the player's clan.
#pragma once

#include <string>

#include "engine/core/process_state.h"

struct MyClanInfo {
    std::string Ukey, ClanName;  // both empty without a clan

    static MyClanInfo& Now() { return engine::ProcessState::Of<MyClanInfo>(); }
    static void SetClanUkey(const std::string& key) { Now().Ukey = key; }
};
