// The game's servers by number: each hub, and each address it can be reached at.
#pragma once

#include <array>
#include <string>

namespace QivSignalR {

enum class eHubType : int { auth, lobby, game, buddy, clan, raid, chatLobby, chatGame, total };

// Numbers the same servers differently from here on: `chatLobby` is a hub and an address.
enum class eConnectAddressType : int { auth, lobby, game, buddy, chatLobby, chatGame, clan };

struct Define {
    struct ConnectAdrressInfo {
        std::string serverName;
        std::string address;
    };

    static const std::array<std::string, 8> hubNames;  // by eHubType
    static const std::string& HubName(eHubType hub) { return hubNames.at(static_cast<std::size_t>(hub)); }
};

}  // namespace QivSignalR
