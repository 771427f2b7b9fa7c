#include "client/lobby/rooms/room_list_ui.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room_setting.h"
#include "client/lobby/rooms/room_errors.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/mode_index.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using QivSignalR::GameHub;

FIELDS(RoomListUiElement, void, _number, _title, _memberCount, _state, _observerUserCount, _mode, _mapIdx,
       _mapthumbnail, _Lock, SpecialWarIcon, SpecialWarSpriteName, _select, _observerCountUiRoot,
       _noObserverUiRoot, _intrusionIcon, _intrusionLock)
FIELDS(RoomListUiSortBtn, void, _sortType, _tweener, _mark)
FIELDS(RoomListRefreshButtonUi, void, _enableRefresh)
FIELDS(RoomListUi, UiContents, _joinBtn, _makeBtn, _refreshBtn, emptyRoomList, roomlistElements, _pages)
METHODS(RoomListUiElement, UiBtn_Click)
METHODS(RoomListUiSortBtn, UiClickBtn)
REGISTER_COMPONENT(RoomListUiElement)
REGISTER_COMPONENT(RoomListUiSortBtn)
REGISTER_COMPONENT(RoomListRefreshButtonUi)
REGISTER_COMPONENT(RoomListUi)

namespace {

constexpr int kWaiting = 99;        // "Waiting"
constexpr int kPlaying = 98;        // "Playing"
constexpr int kJoinFailed = 960;    // "You could not join this room."
constexpr double kAutoRefresh = 5;  // seconds until the page fetches the list again

constexpr int kAscending = 0, kDescending = 1;  // directions of sorting

// The selection and the order of the list, which all rows and column headers share.
struct ListState {
    Ref<RoomListUiElement> selectedRow;
    Handler<int> onSelect;
    int sortDirection = kAscending;
    sortType sortedBy = sortType::no;

    static ListState& Instance() { return GlobalObjects::Get<ListState>(); }
};

// The row that the player has selected, or null.
Ref<RoomListUiElement>& SelectedRow() { return ListState::Instance().selectedRow; }

// Sorts the list by a column. If it is sorted by this column already, the order is reversed.
void SortBy(sortType column) {
    ListState& list = ListState::Instance();
    const bool reversesOrder = list.sortedBy == column && list.sortDirection == kAscending;
    list.sortDirection = reversesOrder ? kDescending : kAscending;
    list.sortedBy = column;
}

// Text id of the name of the room's mode, or -1.
int ModeNameTextID(const RoomList::Room& room) {
    const auto* modeTable = GameData::getModeInfoTable();
    if (!modeTable) return -1;
    const auto* mode =
        modeTable->GetItemByModeType(room.IsSpecialWarfare() ? ModeIndex_SpecialWarfare : room.Mode);
    return mode ? mode->NameStringID : -1;
}

// The room's map in the map table, or null.
const QivData::MapInfoTable::Info* FindMap(const RoomList::Room& room) {
    const auto* mapTable = GameData::getMapInfoTable();
    return mapTable ? mapTable->GetItem(room.MapID()) : nullptr;
}

// Whether the room waits for a match or plays it, as text.
std::string StateText(const RoomList::Room& room) {
    switch (room.State()) {
        case eRoom_Waiting:
            return UILabelEx::GetString(kWaiting);
        case eRoom_Playing:
            return UILabelEx::GetString(kPlaying);
        default:
            return std::to_string(room.State());
    }
}

// The name of the room's map, or the map's number if the map table doesn't contain it.
std::string MapNameOf(const RoomList::Room& room) {
    const auto* map = FindMap(room);
    return map ? UILabelEx::GetString(map->NameStringID) : std::to_string(room.MapID());
}

// A number as a text with leading zeros, so that the texts have the same order as the numbers. Without the
// zeros, "12" would come after "100".
std::string SortableNumber(int number) { return Format("{0:0000}", number); }

// The text by which the list is sorted. It is the content of the column that the player has chosen. At first
// the list is sorted by the rooms' numbers.
std::string SortKey(const RoomList::Room& room) {
    switch (ListState::Instance().sortedBy) {
        case sortType::title:
            return room.Title();
        case sortType::mode:
            return UILabelEx::GetString(ModeNameTextID(room));
        case sortType::map:
            return MapNameOf(room);
        case sortType::persons:
            return SortableNumber(room.PlayerCount());
        case sortType::status:
            return StateText(room);
        case sortType::no:  // the room's number
            break;
    }
    return SortableNumber(room.Number());
}

void Show(const Ref<SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}

}  // namespace

