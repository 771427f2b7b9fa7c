// The rooms of the channel, as the game server has listed them last.
#pragma once

#include <vector>

#include "client/net/protocol/room_info.h"

struct RoomList {
    using Room = QivServerCommon::LobbyProtocol::RoomSimpleInfo;

    static std::vector<Room>& sDataList();  // sorted by room number
    static Room* Find(int number);          // null if the list has no such room
};
