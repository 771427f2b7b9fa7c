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
#include "engine/core/process_state.h"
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

constexpr double kRenews = 5;  // seconds

// What all rows and heads share.
struct Shared {
    Ref<RoomListUiElement> select;
    Handler<int> onSelect;
    int sortValue = 0;
    sortType sortedBy = sortType::no;

    static Shared& Now() { return ProcessState::Of<Shared>(); }
};

int ModeName(const RoomList::Room& room) {
    const auto* modes = GameData::getModeInfoTable();
    const auto* row =
        modes ? modes->GetItemByModeType(room.SPW ? ModeIndex_SpecialWarfare : room.Mode) : nullptr;
    return row ? row->NameStringID : -1;
}

const QivData::MapInfoTable::Info* MapOf(const RoomList::Room& room) {
    const auto* maps = GameData::getMapInfoTable();
    return maps ? maps->GetItem(room.Map) : nullptr;
}

std::string StateOf(const RoomList::Room& room) {
    return room.ST == eRoom_Waiting   ? UILabelEx::GetString(99)
           : room.ST == eRoom_Playing ? UILabelEx::GetString(98)
                                      : std::to_string(room.ST);
}

void Show(const Ref<SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}

}  // namespace

// ---- a room ----

Ref<RoomListUiElement>& RoomListUiElement::sSelect() { return Shared::Now().select; }
Handler<int>& RoomListUiElement::onSelect() { return Shared::Now().onSelect; }

void RoomListUiElement::UpdateUi(const RoomList::Room* room) {
    Owner().SetActive(room);
    _room.Set(room);
    if (!room) return Select(false);
    Owner().name = RoomListUiSortBtn::SortKey(*room);
    _number->text = std::to_string(room->RN);
    _title->text = room->RT;
    _mode->SetStringID(ModeName(*room));
    if (const auto* map = MapOf(*room)) {
        _mapIdx->SetStringID(map->NameStringID);
        if (_mapthumbnail) _mapthumbnail->SetTextureInBundle(map->ThumbNail);
    } else {
        _mapIdx->SetText(std::to_string(room->Map));
    }
    _memberCount->text = Format("{0}/{1}", room->MC, room->MMC);
    _state->text = StateOf(*room);
    if (_Lock) _Lock->Owner().SetActive(room->HasPW);
    if (SpecialWarIcon) {
        const int weapon = GameSettingBase::GetSpecialModeWeaponIdx(room->SPWT);
        const bool known = weapon >= 0 && weapon < static_cast<int>(SpecialWarSpriteName.size());
        if (room->SPW && known) SpecialWarIcon->name = SpecialWarSpriteName[weapon];
        SpecialWarIcon->Owner().SetActive(room->SPW);
    }
    ::Show(_observerCountUiRoot, room->AO == 1);
    ::Show(_noObserverUiRoot, room->AO == 0);
    if (_observerUserCount) _observerUserCount->text = Format("{0}/{1}", room->OC, room->MOC);
    ::Show(_intrusionIcon, room->AI != 0);
    ::Show(_intrusionLock, room->AI == 0);
}

void RoomListUiElement::Select(bool value) {
    ::Show(_select, value);
    if (!value) {
        if (sSelect() == this) sSelect() = nullptr;
        return;
    }
    const Ref<RoomListUiElement> before = std::exchange(sSelect(), this);
    if (before && before != this) before->Select(false);
}

// The room may stand in another row by now.
void RoomListUiElement::UiBtn_Click() {
    const auto meant = _room.TouchedItem();
    if (!meant) return;
    for (const auto& row : Owner().Parent()->FindAllInDescendants<RoomListUiElement>()) {
        if (!row->ShownRoom() || row->ShownRoom()->RN != meant->RN) continue;
        onSelect()(meant->RN);
        row->Select(true);
    }
}

// ---- the order ----

int& RoomListUiSortBtn::sSortValue() { return Shared::Now().sortValue; }
sortType& RoomListUiSortBtn::sSortType() { return Shared::Now().sortedBy; }

std::string RoomListUiSortBtn::SortKey(const RoomList::Room& room) {
    switch (sSortType()) {
        case sortType::no:
            break;
        case sortType::title:
            return room.RT;
        case sortType::mode:
            return UILabelEx::GetString(ModeName(room));
        case sortType::map:
            return MapOf(room) ? UILabelEx::GetString(MapOf(room)->NameStringID) : std::to_string(room.Map);
        case sortType::persons:
            return Format("{0:0000}", room.MC);
        case sortType::status:
            return StateOf(room);
    }
    return Format("{0:0000}", room.RN);
}

void RoomListUiSortBtn::UiClickBtn() {
    sSortValue() = sSortType() == _sortType ? 1 - sSortValue() : 0;
    sSortType() = _sortType;
    for (const auto& head : Owner().Parent()->FindAllInDescendants<RoomListUiSortBtn>())
        head->UpdateSortMark();
    if (_tweener) _tweener->Restart();
    if (const auto list = Owner().FindInAncestors<RoomListUi>()) list->UpdateUi_List();
}

void RoomListUiSortBtn::UpdateSortMark() {
    const bool chosen = sSortType() == _sortType;
    ::Show(_mark, chosen);
    if (!_tweener) return;
    const auto icons = _tweener->Owner().Children();
    for (std::size_t i = 0; i < icons.size(); ++i)
        icons[i]->SetActive(chosen && static_cast<int>(i) == sSortValue());
}

