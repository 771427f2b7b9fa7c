// A label that shows a text of the string table in the player's language.
#pragma once

#include "engine/ui/label.h"

class UILabelEx : public engine::Label {
public:
    int _stringID = -1;  // text id in the string table; -1: the label shows a literal text
    HAS_FIELDS(UILabelEx)

    int stringID() const { return _stringID; }
    void SetStringID(int id);  // a hidden label is updated when it is shown
    void SetText(std::string literal);

    void UpdateStringFromID();                 // shows the text in the current language
    static std::string GetString(int textId);  // a text of the string table, or "not found id 5"

protected:
    void OnActivated() override;
};
