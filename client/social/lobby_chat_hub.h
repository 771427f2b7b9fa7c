// What the client tells the chat's server.
#pragma once

#include <string>

#include "engine/net/hub_client.h"

enum class ChattingType : int;

struct LobbyChatHub {
    static void Connect();  // and logs in
    static bool SendChat(ChattingType type, const std::string& msg,
                         const std::string& target);  // false: there is no connection

    static void FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy& hub, const engine::HubMessage& push);
};