// ---- fetching it anew ----

double RoomListRefreshButtonUi::GetRemainTime() const {
    return _lastSendTime == -1 ? 0 : World::current->clock.realTime - (_lastSendTime + _refreshTime);
}

void RoomListRefreshButtonUi::Init() {
    const double remain = GetRemainTime();
    _enableRefresh->Owner().SetActive(remain >= 0);
    _buttonEnable.Stop();
    if (remain < 0) _buttonEnable = CallLater(0.5 - remain, {this, &RoomListRefreshButtonUi::Init});
}

void RoomListRefreshButtonUi::OnClickRefresh(Handler<> updateAction) {
    GameHub* const hub = GameHub::Instance();
    if (GetRemainTime() < 0 || !hub) return;
    _lastSendTime = World::current->clock.realTime;
    Init();
    const auto answered = [updateAction](int code) {
        if (code == eRtn_Success)
            updateAction();
        else
            ShowRoomError(code);
    };
    hub->RequestRoomList({this, answered});
}

// ---- the page ----

void RoomListUi::OnCreated() {
    RoomListUiElement::onSelect() = {this, &RoomListUi::OnSelect};
    _pages->onPage = {this, &RoomListUi::MovePage};
    _refreshBtn->_enableRefresh->onClick.Set({this, &RoomListUi::OnClickRefreshList});
    _joinBtn->onClick.Set({this, &RoomListUi::OnClickJoinRoom});
    _makeBtn->onClick.Set({this, &RoomListUi::OnClickMakeRoom});
}

bool RoomListUi::Show() {
    if (!UiContents::Show()) return false;
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    _refreshBtn->Init();
    _nextRefreshTime = World::current->clock.realTime + kRenews;
    MovePage(0);
    return true;
}

void RoomListUi::OnFrame() {
    const double now = World::current->clock.realTime;
    if (now < _nextRefreshTime) return;
    _nextRefreshTime = now + kRenews;
    if (auto* hub = GameHub::Instance()) hub->RefreshRoomList({this, &RoomListUi::OnListRefreshed});
}

void RoomListUi::OnListRefreshed() {
    const int chosen = currentSelectRoomNo;
    MovePage(_pages->CurrentPage());
    for (const auto& row : roomlistElements)
        if (row->ShownRoom() && row->ShownRoom()->RN == chosen) row->UiBtn_Click();
}

void RoomListUi::MovePage(int page) {
    currentSelectRoomNo = 0;
    _joinBtn->SetEnabled(false);
    std::vector<const RoomList::Room*> rooms;
    for (const auto& room : RoomList::sDataList()) rooms.push_back(&room);
    std::ranges::sort(rooms, {}, [](const auto* room) {
        return std::pair(ToLower(RoomListUiSortBtn::SortKey(*room)), room->RN);
    });
    if (RoomListUiSortBtn::sSortValue() == 1) std::ranges::reverse(rooms);

    const int count = static_cast<int>(rooms.size()), rows = static_cast<int>(roomlistElements.size());
    const int pages = PageButtons::PageCountFor(count, rows);
    page = std::clamp(page, 0, std::max(pages - 1, 0));
    for (int i = 0; i < rows; ++i) {
        const int place = page * rows + i;
        roomlistElements[i]->Select(false);
        roomlistElements[i]->UpdateUi(place < count ? rooms[place] : nullptr);
    }
    _pages->Show(page, pages);
    emptyRoomList->SetActive(count == 0);
}

void RoomListUi::OnSelect(int roomNo) {
    currentSelectRoomNo = roomNo;
    const auto* room = RoomList::Find(roomNo);
    _joinBtn->SetEnabled(!room || room->ST != eRoom_Playing || room->AI != 0);
}

void RoomListUi::OnClickMakeRoom() {
    LobbyScene::instance()->LoadContents_popup(eLoadContents::roomMakePopup, "");
}

void RoomListUi::OnClickRefreshList() { _refreshBtn->OnClickRefresh({this, &RoomListUi::UpdateUi_List}); }

// ---- joining ----

void RoomListUi::OnClickJoinRoom() {
    if (!RoomListUiElement::sSelect()) return;
    const auto* room = RoomList::Find(currentSelectRoomNo);
    if (room && room->HasPW == 1)
        return LobbyScene::instance()->LoadContents_popup(eLoadContents::roomEnterPopup,
                                                          std::to_string(currentSelectRoomNo));
    if (auto* hub = GameHub::Instance())
        hub->RequestJoinRoom(currentSelectRoomNo, "", {this, &RoomListUi::OnJoinRoomRequestResult});
}

void RoomListUi::OnJoinRoomRequestResult(int code) {
    if (code == eRtn_Success) return LobbyScene::instance()->LoadContents(eLoadContents::joinroom, "");
    constexpr int kNotJoined = 960;
    const int reason = JoinErrorTextID(code);
    MessageManager::ShowError(reason == -1 ? kNotJoined : reason,
                              code == eRtn_JoinRoom_Already_Started ? 1 : 2);
    if (code == eRtn_JoinRoom_EmptyRoom) OnClickRefreshList();  // the list is old

    // It got its password after the list was made: the next time the player is asked for it.
    auto* room = code == eRtn_JoinRoom_WrongPassword ? RoomList::Find(currentSelectRoomNo) : nullptr;
    if (!room || !RoomListUiElement::sSelect()) return;
    room->HasPW = 1;
    RoomListUiElement::sSelect()->UpdateUi(room);
}
