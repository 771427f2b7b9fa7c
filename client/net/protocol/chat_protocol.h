// The lobby chat and game chat hubs.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::ChatProtocol {

using namespace BaseProtocol;

// How many lines one player may say within how many seconds. Clients keep to it, and servers see to it.
struct ChatLimit {
    static constexpr int kLines = 50;
    static constexpr double kSeconds = 20;
};

struct REQ_LOBBY_CHAT_LOGIN : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_LOBBY_CHAT_LOGIN)
};

struct ANS_LOBBY_CHAT_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOBBY_CHAT_LOGIN)
};

struct REQ_JOIN_WATING_ROOM : REQ_BASE {
    int RN = 0;
    std::uint8_t team = 0;
    HAS_FIELDS(REQ_JOIN_WATING_ROOM)
};

struct ANS_JOIN_WATING_ROOM : ANS_BASE {
    HAS_FIELDS(ANS_JOIN_WATING_ROOM)
};

struct REQ_GAME_CHAT_LOGIN : REQ_BASE {
    std::string NN;
    std::int16_t charIndex = 0;
    int RN = 0;
    std::uint8_t team = 0;
    HAS_FIELDS(REQ_GAME_CHAT_LOGIN)
};

struct ANS_GAME_CHAT_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_GAME_CHAT_LOGIN)
};

struct UPDATE_USER_CHAT : UPDATE_BASE {
    std::uint8_t CT = 0;
    std::string _msg, UN;
    HAS_FIELDS(UPDATE_USER_CHAT)
};

struct SYNC_USER_CHAT {
    std::uint8_t CT = 0;  // kind
    std::string NN;       // who says it
    std::string _msg;
    HAS_FIELDS(SYNC_USER_CHAT)
};

struct SYNC_EMERGENCY_NOTICE {
    std::string M;
    int I = 0;
    HAS_FIELDS(SYNC_EMERGENCY_NOTICE)
};

struct SYNC_CANCEL_EMERGENCY_NOTICE {
    HAS_FIELDS(SYNC_CANCEL_EMERGENCY_NOTICE)
};

struct SYNC_ORDER_DISCONNECT {
    std::string M;
    HAS_FIELDS(SYNC_ORDER_DISCONNECT)
};

}  // namespace QivServerCommon::ChatProtocol
