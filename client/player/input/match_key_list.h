// The list in the settings that tells players with a keyboard what the keys do in a match.
#pragma once

#include <vector>

#include "engine/scene/component.h"
#include "engine/ui/label.h"

class MatchKeyList : public engine::Component {
public:
    engine::Ref<engine::SceneObject> line;  // the template that is copied for each line
    HAS_FIELDS(MatchKeyList)

private:
    struct Line {
        engine::Ref<engine::Label> label;
        std::vector<int> keys;
    };

    void AddLine(int descriptionID);
    void OnCreated() override;
    void OnActivated() override;
    void OnFrame() override;

    std::vector<Line> lines_;
};
