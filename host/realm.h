// What all hubs share.
#pragma once

#include "host/players.h"

namespace host {

struct Realm {
    Facts facts;
    Accounts accounts;
    Players players;
    Timers& timers;
    const std::string hubs;      // their address
    const std::int64_t started;  // seconds since 1970

    std::int64_t Now() const { return started + static_cast<std::int64_t>(timers.Now()); }

    // Changes an account and what belongs to it: all of it, or nothing if the work throws.
    void Change(Player& player, const std::function<void()>& work) {
        const Account before = player.account;
        try {
            accounts.Whole([&] {
                work();
                accounts.Save(player.account);
            });
        } catch (...) {
            player.account = before;
            throw;
        }
    }
};

}  // namespace host
