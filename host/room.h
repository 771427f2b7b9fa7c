// A room, in which players meet for a match: its rules, its players and, after the start, the match.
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

inline constexpr int kObserverTeam = 2;  // teams 0 and 1 play

// A player's place in a room. Times are in seconds, on the servers' clock.
struct Seat {
    PlayerPtr player;
    // Unique in the room. When the owner leaves, the player with the lowest number becomes the new owner.
    int number = 0;
    int team = 0;
    bool isCountdownOver = false;  // whether the player's client has finished the countdown
    double joinedAt = 0;
    // Until this time, the player may join the running match, even when the match is too close to its end for
    // other new players.
    double canJoinMatchUntil = 0;
};

class Match;

class Room {
public:
    Room();
    ~Room();

    enum class Phase { Waiting, Countdown, Playing };

    QivServerCommon::LobbyProtocol::QivRoomInfo info;
    // The owner's wish, which is kept while the room has a game mode without observers.
    bool wantsObservers = false;
    Phase phase = Phase::Waiting;
    Player* owner = nullptr;
    std::vector<Seat> seats;  // sorted by number
    std::optional<Timers::Id> countdownTimer;
    std::unique_ptr<Match> match;  // null before the match starts
    int matchId = 0;               // players remember it to find each other again: see Player::lastMatchId
    // By account: how often the player has left after waiting in vain for the owner to start the match.
    std::map<std::int64_t, int> unsuccessfulWaits;
    // Players who have left during a countdown can't come back for a while. The keys are those of accounts,
    // or Player::RateLimitKey().
    std::map<std::string, double> lockedOutUntil;

    // ---- fields of `info` ----
    int Number() const { return info.Number(); }
    int Mode() const { return info.Mode(); }
    int MapId() const { return info.MapID(); }
    int PlayerCount() const { return info.PlayerCount(); }  // without observers
    int MaxPlayers() const { return info.MaxPlayers(); }
    int ObserverCount() const { return info.ObserverCount(); }
    bool HasPassword() const { return info.HasPassword(); }
    const std::string& Password() const { return info.Password(); }  // empty for none
    void SetPassword(const std::string& password) { info.SetPassword(password); }
    bool IsOpenToObservers() const { return info.AllowsObservers(); }
    void SetOpenToObservers(bool isOpen) { info.SetAllowsObservers(isOpen); }
    // Whether players can join the running match.
    bool IsOpenToLateJoiners() const { return info.AllowsLateJoin(); }
    void SetOpenToLateJoiners(bool isOpen) { info.SetAllowsLateJoin(isOpen); }
    bool IsRaid() const { return Mode() == ModeIndex_AIRaid; }

    // Null if the player isn't in the room.
    Seat* SeatOf(const Player& player) {
        const auto isHis = [&](const Seat& seat) { return seat.player.get() == &player; };
        const auto seat = std::ranges::find_if(seats, isHis);
        return seat == seats.end() ? nullptr : &*seat;
    }
    // In a death match, only observers are team mates.
    bool AreTeammates(const Seat& a, const Seat& b) const {
        return a.team == b.team && (Mode() != ModeIndex_DeathMatch || a.team == kObserverTeam);
    }
    int TeamSize(int team) const;  // with reserved places for disconnected players
    int TeamCapacity(int team) const;
    // The team for a new player, or null if the room is full. If both teams are equal, it is the preferred
    // one.
    std::optional<int> TeamWithSpace(int preferredTeam = 0) const;
    // Updates the numbers of players and the progress of the match in `info`, and returns it.
    const QivServerCommon::LobbyProtocol::QivRoomInfo& UpdateAndGetInfo();
    QivServerCommon::LobbyProtocol::SYNC_CHANGE_WAITING_ROOM_INFO RoomSettingsMessage() const;
    void SetOwner(Player& player);  // the room gets his name as its title

    Seat& Add(Player& player, int team, double now);
    void Remove(Player& player);  // if he is the owner, ReplaceOwner() must follow
    void ReplaceOwner();
    void ChangeTeam(Seat& seat, int team);  // tells everybody in the room, too

    // What the client of `viewer` gets about the room's players.
    QivServerCommon::LobbyProtocol::RoomUserInfo UserInfoFor(const Player& viewer, const Seat& seat) const;
    std::vector<QivServerCommon::LobbyProtocol::RoomUserInfo> UserInfosFor(const Player& viewer) const;

    // Sends a message to all players of the room.
    template <engine::HasFields Push>
    void Broadcast(const Push& push) {
        SendToAllExcept(nullptr, push);
    }
    template <engine::HasFields Push>
    void BroadcastToOthers(const Player& player, const Push& push) {
        SendToAllExcept(&player, push);
    }
    // Sends a message that contains a player's key, which is different for himself and for others.
    // `createPush(viewer)` returns the message for one player.
    template <class CreatePush>
    void BroadcastPerViewer(const CreatePush& createPush, const Player* excluded = nullptr) const {
        for (const Seat& seat : seats)
            if (seat.player.get() != excluded) seat.player->Send(Hub::Game, createPush(*seat.player));
    }
    // Sends what clients know about `player`, for example after he has joined or has changed his name.
    void BroadcastUserInfo(const Player& player, const Player* excluded = nullptr);

private:
    template <engine::HasFields Push>
    void SendToAllExcept(const Player* excluded, const Push& push) {
        const std::string json = engine::ToJson(push);
        for (const Seat& seat : seats)
            if (seat.player.get() != excluded) seat.player->Send(Hub::Game, Push::Fields().name, json);
    }
    void UpdatePlayerCounts();
};

}  // namespace host