// ---- a row of the list ----

Ref<RoomListUiElement>& RoomListUiElement::sSelect() { return SelectedRow(); }
Handler<int>& RoomListUiElement::onSelect() { return ListState::Instance().onSelect; }

// Shows a room in this row, or hides the row if `room` is null.
void RoomListUiElement::UpdateUi(const RoomList::Room* room) {
    Owner().SetActive(room);
    _shownRoom.Set(room);  // a press selects this room
    if (room)
        ShowRoom(*room);
    else
        Select(false);  // an empty row can't stay selected
}

// Fills this row of the list with what the player has to know about a room before joining it.
void RoomListUiElement::ShowRoom(const RoomList::Room& room) {
    _number->text = std::to_string(room.Number());
    _title->text = room.Title();
    _mode->SetStringID(ModeNameTextID(room));
    _state->text = StateText(room);
    _memberCount->text = Format("{0}/{1}", room.PlayerCount(), room.MaxPlayers());
    if (_Lock) _Lock->Owner().SetActive(room.HasPassword());
    ShowMap(room);
    ShowSpecialWeapon(room);
    ShowObserverAndLateJoinIcons(room);
    Owner().name = SortKey(room);  // tests read the order of the list from the rows' names
}

// Shows the map's name and picture. A map that isn't in the table is shown by its number. `_mapIdx` is the
// label with the name.
void RoomListUiElement::ShowMap(const RoomList::Room& room) {
    const auto* map = FindMap(room);
    if (!map) return _mapIdx->SetText(std::to_string(room.MapID()));
    _mapIdx->SetStringID(map->NameStringID);
    if (_mapthumbnail) _mapthumbnail->SetTextureInBundle(map->ThumbNail);
}

// Shows an icon for the only class of weapons that a room with special warfare allows.
void RoomListUiElement::ShowSpecialWeapon(const RoomList::Room& room) {
    if (!SpecialWarIcon) return;
    const bool isSpecialWarfare = room.IsSpecialWarfare();
    const int weaponIndex = GameSettingBase::GetSpecialModeWeaponIdx(room.WeaponClass());
    const bool hasIcon = weaponIndex >= 0 && weaponIndex < static_cast<int>(SpecialWarSpriteName.size());
    if (isSpecialWarfare && hasIcon) SpecialWarIcon->name = SpecialWarSpriteName[weaponIndex];
    SpecialWarIcon->Owner().SetActive(isSpecialWarfare);
}

// Shows whether the room lets in observers, and players who come during the match.
void RoomListUiElement::ShowObserverAndLateJoinIcons(const RoomList::Room& room) {
    const bool allowsObservers = room.AllowsObservers();
    ::Show(_observerCountUiRoot, allowsObservers);
    ::Show(_noObserverUiRoot, !allowsObservers);
    if (_observerUserCount)
        _observerUserCount->text = Format("{0}/{1}", room.ObserverCount(), room.MaxObservers());
    ::Show(_intrusionIcon, room.AllowsLateJoin());
    ::Show(_intrusionLock, !room.AllowsLateJoin());
}

// Selects this row and deselects the previous one, or deselects this row if `value` is false.
void RoomListUiElement::Select(bool value) {
    ::Show(_select, value);
    if (!value) {
        if (SelectedRow() == this) SelectedRow() = nullptr;
        return;
    }
    const Ref<RoomListUiElement> previous = SelectedRow();
    SelectedRow() = this;
    if (previous && previous != this) previous->Select(false);
}

// Selects the room that the player has pressed. The list may have changed under his finger, so that the room
// is in another row by now.
void RoomListUiElement::UiBtn_Click() {
    const auto touchedRoom = _shownRoom.TouchedItem();
    if (!touchedRoom) return;
    const int roomNumber = touchedRoom->Number();
    for (const auto& row : Owner().Parent()->FindAllInDescendants<RoomListUiElement>()) {
        if (!row->ShownRoom() || row->ShownRoom()->Number() != roomNumber) continue;
        onSelect()(roomNumber);
        row->Select(true);
    }
}

// ---- sorting ----

int& RoomListUiSortBtn::sSortValue() { return ListState::Instance().sortDirection; }
sortType& RoomListUiSortBtn::sSortType() { return ListState::Instance().sortedBy; }

