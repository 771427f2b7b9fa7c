// A label that shows a text of the string table in the player's language.
#pragma once

#include "engine/ui/label.h"

class UILabelEx : public engine::Label {
public:
    int _stringID = -1;  // none: it shows what it was given
    HAS_FIELDS(UILabelEx)

    int stringID() const { return _stringID; }
    void SetStringID(int id);  // a hidden label changes once it is shown
    void SetText(std::string literal);

    void UpdateStringFromID();
    static std::string GetString(int _id);

protected:
    void OnActivated() override;
};
