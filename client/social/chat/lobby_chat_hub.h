// What the client tells the chats' servers.
#pragma once

#include <string>

#include "engine/net/hub_client.h"

enum class ChattingType : int;

struct LobbyChatHub {
    static void Connect();                                   // and logs in
    static void JoinWaitGameRoom(int roomNumber, int team);  // for servers that don't see it by themselves
    static void ExitWaitGameRoom();
    // Answers false if there is no connection.
    static bool SendChat(ChattingType type, const std::string& msg, const std::string& target);

    static void FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy& hub, const engine::HubMessage& push);
};

// Matches can have a chat server of their own. Where there is none, the lobby's carries their lines.
struct GameChatHub {
    static bool Connect();  // and logs in; false if no such server is known
    static bool SendChat(ChattingType type, const std::string& msg, const std::string& target);
};