// Sorts the list by this column. If the list is sorted by this column already, reverses the order.
void RoomListUiSortBtn::UiClickBtn() {
    SortBy(_sortType);
    for (const auto& header : Owner().Parent()->FindAllInDescendants<RoomListUiSortBtn>())
        header->UpdateSortMark();
    if (_tweener) _tweener->Restart();
    const auto page = Owner().FindInAncestors<RoomListUi>();
    if (page) page->ShowFirstPage();  // in the new order
}

// Shows whether the list is sorted by this column, and in which direction.
void RoomListUiSortBtn::UpdateSortMark() {
    const ListState& list = ListState::Instance();
    const bool isSortedByThis = list.sortedBy == _sortType;
    ::Show(_mark, isSortedByThis);
    if (!_tweener) return;
    const auto directionIcons = _tweener->Owner().Children();
    for (std::size_t direction = 0; direction < directionIcons.size(); ++direction)
        directionIcons[direction]->SetActive(isSortedByThis &&
                                             static_cast<int>(direction) == list.sortDirection);
}

// ---- the refresh button ----

// Returns a negative number while the player has to wait until he may request the list again: -2 means two
// more seconds. Otherwise returns how many seconds ago the wait has ended.
double RoomListRefreshButtonUi::GetRemainTime() const {
    constexpr double kNeverSent = -1;
    if (_lastSendTime == kNeverSent) return 0;
    const double allowedAt = _lastSendTime + _refreshTime;
    return World::current->clock.realTime - allowedAt;
}

// Shows the refresh button if the last request is old enough. Otherwise hides the button until it can be used
// again, so that players don't flood the server with requests.
void RoomListRefreshButtonUi::HideDuringCooldown() {
    constexpr double kMargin = 0.5;  // seconds that the button stays hidden after the cooldown
    const double cooldown = CooldownSecondsLeft();
    const bool mustWait = cooldown > 0;
    _enableRefresh->Owner().SetActive(!mustWait);
    _buttonEnable.Stop();
    if (mustWait)
        _buttonEnable = CallLater(cooldown + kMargin, {this, &RoomListRefreshButtonUi::HideDuringCooldown});
}

// Fetches the room list into RoomList, and then runs `onListFetched`. After an error, the player gets a
// message instead. Does nothing if the last request was too recent.
void RoomListRefreshButtonUi::RefreshRoomList(Handler<> onListFetched) {
    GameHub* const hub = GameHub::Instance();
    const bool mustWait = CooldownSecondsLeft() > 0;
    if (mustWait || !hub) return;
    _lastSendTime = World::current->clock.realTime;
    HideDuringCooldown();
    const auto onAnswer = [onListFetched](int code) {
        if (code == eRtn_Success)
            onListFetched();
        else
            ShowRoomError(code);
    };
    hub->RequestRoomList({this, onAnswer});
}

// ---- the page ----

// Connects the page's buttons.
void RoomListUi::OnCreated() {
    RoomListUiElement::onSelect() = {this, &RoomListUi::OnSelect};
    _pages->onPage = {this, &RoomListUi::ShowPage};
    _refreshBtn->_enableRefresh->onClick.Set({this, &RoomListUi::OnClickRefreshList});
    _joinBtn->onClick.Set({this, &RoomListUi::OnClickJoinRoom});
    _makeBtn->onClick.Set({this, &RoomListUi::OnClickMakeRoom});
}

// Shows the first page of the list. Returns whether the page was hidden before.
bool RoomListUi::Show() {
    const bool beginsToShow = UiContents::Show();
    if (!beginsToShow) return false;
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    _refreshBtn->Init();
    _nextRefreshTime = World::current->clock.realTime + kAutoRefresh;
    ShowPage(0);
    return true;
}

// Fetches the list again every few seconds, so that the page shows what other players do.
void RoomListUi::OnFrame() {
    const double now = World::current->clock.realTime;
    if (now < _nextRefreshTime) return;
    _nextRefreshTime = now + kAutoRefresh;
    if (auto* hub = GameHub::Instance()) hub->RefreshRoomList({this, &RoomListUi::OnListRefreshed});
}

// Shows the new list at the same page, with the same room selected.
void RoomListUi::OnListRefreshed() {
    const int selectedNumber = currentSelectRoomNo;
    ShowPage(_pages->CurrentPage());
    for (const auto& row : roomlistElements) {
        const auto* room = row->ShownRoom();
        const bool wasSelected = room && room->Number() == selectedNumber;
        if (wasSelected) row->UiBtn_Click();  // selects the room again
    }
}

