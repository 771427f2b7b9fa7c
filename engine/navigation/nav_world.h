// All active agents, links, obstacles and meshes. Only this folder includes this file.
#pragma once

#include <vector>

#include "engine/core/process_state.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/scene/world.h"

namespace engine {

class NavWorld : public Object {
public:
    static NavWorld& Instance() { return ProcessState::GetPersistent<NavWorld>(); }

    std::vector<Ref<NavGround>> grounds;
    std::vector<Ref<NavObstacle>> obstacles;
    std::vector<Ref<NavLink>> links;
    std::vector<Ref<NavAgent>> agents;

    NavMesh* Mesh() const;  // the mesh of the NavGround that was activated last, or null

    // Adds an activated component to one of the lists above, and makes sure that Update() is called in each
    // frame. `list` is a pointer to the member, for example &NavWorld::agents.
    template <class T>
    static void Add(std::vector<Ref<T>> NavWorld::* list, T* component) {
        NavWorld& world = Instance();
        World::current->onNavigate.Add({&world, &NavWorld::Update});
        (world.*list).push_back(component);
    }
    // Removes a deactivated component from its list.
    template <class T>
    static void Remove(std::vector<Ref<T>> NavWorld::* list, T* component) {
        std::erase(Instance().*list, component);
    }

private:
    void Update();
    void UpdateLinks(NavMesh& mesh);
    void UpdateObstacles(NavMesh& mesh);

    // The state of the world when UpdateObstacles() last set the mesh's obstacles. If one of these values has
    // changed, the obstacles are set again.
    const NavMesh* lastMesh_ = nullptr;
    unsigned lastMoveCount_ = 0;  // Transform::TotalMoveCount()
    std::size_t lastObstacleCount_ = 0;
};

}  // namespace engine
