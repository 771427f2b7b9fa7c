// The state that all hubs share: the game's tables, accounts, players who are online, clans and friends.
#pragma once

#include "client/net/protocol/mail_protocol.h"
#include "engine/core/date.h"
#include "host/announcements.h"
#include "host/clans.h"
#include "host/friends.h"
#include "host/missions.h"
#include "host/players.h"
#include "host/rate_limiter.h"

namespace host {

inline constexpr eFixedItem kGold = eFixedItem::Point1;  // index of the gold in Account::balances
inline constexpr int kUnlimitedHours = -1;  // Gift::hours and Item::hours of an item that lasts forever

struct ServerContext {
    GameTables tables;
    Accounts accounts;
    Players players;
    Timers& timers;
    const std::string hubUrl;
    const std::int64_t startTime;  // seconds since 1970
    const Log log;
    Clans clans{accounts.GetDatabase()};
    Friends friends{accounts.GetDatabase()};
    Missions missions{*this};
    RateLimiter rateLimiter{timers};
    Announcements announcements{*this};

    std::int64_t UnixTime() const;
    engine::Date LocalTime() const;       // the date and time of the local time zone
    std::int64_t LocalDayNumber() const;  // the local date as a number of days, which grows by 1 at midnight

    QivServerCommon::BaseProtocol::USER_PROFILE PublicProfileOf(const Account& account);
    QivServerCommon::BaseProtocol::USER_PROFILE OwnProfileOf(const Account& account);

    // ---- changing accounts ----

    // Runs `change` in a transaction, and saves the account. If `change` throws, or nothing can be written,
    // the account and everything else in the database stay as they were.
    void ChangeAccount(Player& player, const std::function<void()>& change);
    // Like ChangeAccount(), for changes that the game can go on without. If they fail, returns false
    // and logs `errorPrefix` with the reason.
    bool TryChangeAccount(Player& player, const std::string& errorPrefix,
                          const std::function<void()>& change);

    // Sends a message about a change of the database once the change is written, and never if it fails.
    template <engine::HasFields Push>
    void SendAfterCommit(Player& player, const Push& push) {
        accounts.RunAfterCommit([&player, push] { player.Send(Hub::Lobby, push); });
    }

    // ---- giving items; the caller saves the account ----

    // What a player was given. Gold and the like are counters of the account, other items are in its
    // inventory.
    struct Granted {
        Gift received;       // can differ from what was meant: see ReplaceDuplicate()
        int currency = -1;   // for gold and the like: index into Account::balances; -1 for other items
        int newBalance = 0;  // the counter's new value
        std::optional<Item> item;
    };
    Granted GrantGift(Player& player, const Gift& intended);
    Item GiveItem(Player& player, const Gift& gift);
    void SendMail(Player& player, const Accounts::Mail& mail);

    // Whether the player owns the item forever, and could do nothing with a second one.
    bool OwnsForever(const Player& player, int item);
    // Returns half of the item's price if the player owns it forever, otherwise the gift itself.
    Gift ReplaceDuplicate(const Player& player, const Gift& gift);

    // ---- limits for messages and requests between players ----

    // Returns whether the sender may send something to `recipient` now, and counts what he sends. `recipient`
    // can be a player, a clan or a chat room. `action` names what is sent: each action has its own limit.
    bool TryCountMessageTo(const std::string& recipient, const Player& sender, const RateLimit& limit,
                           const std::string& action);

    // Chooses which request has to go when a list of friend requests or clan applications is full, and
    // returns the account that made it. `requests` are sorted, the oldest first.
    template <class Requests>
    std::int64_t RequestToDrop(const Requests& requests) {
        const auto isFromNewPlayer = [this](const auto& request) {
            const auto account = accounts.FindById(request.accountId);
            return !account || !account->HasPlayed();
        };
        const auto oldestOfNewPlayers = std::ranges::find_if(requests, isFromNewPlayer);
        return (oldestOfNewPlayers == requests.end() ? requests.begin() : oldestOfNewPlayers)->accountId;
    }

private:
    bool TryConsumeNewPlayerLimits(const std::string& address, const RateLimit& limit,
                                   const std::string& action, const std::string& recipient);
    void ExchangeCompleteSets(Player& player, const QivData::ItemPieceInfoTable::Info& pieceInfo,
                              Item& stack);
    Item GivePieces(Player& player, const Gift& newPieces);
};

}  // namespace host
