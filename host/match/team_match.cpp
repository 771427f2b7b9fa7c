#include "host/match/team_match.h"

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

int TeamMatch::Progress() const { return phase_ == Phase::Playing ? room_.info.RO.GT - TimeLeft() : 0; }

bool TeamMatch::EndsSoon() const {
    return TimeLeft() < GameDefine::INTRUSION_DEATH_MATCH_GOAL_TIME_LIMIT ||
           static_cast<float>(MostKills()) >=
               static_cast<float>(room_.info.RO.GK) * GameDefine::INTRUSION_DEATH_MATCH_GOAL_KILL_LIMIT;
}

// Who does nothing but fall waits twice as long each time.
void TeamMatch::Return(const Fighter& fallen) {
    constexpr int kMostDoubled = 4;
    const int wait = GameDefine::TD_RespawnTime << std::clamp(fallen.selfKillsInARow - 1, 0, kMostDoubled);
    InThisRound(wait / 1000.0, fallen, [this](Fighter& back) {
        if (!back.isAlive) Spawn(back);
    });
}

void TeamMatch::OnLateJoin(const Fighter& joiner) {
    if (joiner.team != kObserverTeam) Return(joiner);
}

void TeamMatch::OnKill(Fighter& victim, Fighter& attacker) {
    const int other = 1 - victim.team;
    if (IsPoint(victim, attacker)) {
        SYNC_GAME_REPLICATION_INFO score;
        score.type = static_cast<std::int16_t>(other);
        score.value1 = ++score_[other];
        Broadcast(score);
    }
    if (const auto winner = WinnerBy(attacker)) return End(*winner);
    Return(victim);
}

// Whoever kills himself or a mate gives the others a point, but no more than that happens to anybody: else he
// could end the match for all. Nor does he get new grenades by it sooner than others do, whomever he kills
// with them.
bool TeamMatch::IsPoint(Fighter& victim, Fighter& attacker) {
    constexpr RateLimit kMishaps{.burst = 2, .interval = 60};
    const bool isMishap = &victim == &attacker || !AreEnemies(victim, attacker);
    if (!isMishap) {
        victim.selfKillsInARow = 0;
        return true;
    }
    constexpr double kLives = 20;  // seconds, as long as others do
    if (Now() > attacker.invulnerableUntil + kLives) attacker.selfKillsInARow = 0;
    ++attacker.selfKillsInARow;
    return realm_.rateLimiter.TryConsume(kMishaps, "mishaps of " + attacker.player->RateLimitKey());
}

std::optional<int> TeamMatch::WinnerBy(const Fighter&) const {
    for (const int team : {0, 1})
        if (score_[team] >= room_.info.RO.GK) return team;
    return std::nullopt;
}

void TeamMatch::TimeIsUp() { End(Ahead()); }

// ---- everybody for himself ----

std::optional<int> DeathMatch::WinnerBy(const Fighter& attacker) const {
    return attacker.kills >= room_.info.RO.GK ? std::optional(attacker.index) : std::nullopt;
}

// The one at the head of the list has won; nobody, if he shares it or has killed nobody.
void DeathMatch::TimeIsUp() {
    const Fighter* best = nullptr;
    bool isShared = false;
    for (const auto& fighter : fighters_) {
        if (fighter->kills == 0 || (best && fighter->Rank() > best->Rank())) continue;
        isShared = best && fighter->Rank() == best->Rank();
        best = fighter.get();
    }
    End(best && !isShared ? best->index : kNobody);
}

std::optional<int> DeathMatch::WinnerIfAlone() const {
    int last = kNobody;
    for (const auto& fighter : fighters_) {
        if (fighter->team == kObserverTeam) continue;
        if (last != kNobody) return std::nullopt;
        last = fighter->index;
    }
    return last;
}

int DeathMatch::MostKills() const {
    int most = 0;
    for (const auto& fighter : fighters_) most = std::max(most, fighter->kills);
    return most;
}

// Clients compare teams.
int DeathMatch::WinnerFor(const Fighter& viewer, int winner) const {
    if (winner == kNobody) return winner;
    if (viewer.team == kObserverTeam) return 0;
    return HasWon(viewer, winner) ? viewer.team : 1 - viewer.team;
}

}  // namespace host
