#include "host/server_context.h"

namespace host {

namespace {
constexpr int kMaxCounter = 2'000'000'000;  // the most gold and the like that a player can have
// Index into USER_PROFILE::userbaselog. Account::statistics has no value there.
constexpr int kExperienceStatistic = 0;

// What a player gets for a complete stack of pieces.
Gift CompleteItemOf(const QivData::ItemPieceInfoTable::Info& pieceInfo) {
    return {.item = pieceInfo.GetItemCode,
            .count = std::max(pieceInfo.Count, 1),
            .hours = pieceInfo.Hour > 0 ? pieceInfo.Hour : kUnlimitedHours};
}
}  // namespace

std::int64_t ServerContext::UnixTime() const {
    return startTime + static_cast<std::int64_t>(timers.Now() + timers.calendarOffset);
}

// Returns the current date and time in the server's time zone.
engine::Date ServerContext::LocalTime() const {
    const engine::Date utcTime = engine::Date::FromUnixTime(UnixTime());
    return utcTime.ToLocal();
}

// Returns a number that grows by 1 at each local midnight, to tell whether a new day has begun.
std::int64_t ServerContext::LocalDayNumber() const { return LocalTime().ticks / engine::Date::kDay; }

// Returns the content of a player's profile page, as other players' clients get it.
QivServerCommon::BaseProtocol::USER_PROFILE ServerContext::PublicProfileOf(const Account& account) {
    QivServerCommon::BaseProtocol::USER_PROFILE profile;
    profile.UKey = PublicKey(account.id);
    profile.SetNickname(account.name);
    profile.userweaponlog = account.weaponStatistics;  // hits and shots
    profile.userbaselog = account.statistics;          // general statistics
    // The account keeps the experience as a counter, but clients look for it among the statistics.
    profile.userbaselog[kExperienceStatistic] = account.Balance(eFixedItem::Exp);
    if (const auto clan = clans.ClanOfMember(account.id))
        profile.SetClan(clan->name, /*symbol=*/clan->emblem.Symbol());
    return profile;
}

// Returns the content of a player's profile page for his own client, which knows him by his secret key.
QivServerCommon::BaseProtocol::USER_PROFILE ServerContext::OwnProfileOf(const Account& account) {
    auto profile = PublicProfileOf(account);
    profile.UKey = account.secretKey;
    return profile;
}

// ---- changing accounts ----

// Runs `change` in a transaction, and saves the account. If anything fails, the account in memory is
// restored, too.
void ServerContext::ChangeAccount(Player& player, const std::function<void()>& change) {
    const Account before = player.account;
    try {
        accounts.RunInTransaction([&] {
            change();
            accounts.Save(player.account);
        });
    } catch (...) {
        player.account = before;
        throw;
    }
}

// Changes an account like ChangeAccount(), but logs an error instead of throwing it. If the disk is full,
// each attempt fails, maybe for days. Therefore an error that repeats the player's last one isn't logged.
bool ServerContext::TryChangeAccount(Player& player, const std::string& errorPrefix,
                                     const std::function<void()>& change) {
    try {
        ChangeAccount(player, change);
        player.lastSaveError.clear();
        return true;
    } catch (const std::exception& error) {
        const std::string message = errorPrefix + ": " + error.what();
        if (message != player.lastSaveError) log(message);
        player.lastSaveError = message;
        return false;
    }
}

// ---- giving items ----

// Whether a second item of this kind would be useless to the player, because he has one without a time limit.
// Items that players collect, like gold and pieces, are never useless.
bool ServerContext::OwnsForever(const Player& player, int item) {
    const auto* row = tables.items.GetItem(item);
    const bool isCounter = tables.CounterIndex(item) >= 0,
               isPiece = tables.itemPieces.GetByItemID(item) != nullptr;
    if (!row || !row->IsUnique() || isCounter || isPiece) return false;
    return std::ranges::any_of(accounts.LoadItems(player.account.id),
                               [item](const Item& owned) { return owned.id == item && owned.hours < 0; });
}

// Replaces a gift by half of its price if the player owns the item forever, because a second one would be
// useless to him. The price is what the shop asks for the item with the same duration as the gift. An offer's
// PriceType is the item id of the currency.
Gift ServerContext::ReplaceDuplicate(const Player& player, const Gift& gift) {
    constexpr int kDefaultGold = 50;  // the price of items that the shop doesn't sell
    if (!OwnsForever(player, gift.item)) return gift;
    const bool isLimited = gift.hours > 0;
    for (const auto& offer : tables.shop.Infos.Info) {
        if (offer.GetItemCode != gift.item || (offer.Hour > 0) != isLimited) continue;
        const double offersPerGift = isLimited ? double(gift.hours) / offer.Hour : 1;
        return {offer.PriceType, std::max(static_cast<int>(offer.Price * offersPerGift / 2), 1)};
    }
    return {kGoldItemId, kDefaultGold};
}

// Adds a gift to the player's counters, like gold, or to his inventory. Returns what he has really got,
// because a second item of the same kind can be replaced by gold.
ServerContext::Granted ServerContext::GrantGift(Player& player, const Gift& intended) {
    const Gift received = ReplaceDuplicate(player, intended);
    const int counter = tables.CounterIndex(received.item);
    if (counter >= 0) {
        int& count = player.account.balances[counter];
        count = static_cast<int>(std::min<std::int64_t>(std::int64_t{count} + received.count, kMaxCounter));
        return {.received = received, .currency = counter, .newBalance = count, .item = {}};
    }
    const bool isPiece = tables.itemPieces.GetByItemID(received.item) != nullptr;
    return {.received = received,
            .item = isPiece ? GivePieces(player, received) : GiveItem(player, received)};
}

// Gives an item to the player. If he has the same item already, the kind of item decides whether the old one
// lasts longer or a second one is added. Some kinds only last longer if the new item lasts forever.
Item ServerContext::GiveItem(Player& player, const Gift& gift) {
    const auto* row = tables.items.GetItem(gift.item);
    const bool isForever = gift.hours < 0;
    const bool canExtend = row && (row->ExtendsDuration() || (row->IsUnique() && isForever));
    if (canExtend)
        for (Item& owned : accounts.LoadItems(player.account.id)) {
            if (owned.id != gift.item) continue;
            accounts.ExtendItem(owned, gift.hours, UnixTime());
            return owned;
        }
    return accounts.AddItem(player.account.id, gift);
}

// Takes each full set of pieces out of the stack, and sends the player the complete item for it by mail.
void ServerContext::ExchangeCompleteSets(Player& player, const QivData::ItemPieceInfoTable::Info& pieceInfo,
                                         Item& stack) {
    const bool canBeExchanged = pieceInfo.Use && pieceInfo.NeedCount > 0;
    if (!canBeExchanged) return;
    while (stack.count >= pieceInfo.NeedCount) {
        SendMail(player, {.title = text_id::kPiecesCompleteTitle,
                          .text = text_id::kPiecesComplete,
                          .gift = CompleteItemOf(pieceInfo)});
        stack.count -= pieceInfo.NeedCount;
    }
}

// Gives the player pieces of an item, which are collected in one stack. When the stack is complete, he gets
// the item itself by mail. Returns the stack, which has the count 0 if it was used up and deleted.
Item ServerContext::GivePieces(Player& player, const Gift& newPieces) {
    const auto& pieceInfo = *tables.itemPieces.GetByItemID(newPieces.item);
    Item stack = accounts.AddToStack(player.account.id, newPieces);
    ExchangeCompleteSets(player, pieceInfo, stack);
    if (stack.count > 0)
        accounts.SetItemCount(stack.uid, stack.count);
    else
        accounts.DeleteItem(player.account.id, stack.uid);
    return stack;
}

void ServerContext::SendMail(Player& player, const Accounts::Mail& mail) {
    accounts.SendMail(player.account.id, mail, UnixTime());
    SendAfterCommit(player, QivServerCommon::LobbyProtocol::SYNC_NEW_MAIL());
}

// ---- limits for messages and requests between players ----

// Counts a message or request to another player, and returns false if the sender has sent too many. All new
// players behind one IP address also share further limits: see TryConsumeNewPlayerLimits().
bool ServerContext::TryCountMessageTo(const std::string& recipient, const Player& sender,
                                      const RateLimit& limit, const std::string& action) {
    const bool isWithinOwnLimit = rateLimiter.TryConsume(limit, action + " by " + sender.account.secretKey);
    if (!isWithinOwnLimit) return false;
    return sender.account.HasPlayed() || TryConsumeNewPlayerLimits(sender.address, limit, action, recipient);
}

// Counts a message for all new players behind one IP address together, because otherwise players could get
// around their own limit by creating many accounts. The first shared limit is for messages to the same
// recipient. The second is for all messages, and higher, so that many honest players in one place, for
// example a school, aren't blocked.
bool ServerContext::TryConsumeNewPlayerLimits(const std::string& address, const RateLimit& limit,
                                              const std::string& action, const std::string& recipient) {
    constexpr double kLimitFactor = 10;  // the second limit allows as much as ten players could send
    const std::string senders = action + " by new players from " + address;
    const bool canSendToRecipient = rateLimiter.TryConsume(limit, senders + " to " + recipient);
    if (!canSendToRecipient) return false;
    const RateLimit limitForAllRecipients{.burst = limit.burst * kLimitFactor,
                                          .secondsPerUse = limit.secondsPerUse / kLimitFactor};
    return rateLimiter.TryConsume(limitForAllRecipients, senders);
}

}  // namespace host
