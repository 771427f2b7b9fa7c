// The game modes, with the numbers that messages and tables use.
#pragma once

#include <cstdint>

enum eModeIndex : std::int16_t {
    ModeIndex_None = -1,
    ModeIndex_TeamDeath,
    ModeIndex_TeamMatch,
    ModeIndex_DeathMatch,
    ModeIndex_KingOfHill,
    ModeIndex_BigHeadMode,
    ModeIndex_Tutorial,
    ModeIndex_BotMode_TD,
    ModeIndex_BotMode_DM,
    ModeIndex_BombMatch,
    ModeIndex_DevMode,
    ModeIndex_Zombie,
    ModeIndex_BotMode_Server_TD,
    ModeIndex_SpecialWarfare,
    ModeIndex_Eliminate,
    ModeIndex_AIRaid,
    ModeIndex_Training,
    ModeIndex_Max
};

// The modes that players can choose for a room.
inline constexpr int kRoomModes[] = {ModeIndex_TeamDeath, ModeIndex_DeathMatch, ModeIndex_BombMatch,
                                     ModeIndex_Eliminate, ModeIndex_AIRaid};
