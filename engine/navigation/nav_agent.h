// An agent moves its object to a destination along a path on the navigation mesh.
//
//     agent->SetDestination(player);
//     if (agent->HasPath() && agent->RemainingDistance() < 3) Attack();  // the path is known immediately
#pragma once

#include "engine/navigation/nav_mesh.h"
#include "engine/scene/component.h"

namespace engine {

class NavLink;

class NavAgent : public Component {
public:
    float speed = 3.5f;          // metres per second
    float acceleration = 8;      // metres per second squared
    float turnSpeed = 120;       // degrees per second
    float stoppingDistance = 0;  // how far from the destination the agent stops
    float radius = 0.5f;
    float height = 2;
    float cornerClearance = 0;    // extra distance from walls, for agents larger than the mesh was built for
    bool isStopped = false;       // pauses the agent without changing its destination
    bool updatesPosition = true;  // moves the object with the agent; otherwise only NextPosition() changes
    bool updatesRotation = true;  // turns the object in the direction in which the agent walks
    bool avoidsAgents = false;    // the agent steps aside for other agents
    NavAreas areas = kAllAreas;   // areas that the agent can use
    // Whether the agent crosses links, which are places to jump or climb, by itself. Otherwise it waits at a
    // link's start until CompleteLink() is called.
    bool crossesLinks = true;
    glm::vec3 velocity{0, 0, 0};

    void OnActivated() override;
    void OnDeactivated() override;

    // Returns false if there is no ground near the agent or the goal.
    bool SetDestination(const glm::vec3& goal);
    // Like SetDestination(goal), but the agent passes obstacles on the same side as a path from `sharedStart`
    // to the goal would. If several clients show the same agent at slightly different positions, they all
    // have to use the same `sharedStart`, so that the agent takes the same path on each of them.
    bool SetDestination(const glm::vec3& goal, const glm::vec3& sharedStart);
    glm::vec3 Destination() const { return goal_; }  // the agent's own position if it has no path
    void ResetPath();
    bool HasPath() const { return path_.status != NavPath::NotFound; }
    const NavPath& Path() const { return path_; }  // begins where the agent was when the path was found
    float RemainingDistance() const;               // the length of the rest of the path; 0 without a path

    // The agent's position on the mesh. The object is there, too, unless updatesPosition is false.
    glm::vec3 NextPosition() const { return position_; }

    // Moves the agent to the ground nearest to the position, and removes its path. Returns false
    // if there is no ground near.
    bool Warp(const glm::vec3& position);

    NavPath FindPathTo(const glm::vec3& goal) const;  // doesn't change the agent's own path

    // ---- links ----

    // Whether the agent is at the start of a link, or crosses one.
    bool IsOnLink() const { return path_.linksByCorner.contains(nextCorner_ - 1); }
    Ref<NavLink> NextLink() const;  // the agent's current link, or the next one on its path
    glm::vec3 LinkEnd() const { return IsOnLink() ? path_.corners[nextCorner_] : position_; }
    // Moves the agent to the ground near `landing`, or to the link's end if there is no ground near
    // `landing`. From there the agent continues to its destination.
    void CompleteLink(const glm::vec3& landing);

    HAS_FIELDS(NavAgent)

private:
    friend class NavWorld;

    bool UpdatePath(const glm::vec3& goal);
    void Repath() { SetDestination(goal_); }  // finds a new path to the same destination
    void MatchSideOfSharedPath(const glm::vec3& sharedStart, const glm::vec3& goal);
    void MoveCornersOffWalls();

    void Advance(float deltaTime);
    bool IsPathOutdated(const NavMesh& mesh) const;
    bool CanMove() const;
    bool IsWaitingAtLink() const { return IsOnLink() && !crossesLinks; }  // until CompleteLink() is called
    float CurrentSpeed() const;
    float DistanceThisFrame(float deltaTime) const;
    void FollowPath(const NavMesh& mesh, float distanceLeft);
    float WalkTowardsNextCorner(const NavMesh& mesh, float maxDistance);
    void UpdateObstruction(float coveredFraction);
    float CrossLink(float maxDistance);
    float MoveTowards(const glm::vec3& target, float step, const NavMesh& mesh);
    void SeparateFromAgents(float deltaTime);
    glm::vec3 SeparationFromAgents(float maxWalkDistance) const;
    float OverlapWith(const NavAgent& other) const;
    glm::vec3 DirectionAwayFrom(const NavAgent& other) const;
    bool IsWalkingInDirection(const glm::vec3& direction) const;
    void SyncPositionFromObject();
    void MoveObject();
    void TurnObject(const glm::vec3& direction, float deltaTime);
    void TurnAndMoveObject(const glm::vec3& offset, float deltaTime);

    glm::vec3 position_{0, 0, 0};
    glm::vec3 goal_{0, 0, 0};
    NavPath path_;
    std::size_t nextCorner_ = 0;  // the index of the path's corner that the agent moves to
    bool isObstructed_ = false;   // something slowed the last step, and the agent has tried another path
    unsigned meshRevision_ = 0;   // the mesh's Revision() when the path was found
    // Where the agent has last put its object. If the object is elsewhere, other code has moved it.
    glm::vec3 lastObjectPosition_{0, 0, 0};
};

}  // namespace engine
