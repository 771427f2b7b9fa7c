#include "host/match/walker.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

namespace host {

namespace {

constexpr float kFastest = 12.5f;  // units a second, a little more than anybody runs; falling has no limit
constexpr double kFollows = 0.5;   // seconds until a figure is where the news of it has it

// As far as one could run in the time that it takes: one jumps faster, and falls faster still. What is higher
// than a jump, and steeper than stairs, has to be climbed.
float Length(const glm::vec3& from, const glm::vec3& to) {
    constexpr float kJump = 3.5f, kClimbs = 6;  // units, and units a second
    const glm::vec3 way = to - from;
    const float up = std::max(way.y, 0.0f), flat = std::hypot(way.x, way.z);
    return std::hypot(flat, up / 2) + std::max(up - flat - kJump, 0.0f) * kFastest / kClimbs;
}

}  // namespace

// His client puts him there as soon as it hears of it.
void Walker::Put(const glm::vec3& there, double now) {
    ++life;
    start_ = place = shown_ = about_ = there;
    walked_ = started_ = leaves_ = shoots_ = stays = now;
    way_ = takes_ = 0;
    hasStrayed_ = false;
    trail_ = {{now, there}};
}

void Walker::MayBeginAt(const glm::vec3& there, double now) {
    start_ = there;
    started_ = now;
}

// When the others can have seen him walk to where he is.
double Walker::Arrives() const {
    constexpr double kAtOnce = 0.15;  // seconds of a way that nobody has to see
    return leaves_ + takes_ - kAtOnce;
}

// What a slow line holds back comes all at once, after nothing has come for as long. Who is refused only has
// to wait: nobody stands still for ever because of a mistake.
std::optional<double> Walker::Walk(const glm::vec3& to, double late, double now, const IsFree& isFree) {
    constexpr float kNear = 8;       // he has moved on since he was put there
    constexpr double kArrives = 20;  // later than that nobody leaps back to it
    const double passed = now - std::exchange(walked_, now);
    strayed_ = hasStrayed_ ? strayed_ + passed : 0;
    way_ = std::min(way_ + static_cast<float>(passed) * kFastest,
                    static_cast<float>(late + strayed_) * kFastest);
    const float length = Length(place, to);
    const bool isThere = length <= way_,
               isAtStart = start_ && now - started_ <= kArrives && glm::distance(to, *start_) <= kNear;
    hasStrayed_ = !isThere && !isAtStart;
    if (hasStrayed_) return std::nullopt;
    if (isAtStart) start_.reset();
    way_ = isThere ? way_ - length : 0;
    GoOn(to, now, isFree);
    if (glm::distance(to, about_) > kReach) about_ = to, stays = now;
    const double wait = std::max(shoots_ - now, 0.0);
    trail_.emplace_back(now + wait, to);
    while (trail_.size() > 2 && trail_[1].first < now - kLost - kFollows) trail_.pop_front();
    return wait;
}

// In the eyes of the others he follows as fast as one runs: straight, or else the way that he went himself.
// Nobody knows how one gets around a wall, but the way is long. Whoever shoots and turns at once is seen
// there first.
void Walker::GoOn(const glm::vec3& to, double now, const IsFree& isFree) {
    constexpr double kAround = 2, kPeeks = 0.25;  // seconds
    constexpr float kBumps = 0.5f;                // units; he hasn't turned, but touched something
    if (now > leaves_) {
        const double gone = now - std::exchange(leaves_, now);
        shown_ = gone < takes_ ? glm::mix(shown_, place, static_cast<float>(gone / takes_)) : place;
        takes_ = std::max(takes_ - gone, 0.0);
    }
    hasShot_ = hasShot_ && takes_ > 0;
    const float detour = Length(shown_, place) + Length(place, to) - Length(shown_, to);
    if (hasShot_ && detour > kBumps) {
        leaves_ = shoots_ = std::max(leaves_ + takes_, now + kPeeks);
        shown_ = place;
        hasShot_ = false;
        takes_ = 0;
    }
    if (!isFree(shown_, to)) {
        leaves_ += takes_;
        shown_ = place;
        if (!isFree(place, to)) leaves_ += kAround + Length(place, to) / kFastest, shown_ = to;
    }
    takes_ = Length(shown_, to) / kFastest;
    place = to;
}

// Who has just arrived stays there in the eyes of the others.
void Walker::ShootsUntil(double then, double now) {
    const double arrives = leaves_ + takes_;
    if (then > now && arrives > now) shown_ = place, leaves_ = shoots_ = std::max(arrives, then), takes_ = 0;
    hasShot_ = true;
}

// As near as they can have seen each other: whoever shoots aims at where the line shows somebody.
float Walker::GapTo(const glm::vec3& from, double now) const {
    constexpr double kSeen = 1.5;  // seconds ago
    float gap = glm::distance(from, place);
    for (std::size_t i = 1; i < trail_.size(); ++i)  // he was at each place until the next one
        if (trail_[i].first >= now - kSeen) gap = std::min(gap, glm::distance(from, trail_[i - 1].second));
    return gap;
}

// Where a line that is so late may still show him, the newest first, and nothing twice.
std::vector<glm::vec3> Walker::SeenOver(double late, double now) const {
    constexpr float kApart = 0.2f;
    const double since = now - late - kFollows;
    std::vector<glm::vec3> places{place};
    for (auto at = trail_.rbegin(); at != trail_.rend(); ++at) {
        if (glm::distance(at->second, places.back()) > kApart) places.push_back(at->second);
        if (at->first < since) break;
    }
    return places;
}

}  // namespace host
