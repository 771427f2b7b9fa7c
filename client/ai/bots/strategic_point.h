// The waypoints of a map, between which bots walk.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

#include "engine/scene/component.h"

// A waypoint for bots and zombies. Its scene object only marks a position, and is deactivated when the match
// starts.
class StrategicPoint : public engine::Component {
public:
    struct NodeInfo {  // a connection to another waypoint
        engine::Ref<StrategicPoint> point;
        HAS_FIELDS(NodeInfo)
    };

    std::vector<NodeInfo> NodeList;  // where bots can go next
    HAS_FIELDS(StrategicPoint)

    engine::Ref<StrategicPoint> GetNextPoint() const;  // a random one from NodeList, or null if it is empty
    glm::vec3 Pos() const;

private:
    void OnStart() override;
};

// The waypoints where the bots of each team start.
struct AIBotField {
    std::vector<engine::Ref<StrategicPoint>> RedMoveStartTarget, BlueMoveStartTarget;
    HAS_FIELDS(AIBotField)
};
