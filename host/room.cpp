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

// ---- teams ----

int Room::TeamSize(int team) const {
    const auto seated = std::ranges::count(seats, team, &Seat::team);
    return static_cast<int>(seated) + (match ? match->ReservedSeats(team) : 0);
}

int Room::TeamCapacity(int team) const {
    const bool allowsObservers = info.AO;
    const int maxObservers = info.MOC;
    if (team == kObserverTeam) return allowsObservers ? maxObservers : 0;
    if (IsRaid()) return team == 0 ? MaxPlayers() : 0;  // a raid has a single team
    return MaxPlayers() / 2;
}

// Returns a team with space for a new player. If both teams are full, that is the observers' team, or null if
// nobody else can observe.
std::optional<int> Room::TeamWithSpace(int preferredTeam) const {
    const int otherTeam = 1 - preferredTeam;
    const bool hasSpace = TeamSize(0) + TeamSize(1) < MaxPlayers();
    if (hasSpace) {
        const bool canTakePreferred = IsRaid() || TeamSize(preferredTeam) <= TeamSize(otherTeam);
        return canTakePreferred ? preferredTeam : otherTeam;
    }
    if (TeamSize(kObserverTeam) < TeamCapacity(kObserverTeam)) return kObserverTeam;
    return std::nullopt;
}

// Moves a player to another team, and tells everybody in the room. Each client gets a message of its own,
// because only the player himself may see his secret key.
void Room::ChangeTeam(Seat& seat, int team) {
    if (seat.team == team) return;
    seat.team = team;
    UpdatePlayerCounts();
    BroadcastPerViewer([&](const Player& viewer) {
        SYNC_CHANGE_TEAM change;
        change.RN = Number();                           // room number
        change.TI = static_cast<std::uint8_t>(team);    // the new team
        change.UKey = seat.player->KeyShownTo(viewer);  // the player's key
        return change;
    });
}

// ---- players ----

// Adds a player to the room, with the lowest free seat number. Seats are sorted by number, so that the new
// seat belongs into the first gap.
Seat& Room::Add(Player& player, int team, double now) {
    int number = 0;
    while (number < static_cast<int>(seats.size()) && seats[number].number == number) ++number;
    const auto inserted =
        seats.insert(seats.begin() + number,
                     {.player = player.shared_from_this(), .number = number, .team = team, .joinedAt = now});
    player.room = this;
    if (!owner) SetOwner(player);
    UpdatePlayerCounts();
    return *inserted;
}

void Room::Remove(Player& player) {
    player.room = nullptr;
    std::erase_if(seats, [&](const Seat& seat) { return seat.player.get() == &player; });
    UpdatePlayerCounts();
}

// Makes the player with the lowest seat number the owner, after the old owner has left.
void Room::ReplaceOwner() {
    owner = nullptr;
    unsuccessfulWaits.clear();  // the players were tired of waiting for the old owner
    if (!seats.empty()) SetOwner(*seats.front().player);
}

void Room::SetOwner(Player& player) {
    owner = &player;
    info.RT = engine::TruncateUtf16(player.account.name, GameDefine::MAX_ROOMNAME_LENGTH);  // title
}

// ---- messages for clients ----

void Room::UpdatePlayerCounts() {
    info.OC = TeamSize(kObserverTeam);    // number of observers
    info.MC = TeamSize(0) + TeamSize(1);  // number of players
}

const QivRoomInfo& Room::UpdateAndGetInfo() {
    UpdatePlayerCounts();
    info.PV = match ? match->Progress() : 0;  // the round, or the seconds played
    return info;
}

// The message that tells clients the room's title, game mode, map and rules.
SYNC_CHANGE_WAITING_ROOM_INFO Room::RoomSettingsMessage() const {
    SYNC_CHANGE_WAITING_ROOM_INFO rules;
    rules.RN = Number();  // room number
    rules.RT = info.RT;   // title
    rules.eMI = Mode();   // game mode
    rules.MI = MapId();   // map
    rules.RO = info.RO;   // goal, time and other options
    rules.AO = info.AO;   // whether observers are allowed
    return rules;
}

// Tells the clients in the room the player's name, team, level and state.
void Room::BroadcastUserInfo(const Player& player, const Player* excluded) {
    const Seat& seat = *SeatOf(player);
    const auto createPush = [&](const Player& viewer) {
        SYNC_WATING_ROOM_USER_INFO push;
        push.RN = Number();                      // room number
        push.RUI = {UserInfoFor(viewer, seat)};  // players
        return push;
    };
    BroadcastPerViewer(createPush, excluded);
}

// What clients show of a player in the list of the room. `viewer` is the player whose client gets it.
RoomUserInfo Room::UserInfoFor(const Player& viewer, const Seat& seat) const {
    const Player& player = *seat.player;
    const bool isPlaying = match && match->FindFighter(player);
    RoomUserInfo user;
    user.TI = static_cast<std::uint8_t>(seat.team);       // team
    user.UKey = player.KeyShownTo(viewer);                // key; only he himself gets the secret one
    user.SI = seat.number;                                // seat number
    user.ST = isPlaying ? eRoom_Playing : eRoom_Waiting;  // state
    user.RM = &player == owner;                           // whether he is the owner
    user.NN = player.account.name;                        // nickname
    user.TE = player.Experience();                        // total experience
    user.VIP = player.isVip;                              // wears a premium item
    return user;
}

std::vector<RoomUserInfo> Room::UserInfosFor(const Player& viewer) const {
    std::vector<RoomUserInfo> users;
    for (const Seat& seat : seats) users.push_back(UserInfoFor(viewer, seat));
    return users;
}

}  // namespace host
