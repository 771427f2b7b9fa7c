// A part of the map that has a name: the minimap says it of whoever is watched there.
#pragma once

#include <glm/vec3.hpp>

#include "engine/core/signal.h"
#include "engine/scene/component.h"

class AreaPosName : public engine::Component {
public:
    int areaName = 0;  // a number of the string table; 0 has none
    HAS_FIELDS(AreaPosName)

    bool Contains(const glm::vec3& place) const;  // if it has a name

    engine::Signal<> onEnter, onExit;  // of the local player

    void OnTriggerEnter(engine::Collider& other) override;
    void OnTriggerExit(engine::Collider& other) override;

private:
    void OnDeactivated() override;

    engine::Ref<engine::Collider> _inside;  // the local player
};
