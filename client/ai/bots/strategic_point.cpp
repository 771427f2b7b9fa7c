/*
 * Links waypoints into a graph that is walked one random step at a time; no step remembers the
 * previous point, so a walk may turn back.
 */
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

void StrategicPoint::OnStart() { Owner().SetActive(false); }

Ref<StrategicPoint> StrategicPoint::GetNextPoint() const {
    if (NodeList.empty()) return {};
    // The upper bound is excluded: three entries give an index from 0 to 2. An empty list has no
    // valid index, hence the earlier return.
    const int index = Random::Instance().NextInt(0, static_cast<int>(NodeList.size()));
    return NodeList[static_cast<std::size_t>(index)].point;
}

glm::vec3 StrategicPoint::Pos() const { return Owner().WorldPose().position; }
