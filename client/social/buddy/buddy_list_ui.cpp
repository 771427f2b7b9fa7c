#include "client/social/buddy/buddy_list_ui.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/social/buddy/buddy_hub.h"
#include "client/social/chat/chatting_manager.h"
#include "engine/core/text.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(BuddyListUiElement, void, _rank, _level, _playerName, _playerState, _normalColour)
METHODS(BuddyListUiElement, OpenPopup, OnClick_RecommendBuddyToInvite, OnClick_Accept, OnClick_Reject)
REGISTER_COMPONENT(BuddyListUiElement)
FIELDS(BuddyRows, void, type, _empty, _forAll)
REGISTER_COMPONENT(BuddyRows)
FIELDS(BuddyListSubTitle, void, TitleType, _grid, _openList, _buddyCount)
METHODS(BuddyListSubTitle, OnClick_OpenSubList)
REGISTER_COMPONENT(BuddyListSubTitle)
FIELDS(PopupBuddyRemove, void, _input, _messageLabel, _root)
METHODS(PopupBuddyRemove, OnClick_Ok, OnClick_Close)
REGISTER_COMPONENT(PopupBuddyRemove)
FIELDS(BuddyListSub, void, _buddyPopup, _tempBuddyPopup, _blockPopup, _popupRoot, _chatBtn, _removePopup)
METHODS(BuddyListSub, HidePopup, ChatStart, OnClick_Note, OnClick_BuddyInfo, OnClick_ToMyBuddy,
        OnClick_MyBuddyRemove, OnClick_Remove, OnClick_Block)
REGISTER_COMPONENT(BuddyListSub)

namespace {

bool IsHere(const QivBuddyInfo& info) { return info.US != eUserState::LogOut; }

// What comes of an answer. The page may have gone before.
void Befriend(const std::string& nickName) { Buddy_Interwork::MoveBuddy(nickName, eBuddyState::Friend); }
void Block(const std::string& nickName) { Buddy_Interwork::MoveBuddy(nickName, eBuddyState::BlockList); }

// The popup's upper left corner is at the finger, as far as the screen has room for it.
void PlaceAtFinger(Widget& popup) {
    constexpr float kEdge = 16;
    const Rect screen = Screen::Instance().Area();
    const glm::vec2 finger = Screen::Instance().ToUnits(UiEvent::Current().position),
                    size = popup.UpdateSize();
    popup.Owner().SetPosition({std::min(finger.x, screen.high.x - size.x - kEdge),
                               std::max(finger.y, screen.low.y + size.y + kEdge), 0});
}

}  // namespace

// ---- one player ----

void BuddyListUiElement::UpdateUi(const QivBuddyInfo* info) {
    Owner().SetActive(info != nullptr);
    _info.Set(info);
    if (!info) return;
    _playerName->text = info->NN;
    _level->text = Format(UILabelEx::GetString(text_id::kLevel), info->E);
    if (_rank) _rank->ShowLevel(info->E);
    if (!_playerState) return;
    constexpr int kOffline = 110360;  // the others follow
    _playerState->colour = IsHere(*info) ? _normalColour : *ParseColour("8C8C8C");
    if (info->US <= eUserState::Playing) _playerState->SetStringID(kOffline + static_cast<int>(info->US));
}

void BuddyListUiElement::OpenPopup() {
    const auto meant = _info.TouchedItem();
    if (const auto page = Owner().FindInAncestors<BuddyListSub>(); page && meant) page->ShowPopup(*meant);
}

void BuddyListUiElement::OnClick_RecommendBuddyToInvite() {
    if (const auto meant = _info.TouchedItem())
        Buddy_Interwork::buddyHub().req_request_buddy(meant->NN, &Buddy_Interwork::RemoveBuddyInfo);
}

void BuddyListUiElement::OnClick_Accept() {
    if (const auto meant = _info.TouchedItem())
        Buddy_Interwork::buddyHub().req_process_buddy_request(meant->NN, true, &Befriend);
}

void BuddyListUiElement::OnClick_Reject() {
    if (const auto meant = _info.TouchedItem())
        Buddy_Interwork::buddyHub().req_process_buddy_request(meant->NN, false,
                                                              &Buddy_Interwork::RemoveBuddyInfo);
}

// ---- lists ----

void BuddyRows::OnCreated() {
    _pool.InitPool(&Owner());
    Buddy_Interwork::GetList(type).changed.Add({this, &BuddyRows::Refresh});
}

