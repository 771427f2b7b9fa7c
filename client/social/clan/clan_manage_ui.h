// The window for managing the clan. Its tabs show the members, the players who ask to join, and how to leave.
// Normal members only see how to leave. The same window also shows the list of members alone
// (ClanUI::MemberListView).
#pragma once

#include "client/social/clan/clan_info_ui.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"

// Base class of the window's tabs.
class ClanManageSubWindow : public engine::Component {
public:
    HAS_FIELDS(ClanManageSubWindow)

    virtual void ShowMenu() { Owner().SetActive(true); }
    virtual void HideMenu() { Owner().SetActive(false); }
};

// Lets a leader choose what to do with a member: change the grade, or expel the member.
class MemberManagePopup : public engine::Component {
public:
    engine::Ref<engine::Label> title;
    HAS_FIELDS(MemberManagePopup)

    void Open(const std::string& Ukey, const std::string& Name);
    void UpdateCommand(eClanCommandType cmd);  // called by the toggle of each command
    void OnClickConfirm();
    void Close() { Owner().SetActive(false); }

private:
    eClanCommandType cmdType = eClanCommandType::None;
    std::string targetUkey;
};

// A row of the member list, with the button that opens the MemberManagePopup for that member.
class ClanMemeberElement : public ClanMemeberSimpleElement {
public:
    engine::Ref<engine::Label> _signUpDay, _combatCount;
    engine::Ref<engine::SceneObject> _manageBtn;
    HAS_FIELDS(ClanMemeberElement)

    void SetInfo(const ClanMember* info) override;
    void OpenManagePopup();

private:
    engine::RowItem<ClanMember, &ClanMember::PlayerKey> _member;
};

// The tab with the members.
class ClanMemberListUI : public ClanManageSubWindow {
public:
    PagedList _list;
    engine::Ref<engine::TextInput> _input;
    engine::Ref<MemberManagePopup> _popup;
    HAS_FIELDS(ClanMemberListUI)

    void ShowMenu() override;
    void SearchMember();

private:
    void UpdatePageView(int page);
    void SearchResult();
};

class ClanManageUI : public ClanUISubWindow {
public:
    enum eTabBtn : int { ClanSetting, MemberList, Prize, Applicants, Save, ClanManage };
    enum eManageSubWin : int { ClanList, ClanExit, ClanWaiting };

    std::vector<engine::Ref<UIButtonContainer>> tabBtns;    // by eTabBtn; null for tabs without a button
    std::vector<engine::Ref<ClanManageSubWindow>> subList;  // by eManageSubWin
    HAS_FIELDS(ClanManageUI)

    void ShowSubMenu() override;
    void OpenMemeberList() { Open(ClanList, MemberList); }
    void OpenClanManage() { OpenLeaveTab(); }
    void PopupWaitingUserList() { Open(ClanWaiting, Applicants); }
    void OnClickWaitUserList();
    void Back();

private:
    void ShowPermittedTabs();
    void ShowTabs(const std::vector<eTabBtn>& visibleTabs);
    void OpenLeaveTab() { Open(ClanExit, ClanManage); }
    void Open(eManageSubWin window, eTabBtn tab);  // opens a tab, and closes the others
};