namespace {

// All listed rooms in the order that the player has chosen.
std::vector<const RoomList::Room*> SortedRooms() {
    std::vector<const RoomList::Room*> rooms;
    for (const auto& room : RoomList::sDataList()) rooms.push_back(&room);
    std::ranges::sort(rooms, {},
                      [](const auto* room) { return std::pair(ToLower(SortKey(*room)), room->Number()); });
    if (ListState::Instance().sortDirection == kDescending) std::ranges::reverse(rooms);
    return rooms;
}

}  // namespace

// Deselects the selected room, and disables the button that joins it.
void RoomListUi::ClearSelection() {
    currentSelectRoomNo = 0;  // number of the selected room
    _joinBtn->SetEnabled(false);
    for (const auto& row : roomlistElements) row->Select(false);
}

// Fills the rows with one page of the rooms, and clears the selection. If rooms have closed, the wanted page
// may not exist any more; the last one is shown then.
void RoomListUi::ShowPage(int wantedPage) {
    ClearSelection();
    const auto rooms = SortedRooms();
    const int roomCount = static_cast<int>(rooms.size());
    const int rowCount = static_cast<int>(roomlistElements.size());
    const int pageCount = PageButtons::PageCountFor(roomCount, rowCount);
    const int page = PageButtons::ClampPage(wantedPage, pageCount);
    for (int row = 0; row < rowCount; ++row) {
        const int roomIndex = page * rowCount + row;
        roomlistElements[row]->UpdateUi(roomIndex < roomCount ? rooms[roomIndex] : nullptr);
    }
    _pages->Show(page, pageCount);
    SceneObject& noRoomsText = *emptyRoomList;
    noRoomsText.SetActive(roomCount == 0);
}

// The player has selected a room. He can join it unless its match has begun and lets nobody in.
void RoomListUi::OnSelect(int roomNo) {
    currentSelectRoomNo = roomNo;
    const auto* room = RoomList::Find(roomNo);
    const bool isClosed = room && room->State() == eRoom_Playing && !room->AllowsLateJoin();
    _joinBtn->SetEnabled(!isClosed);
}

void RoomListUi::OnClickMakeRoom() { LobbyScene::instance()->OpenPopupPage(eLoadContents::roomMakePopup); }

void RoomListUi::OnClickRefreshList() { _refreshBtn->RefreshRoomList({this, &RoomListUi::ShowFirstPage}); }

// ---- joining a room ----

// Joins the selected room. If it is locked, a popup asks for the password first.
void RoomListUi::OnClickJoinRoom() {
    if (!SelectedRow()) return;
    // Null if the room has closed meanwhile. The server then refuses, and the player gets a message.
    const auto* room = RoomList::Find(currentSelectRoomNo);
    const bool isLocked = room && room->HasPassword();
    if (isLocked)
        AskForPassword(currentSelectRoomNo);
    else
        RequestJoinWithoutPassword(currentSelectRoomNo);
}

// Opens the popup that asks for the room's password, and then joins the room.
void RoomListUi::AskForPassword(int roomNumber) {
    LobbyScene::instance()->OpenPopupPage(eLoadContents::roomEnterPopup, std::to_string(roomNumber));
}

void RoomListUi::RequestJoinWithoutPassword(int roomNumber) {
    if (auto* hub = GameHub::Instance())
        hub->RequestJoinRoom(roomNumber, /*password=*/"", {this, &RoomListUi::OnJoinRoomRequestResult});
}

// Opens the room that the player has joined, or tells him why he can't. A refusal can also mean that the list
// is out of date.
void RoomListUi::OnJoinRoomRequestResult(int code) {
    if (code == eRtn_Success) return LobbyScene::instance()->OpenPage(eLoadContents::joinroom);
    const float messageSeconds = code == eRtn_JoinRoom_Already_Started ? 1 : 2;
    MessageManager::ShowError(JoinErrorTextID(code, kJoinFailed), messageSeconds);
    if (code == eRtn_JoinRoom_EmptyRoom) OnClickRefreshList();
    if (code == eRtn_JoinRoom_WrongPassword) MarkSelectedRoomLocked();
}

// The selected room has got a password since the list was fetched. From now on the player is asked for it.
void RoomListUi::MarkSelectedRoomLocked() {
    auto* room = RoomList::Find(currentSelectRoomNo);
    const auto selectedRow = SelectedRow();
    if (!room || !selectedRow) return;
    room->SetHasPassword(true);
    selectedRow->UpdateUi(room);
}
