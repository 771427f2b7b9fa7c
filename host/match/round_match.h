// Matches of several rounds. Dead players stay dead until the next round, and a team without living players
// has lost the round.
#pragma once

#include "host/match/match.h"

namespace host {

class RoundMatch : public Match {
public:
    using Match::Match;
    int Progress() const override { return roundsPlayed_ + (phase_ == Phase::RoundEnded ? 0 : 1); }

protected:
    bool EndsSoon() const override;
    void CheckForWinner() override;
    // If the round were paused for a disconnected team, the team could get out of each round that it is about
    // to lose.
    bool CanLoseRoundByDisconnect() const override { return true; }
    virtual int WinnerIfAllDead() const { return kNobody; }
};

// Players start with a knife, and look for better weapons on the map.
class EliminationMatch : public RoundMatch {
public:
    using RoundMatch::RoundMatch;

private:
    bool IsWeaponAllowed(const WeaponData& weapon) const override {
        return weapon.Class == WEAPON_CLASS_STRIKE;
    }
    void PlaceBombOrMapWeapons() override { PlaceMapWeapons(); }
    void PlaceMapWeapons();
    std::optional<glm::vec3> WeaponSpawnPosition(int spawnNumber) const;
    void OnTimeUp() override;
    std::vector<int> VictoryStatisticIndices() const override {
        return {kMatchesWon, kEliminationMatchesWon};
    }
};

}  // namespace host
