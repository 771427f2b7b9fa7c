// Matches in which the fallen come back until one side has enough kills, or time is up.
#pragma once

#include "host/match/match.h"

namespace host {

class TeamMatch : public Match {
public:
    using Match::Match;
    int Progress() const override;

protected:
    void OnKill(Fighter& victim, Fighter& attacker) override;
    virtual std::optional<int> WinnerBy(const Fighter& attacker) const;       // with this kill
    virtual int MostKills() const { return std::max(score_[0], score_[1]); }  // of one side
    void TimeIsUp() override;
    bool EndsSoon() const override;
    void OnLateJoin(const Fighter& joiner) override;
    int RoundTime() const override { return leftWhenPaused_ > 0 ? leftWhenPaused_ : room_.info.RO.GT; }

private:
    void Return(const Fighter& fallen);
    bool IsPoint(Fighter& victim, Fighter& attacker);
};

// Everybody for himself, whatever team he is in.
class DeathMatch : public TeamMatch {
public:
    using TeamMatch::TeamMatch;

private:
    bool AreEnemies(const Fighter&, const Fighter&) const override { return true; }
    int StartsFor(const Fighter&) const override { return 2; }
    std::optional<int> WinnerBy(const Fighter& attacker) const override;
    void TimeIsUp() override;
    std::optional<int> WinnerIfAlone() const override;
    int MostKills() const override;
    bool HasWon(const Fighter& fighter, int winner) const override { return At(winner) == &fighter; }
    int WinnerFor(const Fighter& viewer, int winner) const override;
    std::vector<int> WinsAt() const override { return {kMatchesWon}; }  // its kind has no row there
};

}  // namespace host
