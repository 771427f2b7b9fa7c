// The rules of all hubs: which clients may connect, and what their calls do.
#pragma once

#include <atomic>

#include "host/auth_service.h"
#include "host/chat_service.h"
#include "host/clan_service.h"
#include "host/friend_service.h"
#include "host/game_service.h"
#include "host/lobby_service.h"
#include "host/shop.h"

namespace host {

class Hubs : public HubHandler {
public:
    Hubs(const std::filesystem::path& contentFolder, const std::filesystem::path& dataFolder,
         const std::string& url, Timers& timers, Log log);

    bool Accepts(const Connection& connection) override;
    void OnConnected(Connection& connection) override;
    std::optional<std::string> Call(Connection& connection, std::string_view hub, std::string_view method,
                                    std::string_view argumentJson) override;
    void OnDisconnected(Connection& connection) override;

    Announcements& GetAnnouncements() { return server_.announcements; }
    const Methods& GetMethods() const { return methods_; }

    std::atomic<bool> isClosed = false;  // every call is refused with the result code for maintenance
    std::atomic<bool> isFrozen = false;  // the next call blocks the host's thread until this is false again

private:
    PlayerPtr FindGamePlayer(const Connection& connection) const;
    void BackUpRegularly();

    const Log log_;
    ServerContext server_;
    Methods methods_;
    AuthService auth_;
    LobbyService lobby_;
    Shop shop_;
    ChatService chat_;
    GameService game_;
    ClanService clan_;
    FriendService friends_;
};

}  // namespace host
