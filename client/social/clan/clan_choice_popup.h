// Where a player without a clan begins: to find one, or to found one.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/social/clan/clan_ui.h"

class ClanChoicePopup : public ClanUISubWindow {
public:
    engine::Ref<UILabelEx> _state;  // whether he belongs to one, or waits for an answer
    HAS_FIELDS(ClanChoicePopup)

    void ShowSubMenu() override;
};
