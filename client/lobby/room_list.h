// The channel's rooms, as the game server listed them last.
#pragma once

#include <vector>

#include "client/core/database.h"
#include "client/net/protocol/lobby_protocol.h"

struct RoomList {
    using Room = QivServerCommon::LobbyProtocol::RoomSimpleInfo;

    static std::vector<Room>& sDataList();
    static Utils::Database<int, Room>& sData();  // by number
};
