// The friends page with its tabs. It also shows the state of the connection to the friends server.
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/social/buddy/buddy_list_ui.h"

class BuddyMenuUi : public UiContents {
public:
    enum class eState : int {
        none,
        init,         // connecting to the friends server or, after the login, fetching the lists of players
        connected,    // logging in
        setupUi,      // the lists have arrived
        request,      // waiting for the answer to a request
        requestDone,  // the answer has arrived
        errorHub,     // not connected
        errorRS       // the server has refused the login
    };
    enum class eBuddySubMenu : int { BuddyList, ReCmdList, WaitingList, Search };

    // The tabs' contents and buttons, each in the order of eBuddySubMenu.
    std::vector<engine::Ref<engine::SceneObject>> _subMenus;
    std::vector<engine::Ref<UIButtonContainer>> _buddyTabBtns;

    engine::Ref<engine::SceneObject> _newRequest_TapUi;  // marks the tab with unanswered friend requests
    engine::Ref<engine::SceneObject> _enable;            // the tabs
    engine::Ref<engine::SceneObject> _disable;  // shown in place of the tabs while there is no connection
    engine::Ref<engine::SceneObject> _waiting;  // covers the tabs while the server is working
    HAS_FIELDS(BuddyMenuUi)

    static void SetState(eState state);

    bool Show() override;
    void ShowSubMenu(eBuddySubMenu index);
    void OnClickReconnect();
    void OnClickUiBtn_Hide();

private:
    struct State;

    void OnCreated() override;
    void UpdateState();
    void WaittingDone();
    void ShowTabs(bool isWaiting);
    void ShowNoConnection();
    void ShowNewRequest();

    engine::CoroutineHandle _waittingDone;  // hides the waiting sign a moment after an answer
};

// The tab with players that the server suggests as friends.
class InviteListSub : public engine::Component {
public:
    HAS_FIELDS(InviteListSub)

    void OnClick_InviteAllRecommend();
    void OnClick_RefreshList();

private:
    void OnActivated() override;
    void OnRequestRefreshList(const std::vector<QivBuddyInfo>& list);
};

// The tab that finds a player by name.
class SearchBuddySub : public engine::Component {
public:
    engine::Ref<engine::TextInput> _inputUi;
    engine::Ref<BuddyListUiElement> _searchResult;
    engine::Ref<engine::SceneObject> _addBtn;  // hidden if the player is a friend already
    HAS_FIELDS(SearchBuddySub)

    void OnClick_Search();
    void OnClick_SearchBuddyToMyBuddy();

private:
    void OnCreated() override;
    void OnActivated() override;
    void OnSearchResult(const QivBuddyInfo* info);
};
