// What a match is doing, and what its players may do meanwhile. The server says when that changes; nobody
// else decides it.
#pragma once

#include <cstdint>

namespace QivServerCommon::GameProtocol {

//             begins with                who lives can
enum class MatchPhase : std::uint8_t {
    Loading,     // the match                wait
    Ready,       // SYNC_ROUND_START_READY   look around and choose a weapon
    Playing,     // SYNC_ROUND_START         do everything
    RoundEnded,  // SYNC_ROUND_END           walk and shoot, but nothing counts
    Waiting,     // SYNC_WAIT_OTHER_PLAYER   the same, until somebody has his line again
    Over         // SYNC_GAME_END            the same, until he sees the result
};

constexpr bool CanPlayersAct(MatchPhase phase) { return phase >= MatchPhase::Playing; }
constexpr bool IsRoundOver(MatchPhase phase) { return phase > MatchPhase::Playing; }  // its round

}  // namespace QivServerCommon::GameProtocol
