// Where somebody in a match is, and was.
//
// His client says it, and is believed as far as one can have run since. What a slow line has held back comes
// all at once. All times are the host's, `now` is one of them.
#pragma once

#include <deque>
#include <glm/vec3.hpp>
#include <optional>
#include <utility>
#include <vector>

#include "host/match/interpolated_position.h"

namespace host {

inline constexpr double kLost = 8;  // seconds; what a line holds back for longer may be lost

class PlayerMovement {
public:
    glm::vec3 position{};               // where he is
    InterpolatedPosition interpolated;  // which the others see, and which may still be on its way there
    int life = 0;                       // counts how often he was put somewhere
    double stays = 0;                   // he hasn't gone far since then

    void Teleport(const glm::vec3& there, double now);
    void MayBeginAt(const glm::vec3& there, double now);  // some clients put him there
    void StandNowhere() { trail_.clear(); }
    bool HasStood() const { return !trail_.empty(); }  // somewhere, since he came

    // Over a line that may be so late. The seconds until the others see it; none if he can't have got there.
    std::optional<double> MoveTo(const glm::vec3& to, double late, double now,
                                 const InterpolatedPosition::IsFree& isFree);

    // Lag compensation, which others call rewinding: whoever aims hits where his line still shows somebody.
    float GapTo(const glm::vec3& from, double now) const;
    std::vector<glm::vec3> RecentPositions(double late, double now) const;

private:
    std::deque<std::pair<double, glm::vec3>> trail_;  // the places where he was, each with its beginning
    std::optional<glm::vec3> start_;                  // his client hasn't placed him there yet, but may
    double started_ = 0;                              // when `start_` was set
    double heard_ = 0;                                // when his client last said where he is
    double mayRun_ = 0;                               // so many seconds of running he has left since `heard_`
    std::optional<double> strays_;                    // since then he says that he is where he can't be
    glm::vec3 about_{};                               // near there he has been since `stays`
};

}  // namespace host
