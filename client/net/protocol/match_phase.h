// The phases of a match, and what players can do in each of them. Only the server starts a new phase.
#pragma once

#include <cstdint>

namespace QivServerCommon::GameProtocol {

//                 starts with             what living players can do
enum class MatchPhase : std::uint8_t {
    Loading,     // the match                wait
    Ready,       // SYNC_ROUND_START_READY   look around and choose a weapon
    Playing,     // SYNC_ROUND_START         do everything
    RoundEnded,  // SYNC_ROUND_END           move and shoot, but nothing counts
    Waiting,     // SYNC_WAIT_OTHER_PLAYER   the same, until a player has returned whose connection was lost
    Over         // SYNC_GAME_END            the same, until the result is shown
};

// Players can move and shoot in this phase.
constexpr bool CanPlayersAct(MatchPhase phase) { return phase >= MatchPhase::Playing; }

// The current round is decided or interrupted, or the whole match is over.
constexpr bool IsRoundOver(MatchPhase phase) { return phase > MatchPhase::Playing; }

}  // namespace QivServerCommon::GameProtocol
