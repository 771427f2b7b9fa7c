// The clan page. It shows one of its windows at a time: which one follows from the player's clan, and from
// what he does. What the windows want of the clan server goes through here.
//
// Answers come too fast to be followed: the page shows what comes of one half a second later.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/social/clan/clan_types.h"

class ClanUISubWindow : public engine::Component {
public:
    HAS_FIELDS(ClanUISubWindow)

    virtual void ShowSubMenu() { Owner().SetActive(true); }
    virtual void HideSubMenu() { Owner().SetActive(false); }
};

class ClanUI : public UiContents {
public:
    enum eClanSubMenu : int { Choice, Create, FindClan, ClanInfo, ClanManage, MemberListView };

    static eClanSubMenu& MenuState();  // the window opened last

    static void ShowAlert(const std::string& text, engine::Handler<> done = {});
    static void AskConfirmation(int question, const std::string& name,
                                engine::Handler<> yes);  // a text's number

    engine::Ref<engine::SceneObject> _waitingPage;       // lies over the windows
    std::vector<engine::Ref<ClanUISubWindow>> _subMenu;  // by eClanSubMenu
    HAS_FIELDS(ClanUI)

    bool Show() override;
    void Hide() override;

    void OnClose();  // the way back from the open window, or out of the page
    void OnClickClanCreate();
    void OnClickClanSearch();

private:
    void OnFrame() override;
    void Close();
    engine::Coroutine PollForChanges();

    // ---- windows ----

    void OpenSubMenu(eClanSubMenu menu);
    void HideSubMenu();
    void SetWaitingPage(bool flag);
    void CallDelayed(engine::Handler<> next);
    engine::Coroutine WaitAndCall(engine::Handler<> next);

    // ---- what the windows want, and what comes of it ----

    void RequestClanState();
    void OnReceiveClanState();
    void ShowClanState();
    void OnReceiveReCommanClan();
    void OnClickSearchClan(eClanSearchType type, const std::string& value);
    void OnClickSignClan(const std::string& cu);
    void OnClickCancelSignClan();
    void OnReceiveCreateClan();
    void OnReceiveBreakUpClan();
    void OnReceiveLeaveClan();
    void OnClickMemberAppint(const std::string& uKey, eClanCommandType cmd);
    void OnReceiveMemeberState();
    void ReloadClan();  // something has changed, by the player or by others
    void OnClickWaitUserList();
    void OnErrorMessage(int code);

    bool _hasRequestedMembers = false;  // and nothing was shown since
    PopupManager::Token _backKeyToken;  // so that the lobby leaves the key alone
};
