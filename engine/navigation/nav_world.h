// Everybody who walks, what they walk on, and what stands in their way. Only this folder knows of it.
#pragma once

#include <vector>

#include "engine/core/process_state.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/scene/world.h"

namespace engine {

class NavWorld : public Object {
public:
    static NavWorld& Instance() { return ProcessState::Persistent<NavWorld>(); }

    std::vector<Ref<NavGround>> grounds;
    std::vector<Ref<NavObstacle>> obstacles;
    std::vector<Ref<NavLink>> links;
    std::vector<Ref<NavAgent>> agents;

    NavMesh* Mesh() const;  // that of the ground that came last; none without one

    template <class T>
    void Add(std::vector<Ref<T>>& list, T* one) {
        World::current->onNavigate.Add({this, &NavWorld::Step});
        list.push_back(one);
    }

private:
    void Step();
    void PlaceLinks(NavMesh& mesh);
    void PlaceObstacles(NavMesh& mesh);

    const NavMesh* placed_ = nullptr;
    unsigned seen_ = 0;
    std::size_t count_ = 0;
};

}  // namespace engine
