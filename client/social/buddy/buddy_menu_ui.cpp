#include "client/social/buddy/buddy_menu_ui.h"

#include "client/lobby/lobby_scene.h"
#include "client/social/buddy/buddy_hub.h"
#include "engine/core/process_state.h"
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

    static State& Instance() { return ProcessState::Of<State>(); }
};

// ---- the page ----

void BuddyMenuUi::OnCreated() {
    State::Instance().instance = this;
    Buddy_Interwork::GetList(eBuddyState::Request).changed.Add({this, &BuddyMenuUi::ShowNewRequest});
    ShowNewRequest();
}

bool BuddyMenuUi::Show() {
    if (!UiContents::Show()) return false;
    BuddyHub::UpdateRequestIndicator();  // a look is no answer
    Buddy_Interwork::ConnectBuddy();     // it may have been lost
    ShowSubMenu(eBuddySubMenu::BuddyList);
    UpdateState();
    return true;
}

void BuddyMenuUi::ShowSubMenu(eBuddySubMenu index) {
    const auto shown = static_cast<std::size_t>(index);
    for (std::size_t i = 0; i < _subMenus.size(); ++i) _subMenus[i]->SetActive(i == shown);
    for (std::size_t i = 0; i < _buddyTabBtns.size(); ++i) _buddyTabBtns[i]->SetSelect(i == shown);
    for (const auto& list : _subMenus[shown]->FindAllInDescendants<ScrollView>()) list->ToStart();
}

void BuddyMenuUi::ShowNewRequest() {
    _newRequest_TapUi->SetActive(!Buddy_Interwork::GetList(eBuddyState::Request).list().empty());
    BuddyHub::UpdateRequestIndicator();
}

void BuddyMenuUi::OnClickReconnect() { Buddy_Interwork::ConnectBuddy(); }
void BuddyMenuUi::OnClickUiBtn_Hide() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

// ---- how far the server is ----

void BuddyMenuUi::SetState(eState state) {
    State::Instance().sState = state;
    if (const auto page = State::Instance().instance) page->UpdateState();
}

void BuddyMenuUi::UpdateState() {
    _waittingDone.Stop();
    const eState state = State::Instance().sState;
    if (state == eState::setupUi || state == eState::requestDone) {
        _waittingDone = CallLater(1, {this, &BuddyMenuUi::WaittingDone});
        return;
    }
    const bool failed = state == eState::errorHub || state == eState::errorRS;
    _enable->SetActive(!failed);
    _disable->SetActive(failed);
    _waiting->SetActive(!failed);
}

void BuddyMenuUi::WaittingDone() {
    _enable->SetActive(true);
    _disable->SetActive(false);
    _waiting->SetActive(false);
}

// ---- recommended players ----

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

// ---- somebody by his name ----

void SearchBuddySub::OnCreated() { _inputUi->onSubmit.Add({this, &SearchBuddySub::OnClick_Search}); }

void SearchBuddySub::OnActivated() {
    _searchResult->UpdateUi(nullptr);
    _inputUi->hint = UILabelEx::GetString(100419);
    _inputUi->text.clear();
    _inputUi->Focus();
}

void SearchBuddySub::OnClick_Search() {
    _inputUi->Focus(false);
    _searchResult->UpdateUi(nullptr);
    if (IsBlank(_inputUi->text)) return _inputUi->Focus();
    Buddy_Interwork::buddyHub().req_find_buddy(Trim(_inputUi->text), {this, &SearchBuddySub::OnSearchResult});
}

void SearchBuddySub::OnSearchResult(const QivBuddyInfo* info) {
    _searchResult->UpdateUi(info);
    if (info) _addBtn->SetActive(!Buddy_Interwork::GetList(eBuddyState::Friend).Get(info->NN));
}

void SearchBuddySub::OnClick_SearchBuddyToMyBuddy() {
    const auto asked = [shown = _searchResult](const std::string& nickName) {
        Buddy_Interwork::RemoveBuddyInfo(nickName);  // whom he asks he no longer blocks
        if (shown) shown->UpdateUi(nullptr);         // the page may have gone
    };
    BuddyHub& hub = Buddy_Interwork::buddyHub();
    if (const auto* found = _searchResult->ShownPlayer()) hub.req_request_buddy(found->NN, {&hub, asked});
}
