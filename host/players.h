// The players who are signed in, and their connections.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>

#include "client/net/protocol/base_protocol.h"
#include "host/accounts.h"
#include "host/connection.h"
#include "host/timers.h"

namespace host {

class Room;

enum class Hub : int { Auth, Lobby, Game, Chat, Clan, Buddy };
inline constexpr std::array<std::string_view, 6> kHubNames{"AuthHub",      "LobbyHub", "GameHub",
                                                           "LobbyChatHub", "ClanHub",  "BuddyHub"};

// Returns the key by which clients identify other players. Each client identifies its own player by
// Account::secretKey instead, which is secret.
inline std::string PublicKey(std::int64_t account) { return "p" + std::to_string(account); }

class Player : public std::enable_shared_from_this<Player> {
public:
    explicit Player(Account account) : account(std::move(account)) {}

    // Does nothing if the player isn't connected to that hub.
    template <engine::HasFields Push>
    void Send(Hub hub, const Push& push, Connection::Delivery delivery = Connection::Delivery::Reliable) {
        Send(hub, Push::Fields().name, engine::ToJson(push), delivery);
    }
    void Send(Hub hub, std::string_view push, std::string_view json,
              Connection::Delivery delivery = Connection::Delivery::Reliable);

    // Returns the key by which messages to the client of `viewer` identify this player. That is the secret
    // key only in messages to the player himself, because whoever knows it can act as him.
    std::string KeyShownTo(const Player& viewer) const { return KeyShownTo(viewer, account.id); }
    static std::string KeyShownTo(const Player& viewer, std::int64_t account) {
        return viewer.account.id == account ? viewer.account.secretKey : PublicKey(account);
    }
    int Experience() const { return account.Balance(eFixedItem::Exp); }
    // All new players behind one IP address share their rate limits, so that nobody gets around them with new
    // accounts.
    std::string RateLimitKey() const {
        return account.HasPlayed() ? account.secretKey : "new players from " + address;
    }
    // Whether the connection to the game hub has been lost for at least that many seconds.
    bool IsDisconnected(double now, double seconds = 0) const {
        const Connection* const game = connections[static_cast<std::size_t>(Hub::Game)];
        return game && game->disconnectedAt && now - *game->disconnectedAt >= seconds;
    }

    Account account;

    // ---- the session ----

    std::string sessionToken, lobbyToken;      // both are needed to enter the lobby
    std::string returnToken;                   // needed to return from a channel to the list of channels
    double returnDeadline = 0;                 // until when returnToken is valid, on the servers' clock
    std::string address;                       // the IP address of the client that signed in
    std::string language;                      // language of the client's texts, for example "ENG"
    bool hasEnteredLobby = false;              // also true while the player is in a room or match
    bool isReplaced = false;                   // the player has signed in again, on another connection
    bool isVip = false;                        // wears a premium item
    std::map<int, std::set<int>> listedMails;  // uids of the mails that the client has got, by mailbox
    // A match against bots has ended. Missions count it when the client reports it to them.
    bool canCountTrainingForMissions = false;
    std::string lastSaveError;  // empty if the last change of the account was saved

    // ---- rooms ----

    struct Game {
        int mode, map;
        QivServerCommon::BaseProtocol::RoomRuleOption rules;
    };
    std::optional<Game> lastGame;  // what the player has played last, to find a similar room
    // Players who have played a match together can find each other's rooms again for a while.
    int lastMatchId = 0;        // the same for all players of that match
    double partyExpiresAt = 0;  // until when they can find each other's rooms, on the servers' clock
    Room* room = nullptr;

    std::array<Connection*, kHubNames.size()> connections{};  // by Hub; null where there is none
};
using PlayerPtr = std::shared_ptr<Player>;

class Players {
public:
    explicit Players(Timers& timers) : timers_(timers) {}

    // Creates a session. If the player is signed in elsewhere, that session ends.
    PlayerPtr SignIn(Connection& connection, Account account);
    PlayerPtr FindByKey(const std::string& key) const;  // null if the player isn't signed in
    PlayerPtr FindInLobby(const std::string& key, const std::string& name) const;
    PlayerPtr FindById(std::int64_t account) const;
    std::vector<PlayerPtr> All() const;
    int CountInLobby() const;

    void SetConnection(Connection& connection, Hub hub, const PlayerPtr& player);
    void OnDisconnected(Connection& connection);
    void LeaveLobby(Player& player);

    // Called when a player has left the lobby, or has lost his connection to the game hub.
    std::function<void(Player&)> onLeft = [](Player&) {};
    std::function<void(Player&)> onRenamed = [](Player&) {};

private:
    void EndReplacedSession(Player& old, const Connection& newConnection);
    void EndSessionLater(const PlayerPtr& player);

    Timers& timers_;
    std::unordered_map<std::string, PlayerPtr> bySecretKey_;
    std::unordered_map<std::int64_t, PlayerPtr> byAccountId_;  // the players of bySecretKey_
};

std::string RandomSecret();

}  // namespace host
