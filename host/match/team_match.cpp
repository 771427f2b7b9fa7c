#include "host/match/team_match.h"

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

int TeamMatch::Progress() const { return phase_ == Phase::Playing ? MatchTime() - TimeLeft() : 0; }

// Whether little time is left, or one side needs only few more kills. New players can't join the match then.
bool TeamMatch::EndsSoon() const {
    const float killLimit =
        static_cast<float>(KillsToWin()) * GameDefine::INTRUSION_DEATH_MATCH_GOAL_KILL_LIMIT;
    return TimeLeft() < GameDefine::INTRUSION_DEATH_MATCH_GOAL_TIME_LIMIT ||
           static_cast<float>(MostKills()) >= killLimit;
}

// Spawns a player who has died or joined late after some seconds. If he has killed himself or team mates
// several times in a row, that time doubles with each time after the first, up to a limit: see
// CountSelfKill().
void TeamMatch::RespawnLater(const Fighter& fighter) {
    constexpr int kMaxDoublings = 4;
    const int doublings = std::clamp(fighter.selfKillsInARow - 1, 0, kMaxDoublings);
    const int milliseconds = GameDefine::TD_RespawnTime << doublings;
    ScheduleInRound(milliseconds / 1000.0, fighter, [this](Fighter& current) {
        if (!current.isAlive) Spawn(current);
    });
}

void TeamMatch::OnLateJoin(const Fighter& joiner) {
    if (!joiner.IsObserver()) RespawnLater(joiner);
}

// Counts the kill for the team, and lets the victim respawn unless the match is over.
void TeamMatch::OnKill(Fighter& victim, Fighter& attacker) {
    const bool isOwnFault = &victim == &attacker || !AreEnemies(victim, attacker);
    if (isOwnFault)
        CountSelfKill(attacker);
    else
        victim.selfKillsInARow = 0;
    const int otherTeam = 1 - victim.team;
    if (!isOwnFault || GivesPointForSelfKill(attacker)) AddPoint(otherTeam);
    if (const auto winner = WinnerAfterKill(attacker)) return EndMatch(*winner);
    RespawnLater(victim);
}

// Adds a point to a team's score, and shows it on all clients.
void TeamMatch::AddPoint(int team) {
    ++score_[team];
    SYNC_GAME_REPLICATION_INFO score;
    score.type = static_cast<std::int16_t>(team);  // the team with the new score
    score.value1 = score_[team];                   // the new score
    Broadcast(score);
}

// Counts how often in a row a player has killed himself or a team mate. The count starts again if the player
// has lived for some time since his last spawn. From the second time on, he respawns later: see
// RespawnLater(). Otherwise he could get new grenades sooner by killing himself.
void TeamMatch::CountSelfKill(Fighter& fighter) const {
    constexpr double kNormalLifetime = 20;  // seconds
    const bool hasLivedLong = Now() > fighter.invulnerableUntil + kNormalLifetime;
    if (hasLivedLong) fighter.selfKillsInARow = 0;
    ++fighter.selfKillsInARow;
}

// Whether the opponents get a point after a player has killed himself or a team mate. They get only a few
// such points a minute, because otherwise the player could end the match for everybody.
bool TeamMatch::GivesPointForSelfKill(const Fighter& fighter) {
    constexpr RateLimit kLimit{.burst = 2, .secondsPerUse = 60};
    return server_.rateLimiter.TryConsume(kLimit, "own deaths of " + fighter.player->RateLimitKey());
}

std::optional<Match::Winner> TeamMatch::WinnerAfterKill(const Fighter&) const {
    for (const int team : {0, 1})
        if (score_[team] >= KillsToWin()) return team;
    return std::nullopt;
}

void TeamMatch::OnTimeUp() { EndMatch(LeadingTeam()); }

// ---- death match ----

std::optional<Match::Winner> DeathMatch::WinnerAfterKill(const Fighter& attacker) const {
    return attacker.kills >= KillsToWin() ? std::optional(attacker.index) : std::nullopt;
}

// The best player of the list of results wins. Nobody wins if two players share the first place, or if nobody
// has killed an enemy.
void DeathMatch::OnTimeUp() {
    const Fighter* best = nullptr;
    bool isShared = false;
    for (const auto& fighter : fighters_) {
        if (fighter->kills == 0 || (best && best->IsRankedBefore(*fighter))) continue;
        isShared = best && !fighter->IsRankedBefore(*best);  // equal results share the first place
        best = fighter.get();
    }
    EndMatch(best && !isShared ? best->index : kNobody);
}

// Returns the last player if he is alone. Null means that the match can go on, and kNobody that there are no
// players.
std::optional<Match::Winner> DeathMatch::WinnerWithoutOpponents() const {
    int lastPlayer = kNobody;
    for (const auto& fighter : fighters_) {
        if (fighter->IsObserver()) continue;
        if (lastPlayer != kNobody) return std::nullopt;
        lastPlayer = fighter->index;
    }
    return lastPlayer;
}

int DeathMatch::MostKills() const {
    int most = 0;
    for (const auto& fighter : fighters_) most = std::max(most, fighter->kills);
    return most;
}

// Returns the winning team that a player's client gets. In a death match, `winner` is a fighter's index. But
// a client shows a victory if the winning team is its player's own. So the winner gets his own team, and
// everybody else the other one.
int DeathMatch::WinnerShownTo(const Fighter& viewer, Winner winner) const {
    if (winner == kNobody) return winner;
    if (viewer.IsObserver()) return 0;
    return HasWon(viewer, winner) ? viewer.team : 1 - viewer.team;
}

}  // namespace host
