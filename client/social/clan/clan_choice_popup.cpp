#include "client/social/clan/clan_choice_popup.h"

#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

FIELDS(ClanChoicePopup, ClanUISubWindow, _state)
REGISTER_COMPONENT(ClanChoicePopup)

void ClanChoicePopup::ShowSubMenu() {
    constexpr int kNoClan = 1761, kWaits = 111973;
    ClanUISubWindow::ShowSubMenu();
    const bool waits = MyClanInfo::Instance().State == eClanJoinStatus::eJoinWating;
    _state->markup = false;
    _state->SetText(
        waits ? engine::Format(UILabelEx::GetString(kWaits), Clan_Interwork::Instance().sSignClanInfo.CN)
              : UILabelEx::GetString(kNoClan));
}
