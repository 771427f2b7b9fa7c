// The keys of a match and what they do, for players who have some.
#pragma once

#include <vector>

#include "engine/scene/component.h"
#include "engine/ui/label.h"

class MatchKeyList : public engine::Component {
public:
    engine::Ref<engine::SceneObject> line;  // copied for each
    HAS_FIELDS(MatchKeyList)

private:
    struct Line {
        engine::Ref<engine::Label> names;
        std::vector<int> keys;
    };

    void OnCreated() override;
    void OnActivated() override;
    void OnFrame() override;

    std::vector<Line> lines_;
};
