// Matches in which dead players respawn, until one side has enough kills or the time is up.
#pragma once

#include "host/match/match.h"

namespace host {

class TeamMatch : public Match {
public:
    using Match::Match;
    int Progress() const override;

protected:
    void OnKill(Fighter& victim, Fighter& attacker) override;
    virtual std::optional<Winner> WinnerAfterKill(const Fighter& attacker) const;  // null: the match goes on
    virtual int MostKills() const { return std::max(score_[0], score_[1]); }  // kills of the leading side
    void OnTimeUp() override;
    bool EndsSoon() const override;
    void OnLateJoin(const Fighter& joiner) override;
    // After a pause, the match goes on with the time that was left.
    int RoundDuration() const override { return pausedTimeLeft_ > 0 ? pausedTimeLeft_ : MatchTime(); }

private:
    void RespawnLater(const Fighter& fighter);
    void AddPoint(int team);
    void CountSelfKill(Fighter& fighter) const;  // killed team mates count, too
    bool GivesPointForSelfKill(const Fighter& fighter);
};

// Everybody plays alone. Teams have no meaning.
class DeathMatch : public TeamMatch {
public:
    using TeamMatch::TeamMatch;

private:
    bool AreEnemies(const Fighter&, const Fighter&) const override { return true; }
    int SpawnPointKindFor(const Fighter&) const override { return kDeathMatchSpawn; }
    std::optional<Winner> WinnerAfterKill(const Fighter& attacker) const override;
    void OnTimeUp() override;
    std::optional<Winner> WinnerWithoutOpponents() const override;
    int MostKills() const override;
    bool HasWon(const Fighter& fighter, Winner winner) const override {
        return FindByIndex(winner) == &fighter;
    }
    int WinnerShownTo(const Fighter& viewer, Winner winner) const override;
    // A victory only counts for the number of all won matches: there is no separate one for death matches.
    std::vector<int> VictoryStatisticIndices() const override { return {kMatchesWon}; }
};

}  // namespace host
