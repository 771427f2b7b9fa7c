// Whether there are enough players for a match. Client and servers share this rule.
#pragma once

#include "client/net/protocol/mode_index.h"

// Returns whether a match can start with these numbers of players in the teams. `mode` is an eModeIndex.
constexpr bool HasEnoughPlayers(int mode, int redPlayers, int bluePlayers) {
    const int allPlayers = redPlayers + bluePlayers;
    if (mode == ModeIndex_AIRaid) return allPlayers > 0;      // the players fight monsters
    if (mode == ModeIndex_DeathMatch) return allPlayers > 1;  // everybody is everybody's enemy
    return redPlayers > 0 && bluePlayers > 0;
}
