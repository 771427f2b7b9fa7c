// A question that the player is asked in the middle of a match, unless time answers it.
#pragma once

#include <memory>

#include "client/core/ui/popup_manager.h"

class NHUDQuestion : public engine::Object {
public:
    void Ask(const PopupText& text, engine::Handler<> yes, engine::Handler<> no);
    void Withdraw();  // unless he has answered, or reads something else by now

private:
    std::weak_ptr<void> _shown;  // held by the popup as long as it asks this
};
