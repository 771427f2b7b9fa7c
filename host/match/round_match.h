// Matches of rounds: who falls stays down until the next one, and a team that has nobody left has lost it.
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
    bool LosesRound() const override { return true; }
    virtual int WinnerOfNone() const { return kNobody; }  // when both have nobody left
};

// Everybody begins with a knife; better weapons lie in the map.
class EliminationMatch : public RoundMatch {
public:
    using RoundMatch::RoundMatch;

private:
    bool Allows(const Weapon& weapon) const override { return weapon.Class == WEAPON_CLASS_STRIKE; }
    void PrepareRound() override;
    void TimeIsUp() override;
    std::vector<int> WinsAt() const override { return {kMatchesWon, kEliminationMatchesWon}; }
};

}  // namespace host
