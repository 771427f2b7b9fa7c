// The first window for players without a clan, who can search for a clan or create one.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/social/clan/clan_ui.h"

class ClanChoicePopup : public ClanUISubWindow {
public:
    engine::Ref<UILabelEx> _state;  // says that the player has no clan, or has asked to join one
    HAS_FIELDS(ClanChoicePopup)

    void ShowSubMenu() override;
};
