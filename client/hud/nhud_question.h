// Asks the player a question in a popup during a match. The question can be withdrawn when it has become
// pointless.
#pragma once

#include <memory>

#include "client/core/ui/popup_manager.h"

class NHUDQuestion : public engine::Object {
public:
    void Ask(const PopupText& text, engine::Handler<> yes, engine::Handler<> no);
    void Withdraw();  // closes the popup if it still shows this question

private:
    std::weak_ptr<void> _popup;  // expires when the popup closes or shows something else
};
