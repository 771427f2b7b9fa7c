// Things that stand in the map only while an event runs.
#pragma once

#include "engine/scene/component.h"

class EventObjectManager : public engine::Component {
public:
    void SetEventObjectActive(bool active);
};
