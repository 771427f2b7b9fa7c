// The lobby's page with the room list, which the player can sort. Four rooms are shown at a time.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/lobby/rooms/room_list.h"
#include "engine/ui/row_item.h"
#include "engine/ui/sprite.h"

// What the room list is sorted by; `no` is the room number.
enum class sortType : int { no, title, mode, map, persons, status };

// A row of the list, which shows one room.
class RoomListUiElement : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    Ref<engine::Label> _number, _title, _memberCount, _state, _observerUserCount;
    Ref<UILabelEx> _mode, _mapIdx;
    Ref<UITextureLoader> _mapthumbnail;
    Ref<engine::Sprite> _Lock, SpecialWarIcon;
    // Names of the weapon classes' icons, in the order of GameSettingBase::specialModeWeaponClass.
    std::vector<std::string> SpecialWarSpriteName;
    ObjectRef _select;  // frame around the selected row
    ObjectRef _observerCountUiRoot, _noObserverUiRoot, _intrusionIcon, _intrusionLock;
    HAS_FIELDS(RoomListUiElement)

    static Ref<RoomListUiElement>& sSelect();  // the selected row, or null
    static engine::Handler<int>& onSelect();   // receives the number of the room that the player selects

    void UpdateUi(const RoomList::Room* room);  // null hides the row
    void Select(bool value);
    void UiBtn_Click();
    const RoomList::Room* ShownRoom() const { return _shownRoom.ShownItem(); }

private:
    void ShowRoom(const RoomList::Room& room);
    void ShowMap(const RoomList::Room& room);
    void ShowSpecialWeapon(const RoomList::Room& room);
    void ShowObserverAndLateJoinIcons(const RoomList::Room& room);

    engine::RowItem<RoomList::Room, &RoomList::Room::RN> _shownRoom;
};

// The header of a column. A press sorts the rooms by that column, another press reverses the order.
class RoomListUiSortBtn : public engine::Component {
public:
    sortType _sortType = sortType::no;
    // Fades in the arrow of the sort direction. The tween's object has an arrow for each direction as
    // children.
    engine::Ref<engine::AlphaTween> _tweener;
    engine::Ref<engine::SceneObject> _mark;  // shown while the list is sorted by this column
    HAS_FIELDS(RoomListUiSortBtn)

    static int& sSortValue();      // the direction: 0 is ascending, 1 descending
    static sortType& sSortType();  // the column by which the list is sorted

    void UiClickBtn();

private:
    void OnActivated() override { UpdateSortMark(); }
    void UpdateSortMark();
};

// The button that fetches the room list again. The player can use the button every three seconds.
class RoomListRefreshButtonUi : public engine::Component {
public:
    engine::Ref<engine::Button> _enableRefresh;  // hidden while the player has to wait
    HAS_FIELDS(RoomListRefreshButtonUi)

    void Init() { HideDuringCooldown(); }
    void HideDuringCooldown();
    void OnClickRefresh(engine::Handler<> onListFetched) { RefreshRoomList(std::move(onListFetched)); }
    void RefreshRoomList(engine::Handler<> onListFetched);
    double GetRemainTime() const;  // negative while the player has to wait; see the .cpp file

private:
    // Seconds until the button can be used again; 0 or less if it can be used now.
    double CooldownSecondsLeft() const { return -GetRemainTime(); }

    static constexpr double _refreshTime = 3;  // seconds between two requests
    double _lastSendTime = -1;                 // real time of the last request; -1 before the first
    engine::CoroutineHandle _buttonEnable;     // shows the button again
};

// The page with the room list. While the page is open, it fetches the list again every few seconds.
class RoomListUi : public UiContents {
public:
    engine::Ref<engine::Button> _joinBtn, _makeBtn;
    engine::Ref<RoomListRefreshButtonUi> _refreshBtn;
    engine::Ref<engine::SceneObject> emptyRoomList;
    std::vector<engine::Ref<RoomListUiElement>> roomlistElements;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(RoomListUi)

    bool Show() override;

    void UpdateUi_List() { ShowFirstPage(); }
    void ShowFirstPage() { ShowPage(0); }
    void MovePage(int page) { ShowPage(page); }
    void ShowPage(int page);  // pages count from 0; a number beyond the last page shows the last one
    void OnSelect(int roomNo);
    void OnClickJoinRoom();
    void OnClickMakeRoom();
    void OnClickRefreshList();

private:
    void OnCreated() override;
    void OnFrame() override;
    void OnListRefreshed();
    void ClearSelection();
    void AskForPassword(int roomNumber);
    void RequestJoinWithoutPassword(int roomNumber);
    void OnJoinRoomRequestResult(int code);
    void MarkSelectedRoomLocked();

    int currentSelectRoomNo = -1;  // number of the selected room; 0 if none is selected
    double _nextRefreshTime = 0;   // real time at which the list is fetched again
};
