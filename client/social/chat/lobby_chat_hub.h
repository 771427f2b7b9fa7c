// Requests to the chat servers: one for the lobby, and one that a match can have for itself.
#pragma once

#include <string>

#include "engine/net/hub_client.h"

enum class ChattingType : int;

struct LobbyChatHub {
    static void Connect();                                   // also logs in
    static void JoinWaitGameRoom(int roomNumber, int team);  // moves the player to the chat of this room
    static void ExitWaitGameRoom();                          // moves the player back to the lobby's chat
    // Returns false if there is no connection.
    static bool SendChat(ChattingType type, const std::string& msg, const std::string& target);

    static void FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy& hub, const engine::HubMessage& push);
};

// The chat server of a match. Without one, the lines of a match are sent to the lobby's chat server.
struct GameChatHub {
    static bool Connect();  // also logs in; returns false if no such server is known
    static bool SendChat(ChattingType type, const std::string& msg, const std::string& target);
};
