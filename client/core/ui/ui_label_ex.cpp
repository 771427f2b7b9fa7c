/*
 * Keeps a text id and turns it into text while the label runs; each activation looks the id up
 * again.
 */
#include "client/core/ui/ui_label_ex.h"

#include "client/data/tables/game_data.h"
#include "engine/scene/class_info.h"

FIELDS(UILabelEx, engine::Label, _stringID)
REGISTER_COMPONENT(UILabelEx)

void UILabelEx::SetStringID(int id) {
    _stringID = id;
    UpdateStringFromID();
}

void UILabelEx::SetText(std::string literal) {
    // Otherwise the next activation would replace the literal with the old id's text.
    _stringID = -1;
    text = std::move(literal);
}

void UILabelEx::UpdateStringFromID() {
    if (_stringID == -1 || !IsRunning() || !QivData::GameData::getStringInfoTable()) return;
    text = GetString(_stringID);
}

std::string UILabelEx::GetString(int textId) {
    // Stays the result if there is no table.
    std::string text = "not found id " + std::to_string(textId);
    if (const auto* table = QivData::GameData::getStringInfoTable()) table->GetItem(textId, text);
    return text;
}

void UILabelEx::OnActivated() {
    UpdateStringFromID();
    Label::OnActivated();
}
