// What all hubs share.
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

inline constexpr int kMostOfOne = 2'000'000'000;

struct Realm {
    GameTables tables;
    Accounts accounts;
    Players players;
    Timers& timers;
    const std::string hubs;      // their address
    const std::int64_t started;  // seconds since 1970
    const Log log;
    Clans clans{accounts.Store()};
    Friends friends{accounts.Store()};
    Missions missions{*this};
    RateLimiter rateLimiter{timers};
    Announcements announcements{*this};

    std::int64_t UnixTime() const { return started + static_cast<std::int64_t>(timers.Now() + timers.ahead); }
    engine::Date Local() const {  // as the clock on the wall shows it
        return engine::Date::OfUnix(UnixTime()).ToLocal();
    }
    std::int64_t Today() const { return Local().ticks / engine::Date::kDay; }

    QivServerCommon::BaseProtocol::USER_PROFILE ProfileOf(const Account& account) {
        QivServerCommon::BaseProtocol::USER_PROFILE profile;
        profile.UKey = account.key;
        profile.NN = account.name;
        profile.userbaselog = account.baseLog;
        profile.userbaselog[0] = account.Counter(eFixedItem::Exp);
        profile.userweaponlog = account.weaponLog;
        if (const auto clan = clans.Joined(account.id)) {
            profile.CN = clan->CN;
            profile.CM = clan->MI.M;
        }
        return profile;
    }

    // Of what a Change does: nobody hears of something that isn't his in the end.
    template <engine::HasFields Push>
    void SendAfterCommit(Player& player, const Push& push) {
        accounts.AfterCommit([&player, push] { player.Send(Hub::Lobby, push); });
    }

    // Whether he may write to somebody, or where others read it. One machine can make any number of new
    // players: all of them together write no more to each than one does, and no more than a school that plays
    // there.
    bool MayWrite(const Player& player, const RateLimit& rule, const std::string& what,
                  const std::string& to) {
        constexpr double kSchool = 10;
        const auto take = [&](const std::string& who, double times) {
            return rateLimiter.TryConsume({rule.burst * times, rule.interval / times}, what + " by " + who);
        };
        const std::string crowd = "new players from " + player.address;
        return take(player.account.key, 1) &&
               (player.account.HasPlayed() || (take(crowd + " to " + to, 1) && take(crowd, kSchool)));
    }

    // Strangers keep nobody out where too many wait: whoever has waited longest makes room, and rather one
    // who has never played.
    template <class Waiting>
    std::int64_t MakesRoom(const Waiting& waiting) {
        const auto isNew = [this](const auto& one) {
            const auto account = accounts.FindById(one.account);
            return !account || !account->HasPlayed();
        };
        const auto found = std::ranges::find_if(waiting, isNew);
        return (found == waiting.end() ? waiting.begin() : found)->account;
    }

    // He has it for good: another one would only lie there, or end one day and seem to be his own.
    bool HasEnoughOf(const Player& player, int item) {
        const auto* row = tables.items.GetItem(item);
        const auto isForGood = [item](const Item& his) { return his.id == item && his.hours < 0; };
        return row && row->IsUnique() && tables.FixedSlot(item) < 0 && !tables.pieces.GetByItemID(item) &&
               std::ranges::any_of(accounts.Items(player.account.id), isForGood);
    }
    // What a gift is for him: half its price, if he has enough of it.
    Gift ReplaceDuplicate(const Player& player, const Gift& gift) {
        constexpr int kLeast = 50;
        if (!HasEnoughOf(player, gift.item)) return gift;
        for (const auto& offer : tables.shop.Infos.Info) {
            if (offer.GetItemCode != gift.item || (offer.Hour > 0) != (gift.hours > 0)) continue;
            const double times = offer.Hour > 0 ? double(gift.hours) / offer.Hour : 1;
            return {offer.PriceType, std::max(static_cast<int>(offer.Price * times / 2), 1)};
        }
        return {kGoldItem, kLeast};
    }

    // Into the account's counters, or among its items. Part of a Change.
    struct Granted {
        Gift gift;                 // what it was in the end
        int slot = -1, count = 0;  // the counter and its new value
        std::optional<Item> item;
    };
    Granted Grant(Player& player, const Gift& meant) {
        const Gift gift = ReplaceDuplicate(player, meant);
        const int slot = tables.FixedSlot(gift.item);
        if (slot < 0 && tables.pieces.GetByItemID(gift.item)) return {gift, -1, 0, AddPieces(player, gift)};
        if (slot < 0) return {gift, -1, 0, GiveItem(player, gift)};
        int& count = player.account.counts[slot];
        count = static_cast<int>(std::min<std::int64_t>(std::int64_t{count} + gift.count, kMostOfOne));
        return {gift, slot, count, {}};
    }
    Item GiveItem(Player& player, const Gift& gift) {
        const auto* row = tables.items.GetItem(gift.item);
        const bool becomesHis = row && row->IsUnique() && gift.hours < 0;  // what he had for a time
        const bool lastsLonger = becomesHis || (row && row->ExtendsDuration());
        for (Item& known : accounts.Items(player.account.id)) {
            if (!lastsLonger || known.id != gift.item) continue;
            accounts.Extend(known, gift.hours, UnixTime());
            return known;
        }
        return accounts.Give(player.account.id, gift);
    }
    // All of a kind lie together; when there are enough they become what they are pieces of, by mail.
    Item AddPieces(Player& player, const Gift& gift) {
        const auto& row = *tables.pieces.GetByItemID(gift.item);
        Item pieces = accounts.Stack(player.account.id, gift);
        for (; row.Use && row.NeedCount > 0 && pieces.count >= row.NeedCount; pieces.count -= row.NeedCount)
            Mail(player, {.title = "#110723",
                          .text = "#110724",
                          .gift = {row.GetItemCode, std::max(row.Count, 1), row.Hour > 0 ? row.Hour : -1}});
        if (pieces.count > 0)
            accounts.SetCount(pieces.uid, pieces.count);
        else
            accounts.Drop(player.account.id, pieces.uid);
        return pieces;
    }
    void Mail(Player& player, const Accounts::Mail& mail) {
        accounts.Send(player.account.id, mail, UnixTime());
        SendAfterCommit(player, QivServerCommon::LobbyProtocol::SYNC_NEW_MAIL());
    }

    // Changes an account and what belongs to it: all of it, or nothing if the work throws or the disk is
    // full.
    void Change(Player& player, const std::function<void()>& work) {
        const Account before = player.account;
        try {
            accounts.Transaction([&] {
                work();
                accounts.Save(player.account);
            });
        } catch (...) {
            player.account = before;
            throw;
        }
    }
    // For what holds up nothing else if the disk is full. That may last for days: what is said of a player
    // isn't repeated. Answers whether it is saved.
    bool TryChange(Player& player, const std::string& complaint, const std::function<void()>& work) {
        try {
            Change(player, work);
            player.complaint.clear();
            return true;
        } catch (const std::exception& error) {
            const std::string said = complaint + ": " + error.what();
            if (std::exchange(player.complaint, said) != said) log(said);
            return false;
        }
    }
};

}  // namespace host
