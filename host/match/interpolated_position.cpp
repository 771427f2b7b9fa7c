#include "host/match/interpolated_position.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <utility>

#include "client/data/tables/movement_constants.h"

namespace host {

// As if he ran all the way: one jumps faster, and falls faster still. What is higher than a jump, and steeper
// than stairs, has to be climbed.
double MinTravelTime(const glm::vec3& from, const glm::vec3& to) {
    using QivData::MovementConstants;
    constexpr float kFast = MovementConstants::kMaxSpeed * 1.16f,
                    kHigh = MovementConstants::kJumpHeight + 0.2f;  // and a little more
    const glm::vec3 way = to - from;
    const float up = std::max(way.y, 0.0f), flat = std::hypot(way.x, way.z);
    return std::hypot(flat, up / 2) / kFast +
           std::max(up - flat - kHigh, 0.0f) / MovementConstants::kClimbSpeed;
}

// His client puts him there as soon as it hears of it.
void InterpolatedPosition::Teleport(const glm::vec3& there, double now) {
    from_ = to_ = there;
    leaves_ = shoots_ = now;
    takes_ = 0;
}

double InterpolatedPosition::Arrives() const {
    constexpr double kAtOnce = 0.15;  // seconds of a way that nobody has to see
    return leaves_ + takes_ - kAtOnce;
}

double InterpolatedPosition::Stays(double now) const { return std::max(shoots_ - now, 0.0); }

// It goes straight, or else the way that he went himself. Nobody knows how one gets around a wall, but the
// way is long. Whoever shoots and turns at once is seen there first.
void InterpolatedPosition::MoveTo(const glm::vec3& to, double now, const IsFree& isFree) {
    constexpr double kAround = 2, kPeeks = 0.25;  // seconds
    constexpr double kBumps = 0.04;               // the same; he hasn't turned, but touched something
    if (now > leaves_) {
        const double gone = now - std::exchange(leaves_, now);
        from_ = gone < takes_ ? glm::mix(from_, to_, static_cast<float>(gone / takes_)) : to_;
        takes_ = std::max(takes_ - gone, 0.0);
    }
    hasShot_ = hasShot_ && takes_ > 0;
    const double detour = MinTravelTime(from_, to_) + MinTravelTime(to_, to) - MinTravelTime(from_, to);
    if (hasShot_ && detour > kBumps) {
        leaves_ = shoots_ = std::max(leaves_ + takes_, now + kPeeks);
        from_ = to_;
        hasShot_ = false;
        takes_ = 0;
    }
    if (!isFree(from_, to)) {
        leaves_ += takes_;
        from_ = to_;
        if (!isFree(to_, to)) leaves_ += kAround + MinTravelTime(to_, to), from_ = to;
    }
    takes_ = MinTravelTime(from_, to);
    to_ = to;
}

// Where it has just arrived, or will have by then.
void InterpolatedPosition::ShootsUntil(double then, double now) {
    const double arrives = leaves_ + takes_;
    if (then > now && arrives > now) from_ = to_, leaves_ = shoots_ = std::max(arrives, then), takes_ = 0;
    hasShot_ = true;
}

}  // namespace host
