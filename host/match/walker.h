// Where somebody in a match is, and where the others see him.
//
// His client says where he is, and is believed as far as one can have run since. What a slow line has held
// back comes all at once. In the eyes of the others he then follows as fast as one runs, and strikes only
// where they have seen him arrive. All times are the host's, `now` is one of them.
#pragma once

#include <deque>
#include <functional>
#include <glm/vec3.hpp>
#include <optional>
#include <utility>
#include <vector>

namespace host {

inline constexpr double kLost = 8;   // seconds; what a line holds back for longer may be lost
inline constexpr float kReach = 15;  // from where a thing was dropped; it rolls

class Walker {
public:
    using IsFree = std::function<bool(const glm::vec3& from, const glm::vec3& to)>;  // no wall between

    glm::vec3 place{};  // where he is
    int life = 0;       // counts how often he was put somewhere
    double stays = 0;   // he hasn't gone far since then

    void Put(const glm::vec3& there, double now);
    void MayBeginAt(const glm::vec3& there, double now);  // some clients put him there
    void StandNowhere() { trail_.clear(); }
    bool HasStood() const { return !trail_.empty(); }  // somewhere, since he came

    // Over a line that may be so late. The seconds until the others see it; none if he can't have got there.
    std::optional<double> Walk(const glm::vec3& to, double late, double now, const IsFree& isFree);
    double Arrives() const;
    void ShootsUntil(double then, double now);

    float GapTo(const glm::vec3& from, double now) const;
    std::vector<glm::vec3> SeenOver(double late, double now) const;

private:
    void GoOn(const glm::vec3& to, double now, const IsFree& isFree);

    std::optional<glm::vec3> start_;                  // there, until his client has placed him …
    double started_ = 0;                              // … and when
    std::deque<std::pair<double, glm::vec3>> trail_;  // since when he was where, until now
    float way_ = 0;                                   // how far he can have come …
    double walked_ = 0;                               // … since then
    bool hasStrayed_ = false;                         // he says he is where he can't be …
    double strayed_ = 0;                              // … for so many seconds
    glm::vec3 shown_{};                               // there the others see him …
    double leaves_ = 0;                               // … until then …
    double takes_ = 0;                                // … and so many seconds later where he is
    double shoots_ = 0;                               // until then he stays where they see him shoot
    bool hasShot_ = false;                            // where they don't see him yet
    glm::vec3 about_{};                               // he hasn't gone far from here
};

}  // namespace host
