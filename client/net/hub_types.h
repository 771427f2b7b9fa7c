// The numbers of the hubs, and of the addresses to which the client connects.
#pragma once

#include <array>
#include <string>

namespace QivSignalR {

// A hub is a service with its own requests and pushes.
enum class eHubType : int { auth, lobby, game, buddy, clan, raid, chatLobby, chatGame, total };

// An address of a server. After `buddy`, the numbers differ from those of the hubs with the same names.
enum class eConnectAddressType : int { auth, lobby, game, buddy, chatLobby, chatGame, clan };

struct Define {
    struct ConnectAdrressInfo {
        std::string serverName;  // identifies the connection, for example "lobby_server"
        std::string address;     // URL
    };

    static const std::array<std::string, 8> hubNames;  // by eHubType
    static const std::string& HubName(eHubType hub) { return hubNames.at(static_cast<std::size_t>(hub)); }
};

}  // namespace QivSignalR
