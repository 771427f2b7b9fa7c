#include "client/lobby/rooms/room_list.h"

#include <algorithm>

#include "engine/core/global_objects.h"

std::vector<RoomList::Room>& RoomList::sDataList() {
    struct Rooms {
        std::vector<Room> list;
    };
    return engine::GlobalObjects::Get<Rooms>().list;
}

RoomList::Room* RoomList::Find(int number) {
    auto& rooms = sDataList();
    const auto found = std::ranges::find(rooms, number, &Room::Number);
    return found == rooms.end() ? nullptr : &*found;
}