void BuddyRows::OnFrame() {
    if (!std::exchange(_isStale, false)) return;
    auto players = Buddy_Interwork::GetList(type).list();
    std::ranges::sort(players, {},
                      [](const auto& info) { return std::pair(!IsHere(info), ToLower(info.NN)); });
    while (_pool.TTypeToList().size() < players.size()) _pool.CreatePoolElement();
    auto next = players.begin();
    for (const auto& row : _pool.TTypeToList()) row->UpdateUi(next == players.end() ? nullptr : &*next++);
    if (_empty) _empty->SetActive(players.empty());
    if (_forAll) _forAll->SetEnabled(!players.empty());
}

void BuddyListSubTitle::OnCreated() {
    Buddy_Interwork::GetList(TitleType).changed.Add({this, &BuddyListSubTitle::SetBuddyCount});
    SetBuddyCount();
    SetOpen(_grid->IsLocallyActive());
}

void BuddyListSubTitle::SetBuddyCount() {
    const auto& players = Buddy_Interwork::GetList(TitleType).list();
    _buddyCount->text =
        TitleType == eBuddyState::BlockList
            ? Format("{0:N0}", players.size())
            : Format("{0:N0} / {1:N0}", std::ranges::count_if(players, IsHere), players.size());
}

void BuddyListSubTitle::SetOpen(bool isOpen) {
    _grid->SetActive(isOpen);
    _openList->SetLocalRotation(FromEuler({0, 0, isOpen ? 0 : 90}));
}

// ---- what can be done with them ----

void BuddyListSub::ShowPopup(const QivBuddyInfo& info) {
    _targetNickName = info.NN;
    _popupRoot->SetActive(true);
    _chatBtn->SetEnabled(IsHere(info));
    for (const auto& [popup, type] :
         {std::pair(_buddyPopup, eBuddyState::Friend), std::pair(_tempBuddyPopup, eBuddyState::Temp),
          std::pair(_blockPopup, eBuddyState::BlockList)}) {
        popup->Owner().SetActive(info.BS == type);
        if (info.BS == type) PlaceAtFinger(*popup);
    }
}

void BuddyListSub::ChatStart() {
    HidePopup();
    ChattingManager::Instance().draft = "/w " + _targetNickName + " ";
    LobbyScene::instance()->LoadContents_popup(eLoadContents::chatting, "");
}

void BuddyListSub::OnClick_Note() {
    HidePopup();
    LobbyScene::instance()->LoadContents(eLoadContents::mail, "to," + _targetNickName);
}

void BuddyListSub::OnClick_BuddyInfo() {
    HidePopup();
    Buddy_Interwork::buddyHub().req_buddy_profile_info(_targetNickName,
                                                       {this, &BuddyListSub::OnRequestBuddyInfo});
}

void BuddyListSub::OnRequestBuddyInfo(const std::string& ukey) {
    if (!Owner().IsActive()) return;  // he didn't wait for it
    LobbyScene::instance()->LoadContents_popup(eLoadContents::profile, ukey);
}

void BuddyListSub::OnClick_ToMyBuddy() {
    HidePopup();
    Buddy_Interwork::buddyHub().req_request_buddy(_targetNickName, &Buddy_Interwork::RemoveBuddyInfo);
}

void BuddyListSub::OnClick_MyBuddyRemove() {
    HidePopup();
    _removePopup->Show(_targetNickName);
}

void BuddyListSub::OnClick_Remove() {
    HidePopup();
    Buddy_Interwork::buddyHub().req_delete_buddy(_targetNickName, &Buddy_Interwork::RemoveBuddyInfo);
}

void BuddyListSub::OnClick_Block() {
    HidePopup();
    const auto block = [nickName = _targetNickName] {
        Buddy_Interwork::buddyHub().req_register_blocklist(nickName, &Block);
    };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice,
                                  Format(UILabelEx::GetString(110354), _targetNickName), {this, block}, {});
}

// ---- a friend goes ----

void PopupBuddyRemove::OnCreated() { _input->onSubmit.Add({this, &PopupBuddyRemove::OnClick_Ok}); }

void PopupBuddyRemove::Show(const std::string& nickName) {
    _nickName = nickName;
    _messageLabel->text = Format(UILabelEx::GetString(100355), nickName);
    _input->text.clear();
    _root->SetActive(true);
    _input->Focus();
}

void PopupBuddyRemove::OnClick_Ok() {
    _input->Focus(false);
    if (Trim(_input->text) != UILabelEx::GetString(100357)) {
        MessageManager::ShowError(100356, 1);
        return;
    }
    _root->SetActive(false);
    Buddy_Interwork::buddyHub().req_delete_buddy(_nickName, &Buddy_Interwork::RemoveBuddyInfo);
}
