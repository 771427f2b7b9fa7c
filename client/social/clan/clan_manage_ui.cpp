#include "client/social/clan/clan_manage_ui.h"

#include <algorithm>

#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/toggle.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(ClanManageSubWindow, void)
FIELDS(MemberManagePopup, void, title)
FIELDS(ClanMemeberElement, ClanMemeberSimpleElement, _signUpDay, _combatCount, _manageBtn)
FIELDS(ClanMemberListUI, ClanManageSubWindow, _list, _input, _popup)
FIELDS(ClanManageUI, ClanUISubWindow, tabBtns, subList)
METHODS(MemberManagePopup, UpdateCommand, OnClickConfirm, Close)
METHODS(ClanMemeberElement, OpenManagePopup)
METHODS(ClanMemberListUI, SearchMember)
METHODS(ClanManageUI, OpenMemeberList, OpenClanManage, OnClickWaitUserList, Back)
REGISTER_COMPONENT(MemberManagePopup)
REGISTER_COMPONENT(ClanMemeberElement)
REGISTER_COMPONENT(ClanMemberListUI)
REGISTER_COMPONENT(ClanManageUI)

namespace {

constexpr double kSearchResultDelay = 0.5;  // seconds until the result of a search is shown

// Whether the player has opened the window only to look at the members. The window then offers nothing to
// manage.
bool IsOnlyViewing() { return ClanUI::MenuState() == ClanUI::MemberListView; }

}  // namespace

// ---- the popup with commands for a member ----

void MemberManagePopup::Open(const std::string& Ukey, const std::string& Name) {
    targetUkey = Ukey;
    title->text = Name;
    cmdType = eClanCommandType::None;
    for (const auto& toggle : Owner().FindAllInDescendants<Toggle>()) toggle->isOn = false;
    Owner().SetActive(true);
}

// Called by a toggle that was switched on or off. A toggle that was switched on selects its command, and the
// other toggles are switched off. If the selected toggle was switched off, no command is selected.
void MemberManagePopup::UpdateCommand(eClanCommandType cmd) {
    const auto changedToggle = UiEvent::Sender<Toggle>();
    if (!changedToggle->isOn) {
        if (cmdType == cmd) cmdType = eClanCommandType::None;
        return;
    }
    cmdType = cmd;
    for (const auto& toggle : Owner().FindAllInDescendants<Toggle>())
        if (toggle != changedToggle) toggle->Set(false);
}

void MemberManagePopup::OnClickConfirm() {
    Close();
    if (cmdType != eClanCommandType::None) Clan::Instance().OnClickMemberAppint(targetUkey, cmdType);
}

// ---- members ----

// Shows a member in this row. The button for managing is missing in the player's own row.
void ClanMemeberElement::SetInfo(const ClanMember* info) {
    ClanMemeberSimpleElement::SetInfo(info);
    _member.Set(info);
    if (!info) return;
    _signUpDay->text = ServiceManager::Instance().localizing.FormatDate(info->JoinDay());
    _combatCount->text = std::to_string(info->MatchCount());
    const bool isLocalPlayer = info->PlayerKey() == MyInfo::Instance().UKey;
    _manageBtn->SetActive(!IsOnlyViewing() && !isLocalPlayer);
}

void ClanMemeberElement::OpenManagePopup() {
    const auto touched = _member.TouchedItem();
    if (!touched) return;
    Owner().FindInAncestors<ClanMemberListUI>()->_popup->Open(touched->PlayerKey(), touched->Nickname());
}

void ClanMemberListUI::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    _popup->Close();
    _input->text.clear();
    _list._pageUiRoot->onPage = {this, &ClanMemberListUI::UpdatePageView};
    UpdatePageView(0);
}

void ClanMemberListUI::UpdatePageView(int page) {
    _list.UpdatePageView<ClanMemeberElement>(page, ClanData().sMemberData);
}

// Searches a member by name. An empty input shows all members again.
void ClanMemberListUI::SearchMember() {
    if (IsBlank(_input->text)) return UpdatePageView(0);
    const auto onAnswer = [this] { CallLater(kSearchResultDelay, {this, &ClanMemberListUI::SearchResult}); };
    ClanData()._clanHub.req_clan_member_search(Trim(_input->text), {this, onAnswer});
}

// Shows the member that was found, or a message that no member was found.
void ClanMemberListUI::SearchResult() {
    if (!Owner().IsActive()) return;
    Clan::Instance().SetWaitPage(false);
    const auto& foundMember = ClanData().sMemberInfo;
    if (foundMember)
        _list.UpdateList<ClanMemeberElement>(std::vector{*foundMember});
    else
        ClanUI::ShowAlert(UILabelEx::GetString(text_id::kNoSuchClanMember));
}

// ---- the window ----

void ClanManageUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    Clan::Instance().CloseEvent = {this, &ClanManageUI::Back};  // runs when the player goes back
    ShowPermittedTabs();
}

// Shows the tabs that the player may use, and opens the first of them.
void ClanManageUI::ShowPermittedTabs() {
    if (IsOnlyViewing()) {
        ShowTabs({MemberList});
        OpenMemeberList();
    } else if (MyClanInfo::Instance().IsLeaderOrDeputy()) {
        ShowTabs({MemberList, Applicants, ClanManage});
        OpenMemeberList();
    } else {
        ShowTabs({});  // normal members can only leave the clan here
        OpenLeaveTab();
    }
}

// Shows the buttons of these tabs, and hides the others.
void ClanManageUI::ShowTabs(const std::vector<eTabBtn>& visibleTabs) {
    for (const eTabBtn tab : {MemberList, Applicants, ClanManage})
        tabBtns[tab]->Owner().SetActive(std::ranges::count(visibleTabs, tab) > 0);
}

void ClanManageUI::Back() { Clan::Instance().OpenSubMenu(ClanUI::ClanInfo); }
void ClanManageUI::OnClickWaitUserList() { Clan::Instance().OnClickWaitUserList(); }

void ClanManageUI::Open(eManageSubWin window, eTabBtn tab) {
    for (const auto& subWindow : subList) subWindow->HideMenu();
    for (std::size_t i = 0; i < tabBtns.size(); ++i)
        if (tabBtns[i]) tabBtns[i]->SetSelect(i == static_cast<std::size_t>(tab));
    subList[window]->ShowMenu();
}
