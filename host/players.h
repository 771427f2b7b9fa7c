// Who is here: everybody who has signed in, and the connections that are his.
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

// A player has three names: his nickname, which people read and may change; his key, which lets him in and
// only he gets; and this one, by which clients tell him from others.
inline std::string PublicKey(std::int64_t account) { return "p" + std::to_string(account); }

class Player : public std::enable_shared_from_this<Player> {
public:
    explicit Player(Account account) : account(std::move(account)) {}

    // Nothing happens where he has no connection to that hub.
    template <engine::HasFields Push>
    void Send(Hub hub, const Push& push, Connection::Delivery weight = Connection::Delivery::Reliable) {
        Send(hub, Push::Fields().name, engine::ToJson(push), weight);
    }
    void Send(Hub hub, std::string_view push, std::string_view json,
              Connection::Delivery weight = Connection::Delivery::Reliable);

    std::string KeyFor(const Player& viewer) const { return KeyFor(viewer, account.id); }
    static std::string KeyFor(const Player& viewer, std::int64_t account) {
        return viewer.account.id == account ? viewer.account.key : PublicKey(account);
    }
    int Experience() const { return account.Counter(eFixedItem::Exp); }
    // Whose allowances he uses. One machine can make any number of new players, so they share theirs.
    std::string RateLimitKey() const {
        return account.HasPlayed() ? account.key : "new players from " + address;
    }
    bool IsAway(double now, double since = 0) const {  // his game's line has broken, so many seconds ago
        const Connection* const line = connections[static_cast<std::size_t>(Hub::Game)];
        return line && line->brokenAt && now - *line->brokenAt >= since;
    }

    Account account;
    std::string token, lobbyKey;  // both open the lobby
    std::string moveKey;          // with it he comes back from a channel
    std::string address;          // of the machine where he has signed in
    std::string language;         // of his client's texts: "ENG"
    double mayMoveUntil = 0;      // and so long, on the host's clock
    bool isInLobby = false;
    bool isVip = false;       // he wears something special
    bool isReplaced = false;  // he has signed in anew, from elsewhere
    // By box: those that he has been shown.
    std::map<int, std::set<int>> seenMails;
    bool hasTrained = false;  // a match against bots that isn't counted yet
    std::string complaint;    // what could not be saved of him last
    struct Game {             // that a room has played
        int mode, map;
        QivServerCommon::BaseProtocol::RoomRuleOption rules;
    };
    std::optional<Game> lastGame;
    int groupId = 0;           // the same for all who have just played together …
    double togetherUntil = 0;  // … and so long they find each other again
    Room* room = nullptr;
    std::array<Connection*, kHubNames.size()> connections{};
};
using PlayerPtr = std::shared_ptr<Player>;

class Players {
public:
    explicit Players(Timers& timers) : timers_(timers) {}

    PlayerPtr Enter(Connection& auth, Account account);                       // the newest sign-in wins
    PlayerPtr WithKey(const std::string& key) const;                          // none if he isn't here
    PlayerPtr Inside(const std::string& key, const std::string& name) const;  // the same, of the lobby
    PlayerPtr WithId(std::int64_t account) const;
    std::vector<PlayerPtr> All() const;
    int InLobby() const;

    void Bind(Connection& connection, Hub hub, const PlayerPtr& player);
    void Left(Connection& connection);
    void LeaveLobby(Player& player);

    std::function<void(Player&)> onGone = [](Player&) {};     // from the lobby or the game hub
    std::function<void(Player&)> onRenamed = [](Player&) {};  // who knows him has to hear of it

private:
    void ForgetLater(const PlayerPtr& player);

    Timers& timers_;
    std::unordered_map<std::string, PlayerPtr> byKey_;
    std::unordered_map<std::int64_t, PlayerPtr> byId_;  // the same
};

std::string NewSecret();

}  // namespace host
