// A question that the player is asked in the middle of a match, unless time answers it.
#pragma once

#include "client/core/ui/popup_manager.h"

class NHUDQuestion : public engine::Object {
public:
    void Ask(const PopupText& text, engine::Handler<> yes, engine::Handler<> no);
    void Withdraw();  // if he has been asked

private:
    bool _isAsked = false;
};
