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
    const auto* map = realm_.tables.maps.GetItem(MapId());
    if (!map) return;
    const auto& spawnPoints = realm_.tables.SpawnPoints(MapId(), kWeaponSpawn);
    // Clients number these weapons by spawn point, from 1. So the weapons need the round's first ids, and an
    // empty spawn point has an id, too.
    const int firstDropId = nextDropId_;
    nextDropId_ += kMaxWeapons;
    for (int i = 0; i < kMaxWeapons; ++i) {
        const int column = i + 1;  // the table counts from 1
        const int item = realm_.tables.weaponSpawns.GetInfo(map->WeaponSpawnNum, column);
        if (item == 0 || !FindWeaponData(item)) continue;
        // The server's table can lack a spawn point that clients know. Then the weapon has no position here,
        // and CanPickUp() doesn't check its distance.
        std::optional<glm::vec3> position;
        if (i < std::ssize(spawnPoints)) position = spawnPoints[i].Position();
        droppedWeapons_[firstDropId + i] = DroppedWeaponWithFullAmmo(item, position);
    }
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
