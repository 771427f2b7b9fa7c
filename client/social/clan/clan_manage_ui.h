// Where a clan is led: its members and what can be done with them, who asks to join, and the way out. Who
// only looks at the members gets the list alone; who leads nothing, only the way out.
#pragma once

#include "client/social/clan/clan_info_ui.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"

class ClanManageSubWindow : public engine::Component {
public:
    HAS_FIELDS(ClanManageSubWindow)

    virtual void ShowMenu() { Owner().SetActive(true); }
    virtual void HideMenu() { Owner().SetActive(false); }
};

// Asks what to do with a member.
class MemberManagePopup : public engine::Component {
public:
    engine::Ref<engine::Label> title;
    HAS_FIELDS(MemberManagePopup)

    void Open(const std::string& Ukey, const std::string& Name);
    void UpdateCommand(eClanCommandType cmd);  // a toggle has changed
    void OnClickConfirm();
    void Close() { Owner().SetActive(false); }

private:
    eClanCommandType cmdType = eClanCommandType::None;
    std::string targetUkey;
};

class ClanMemeberElement : public ClanMemeberSimpleElement {
public:
    engine::Ref<engine::Label> _signUpDay, _combatCount;
    engine::Ref<engine::SceneObject> _manageBtn;
    HAS_FIELDS(ClanMemeberElement)

    void SetInfo(const ClanMember* info) override;
    void OpenManagePopup();

private:
    engine::RowItem<ClanMember, &ClanMember::UKey> _member;
};

class ClanMemberListUI : public ClanManageSubWindow {
public:
    ClanPages _list;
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
    enum eTabBtn : int { ClanSetting, MemberList, Prize, WaitingUser, Save, ClanManage };
    enum eManageSubWin : int { ClanList, ClanExit, ClanWaiting };

    std::vector<engine::Ref<UIButtonContainer>> tabBtns;    // by eTabBtn; some are none
    std::vector<engine::Ref<ClanManageSubWindow>> subList;  // by eManageSubWin
    HAS_FIELDS(ClanManageUI)

    void ShowSubMenu() override;
    void OpenMemeberList() { Open(ClanList, MemberList); }
    void OpenClanManage() { Open(ClanExit, ClanManage); }
    void PopupWaitingUserList() { Open(ClanWaiting, WaitingUser); }
    void OnClickWaitUserList();
    void Back();

private:
    void Open(eManageSubWin window, eTabBtn tab);
};
