// Where a player in a match is, and where he was in the last seconds.
//
// The player's client sends his position. The server accepts the position if he can have run there since the
// last one. After a network delay, many positions arrive at once. All times are in seconds, on the server's
// clock.
#pragma once

#include <deque>
#include <glm/vec3.hpp>
#include <optional>
#include <utility>
#include <vector>

#include "host/match/interpolated_position.h"

namespace host {

// The longest network delay for which the server makes allowances, in seconds.
inline constexpr double kMaxNetworkDelay = 8;

class PlayerMovement {
public:
    glm::vec3 position{};
    InterpolatedPosition positionOnOtherClients;  // where the other clients show the player
    // Grows with each spawn and teleport, so that a delayed action can tell whether the player has respawned
    // meanwhile.
    int teleportCount = 0;
    double stationarySince = 0;  // since when the player has stayed in the same small area

    void Teleport(const glm::vec3& newPosition, double now);
    // Accepts one teleport to that position. At the start of a raid's stage, the client itself moves its
    // player there, which can be farther than he could have run.
    void AllowTeleportTo(const glm::vec3& target, double now);
    void MarkAsNotSpawned() { history_.clear(); }
    bool HasSpawned() const { return !history_.empty(); }  // since the player joined the match

    struct MoveResult {
        bool isAccepted = false;         // false if the player can't have reached the position
        double secondsUntilVisible = 0;  // until the other players may see him there
    };
    // Moves the player to a position that his client has sent, if he can have reached it.
    MoveResult MoveIfReachable(const glm::vec3& newPosition, double networkDelay, double now,
                               const InterpolatedPosition::IsPathClear& isPathClear);

    // Lag compensation: attackers aim at where their clients still show the player. Returns the smallest
    // distance between the attacker and the player's recent positions.
    float MinRecentDistanceTo(const glm::vec3& attacker, double now) const;
    std::vector<glm::vec3> RecentPositions(double networkDelay, double now) const;

private:
    struct PastPosition {
        double reachedAt = 0;
        glm::vec3 position{};
    };

    bool CanTeleportTo(const glm::vec3& target, double now) const;
    void UpdateTravelTimeBudget(double networkDelay, double now);
    bool TryMoveTo(const glm::vec3& target, double now);
    void UpdateStationaryArea(double now);
    void AddToHistory(double reachedAt, double now);

    std::deque<PastPosition> history_;         // the player's last positions, the newest last
    std::optional<glm::vec3> teleportTarget_;  // see AllowTeleportTo()
    double teleportAllowedAt_ = 0;
    double lastUpdate_ = 0;        // when the client last sent a position
    double travelTimeBudget_ = 0;  // seconds that the player can have run since the last accepted position
    std::optional<double> rejectedSince_;  // null if the last reported position was accepted
    glm::vec3 stationaryCentre_{};  // centre of the area in which the player has stayed since stationarySince
};

}  // namespace host
