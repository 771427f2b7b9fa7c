#include "host/match/player_movement.h"

#include <algorithm>
#include <glm/geometric.hpp>

namespace host {

namespace {

constexpr double kFollows = 0.5;  // seconds until a figure is where the news of it has it

}  // namespace

void PlayerMovement::Teleport(const glm::vec3& there, double now) {
    ++life;
    start_ = position = about_ = there;
    started_ = heard_ = stays = now;
    mayRun_ = 0;
    strays_.reset();
    trail_ = {{now, there}};
    interpolated.Teleport(there, now);
}

void PlayerMovement::MayBeginAt(const glm::vec3& there, double now) {
    start_ = there;
    started_ = now;
}

// What a slow line holds back comes all at once, after nothing has come for as long. Who is refused only has
// to wait: nobody stands still for ever because of a mistake.
std::optional<double> PlayerMovement::MoveTo(const glm::vec3& to, double late, double now,
                                             const InterpolatedPosition::IsFree& isFree) {
    constexpr float kNear = 8;       // he has moved on since he was put there
    constexpr double kArrives = 20;  // later than that nobody leaps back to it
    constexpr float kFar = 15;
    const double passed = now - std::exchange(heard_, now), strayed = now - strays_.value_or(now);
    mayRun_ = std::min(mayRun_ + passed, late + strayed);
    const double takes = MinTravelTime(position, to);
    const bool isThere = takes <= mayRun_,
               isAtStart = start_ && now - started_ <= kArrives && glm::distance(to, *start_) <= kNear;
    if (!isThere && !isAtStart) {
        strays_ = strays_.value_or(now);
        return std::nullopt;
    }
    strays_.reset();
    if (isAtStart) start_.reset();
    mayRun_ = isThere ? mayRun_ - takes : 0;
    position = to;
    if (glm::distance(to, about_) > kFar) about_ = to, stays = now;
    interpolated.MoveTo(to, now, isFree);
    const double wait = interpolated.Stays(now);
    trail_.emplace_back(now + wait, to);
    while (trail_.size() > 2 && trail_[1].first < now - kLost - kFollows) trail_.pop_front();
    return wait;
}

// As near as they can have seen each other: whoever shoots aims at where the line shows somebody.
float PlayerMovement::GapTo(const glm::vec3& from, double now) const {
    constexpr double kSeen = 1.5;  // seconds ago
    float gap = glm::distance(from, position);
    for (std::size_t i = 1; i < trail_.size(); ++i)  // he was at each place until the next one
        if (trail_[i].first >= now - kSeen) gap = std::min(gap, glm::distance(from, trail_[i - 1].second));
    return gap;
}

// Where a line that is so late may still show him, the newest first, and nothing twice.
std::vector<glm::vec3> PlayerMovement::RecentPositions(double late, double now) const {
    constexpr float kApart = 0.2f;
    const double since = now - late - kFollows;
    std::vector<glm::vec3> places{position};
    for (auto at = trail_.rbegin(); at != trail_.rend(); ++at) {
        if (glm::distance(at->second, places.back()) > kApart) places.push_back(at->second);
        if (at->first < since) break;
    }
    return places;
}

}  // namespace host
