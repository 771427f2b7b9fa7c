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

constexpr int kOffline = 110360;           // "Offline"
constexpr int kBlockQuestion = 110354;     // "Block {0}? You will hear nothing more from this player."
constexpr int kTypeWordToRemove = 100355;  // "Type the word "delete" to remove {0} from your friends."
constexpr int kWordToRemove = 100357;      // "delete"
constexpr int kWrongWord = 100356;         // "That is not the word."
constexpr const char* kOfflineColour = "8C8C8C";
constexpr float kWrongWordSeconds = 1;

bool IsOnline(const QivBuddyInfo& player) { return player.OnlineState() != eUserState::LogOut; }

// The text of a player's state, such as "Offline". The ids of the texts follow each other in the order of
// eUserState.
int StateText(eUserState state) { return kOffline + static_cast<int>(state); }

// Callbacks for answers of the server. They are free functions, so that they also run if the page has been
// closed meanwhile.
void MoveToFriends(const std::string& nickName) { Buddy_Interwork::MoveBuddy(nickName, eBuddyState::Friend); }
void MoveToBlockList(const std::string& nickName) {
    Buddy_Interwork::MoveBuddy(nickName, eBuddyState::BlockList);
}

// Places the popup's upper left corner at the finger, or further inside if it wouldn't fit on the screen.
void PlaceAtFinger(Widget& popup) {
    constexpr float kMargin = 16;  // least distance to the edge of the screen
    const Rect screen = Screen::Instance().Area();
    const glm::vec2 finger = Screen::Instance().ToUnits(UiEvent::Current().position);
    const glm::vec2 size = popup.MeasureSize();
    const float left = std::min(finger.x, screen.max.x - size.x - kMargin);
    const float top = std::max(finger.y, screen.min.y + size.y + kMargin);
    popup.Owner().SetPosition({left, top, 0});
}

// Opens a menu at the finger, or closes the menu.
void SetMenuOpen(Widget& menu, bool isOpen) {
    menu.Owner().SetActive(isOpen);
    if (isOpen) PlaceAtFinger(menu);
}

}  // namespace

// ---- one player ----

// Shows a player in this row. Null hides the row.
void BuddyListUiElement::UpdateUi(const QivBuddyInfo* info) {
    Owner().SetActive(info != nullptr);
    _player.Set(info);
    if (!info) return;
    ShowNameAndLevel(info->Nickname(), info->Level());
    if (_playerState) ShowOnlineState(info->OnlineState());
}

void BuddyListUiElement::ShowNameAndLevel(const std::string& nickname, int level) {
    const auto& levelBadge = _rank;
    _playerName->text = nickname;
    _level->text = Format(UILabelEx::GetString(text_id::kLevel), level);
    if (levelBadge) levelBadge->ShowLevel(level);
}

void BuddyListUiElement::ShowOnlineState(eUserState state) {
    const bool isOnline = state != eUserState::LogOut;
    _playerState->colour = isOnline ? _normalColour : *ParseColour(kOfflineColour);
    const bool hasText = state <= eUserState::Playing;  // the server may send a state without a text
    if (hasText) _playerState->SetStringID(StateText(state));
}

void BuddyListUiElement::OpenPopup() {
    const auto touched = _player.TouchedItem();
    const auto page = Owner().FindInAncestors<BuddyListSub>();
    if (page && touched) page->ShowPopup(*touched);
}

void BuddyListUiElement::OnClick_RecommendBuddyToInvite() {
    const auto touched = _player.TouchedItem();
    if (!touched) return;
    Buddy_Interwork::buddyHub().req_request_buddy(touched->Nickname(), &Buddy_Interwork::RemoveBuddyInfo);
}

void BuddyListUiElement::OnClick_Accept() {
    constexpr bool kAccept = true;
    const auto touched = _player.TouchedItem();
    if (!touched) return;
    Buddy_Interwork::buddyHub().req_process_buddy_request(touched->Nickname(), kAccept, &MoveToFriends);
}

void BuddyListUiElement::OnClick_Reject() {
    constexpr bool kAccept = false;
    const auto touched = _player.TouchedItem();
    if (!touched) return;
    Buddy_Interwork::buddyHub().req_process_buddy_request(touched->Nickname(), kAccept,
                                                          &Buddy_Interwork::RemoveBuddyInfo);
}

