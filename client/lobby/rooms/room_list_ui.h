// The lobby's page of rooms: four at a time, to look through, order and join.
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

// What the rooms are ordered by.
enum class sortType : int { no, title, mode, map, persons, status };

// One room.
class RoomListUiElement : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    Ref<engine::Label> _number, _title, _memberCount, _state, _observerUserCount;
    Ref<UILabelEx> _mode, _mapIdx;
    Ref<UITextureLoader> _mapthumbnail;
    Ref<engine::Sprite> _Lock, SpecialWarIcon;
    std::vector<std::string> SpecialWarSpriteName;  // by kind of weapon
    ObjectRef _select;                              // the frame of the chosen one
    ObjectRef _observerCountUiRoot, _noObserverUiRoot, _intrusionIcon, _intrusionLock;
    HAS_FIELDS(RoomListUiElement)

    static Ref<RoomListUiElement>& sSelect();  // the chosen row, or none
    static engine::Handler<int>& onSelect();   // hears the number of the room that was pressed

    void UpdateUi(const RoomList::Room* room);  // hidden without one
    void Select(bool value);
    void UiBtn_Click();
    const RoomList::Room* ShownRoom() const { return _room.ShownItem(); }

private:
    engine::RowItem<RoomList::Room, &RoomList::Room::RN> _room;
};

// The head of a column: orders the rooms by it, and the other way round when it is pressed again.
class RoomListUiSortBtn : public engine::Component {
public:
    sortType _sortType = sortType::no;
    engine::Ref<engine::AlphaTween> _tweener;  // above two icons: up and down
    engine::Ref<engine::SceneObject> _mark;
    HAS_FIELDS(RoomListUiSortBtn)

    static int& sSortValue();  // 0 the lowest first, 1 the highest
    static sortType& sSortType();
    static std::string SortKey(const RoomList::Room& room);  // the rooms' order is that of these texts

    void UiClickBtn();

private:
    void OnActivated() override { UpdateSortMark(); }
    void UpdateSortMark();
};

// Fetches the list anew, once in three seconds.
class RoomListRefreshButtonUi : public engine::Component {
public:
    engine::Ref<engine::Button> _enableRefresh;  // hidden while it has to wait
    HAS_FIELDS(RoomListRefreshButtonUi)

    void Init();
    void OnClickRefresh(engine::Handler<> updateAction);
    double GetRemainTime() const;  // below zero for as long as it has to wait

private:
    static constexpr double _refreshTime = 3;
    double _lastSendTime = -1;
    engine::CoroutineHandle _buttonEnable;
};

// It follows what others do: while it shows, the list is fetched anew by itself.
class RoomListUi : public UiContents {
public:
    engine::Ref<engine::Button> _joinBtn, _makeBtn;
    engine::Ref<RoomListRefreshButtonUi> _refreshBtn;
    engine::Ref<engine::SceneObject> emptyRoomList;
    std::vector<engine::Ref<RoomListUiElement>> roomlistElements;
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(RoomListUi)

    bool Show() override;

    void UpdateUi_List() { MovePage(0); }
    void MovePage(int page);  // from 0; beyond the last one it is the last
    void OnSelect(int roomNo);
    void OnClickJoinRoom();
    void OnClickMakeRoom();
    void OnClickRefreshList();

private:
    void OnCreated() override;
    void OnFrame() override;
    void OnListRefreshed();
    void OnJoinRoomRequestResult(int code);

    int currentSelectRoomNo = -1;
    double _nextRefreshTime = 0;  // real time
};
