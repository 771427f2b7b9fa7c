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
    const auto& players = ClanData().sWaitingUserData;
    _none->SetActive(players.empty());
    _list.UpdatePageView<ClanWaitingUserElement>(page, players);
}

// Shows a player who asks to join the clan in this row. Null hides the row. `_player` remembers the player
// for the row's buttons.
void ClanWaitingUserElement::SetInfo(const ClanMember* info) {
    Owner().SetActive(info != nullptr);
    _player.Set(info);
    if (!info) return;
    _rank->text = ClanMemeberSimpleElement::RankName(info->Experience());
    _name->text = info->Nickname();
    _signUpDay->text = ServiceManager::Instance().localizing.FormatDate(info->JoinDay());
}

// Accepts or rejects the player who asks to join the clan. The player may have withdrawn the request
// meanwhile.
void ClanWaitingUserElement::SendDecision(bool accept) {
    const auto clickedPlayer = _player.TouchedItem();  // even if the row shows another player now
    if (!clickedPlayer) return;
    const std::string &userKey = clickedPlayer->PlayerKey(), &nickname = clickedPlayer->Nickname();
    const auto onDecided = [this, accept, player = *clickedPlayer] { RemoveApplicant(player, accept); };
    const auto onWithdrawn = [this, nickname] { ReloadApplicants(nickname); };
    ClanData()._clanHub.req_allow_sign_user(userKey, accept, {this, onDecided}, {this, onWithdrawn});
}

// The server has stored the decision: removes the player from the list, and adds him to the clan's members if
// he was accepted.
void ClanWaitingUserElement::RemoveApplicant(const ClanMember& player, bool isAccepted) {
    Clan_Interwork& clanData = ClanData();
    clanData.removeSingUser(player.PlayerKey());
    if (isAccepted) {
        clanData.AddClanMember(player);
        ++MyClanInfo::Instance().ClanMemberCount;
    }
    ShowFirstPage();
}

// Fetches the list of applicants again, because one of them has withdrawn the request, and others may have
// done so, too.
void ClanWaitingUserElement::ReloadApplicants(const std::string& withdrawnName) {
    const auto onListReceived = [this, withdrawnName] { ShowRequestWithdrawn(withdrawnName); };
    ClanData()._clanHub.req_wait_sign_user({this, onListReceived});
}

// Shows the remaining players, and tells the local player why the request is gone.
void ClanWaitingUserElement::ShowRequestWithdrawn(const std::string& name) {
    Clan::Instance().SetWaitPage(false);
    ShowFirstPage();
    ClanUI::ShowAlert(Format(UILabelEx::GetString(kRequestWithdrawn), EscapeMarkup(name)));
}

void ClanWaitingUserElement::ShowFirstPage() {
    constexpr int kFirstPage = 0;
    Owner().FindInAncestors<ClanWaitingPopup>()->UpdatePageView(kFirstPage);
}
