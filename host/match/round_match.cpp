#include "host/match/round_match.h"

#include "client/net/protocol/game_define.h"

using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

// Whether the current round can be the last one. New players can't join the match then.
bool RoundMatch::EndsSoon() const {
    const int maxRounds = 2 * RoundsToWin() - 1;
    const int roundsUntilVictory = RoundsToWin() - std::max(score_[0], score_[1]);
    const int roundsLeft = std::min(roundsUntilVictory, maxRounds - roundsPlayed_);
    return roundsLeft <= GameDefine::INTRUSION_ROUND_MATCH_WIN_ROUND_LIMIT;
}

// Ends the round if at least one team has no living players.
void RoundMatch::CheckForWinner() {
    if (phase_ != Phase::Playing) return;
    const bool isTeamAAlive = CountAlive(0) > 0, isTeamBAlive = CountAlive(1) > 0;
    if (isTeamAAlive && isTeamBAlive) return;
    int winner = WinnerIfAllDead();
    if (isTeamAAlive) winner = 0;
    if (isTeamBAlive) winner = 1;
    EndRound(winner, RoundEndReason::TeamIsDead);
}

// Places the map's weapons at the beginning of a round. The table of weapon spawns says which weapon lies at
// each of the map's spawn points.
void EliminationMatch::PlaceMapWeapons() {
    constexpr int kMaxWeapons = 40;  // the table has a column for each
    const auto* map = server_.tables.maps.GetItem(MapId());
    if (!map) return;
    // Clients identify these weapons by the numbers of their spawn points, from 1.
    for (int spawnNumber = 1; spawnNumber <= kMaxWeapons; ++spawnNumber) {
        const int item = server_.tables.weaponSpawns.GetInfo(map->WeaponSpawnNum, spawnNumber);
        if (item == 0 || !FindWeaponData(item)) continue;
        droppedWeapons_[spawnNumber] = DroppedWeaponWithFullAmmo(item, WeaponSpawnPosition(spawnNumber));
    }
    nextDropId_ = kMaxWeapons + 1;
}

// Returns null if only clients know that spawn point. CanPickUp() then doesn't check the weapon's distance.
std::optional<glm::vec3> EliminationMatch::WeaponSpawnPosition(int spawnNumber) const {
    const auto& spawnPoints = server_.tables.SpawnPoints(MapId(), kWeaponSpawn);
    if (spawnNumber > std::ssize(spawnPoints)) return std::nullopt;
    return spawnPoints[spawnNumber - 1].Position();
}

// The team with more living players wins the round.
void EliminationMatch::OnTimeUp() {
    const int aliveInTeamA = CountAlive(0), aliveInTeamB = CountAlive(1);
    int winner = kNobody;
    if (aliveInTeamA > aliveInTeamB) winner = 0;
    if (aliveInTeamB > aliveInTeamA) winner = 1;
    EndRound(winner, RoundEndReason::TimeIsUp);
}

}  // namespace host
