// The way points of a map: where its bots may walk, and where they can go on to from there.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

#include "engine/scene/component.h"

class StrategicPoint : public engine::Component {
public:
    struct NodeInfo {
        engine::Ref<StrategicPoint> point;
        HAS_FIELDS(NodeInfo)
    };

    std::vector<NodeInfo> NodeList;
    HAS_FIELDS(StrategicPoint)

    engine::Ref<StrategicPoint> GetNextPoint() const;  // any of those; none where the way ends
    glm::vec3 Pos() const;

private:
    void OnStart() override;
};

// Where the bots of each team begin.
struct AIBotField {
    std::vector<engine::Ref<StrategicPoint>> RedMoveStartTarget, BlueMoveStartTarget;
    HAS_FIELDS(AIBotField)
};
