#include "client/social/buddy/buddy_menu_ui.h"

#include "client/lobby/lobby_scene.h"
#include "client/social/buddy/buddy_hub.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/scroll_view.h"

using namespace engine;

FIELDS(BuddyMenuUi, UiContents, _subMenus, _buddyTabBtns, _newRequest_TapUi, _enable, _disable, _waiting)
METHODS(BuddyMenuUi, ShowSubMenu, OnClickReconnect, OnClickUiBtn_Hide)
REGISTER_COMPONENT(BuddyMenuUi)
FIELDS(InviteListSub, void)
METHODS(InviteListSub, OnClick_InviteAllRecommend, OnClick_RefreshList)
REGISTER_COMPONENT(InviteListSub)
FIELDS(SearchBuddySub, void, _inputUi, _searchResult, _addBtn)
METHODS(SearchBuddySub, OnClick_Search, OnClick_SearchBuddyToMyBuddy)
REGISTER_COMPONENT(SearchBuddySub)

struct BuddyMenuUi::State {
    Ref<BuddyMenuUi> instance;
    eState sState = eState::none;

    static State& Instance() { return GlobalObjects::Get<State>(); }
};

namespace {

constexpr int kPlayerNameHint = 100419;  // "Player name"
constexpr float kWaitingSeconds = 1;     // seconds that the waiting sign stays after an answer

}  // namespace

// ---- the page ----

void BuddyMenuUi::OnCreated() {
    State::Instance().instance = this;
    Buddy_Interwork::GetList(eBuddyState::Request).changed.Add({this, &BuddyMenuUi::ShowNewRequest});
    ShowNewRequest();
}

bool BuddyMenuUi::Show() {
    if (!UiContents::Show()) return false;
    // The lobby's friends button stays marked until the player has answered all friend requests. Opening this
    // page isn't enough.
    BuddyHub::UpdateRequestIndicator();
    Buddy_Interwork::ConnectBuddy();  // in case the connection was lost
    ShowSubMenu(eBuddySubMenu::BuddyList);
    UpdateState();
    return true;
}

void BuddyMenuUi::ShowSubMenu(eBuddySubMenu index) {
    const auto selected = static_cast<std::size_t>(index);
    for (std::size_t i = 0; i < _subMenus.size(); ++i) _subMenus[i]->SetActive(i == selected);
    for (std::size_t i = 0; i < _buddyTabBtns.size(); ++i) _buddyTabBtns[i]->SetSelect(i == selected);
    for (const auto& list : _subMenus[selected]->FindAllInDescendants<ScrollView>()) list->ScrollToStart();
}

void BuddyMenuUi::ShowNewRequest() {
    _newRequest_TapUi->SetActive(!Buddy_Interwork::GetList(eBuddyState::Request).list().empty());
    BuddyHub::UpdateRequestIndicator();
}

void BuddyMenuUi::OnClickReconnect() { Buddy_Interwork::ConnectBuddy(); }
void BuddyMenuUi::OnClickUiBtn_Hide() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

// ---- the state of the connection ----

void BuddyMenuUi::SetState(eState state) {
    State::Instance().sState = state;
    if (const auto page = State::Instance().instance) page->UpdateState();
}

// Shows the tabs, or that there is no connection. A waiting sign covers the tabs while the server is working.
// The sign stays for a moment after an answer, because it would only flicker if the server answers quickly.
void BuddyMenuUi::UpdateState() {
    _waittingDone.Stop();
    const eState state = State::Instance().sState;
    const bool hasAnswer = state == eState::setupUi || state == eState::requestDone;
    const bool hasNoConnection = state == eState::errorHub || state == eState::errorRS;
    if (hasAnswer)
        _waittingDone = CallLater(kWaitingSeconds, {this, &BuddyMenuUi::WaittingDone});
    else if (hasNoConnection)
        ShowNoConnection();
    else
        ShowTabs(true);
}

void BuddyMenuUi::WaittingDone() { ShowTabs(false); }

// Shows the tabs. With `isWaiting`, the waiting sign covers them.
void BuddyMenuUi::ShowTabs(bool isWaiting) {
    const auto &tabs = _enable, &noConnectionNotice = _disable, &waitingSign = _waiting;
    tabs->SetActive(true);
    noConnectionNotice->SetActive(false);
    waitingSign->SetActive(isWaiting);
}

void BuddyMenuUi::ShowNoConnection() {
    const auto &tabs = _enable, &noConnectionNotice = _disable, &waitingSign = _waiting;
    tabs->SetActive(false);
    noConnectionNotice->SetActive(true);
    waitingSign->SetActive(false);
}

// ---- suggested players ----

void InviteListSub::OnActivated() {
    if (Buddy_Interwork::GetList(eBuddyState::Recommend).list().empty()) OnClick_RefreshList();
}

void InviteListSub::OnClick_InviteAllRecommend() {
    Buddy_Interwork::buddyHub().req_invite_all_recommend_buddy(&Buddy_Interwork::RemoveBuddyInfo);
}

void InviteListSub::OnClick_RefreshList() {
    Buddy_Interwork::buddyHub().req_refresh_recommend_friend({this, &InviteListSub::OnRequestRefreshList});
}

void InviteListSub::OnRequestRefreshList(const std::vector<QivBuddyInfo>& list) {
    Buddy_Interwork::BuddyRemoveAll(eBuddyState::Recommend);
    for (const QivBuddyInfo& info : list) Buddy_Interwork::AddBuddyInfo(info);
}

// ---- searching a player ----

void SearchBuddySub::OnCreated() { _inputUi->onSubmit.Add({this, &SearchBuddySub::OnClick_Search}); }

void SearchBuddySub::OnActivated() {
    _searchResult->UpdateUi(nullptr);
    _inputUi->placeholder = UILabelEx::GetString(kPlayerNameHint);
    _inputUi->text.clear();
    _inputUi->Focus();
}

// Asks the server for the player with the entered name.
void SearchBuddySub::OnClick_Search() {
    _inputUi->Focus(false);
    _searchResult->UpdateUi(nullptr);
    if (IsBlank(_inputUi->text)) return _inputUi->Focus();
    Buddy_Interwork::buddyHub().req_find_buddy(Trim(_inputUi->text), {this, &SearchBuddySub::OnSearchResult});
}

void SearchBuddySub::OnSearchResult(const QivBuddyInfo* info) {
    _searchResult->UpdateUi(info);
    if (!info) return;
    const bool isFriend = Buddy_Interwork::GetList(eBuddyState::Friend).Get(info->Nickname()) != nullptr;
    _addBtn->SetActive(!isFriend);
}

// Sends a friend request to the player that was found. The answer is handled even if the page has been closed
// meanwhile.
void SearchBuddySub::OnClick_SearchBuddyToMyBuddy() {
    const auto onRequestSent = [resultRow = _searchResult](const std::string& nickName) {
        // A friend request ends a block, so the player leaves the list of blocked players.
        Buddy_Interwork::RemoveBuddyInfo(nickName);
        if (resultRow) resultRow->UpdateUi(nullptr);
    };
    BuddyHub& hub = Buddy_Interwork::buddyHub();
    const QivBuddyInfo* foundPlayer = _searchResult->ShownPlayer();
    if (foundPlayer) hub.req_request_buddy(foundPlayer->Nickname(), {&hub, onRequestSent});
}
