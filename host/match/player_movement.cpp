#include "host/match/player_movement.h"

#include <algorithm>
#include <glm/geometric.hpp>

namespace host {

namespace {

constexpr double kInterpolationTime = 0.5;  // seconds until clients show a player where he was reported

}  // namespace

// Places the player without any check, for example when he spawns. Everything that is known about his earlier
// movement is forgotten, because he can't be hit at his old positions any more.
void PlayerMovement::Teleport(const glm::vec3& newPosition, double now) {
    ++teleportCount;
    position = stationaryCentre_ = newPosition;
    teleportTarget_ = newPosition;  // the client moves its player there a little later
    teleportAllowedAt_ = lastUpdate_ = stationarySince = now;
    travelTimeBudget_ = 0;
    rejectedSince_.reset();
    history_ = {{now, newPosition}};
    positionOnOtherClients.Teleport(newPosition, now);
}

void PlayerMovement::AllowTeleportTo(const glm::vec3& target, double now) {
    teleportTarget_ = target;
    teleportAllowedAt_ = now;
}

bool PlayerMovement::CanTeleportTo(const glm::vec3& target, double now) const {
    constexpr double kTimeLimit = 20;
    constexpr float kMaxDistance = 8;  // the player may have moved on already
    return teleportTarget_ && now - teleportAllowedAt_ <= kTimeLimit &&
           glm::distance(target, *teleportTarget_) <= kMaxDistance;
}

// Adds the time since the player's last report to his budget: the time that he has had for running and hasn't
// used yet. The budget is limited to his network delay, because a slow connection can hold back reports for
// that long. While positions are rejected, the limit grows, so that a player whose positions are wrongly
// rejected isn't stuck for good.
void PlayerMovement::UpdateTravelTimeBudget(double networkDelay, double now) {
    const double elapsed = now - lastUpdate_;
    const double rejectedTime = now - rejectedSince_.value_or(now);
    travelTimeBudget_ = std::min(travelTimeBudget_ + elapsed, networkDelay + rejectedTime);
    lastUpdate_ = now;
}

// Moves the player to the target if he has had enough time to run there, or was allowed to teleport there.
// Both use up the time that running there takes. Returns false if neither is possible.
bool PlayerMovement::TryMoveTo(const glm::vec3& target, double now) {
    const double travelTime = MinTravelTime(position, target);
    const bool canHaveRun = travelTime <= travelTimeBudget_;
    const bool canHaveTeleported = CanTeleportTo(target, now);  // after a spawn, or to a raid's next stage
    if (!canHaveRun && !canHaveTeleported) {
        if (!rejectedSince_) rejectedSince_ = now;
        return false;
    }
    rejectedSince_.reset();
    position = target;
    if (canHaveTeleported) teleportTarget_.reset();  // the player is at the target now, even if he has run
    travelTimeBudget_ = std::max(0.0, travelTimeBudget_ - travelTime);
    return true;
}

// Restarts stationarySince when the player leaves the small area in which he has stayed.
void PlayerMovement::UpdateStationaryArea(double now) {
    constexpr float kStationaryRadius = 15;
    const bool hasLeftArea = glm::distance(position, stationaryCentre_) > kStationaryRadius;
    if (!hasLeftArea) return;
    stationaryCentre_ = position;
    stationarySince = now;
}

// Remembers the current position, and forgets those that no client can show any more.
void PlayerMovement::AddToHistory(double reachedAt, double now) {
    history_.push_back({reachedAt, position});
    const double oldest = now - kMaxNetworkDelay - kInterpolationTime;
    // The player was at each position until he reached the next one, so that the time of the next one counts.
    while (history_.size() > 2 && history_[1].reachedAt < oldest) history_.pop_front();
}

// Moves the player to `newPosition` if he can have reached it since his last position. Also returns how long
// the other clients must wait until they show him there.
PlayerMovement::MoveResult PlayerMovement::MoveIfReachable(
    const glm::vec3& newPosition, double networkDelay, double now,
    const InterpolatedPosition::IsPathClear& isPathClear) {
    UpdateTravelTimeBudget(networkDelay, now);
    if (!TryMoveTo(newPosition, now)) return {.isAccepted = false};
    UpdateStationaryArea(now);
    positionOnOtherClients.MoveTo(position, now, isPathClear);
    const double secondsUntilVisible = positionOnOtherClients.RemainingTimeAtShot(now);
    AddToHistory(now + secondsUntilVisible, now);
    return {.isAccepted = true, .secondsUntilVisible = secondsUntilVisible};
}

// Returns the smallest distance between the attacker and the positions that this player had in the last
// moments, because the attacker's screen shows him a little late.
float PlayerMovement::MinRecentDistanceTo(const glm::vec3& attacker, double now) const {
    constexpr double kMaxAge = 1.5;  // seconds
    float smallest = glm::distance(attacker, position);
    for (std::size_t i = 1; i < history_.size(); ++i) {
        // The player was at each position until the next one begins.
        const double leftAt = history_[i].reachedAt;
        if (leftAt >= now - kMaxAge)
            smallest = std::min(smallest, glm::distance(attacker, history_[i - 1].position));
    }
    return smallest;
}

// Returns the positions where a client with that delay may show the player, the newest first. Positions that
// are close to each other are returned once.
std::vector<glm::vec3> PlayerMovement::RecentPositions(double networkDelay, double now) const {
    constexpr float kMinDistance = 0.2f;
    const double oldest = now - networkDelay - kInterpolationTime;
    std::vector<glm::vec3> positions{position};
    for (auto entry = history_.rbegin(); entry != history_.rend(); ++entry) {
        const auto& [reachedAt, recentPosition] = *entry;
        if (glm::distance(recentPosition, positions.back()) > kMinDistance)
            positions.push_back(recentPosition);
        if (reachedAt < oldest) break;  // the player had left all earlier positions by then
    }
    return positions;
}

}  // namespace host
