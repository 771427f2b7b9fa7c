#include "host/room.h"

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/text.h"
#include "host/match/match.h"

using namespace QivServerCommon::LobbyProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

Room::Room() = default;
Room::~Room() = default;

int Room::In(int team) const {
    return static_cast<int>(std::ranges::count(seats, team, &Seat::team)) +
           (match ? match->ReservedSeats(team) : 0);
}

// Who can't play may still watch.
std::optional<int> Room::FreeTeam(int own) const {
    if (In(0) + In(1) < info.MMC)
        return info.eMI == ModeIndex_AIRaid || In(own) <= In(1 - own) ? own : 1 - own;
    return In(kObserverTeam) < TeamHolds(kObserverTeam) ? std::optional(kObserverTeam) : std::nullopt;
}

int Room::TeamHolds(int team) const {
    if (team == kObserverTeam) return info.AO ? info.MOC : 0;
    const bool isRaid = info.eMI == ModeIndex_AIRaid;
    if (isRaid) return team == 0 ? info.MMC : 0;
    return info.MMC / 2;
}

const QivRoomInfo& Room::Current() {
    Count();
    info.PV = match ? match->Progress() : 0;
    return info;
}

SYNC_CHANGE_WAITING_ROOM_INFO Room::Rules() const {
    SYNC_CHANGE_WAITING_ROOM_INFO rules;
    rules.RN = info.RN;
    rules.RT = info.RT;
    rules.eMI = info.eMI;
    rules.MI = info.MI;
    rules.RO = info.RO;
    rules.AO = info.AO;
    return rules;
}

void Room::SetMaster(Player& player) {
    master = &player;
    info.RT = engine::TruncateUtf16(player.account.name, GameDefine::MAX_ROOMNAME_LENGTH);
}

void Room::Introduce(const Player& player, const Player* sender) {
    const Seat& seat = *SeatOf(player);
    BroadcastPerViewer(
        [&](const Player& viewer) {
            SYNC_WATING_ROOM_USER_INFO news;
            news.RN = info.RN;
            news.RUI = {UserFor(viewer, seat)};
            return news;
        },
        sender);
}

Seat& Room::Add(Player& player, int team, double now) {
    int number = 0;
    while (number < static_cast<int>(seats.size()) && seats[number].number == number) ++number;
    Seat& seat =
        *seats.insert(seats.begin() + number,
                      {.player = player.shared_from_this(), .number = number, .team = team, .since = now});
    player.room = this;
    if (!master) SetMaster(player);
    Count();
    return seat;
}

void Room::Remove(Player& player) {
    player.room = nullptr;
    std::erase_if(seats, [&](const Seat& seat) { return seat.player.get() == &player; });
    if (master == &player) {
        master = nullptr;
        leavers.clear();
        if (!seats.empty()) SetMaster(*seats.front().player);
    }
    Count();
}

void Room::Move(Seat& seat, int team) {
    if (std::exchange(seat.team, team) == team) return;
    Count();
    BroadcastPerViewer([&](const Player& viewer) {
        SYNC_CHANGE_TEAM change;
        change.RN = info.RN;
        change.TI = static_cast<std::uint8_t>(team);
        change.UKey = seat.player->KeyFor(viewer);
        return change;
    });
}

void Room::Count() {
    info.OC = In(kObserverTeam);
    info.MC = In(0) + In(1);
}

RoomUserInfo Room::UserFor(const Player& viewer, const Seat& seat) const {
    RoomUserInfo user;
    user.TI = static_cast<std::uint8_t>(seat.team);
    user.UKey = seat.player->KeyFor(viewer);
    user.SI = seat.number;
    user.ST = match && match->Find(*seat.player) ? eRoom_Playing : eRoom_Waiting;
    user.RM = seat.player.get() == master;
    user.NN = seat.player->account.name;
    user.TE = seat.player->Experience();
    user.VIP = seat.player->isVip;
    return user;
}

std::vector<RoomUserInfo> Room::UsersFor(const Player& viewer) const {
    std::vector<RoomUserInfo> users;
    for (const Seat& seat : seats) users.push_back(UserFor(viewer, seat));
    return users;
}

}  // namespace host
