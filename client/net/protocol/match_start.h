// With whom a match can begin, for client and servers alike.
#pragma once

#include "client/net/protocol/mode_index.h"

// `red` and `blue`: how many stand there in the room.
constexpr bool HasEnoughPlayers(int mode, int red, int blue) {
    if (mode == ModeIndex_AIRaid) return red + blue > 0;
    if (mode == ModeIndex_DeathMatch) return red + blue > 1;  // everybody for himself, wherever he stands
    return red > 0 && blue > 0;
}
