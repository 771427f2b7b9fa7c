#include "client/lobby/rooms/room_list.h"

#include <algorithm>

#include "engine/core/process_state.h"

std::vector<RoomList::Room>& RoomList::sDataList() {
    struct Rooms {
        std::vector<Room> list;
    };
    return engine::ProcessState::Get<Rooms>().list;
}

RoomList::Room* RoomList::Find(int number) {
    auto& rooms = sDataList();
    const auto found = std::ranges::find(rooms, number, &Room::RN);  // room number
    return found == rooms.end() ? nullptr : &*found;
}
