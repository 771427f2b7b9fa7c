#include "client/social/clan/clan_waiting_popup.h"

#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/markup.h"

using namespace engine;

FIELDS(ClanWaitingPopup, ClanManageSubWindow, _list, _none)
FIELDS(ClanWaitingUserElement, void, _rank, _name, _signUpDay)
METHODS(ClanWaitingUserElement, AllowClan, ReJectClan)
REGISTER_COMPONENT(ClanWaitingPopup)
REGISTER_COMPONENT(ClanWaitingUserElement)

namespace {
constexpr int kRequestWithdrawn = 111974;  // "{0} no longer asks to join, or another leader has answered."
}

void ClanWaitingPopup::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    _list._pageUiRoot->onPage = {this, &ClanWaitingPopup::UpdatePageView};
    UpdatePageView(0);
}

void ClanWaitingPopup::UpdatePageView(int page) {
    const auto& players = Clan_Interwork::Instance().sWaitingUserData;
    _none->SetActive(players.empty());
    _list.UpdatePageView<ClanWaitingUserElement>(page, players);
}

// Shows a player who asks to join the clan in this row, or hides the row if there is none. `_player`
// remembers him for the row's buttons.
void ClanWaitingUserElement::SetInfo(const ClanMember* info) {
    Owner().SetActive(info != nullptr);
    _player.Set(info);
    if (!info) return;
    const int experience = info->P;
    const std::string &nickname = info->NN, &requestDay = info->JD;
    _rank->text = ClanMemeberSimpleElement::RankName(experience);
    _name->text = nickname;
    _signUpDay->text = ServiceManager::Instance().localizing.FormatDate(requestDay);
}

// Accepts (`isAllow`) or rejects the player who asks to join the clan. If the request was withdrawn
// meanwhile, the list of such players is fetched again.
void ClanWaitingUserElement::SendDecision(bool isAllow) {
    const auto touched = _player.TouchedItem();  // the player who was aimed at, even if the row has changed
    if (!touched) return;
    const auto onDecided = [this, isAllow, player = *touched] {
        auto& clanData = Clan_Interwork::Instance();
        clanData.removeSingUser(player.UKey);
        if (isAllow) {
            clanData.AddClanMember(player);
            ++MyClanInfo::Instance().ClanMemberCount;
        }
        Owner().FindInAncestors<ClanWaitingPopup>()->UpdatePageView(0);
    };
    const auto onWithdrawn = [this, name = touched->NN] {  // nickname
        const auto onListReceived = [this, name] { ShowRequestWithdrawn(name); };
        Clan_Interwork::Instance()._clanHub.req_wait_sign_user({this, onListReceived});
    };
    Clan_Interwork::Instance()._clanHub.req_allow_sign_user(touched->UKey, isAllow, {this, onDecided},
                                                            {this, onWithdrawn});
}

// Shows the remaining players, and tells the local player why the request is gone.
void ClanWaitingUserElement::ShowRequestWithdrawn(const std::string& name) {
    Clan::Instance().SetWaitPage(false);
    Owner().FindInAncestors<ClanWaitingPopup>()->UpdatePageView(0);
    ClanUI::ShowAlert(Format(UILabelEx::GetString(kRequestWithdrawn), EscapeMarkup(name)));
}
