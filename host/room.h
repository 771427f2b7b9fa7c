// A room: its rules, and who is in it.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "client/net/protocol/mode_index.h"
#include "client/net/protocol/room_info.h"
#include "host/players.h"

namespace QivServerCommon::LobbyProtocol {
struct SYNC_CHANGE_WAITING_ROOM_INFO;
}

namespace host {

inline constexpr int kObserverTeam = 2;  // team 0 and team 1 play

struct Seat {
    PlayerPtr player;
    int number = 0;  // unique in the room; the master's successor has the lowest
    int team = 0;
    bool isReady = false;     // his count is over
    double since = 0;         // when he came
    double invitedUntil = 0;  // into the running match, even if it is about to end by now
};

class Match;

class Room {
public:
    Room();
    ~Room();

    enum class Phase { Waiting, Counting, Playing };

    QivServerCommon::LobbyProtocol::QivRoomInfo info;
    bool letsWatch = false;  // if it can be watched: not each mode can
    Phase phase = Phase::Waiting;
    Player* master = nullptr;
    std::vector<Seat> seats;  // by number
    std::optional<Timers::Id> timer;
    std::unique_ptr<Match> match;
    int groupId = 0;                      // of those who play it
    std::map<std::int64_t, int> leavers;  // accounts, and how often they had waited for its master in vain
    // Of a count, by their keys or by Player::RateLimitKey(): how long they stay out.
    std::map<std::string, double> lockedOutUntil;

    Seat* SeatOf(const Player& player) {
        const auto seat = std::ranges::find(seats, &player, [](const Seat& one) { return one.player.get(); });
        return seat == seats.end() ? nullptr : &*seat;
    }
    // Where everybody fights for himself, only those who watch are.
    bool AreMates(const Seat& a, const Seat& b) const {
        return a.team == b.team && (info.eMI != ModeIndex_DeathMatch || a.team == kObserverTeam);
    }
    int In(int team) const;  // also who has lost his line in the match, and is awaited
    int TeamHolds(int team) const;
    // For somebody new, none if the room is full. `own`: where both teams are even.
    std::optional<int> FreeTeam(int own = 0) const;
    const QivServerCommon::LobbyProtocol::QivRoomInfo& Current();  // with how far its match is
    QivServerCommon::LobbyProtocol::SYNC_CHANGE_WAITING_ROOM_INFO Rules() const;
    void SetMaster(Player& player);                                        // the room bears his name
    void Introduce(const Player& player, const Player* sender = nullptr);  // as BroadcastPerViewer()

    Seat& Add(Player& player, int team, double now);
    void Remove(Player& player);
    void Move(Seat& seat, int team);  // all hear of it

    // As the client at that player's hands may see them.
    QivServerCommon::LobbyProtocol::RoomUserInfo UserFor(const Player& viewer, const Seat& seat) const;
    std::vector<QivServerCommon::LobbyProtocol::RoomUserInfo> UsersFor(const Player& viewer) const;

    // `sender` hears nothing of it; none: all hear.
    template <engine::HasFields Push>
    void Broadcast(const Push& push, const Player* sender = nullptr,
                   Connection::Delivery weight = Connection::Delivery::Reliable) {
        const std::string json = engine::ToJson(push);
        for (const Seat& seat : seats)
            if (seat.player.get() != sender) seat.player->Send(Hub::Game, Push::Fields().name, json, weight);
    }
    // For pushes that name players by their keys: `push(viewer)`.
    template <class Make>
    void BroadcastPerViewer(const Make& push, const Player* sender = nullptr) const {
        for (const Seat& seat : seats)
            if (seat.player.get() != sender) seat.player->Send(Hub::Game, push(*seat.player));
    }

private:
    void Count();
};

}  // namespace host
