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
    travelTimeLeft_ = 0;
    rejectedSince_.reset();
    history_ = {{now, newPosition}};
    interpolatedPosition.Teleport(newPosition, now);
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

// Returns in how many seconds other clients show the player there, or null if he can't have got there since
// his last position. He can save up time for running, but only as much as his network delay, because what a
// slow connection holds back arrives after a pause of that length. While positions are rejected, that limit
// grows, so that a mistake never stops a player for good.
std::optional<double> PlayerMovement::MoveTo(const glm::vec3& newPosition, double networkDelay, double now,
                                             const InterpolatedPosition::IsPathClear& isPathClear) {
    constexpr float kStationaryRadius = 15;
    const double elapsed = now - lastUpdate_;
    const double rejectedTime = now - rejectedSince_.value_or(now);
    travelTimeLeft_ = std::min(travelTimeLeft_ + elapsed, networkDelay + rejectedTime);
    lastUpdate_ = now;

    const double travelTime = MinTravelTime(position, newPosition);
    const bool canHaveRun = travelTime <= travelTimeLeft_;
    const bool canHaveTeleported = CanTeleportTo(newPosition, now);
    if (!canHaveRun && !canHaveTeleported) {
        if (!rejectedSince_) rejectedSince_ = now;
        return std::nullopt;
    }
    rejectedSince_.reset();
    if (canHaveTeleported) teleportTarget_.reset();
    travelTimeLeft_ = canHaveRun ? travelTimeLeft_ - travelTime : 0;
    position = newPosition;
    if (glm::distance(position, stationaryCentre_) > kStationaryRadius) {
        stationaryCentre_ = position;
        stationarySince = now;
    }

    interpolatedPosition.MoveTo(position, now, isPathClear);
    const double secondsUntilVisible = interpolatedPosition.RemainingHoldTime(now);
    history_.emplace_back(now + secondsUntilVisible, position);
    const double oldest = now - kMaxNetworkDelay - kInterpolationTime;
    while (history_.size() > 2 && history_[1].first < oldest) history_.pop_front();
    return secondsUntilVisible;
}

// Returns the smallest distance to where the player was in the last moments, because the attacker aims at a
// position that is a little old.
float PlayerMovement::RecentDistanceTo(const glm::vec3& attacker, double now) const {
    constexpr double kMaxAge = 1.5;  // seconds
    float smallest = glm::distance(attacker, position);
    for (std::size_t i = 1; i < history_.size(); ++i) {
        // The player was at each position until the next one begins.
        const double leftAt = history_[i].first;
        if (leftAt >= now - kMaxAge)
            smallest = std::min(smallest, glm::distance(attacker, history_[i - 1].second));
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
        const auto& [time, recentPosition] = *entry;
        if (glm::distance(recentPosition, positions.back()) > kMinDistance)
            positions.push_back(recentPosition);
        if (time < oldest) break;
    }
    return positions;
}

}  // namespace host
