// The phases of a match, and what players can do in each of them. Only the server starts a new phase.
#pragma once

#include <cstdint>

namespace QivServerCommon::GameProtocol {

// Each phase after Loading starts with a message of the server.
enum class MatchPhase : std::uint8_t {
    // The clients load the match, and the players wait.
    Loading,
    // SYNC_ROUND_START_READY: living players can look around and choose a weapon, but not move or shoot.
    Ready,
    // SYNC_ROUND_START: living players can do everything.
    Playing,
    // SYNC_ROUND_END: living players can move and shoot, but nothing counts.
    RoundEnded,
    // SYNC_WAIT_OTHER_PLAYER: the match waits for a player whose connection was lost. Nothing counts.
    Waiting,
    // SYNC_GAME_END: the match is over, and its result will be shown. Nothing counts.
    Over
};

// Players can move and shoot in this phase.
constexpr bool CanPlayersAct(MatchPhase phase) { return phase >= MatchPhase::Playing; }

// The current round is decided or interrupted, or the whole match is over.
constexpr bool IsRoundOver(MatchPhase phase) { return phase > MatchPhase::Playing; }

}  // namespace QivServerCommon::GameProtocol