// ---- lists ----

void BuddyRows::OnCreated() {
    _pool.InitPool(&Owner());
    Buddy_Interwork::GetList(type).changed.Add({this, &BuddyRows::MarkOutdated});
}

// Updates the rows once per frame at most, although a server message can change the list many times.
void BuddyRows::OnFrame() {
    if (!_isOutdated) return;
    _isOutdated = false;
    UpdateRows();
}

// Shows the list's players, online players first, then by name. Rows that aren't needed are hidden.
void BuddyRows::UpdateRows() {
    auto players = Buddy_Interwork::GetList(type).list();
    std::ranges::sort(players, {}, [](const QivBuddyInfo& player) {
        return std::pair(!IsOnline(player), ToLower(player.Nickname()));
    });
    while (_pool.TTypeToList().size() < players.size()) _pool.CreatePoolElement();
    const auto& rows = _pool.TTypeToList();
    for (std::size_t i = 0; i < rows.size(); ++i)
        rows[i]->UpdateUi(i < players.size() ? &players[i] : nullptr);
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
    if (TitleType == eBuddyState::BlockList)
        _buddyCount->text = Format("{0:N0}", players.size());
    else
        _buddyCount->text =
            Format("{0:N0} / {1:N0}", std::ranges::count_if(players, IsOnline), players.size());
}

void BuddyListSubTitle::SetOpen(bool isOpen) {
    _grid->SetActive(isOpen);
    _openList->SetLocalRotation(FromEuler({0, 0, isOpen ? 0 : 90}));
}

// ---- the menu with actions for a player ----

// Opens the menu with actions for this player. Friends, players of the last matches and blocked players have
// different menus.
void BuddyListSub::ShowPopup(const QivBuddyInfo& info) {
    const eBuddyState listOfPlayer = info.List();
    const auto &friendMenu = _buddyPopup, &recentPlayerMenu = _tempBuddyPopup,
               &blockedPlayerMenu = _blockPopup;
    _targetNickName = info.Nickname();
    _popupRoot->SetActive(true);
    _chatBtn->SetEnabled(IsOnline(info));
    SetMenuOpen(*friendMenu, listOfPlayer == eBuddyState::Friend);
    SetMenuOpen(*recentPlayerMenu, listOfPlayer == eBuddyState::Temp);
    SetMenuOpen(*blockedPlayerMenu, listOfPlayer == eBuddyState::BlockList);
}

// Opens the chat with the start of a whisper to the player.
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
    if (!Owner().IsActive()) return;  // the player has left the page meanwhile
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

// Blocks the player whose menu is open, after a question. The lists only change once the server has agreed.
void BuddyListSub::OnClick_Block() {
    HidePopup();
    const auto sendRequest = [nickName = _targetNickName] {
        Buddy_Interwork::buddyHub().req_register_blocklist(nickName, &MoveToBlockList);
    };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice,
                                  Format(UILabelEx::GetString(kBlockQuestion), _targetNickName),
                                  {this, sendRequest}, {});
}

// ---- removing a friend ----

void PopupBuddyRemove::OnCreated() { _input->onSubmit.Add({this, &PopupBuddyRemove::OnClick_Ok}); }

void PopupBuddyRemove::Show(const std::string& nickName) {
    _nickName = nickName;
    _messageLabel->text = Format(UILabelEx::GetString(kTypeWordToRemove), nickName);
    _input->text.clear();
    _root->SetActive(true);
    _input->Focus();
}

// Removes the friend if the player has typed the word that the popup asks for. The word protects friends from
// being removed by mistake.
void PopupBuddyRemove::OnClick_Ok() {
    _input->Focus(false);
    if (Trim(_input->text) != UILabelEx::GetString(kWordToRemove)) {
        MessageManager::ShowError(kWrongWord, kWrongWordSeconds);
        return;
    }
    _root->SetActive(false);
    Buddy_Interwork::buddyHub().req_delete_buddy(_nickName, &Buddy_Interwork::RemoveBuddyInfo);
}
