#include "host/match/interpolated_position.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

#include "client/data/tables/movement_constants.h"

namespace host {

// Returns the shortest time in which a player can run from one position to the other. Height differences
// count only half, because jumping and falling are faster than running. An ascent that is higher than a jump
// and steeper than stairs takes the time of climbing.
double MinTravelTime(const glm::vec3& from, const glm::vec3& to) {
    using QivData::MovementConstants;
    constexpr float kSpeed = MovementConstants::kMaxSpeed * 1.16f;
    constexpr float kMaxJump = MovementConstants::kJumpHeight + 0.2f;  // with some tolerance
    const glm::vec3 offset = to - from;
    const float ascent = std::max(offset.y, 0.0f);
    const float horizontal = std::hypot(offset.x, offset.z);
    const float climb = std::max(ascent - horizontal - kMaxJump, 0.0f);
    return std::hypot(horizontal, ascent / 2) / kSpeed + climb / MovementConstants::kClimbSpeed;
}

void InterpolatedPosition::Teleport(const glm::vec3& position, double now) {
    start_ = target_ = position;
    startTime_ = visibleAtShotUntil_ = now;
    duration_ = 0;
}

double InterpolatedPosition::ArrivalTime() const {
    constexpr double kTolerance = 0.15;  // seconds; other clients may still show the last bit of his path
    return startTime_ + duration_ - kTolerance;
}

double InterpolatedPosition::RemainingTimeAtShot(double now) const {
    return std::max(visibleAtShotUntil_ - now, 0.0);
}

// Makes the current position the start of the remaining path.
void InterpolatedPosition::Advance(double now) {
    if (now <= startTime_) return;
    const double elapsed = now - startTime_;
    startTime_ = now;
    start_ =
        elapsed < duration_ ? glm::mix(start_, target_, static_cast<float>(elapsed / duration_)) : target_;
    duration_ = std::max(duration_ - elapsed, 0.0);
}

// Returns how many seconds longer the player needs to the new position if he first goes to target_, his
// previously reported position.
double InterpolatedPosition::DetourByTarget(const glm::vec3& newPosition) const {
    return MinTravelTime(start_, target_) + MinTravelTime(target_, newPosition) -
           MinTravelTime(start_, newPosition);
}

// Lets the player arrive at target_, his previously reported position, and stay there until the given time.
void InterpolatedPosition::WaitAtTargetUntil(double time) {
    startTime_ = visibleAtShotUntil_ = time;
    start_ = target_;
    duration_ = 0;
}

// Makes sure that enemies see a player at the position from which he has shot, before he goes on. Otherwise
// he could shoot from behind a corner and turn back at once: the others would see him go straight to his new
// position, and could never hit him.
void InterpolatedPosition::StayAtUnseenShot(const glm::vec3& newPosition, double now) {
    constexpr double kMinVisibleTime = 0.25;  // seconds from now until he can go on, at least
    constexpr double kMinDetour = 0.04;  // seconds; on a smaller detour, he has only brushed along an object
    const bool hasArrived = duration_ <= 0;
    if (hasArrived) hasUnseenShot_ = false;
    const bool goesOnStraight = DetourByTarget(newPosition) <= kMinDetour;
    if (!hasUnseenShot_ || goesOnStraight) return;
    WaitAtTargetUntil(std::max(startTime_ + duration_, now + kMinVisibleTime));
    hasUnseenShot_ = false;
}

// Adds the time that the player needs to get around walls. Without a wall, other clients show him going
// straight to his new position. Otherwise they let him go by way of his previously reported position. If
// there is a wall on that path, too, the server can't know his real path, and assumes that it takes long.
void InterpolatedPosition::AvoidWalls(const glm::vec3& newPosition, const IsPathClear& isPathClear) {
    constexpr double kTimeAroundWall = 2;  // seconds
    if (isPathClear(start_, newPosition)) return;
    startTime_ += duration_;
    start_ = target_;  // the previously reported position
    if (isPathClear(target_, newPosition)) return;
    startTime_ += kTimeAroundWall + MinTravelTime(target_, newPosition);
    start_ = newPosition;
}

// Works out when the other clients show the player at his newest position.
void InterpolatedPosition::MoveTo(const glm::vec3& position, double now, const IsPathClear& isPathClear) {
    Advance(now);
    StayAtUnseenShot(position, now);
    AvoidWalls(position, isPathClear);
    duration_ = MinTravelTime(start_, position);
    target_ = position;
}

// Called when the player shoots. The server delays the shot if other clients don't show him at his newest
// position yet. Then he stays there until the shot.
void InterpolatedPosition::StayForShot(double shotTime, double now) {
    const double arrival = startTime_ + duration_;
    if (shotTime > now && arrival > now) WaitAtTargetUntil(std::max(arrival, shotTime));
    hasUnseenShot_ = true;  // see StayAtUnseenShot()
}

}  // namespace host
