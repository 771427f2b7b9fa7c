// The friends' page with its tabs. It also shows how far the friends' server is with what was asked.
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/social/buddy/buddy_list_ui.h"

class BuddyMenuUi : public UiContents {
public:
    enum class eState : int {
        none,
        init,       // connects, then fetches the lists
        connected,  // logs in
        setupUi,    // the lists are there
        request,
        requestDone,
        errorHub,  // there is no connection
        errorRS    // the server refuses
    };
    enum class eBuddySubMenu : int { BuddyList, ReCmdList, WaitingList, Search };

    // By eBuddySubMenu.
    std::vector<engine::Ref<engine::SceneObject>> _subMenus;
    std::vector<engine::Ref<UIButtonContainer>> _buddyTabBtns;

    engine::Ref<engine::SceneObject> _newRequest_TapUi;  // somebody waits for an answer
    engine::Ref<engine::SceneObject> _enable, _disable;  // the pages, or that there is no connection
    engine::Ref<engine::SceneObject> _waiting;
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
    void ShowNewRequest();

    engine::CoroutineHandle _waittingDone;
};

// Players whom the server recommends.
class InviteListSub : public engine::Component {
public:
    HAS_FIELDS(InviteListSub)

    void OnClick_InviteAllRecommend();
    void OnClick_RefreshList();

private:
    void OnActivated() override;
    void OnRequestRefreshList(const std::vector<QivBuddyInfo>& list);
};

// Finds a player by his name.
class SearchBuddySub : public engine::Component {
public:
    engine::Ref<engine::TextInput> _inputUi;
    engine::Ref<BuddyListUiElement> _searchResult;
    engine::Ref<engine::SceneObject> _addBtn;  // for who isn't a friend yet
    HAS_FIELDS(SearchBuddySub)

    void OnClick_Search();
    void OnClick_SearchBuddyToMyBuddy();

private:
    void OnCreated() override;
    void OnActivated() override;
    void OnSearchResult(const QivBuddyInfo* info);
};
