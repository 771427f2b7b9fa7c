// The clan page. It shows one of its windows at a time, depending on whether the player has a clan and on
// what the player opens. The windows send their requests through the page.
//
// The page shows the result of a request half a second late, because otherwise the windows would change too
// fast to be followed.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/social/clan/clan_types.h"

struct Clan;

// Base class of the page's windows.
class ClanUISubWindow : public engine::Component {
public:
    HAS_FIELDS(ClanUISubWindow)

    virtual void ShowSubMenu() { Owner().SetActive(true); }
    virtual void HideSubMenu() { Owner().SetActive(false); }
};

class ClanUI : public UiContents {
public:
    enum eClanSubMenu : int { Choice, Create, FindClan, ClanInfo, ClanManage, MemberListView };

    static eClanSubMenu& MenuState();  // the window that was opened last

    static void ShowAlert(const std::string& text, engine::Handler<> onClosed = {});
    // Asks a question about a clan. The text `questionId` contains a placeholder for the clan's name.
    static void AskConfirmation(int questionId, const std::string& clanName, engine::Handler<> onConfirmed);

    engine::Ref<engine::SceneObject> _waitingPage;       // covers the windows while the server is working
    std::vector<engine::Ref<ClanUISubWindow>> _subMenu;  // by eClanSubMenu
    HAS_FIELDS(ClanUI)

    bool Show() override;
    void Hide() override;

    void OnClose();  // goes back from the open window, or closes the page
    void OnClickClanCreate();
    void OnClickClanSearch();

private:
    void OnFrame() override;
    void ConnectWindows();
    void ConnectServerAnswers(Clan& callbacks);
    void ConnectClicks(Clan& callbacks);
    void Close();
    engine::Coroutine PollForChanges();

    // ---- windows ----

    void OpenSubMenu(eClanSubMenu menu);
    void HideSubMenu();
    void SetWaitingPage(bool flag);
    void CallDelayed(engine::Handler<> callback);
    engine::Coroutine WaitAndCall(engine::Handler<> callback);

    // ---- requests of the windows, and their results ----

    void RequestClanState();
    void OnReceiveClanState();
    static void ShowNeededRank();
    void RequestMembersOrShowClan();
    void RequestMembers();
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
    void ReloadClan();
    void OnClanReloaded();
    void OnClickWaitUserList();
    void ShowApplicants();
    void OnErrorMessage(int code);

    bool _hasRequestedMembers = false;  // the members were requested since the clan was last shown
    // While the page holds this token, the back key closes the open window instead of the whole page.
    PopupManager::Token _backKeyToken;
};
