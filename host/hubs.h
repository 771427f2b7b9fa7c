// All that the game's hubs do.
#pragma once

#include <atomic>

#include "host/auth_service.h"
#include "host/buddy_service.h"
#include "host/chat_service.h"
#include "host/clan_service.h"
#include "host/game_service.h"
#include "host/lobby_service.h"
#include "host/shop.h"

namespace host {

class Hubs : public HubHandler {
public:
    // `packed` and `data` are folders; `address` is where clients reach the hubs.
    Hubs(const std::filesystem::path& packed, const std::filesystem::path& data, const std::string& address,
         Timers& timers, Log log);

    bool Accepts(const Connection& connection) override;
    void OnConnected(Connection& connection) override;
    std::optional<std::string> Call(Connection& connection, std::string_view hub, std::string_view method,
                                    std::string_view text) override;
    void OnDisconnected(Connection& connection) override;

    Announcements& Announcer() { return realm_.announcements; }
    const Methods& Calls() const { return methods_; }

    std::atomic<bool> isClosed = false;  // for maintenance: that is the answer to everything
    std::atomic<bool> hangs = false;     // from the next call on nothing is answered, and nothing served

private:
    PlayerPtr Claimed(const Connection& connection) const;
    void KeepCopy();

    const Log log_;
    Realm realm_;
    Methods methods_;
    AuthService auth_;
    LobbyService lobby_;
    Shop shop_;
    ChatService chat_;
    GameService game_;
    ClanService clan_;
    BuddyService buddy_;
};

}  // namespace host
