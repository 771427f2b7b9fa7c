// The keys of a match and what they do, for players who have some.
#pragma once

#include "engine/scene/component.h"

class MatchKeyList : public engine::Component {
public:
    engine::Ref<engine::SceneObject> line;  // copied for each
    HAS_FIELDS(MatchKeyList)

private:
    void OnCreated() override;
    void OnFrame() override;
};
