// The channel's rooms, as the game server listed them last.
#pragma once

#include <vector>

#include "client/net/protocol/room_info.h"

struct RoomList {
    using Room = QivServerCommon::LobbyProtocol::RoomSimpleInfo;

    static std::vector<Room>& sDataList();  // by number
    static Room* Find(int number);          // none if it isn't listed
};
