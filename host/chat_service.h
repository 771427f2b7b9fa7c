// The chat of the lobby, of rooms, teams and clans, and whispering.
#pragma once

#include "client/net/protocol/chat_protocol.h"
#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace chat = QivServerCommon::ChatProtocol;

// Passes chat messages on to the players who should see them. SendChatMessage() drops invalid
// ones, counts the rest against the rate limit, then lets ReceiversOf() choose by type and
// Deliver() push. Rooms, clans and blocks are looked up anew for each message, so nothing about
// them is stored here.
class ChatService {
public:
    ChatService(ServerContext& server, Methods& methods);

private:
    chat::ANS_LOBBY_CHAT_LOGIN LogIn(Connection& connection, const chat::REQ_LOBBY_CHAT_LOGIN& request);
    chat::ANS_JOIN_WATING_ROOM JoinRoom(Player& player, const chat::REQ_JOIN_WATING_ROOM& request);
    void SendChatMessage(Player& sender, const chat::UPDATE_USER_CHAT& message);

    std::vector<PlayerPtr> ReceiversOf(const Player& sender, const chat::UPDATE_USER_CHAT& message);
    void Deliver(const Player& sender, const chat::UPDATE_USER_CHAT& message,
                 const std::vector<PlayerPtr>& receivers);
    PlayerPtr FindOnlineByName(const std::string& name);
    // Team chat in room 12 gives "2 12". Whispers to unknown names share "4 0".
    std::string RateLimitKeyForReceivers(const Player& sender, const chat::UPDATE_USER_CHAT& message) const;
    void ReportMissingReceiver(Player& sender, const std::string& receiverName);
    void SendSystemMessage(Player& player, int textId, const std::string& argument = "");

    ServerContext& server_;
};

}  // namespace host
