#include "client/player/input/match_key_list.h"

#include <string>
#include <vector>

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
    std::vector<std::pair<int, std::string>> lines;
    for (const MatchKey& row : MatchKeys()) {
        if (row.text == 0) continue;
        if (lines.empty() || lines.back().first != row.text)
            lines.emplace_back(row.text, NameOfKey(row.key));
        else
            lines.back().second += " " + NameOfKey(row.key);
    }
    for (const auto& [text, names] : lines) {
        const auto copy = Copy(line.Get(), &Owner());
        copy->SetActive(true);
        copy->Find("keys")->Get<Label>()->text = names;
        copy->Find("does")->Get<UILabelEx>()->SetStringID(text);
    }
}

void MatchKeyList::OnFrame() {
    if (const auto list = Owner().Get<Widget>()) list->alpha = Controls::Now().byFinger ? 0 : 1;
}
