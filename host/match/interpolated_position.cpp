#include "host/match/interpolated_position.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

#include "client/data/tables/movement_constants.h"

namespace host {

// Assumes that the player runs all the way. A jump is a little faster, and a fall much faster, so that
// heights count half. What is higher than a jump and steeper than stairs has to be climbed.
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
    startTime_ = holdUntil_ = now;
    duration_ = 0;
}

double InterpolatedPosition::ArrivalTime() const {
    constexpr double kTolerance = 0.15;  // the last bit of the path needn't be visible
    return startTime_ + duration_ - kTolerance;
}

double InterpolatedPosition::RemainingHoldTime(double now) const { return std::max(holdUntil_ - now, 0.0); }

// Makes the current position the start of the remaining path.
void InterpolatedPosition::Advance(double now) {
    if (now <= startTime_) return;
    const double elapsed = now - startTime_;
    startTime_ = now;
    start_ =
        elapsed < duration_ ? glm::mix(start_, target_, static_cast<float>(elapsed / duration_)) : target_;
    duration_ = std::max(duration_ - elapsed, 0.0);
}

// A hidden shot is one from a place where other clients don't show the player yet. If he shoots from behind a
// corner and turns back at once, they would show him going straight to the new position, and nobody could hit
// him. So they show him at the place of the shot first, where he stays until kMinVisibleTime is over.
void InterpolatedPosition::StayAtHiddenShot(const glm::vec3& newPosition, double now) {
    constexpr double kMinVisibleTime = 0.25;  // seconds from now, with the way to the place of the shot
    constexpr double kMinExtraTime = 0.04;    // less isn't a change of direction: he has touched something
    const bool hasArrived = duration_ <= 0;
    if (hasArrived) hasHiddenShot_ = false;
    // How much longer the way over the place of the shot takes than the straight one.
    const double extraTravelTime = MinTravelTime(start_, target_) + MinTravelTime(target_, newPosition) -
                                   MinTravelTime(start_, newPosition);
    if (!hasHiddenShot_ || extraTravelTime <= kMinExtraTime) return;
    startTime_ = holdUntil_ = std::max(startTime_ + duration_, now + kMinVisibleTime);
    start_ = target_;
    hasHiddenShot_ = false;
    duration_ = 0;
}

// Other clients show the player going straight to his new position. If a wall is in between, they show the
// path by which he went himself, over the last target. If there is a wall even on that, the server can't know
// his path, and assumes that it takes long.
void InterpolatedPosition::AvoidWalls(const glm::vec3& newPosition, const IsPathClear& isPathClear) {
    constexpr double kTimeAroundWall = 2;  // seconds
    if (isPathClear(start_, newPosition)) return;
    startTime_ += duration_;
    start_ = target_;
    if (isPathClear(target_, newPosition)) return;
    startTime_ += kTimeAroundWall + MinTravelTime(target_, newPosition);
    start_ = newPosition;
}

// Works out when the other clients show the player at his newest position.
void InterpolatedPosition::MoveTo(const glm::vec3& position, double now, const IsPathClear& isPathClear) {
    Advance(now);
    StayAtHiddenShot(position, now);
    AvoidWalls(position, isPathClear);
    duration_ = MinTravelTime(start_, position);
    target_ = position;
}

// Keeps the player visible at his newest position until a delayed shot, if other clients haven't shown him
// there yet.
void InterpolatedPosition::HoldForShot(double shotTime, double now) {
    const double arrival = startTime_ + duration_;
    if (shotTime > now && arrival > now) {
        start_ = target_;
        startTime_ = holdUntil_ = std::max(arrival, shotTime);
        duration_ = 0;
    }
    hasHiddenShot_ = true;  // see StayAtHiddenShot()
}

}  // namespace host
