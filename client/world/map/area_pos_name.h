// A named area of the map. The minimap shows the name of the area in which the watched player stands.
#pragma once

#include <glm/vec3.hpp>

#include "engine/core/signal.h"
#include "engine/scene/component.h"

class AreaPosName : public engine::Component {
public:
    int areaName = 0;  // the text with the area's name; 0 if the area has none
    HAS_FIELDS(AreaPosName)

    bool Contains(const glm::vec3& position) const;  // always false for areas without a name

    engine::Signal<> onEnter, onExit;  // the local player has entered or left the area

    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;

private:
    void OnDeactivated() override;

    // The local player's collider while he is inside the area, otherwise null.
    engine::Ref<engine::Collider> _inside;
};
