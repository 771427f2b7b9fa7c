// Where the other clients show a player. The server interpolates his position as they do.
//
// After a network delay, a player's positions arrive all at once. On the other screens he then runs after
// them at normal speed, and his shots must wait until he is visible where he fires. All times are in seconds,
// on the server's clock.
#pragma once

#include <functional>
#include <glm/vec3.hpp>

namespace host {

// The shortest time in which a player can get from one position to the other.
double MinTravelTime(const glm::vec3& from, const glm::vec3& to);

class InterpolatedPosition {
public:
    // Whether no wall is between the two positions.
    using IsPathClear = std::function<bool(const glm::vec3& from, const glm::vec3& to)>;

    void Teleport(const glm::vec3& position, double now);
    void MoveTo(const glm::vec3& position, double now, const IsPathClear& isPathClear);

    // The time when the other players see the player at his newest position.
    double ArrivalTime() const;
    // Keeps the player visible where he shoots, at least until `shotTime`.
    void StayForShot(double shotTime, double now);
    // The seconds for which the other clients still show the player where he has shot.
    double RemainingTimeAtShot(double now) const;

private:
    void Advance(double now);
    double DetourByTarget(const glm::vec3& newPosition) const;
    void WaitAtTargetUntil(double time);
    void StayAtUnseenShot(const glm::vec3& newPosition, double now);
    void AvoidWalls(const glm::vec3& newPosition, const IsPathClear& isPathClear);

    // The player moves from start_ to target_, beginning at startTime_.
    glm::vec3 start_{}, target_{};
    double startTime_ = 0;
    double duration_ = 0;
    double visibleAtShotUntil_ = 0;  // until when the player stays visible where he has shot
    bool hasUnseenShot_ = false;     // the player has shot from target_, where nobody has seen him yet
};

}  // namespace host
