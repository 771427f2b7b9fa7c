// How the others see somebody in a match get about: interpolation on the servers' side.
//
// What a slow line has held back comes all at once. His figure then follows as fast as one runs, and strikes
// only where the others have seen it arrive. All times are the host's, `now` is one of them.
#pragma once

#include <functional>
#include <glm/vec3.hpp>

namespace host {

// The fewest seconds in which anybody gets there.
double MinTravelTime(const glm::vec3& from, const glm::vec3& to);

class InterpolatedPosition {
public:
    using IsFree = std::function<bool(const glm::vec3& from, const glm::vec3& to)>;  // no wall between

    void Teleport(const glm::vec3& there, double now);
    void MoveTo(const glm::vec3& to, double now, const IsFree& isFree);
    double Arrives() const;                     // when the others can have seen it get to where he is
    void ShootsUntil(double then, double now);  // it stays there for so long
    double Stays(double now) const;             // so many seconds more, where it is seen to shoot

private:
    glm::vec3 from_{}, to_{};  // the way that it is on
    double leaves_ = 0;        // when it sets out on that way
    double takes_ = 0;         // the seconds from one end of it to the other
    double shoots_ = 0;        // until then it doesn't leave the place where it is seen to shoot
    bool hasShot_ = false;     // at the end of its way, where nobody has seen it yet
};

}  // namespace host
