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

void ClanWaitingPopup::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    _list._pageUiRoot->onPage = {this, &ClanWaitingPopup::UpdatePageView};
    UpdatePageView(0);
}

void ClanWaitingPopup::UpdatePageView(int page) {
    const auto& users = Clan_Interwork::Instance().sWaitingUserData;
    _none->SetActive(users.empty());
    _list.UpdatePageView<ClanWaitingUserElement>(page, users);
}

void ClanWaitingUserElement::SetInfo(const ClanMember* info) {
    Owner().SetActive(info != nullptr);
    _user.Set(info);
    if (!info) return;
    _rank->text = ClanMemeberSimpleElement::RankName(info->P);
    _name->text = info->NN;
    _signUpDay->text = ServiceManager::Instance().localizing.FormatDate(info->JD);
}

void ClanWaitingUserElement::SendDecision(bool isAllow) {
    const auto meant = _user.TouchedItem();
    if (!meant) return;
    const auto answered = [this, isAllow, user = *meant] {
        auto& store = Clan_Interwork::Instance();
        store.removeSingUser(user.UKey);
        if (isAllow) {
            store.AddClanMember(user);
            ++MyClanInfo::Instance().ClanMemberCount;
        }
        Owner().FindInAncestors<ClanWaitingPopup>()->UpdatePageView(0);
    };
    const auto gone = [this, name = meant->NN] {
        Clan_Interwork::Instance()._clanHub.req_wait_sign_user(
            {this, [this, name] { ShowRequestWithdrawn(name); }});
    };
    Clan_Interwork::Instance()._clanHub.req_allow_sign_user(meant->UKey, isAllow, {this, answered},
                                                            {this, gone});
}

// The others are still there to be answered.
void ClanWaitingUserElement::ShowRequestWithdrawn(const std::string& name) {
    constexpr int kAsksNoMore = 111974;
    Clan::Instance().SetWaitPage(false);
    Owner().FindInAncestors<ClanWaitingPopup>()->UpdatePageView(0);
    ClanUI::ShowAlert(Format(UILabelEx::GetString(kAsksNoMore), EscapeMarkup(name)));
}
