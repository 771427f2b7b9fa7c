#include "client/social/clan/clan_choice_popup.h"

#include "client/data/text_ids.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

FIELDS(ClanChoicePopup, ClanUISubWindow, _state)
REGISTER_COMPONENT(ClanChoicePopup)

namespace {
constexpr int kWaitingForClan = 111973;  // "You have asked to join {0}. Its leaders will answer."
}

// Tells the player that he has no clan, or that a clan hasn't answered his request yet.
void ClanChoicePopup::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    const bool hasAskedToJoin = MyClanInfo::Instance().HasAskedToJoin();
    const std::string& requestedClan = ClanData().sSignClanInfo.Name();
    _state->markup = false;
    _state->SetText(hasAskedToJoin ? engine::Format(UILabelEx::GetString(kWaitingForClan), requestedClan)
                                   : UILabelEx::GetString(text_id::kNotInClan));
}
