#include "client/lobby/room_list.h"

#include "engine/core/process_state.h"

namespace {

struct Rooms {
    std::vector<RoomList::Room> list;
    Utils::Database<int, RoomList::Room> byNumber;
};

}  // namespace

std::vector<RoomList::Room>& RoomList::sDataList() { return engine::ProcessState::Of<Rooms>().list; }
Utils::Database<int, RoomList::Room>& RoomList::sData() { return engine::ProcessState::Of<Rooms>().byNumber; }
