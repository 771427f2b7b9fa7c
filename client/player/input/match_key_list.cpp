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

// Creates a line for each action. Neighbouring rows of KeyBindings() with the same description share a line.
void MatchKeyList::OnCreated() {
    int previousDescriptionID = 0;
    for (const KeyBinding& binding : KeyBindings()) {
        const int descriptionID = binding.descriptionID;
        if (descriptionID == 0) continue;  // keys without a description aren't listed
        if (descriptionID != previousDescriptionID) AddLine(descriptionID);
        lines_.back().keys.push_back(binding.key);
        previousDescriptionID = descriptionID;
    }
}

// Adds a line that says what its keys do. OnActivated() writes their names.
void MatchKeyList::AddLine(int descriptionID) {
    const auto& lineTemplate = line;
    const auto newLine = Copy(lineTemplate.Get(), &Owner());
    newLine->SetActive(true);
    newLine->FindDescendant("does")->Get<UILabelEx>()->SetStringID(descriptionID);
    lines_.push_back({.label = newLine->FindDescendant("keys")->Get<Label>(), .keys = {}});
}

// Writes the names of the keys each time that the list is shown, because the player may have changed the
// language.
void MatchKeyList::OnActivated() {
    for (const auto& [label, keys] : lines_) {
        label->text.clear();
        for (const int key : keys) label->text += (label->text.empty() ? "" : " ") + KeyName(key);
    }
}

// Players who use touch don't see the list.
void MatchKeyList::OnFrame() {
    if (const auto list = Owner().Get<Widget>()) list->alpha = Controls::Instance().usesTouch ? 0 : 1;
}
