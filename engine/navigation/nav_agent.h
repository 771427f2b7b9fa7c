// Walks its object to where it is sent, around everything in the way.
//
//     agent->SetDestination(player);
//     if (agent->HasPath() && agent->RemainingDistance() < 3) Attack();    // known at once
#pragma once

#include "engine/navigation/nav_mesh.h"
#include "engine/scene/component.h"

namespace engine {

class NavLink;

class NavAgent : public Component {
public:
    float speed = 3.5f;
    float acceleration = 8;
    float turnSpeed = 120;  // degrees a second
    float stoppingDistance = 0;
    float radius = 0.5f;
    float height = 2;
    float cornerClearance =
        0;                 // so much wider it turns round corners than those whom the ground was made for
    bool stopped = false;  // keeps its destination, and goes on when this is false again
    bool updatesPosition = true;  // its object; else only NextPosition() goes on
    bool updatesRotation = true;
    bool avoidsAgents = false;  // steps aside for other agents
    NavAreas areas = kAllAreas;
    bool crossesLinks = true;  // else it waits where one begins, until CompleteLink
    glm::vec3 velocity{0, 0, 0};

    void OnActivated() override;
    void OnDeactivated() override;

    // False if nothing of the ground is near the agent or the goal.
    bool SetDestination(const glm::vec3& goal);
    // Round an obstacle on the side on which the way from `start` leads: others know that one, too.
    bool SetDestination(const glm::vec3& goal, const glm::vec3& start);
    glm::vec3 Destination() const { return goal_; }  // where it stands, if it was sent nowhere
    void ResetPath();
    bool HasPath() const { return path_.status != NavPath::None; }
    const NavPath& Path() const { return path_; }  // as it was when the destination was set
    float RemainingDistance() const;               // along the path; 0 without one

    // Where it is, or would be if it moved its object.
    glm::vec3 NextPosition() const { return position_; }

    // Puts it there, on the nearest ground, and forgets the path. False if there is no ground near.
    bool Warp(const glm::vec3& position);

    NavPath PathTo(const glm::vec3& goal) const;  // changes nothing

    // ---- links ----

    bool OnLink() const { return path_.links.contains(next_ - 1); }  // at its beginning, or on the way over
    Ref<NavLink> NextLink() const;  // the one it is on, or comes to next on its path
    glm::vec3 LinkEnd() const { return OnLink() ? path_.corners[next_] : position_; }
    void CompleteLink(
        const glm::vec3& landing);  // goes on from there; at the link's end if there is no ground

    HAS_FIELDS(NavAgent)

private:
    friend class NavWorld;
    bool Plan(const glm::vec3& goal);
    void TakeSideFrom(const glm::vec3& start, const glm::vec3& goal);
    void WidenCorners();
    void SyncPosition();
    void Advance(float seconds);
    void AvoidAgents(float seconds);

    glm::vec3 position_{0, 0, 0};
    glm::vec3 goal_{0, 0, 0};
    NavPath path_;
    std::size_t next_ = 0;                // the corner it walks to
    bool blocked_ = false;                // by what its path leads around
    unsigned pathMeshVersion_ = 0;        // the state of the mesh that its path was made for
    glm::vec3 lastSetPosition_{0, 0, 0};  // where it put its object: elsewhere, somebody else moved it
};

}  // namespace engine
