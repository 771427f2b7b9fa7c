#include "client/player/input/match_key_list.h"

#include <string>

#include "client/core/ui/ui_label_ex.h"
#include "client/player/input/match_keys.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(MatchKeyList, void, line)
REGISTER_COMPONENT(MatchKeyList)

// Keys in a row that do the same share a line.
void MatchKeyList::OnCreated() {
    int last = 0;
    for (const MatchKey& row : MatchKeys()) {
        if (row.text == 0) continue;
        if (row.text != last) {
            const auto copy = Copy(line.Get(), &Owner());
            copy->SetActive(true);
            copy->Find("does")->Get<UILabelEx>()->SetStringID(row.text);
            lines_.push_back({copy->Find("keys")->Get<Label>(), {}});
        }
        lines_.back().keys.push_back(row.key);
        last = row.text;
    }
}

// The player may have chosen another language since.
void MatchKeyList::OnActivated() {
    for (const auto& [names, keys] : lines_) {
        names->text.clear();
        for (const int key : keys) names->text += (names->text.empty() ? "" : " ") + KeyName(key);
    }
}

void MatchKeyList::OnFrame() {
    if (const auto list = Owner().Get<Widget>()) list->alpha = Controls::Instance().usesTouch ? 0 : 1;
}
