// All active agents, links, obstacles and meshes. Only this folder includes this file.
#pragma once

#include <vector>

#include "engine/core/global_objects.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/scene/world.h"

namespace engine {

class NavWorld : public Object {
public:
    static NavWorld& Instance() { return GlobalObjects::GetPersistent<NavWorld>(); }

    std::vector<Ref<NavGround>> grounds;
    std::vector<Ref<NavObstacle>> obstacles;
    std::vector<Ref<NavLink>> links;
    std::vector<Ref<NavAgent>> agents;

    NavMesh* Mesh() const;  // the mesh of the NavGround that was activated last, or null

    void Add(NavGround& ground) { AddTo(grounds, ground); }
    void Add(NavObstacle& obstacle) { AddTo(obstacles, obstacle); }
    void Add(NavLink& link) { AddTo(links, link); }
    void Add(NavAgent& agent) { AddTo(agents, agent); }
    void Remove(NavGround& ground) { std::erase(grounds, &ground); }
    void Remove(NavObstacle& obstacle) { std::erase(obstacles, &obstacle); }
    void Remove(NavLink& link) { std::erase(links, &link); }
    void Remove(NavAgent& agent) { std::erase(agents, &agent); }

private:
    // If this hasn't changed, the mesh needs no new obstacles. A new NavObstacle::size isn't noticed until
    // any object moves.
    struct ObstacleVersion {
        const NavMesh* mesh = nullptr;
        unsigned transformVersion = 0;  // Transform::GlobalTransformVersion()
        std::size_t obstacleCount = 0;
        bool operator==(const ObstacleVersion&) const = default;
    };

    // Adds a component to its list, and makes sure that the current World calls Update() in each frame.
    template <class T>
    void AddTo(std::vector<Ref<T>>& list, T& component) {
        World::current->onAfterPhysics.Add({this, &NavWorld::Update});
        list.push_back(&component);
    }
    void Update();
    void UpdateLinks(NavMesh& mesh);
    void UpdateObstacles(NavMesh& mesh);
    void MoveAgents(float deltaTime);

    ObstacleVersion obstacleVersion_;  // when UpdateObstacles() last set the mesh's obstacles
};

}  // namespace engine
