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
    const bool allowsObservers = info.AllowsObservers();
    const int maxObservers = info.MaxObservers();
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
        change.SetRoomNumber(Number());
        change.SetTeam(team);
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
    info.SetTitle(engine::TruncateUtf16(player.account.name, GameDefine::MAX_ROOMNAME_LENGTH));
}

// ---- messages for clients ----

void Room::UpdatePlayerCounts() {
    info.SetUserCounts(/*players=*/TeamSize(0) + TeamSize(1), /*observers=*/TeamSize(kObserverTeam));
}

const QivRoomInfo& Room::UpdateAndGetInfo() {
    UpdatePlayerCounts();
    info.SetMatchProgress(match ? match->Progress() : 0);
    return info;
}

// The message that tells clients the room's title, game mode, map and rules.
SYNC_CHANGE_WAITING_ROOM_INFO Room::RoomSettingsMessage() const {
    SYNC_CHANGE_WAITING_ROOM_INFO rules;
    rules.SetRoomNumber(Number());
    rules.SetTitle(info.Title());
    rules.SetMode(Mode());
    rules.SetMap(MapId());
    rules.SetRules(info.Rules());
    rules.SetAllowsObservers(info.AllowsObservers());
    return rules;
}

// Tells the clients in the room the player's name, team, level and state.
void Room::BroadcastUserInfo(const Player& player, const Player* excluded) {
    const Seat& seat = *SeatOf(player);
    const auto createPush = [&](const Player& viewer) {
        SYNC_WATING_ROOM_USER_INFO push;
        push.SetRoomNumber(Number());
        push.AddUser(UserInfoFor(viewer, seat));
        return push;
    };
    BroadcastPerViewer(createPush, excluded);
}

// What clients show of a player in the list of the room. `viewer` is the player whose client gets it.
RoomUserInfo Room::UserInfoFor(const Player& viewer, const Seat& seat) const {
    const Player& player = *seat.player;
    const bool isPlaying = match && match->FindFighter(player);
    RoomUserInfo user;
    user.SetTeam(seat.team);
    user.UKey = player.KeyShownTo(viewer);  // key; only he himself gets the secret one
    user.SetSeat(seat.number);
    user.SetState(isPlaying ? eRoom_Playing : eRoom_Waiting);
    user.SetMaster(&player == owner);
    user.SetNickname(player.account.name);
    user.SetTotalExperience(player.Experience());
    user.SetWearsPremiumItem(player.isVip);
    return user;
}

std::vector<RoomUserInfo> Room::UserInfosFor(const Player& viewer) const {
    std::vector<RoomUserInfo> users;
    for (const Seat& seat : seats) users.push_back(UserInfoFor(viewer, seat));
    return users;
}

}  // namespace host
