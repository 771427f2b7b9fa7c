#include "client/ai/bots/strategic_point.h"

#include "engine/core/random.h"
#include "engine/core/ref_field.h"
#include "engine/scene/class_info.h"

using namespace engine;

using NodeInfo = StrategicPoint::NodeInfo;
FIELDS(NodeInfo, void, point)
FIELDS(StrategicPoint, void, NodeList)
FIELDS(AIBotField, void, RedMoveStartTarget, BlueMoveStartTarget)
REGISTER_COMPONENT(StrategicPoint)

// It is a place only.
void StrategicPoint::OnStart() { Owner().SetActive(false); }

Ref<StrategicPoint> StrategicPoint::GetNextPoint() const {
    if (NodeList.empty()) return {};
    return NodeList[static_cast<std::size_t>(
                        Random::Instance().NextInt(0, static_cast<int>(NodeList.size())))]
        .point;
}

glm::vec3 StrategicPoint::Pos() const { return Owner().Global().position; }
