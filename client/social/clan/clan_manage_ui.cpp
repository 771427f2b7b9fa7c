#include "client/social/clan/clan_manage_ui.h"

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

// ---- what to do with a member ----

void MemberManagePopup::Open(const std::string& Ukey, const std::string& Name) {
    targetUkey = Ukey;
    title->text = Name;
    cmdType = eClanCommandType::None;
    for (const auto& command : Owner().FindAllInDescendants<Toggle>()) command->on = false;
    Owner().SetActive(true);
}

// One at most is chosen; touched again, none.
void MemberManagePopup::UpdateCommand(eClanCommandType cmd) {
    const auto changed = UiEvent::Sender<Toggle>();
    if (!changed->on) {
        if (cmdType == cmd) cmdType = eClanCommandType::None;
        return;
    }
    cmdType = cmd;
    for (const auto& command : Owner().FindAllInDescendants<Toggle>())
        if (command != changed) command->Set(false);
}

void MemberManagePopup::OnClickConfirm() {
    Close();
    if (cmdType != eClanCommandType::None) Clan::Instance().OnClickMemberAppint(targetUkey, cmdType);
}

// ---- members ----

void ClanMemeberElement::SetInfo(const ClanMember* info) {
    ClanMemeberSimpleElement::SetInfo(info);
    _member.Set(info);
    if (!info) return;
    _signUpDay->text = ServiceManager::Instance().localizing.FormatDate(info->JD);
    _combatCount->text = std::to_string(info->CMC);
    const bool onlyLooks = ClanUI::MenuState() == ClanUI::MemberListView;
    _manageBtn->SetActive(!onlyLooks && info->UKey != MyInfo::Instance().UKey);
}

void ClanMemeberElement::OpenManagePopup() {
    if (const auto meant = _member.TouchedItem())
        Owner().FindInAncestors<ClanMemberListUI>()->_popup->Open(meant->UKey, meant->NN);
}

void ClanMemberListUI::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    _popup->Close();
    _input->text.clear();
    _list._pageUiRoot->onPage = {this, &ClanMemberListUI::UpdatePageView};
    UpdatePageView(0);
}

void ClanMemberListUI::UpdatePageView(int page) {
    _list.UpdatePageView<ClanMemeberElement>(page, Clan_Interwork::Instance().sMemberData);
}

void ClanMemberListUI::SearchMember() {
    if (IsBlank(_input->text)) return UpdatePageView(0);
    Clan_Interwork::Instance()._clanHub.req_clan_member_search(
        Trim(_input->text), {this, [this] { CallLater(0.5, {this, &ClanMemberListUI::SearchResult}); }});
}

void ClanMemberListUI::SearchResult() {
    if (!Owner().IsActive()) return;
    Clan::Instance().SetWaitPage(false);
    const auto& found = Clan_Interwork::Instance().sMemberInfo;
    if (found) return _list.UpdateList<ClanMemeberElement>(std::vector{*found});
    ClanUI::ShowAlert(UILabelEx::GetString(text_id::kNoSuchClanMember));
}

// ---- the window ----

void ClanManageUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    Clan::Instance().CloseEvent = {this, &ClanManageUI::Back};
    const bool onlyLooks = ClanUI::MenuState() == ClanUI::MemberListView;
    const bool leads = !onlyLooks && MyClanInfo::Instance().Grade != eClanMemberGrade::NormalMember;
    tabBtns[MemberList]->Owner().SetActive(onlyLooks || leads);
    for (const eTabBtn tab : {WaitingUser, ClanManage}) tabBtns[tab]->Owner().SetActive(leads);
    onlyLooks || leads ? OpenMemeberList() : OpenClanManage();
}

void ClanManageUI::Back() { Clan::Instance().OpenSubMenu(ClanUI::ClanInfo); }
void ClanManageUI::OnClickWaitUserList() { Clan::Instance().OnClickWaitUserList(); }

void ClanManageUI::Open(eManageSubWin window, eTabBtn tab) {
    for (const auto& other : subList) other->HideMenu();
    for (std::size_t i = 0; i < tabBtns.size(); ++i)
        if (tabBtns[i]) tabBtns[i]->SetSelect(i == static_cast<std::size_t>(tab));
    subList[window]->ShowMenu();
}
