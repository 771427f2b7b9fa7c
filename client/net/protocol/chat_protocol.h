// Messages of the chat hubs: one for the lobby, one for matches.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::ChatProtocol {

using namespace BaseProtocol;

// How much a player may write. Clients keep to this limit, and servers enforce it.
struct ChatLimit {
    static constexpr int kMaxMessages = 50;  // messages that a player may write within kPeriod
    static constexpr double kPeriod = 20;    // seconds
};

// The client enters the lobby's chat.
struct REQ_LOBBY_CHAT_LOGIN : REQ_BASE {
    std::string NN;  // nickname
    HAS_FIELDS(REQ_LOBBY_CHAT_LOGIN)

    const std::string& Nickname() const { return NN; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

struct ANS_LOBBY_CHAT_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOBBY_CHAT_LOGIN)
};

// The client enters the chat of a room, or leaves it.
struct REQ_JOIN_WATING_ROOM : REQ_BASE {
    int RN = 0;  // room number, -2 after leaving the room
    std::uint8_t team = 0;
    HAS_FIELDS(REQ_JOIN_WATING_ROOM)

    int RoomNumber() const { return RN; }
    void SetRoomNumber(int number) { RN = number; }
};

struct ANS_JOIN_WATING_ROOM : ANS_BASE {
    HAS_FIELDS(ANS_JOIN_WATING_ROOM)
};

// The client enters the chat of a match.
struct REQ_GAME_CHAT_LOGIN : REQ_BASE {
    std::string NN;              // nickname
    std::int16_t charIndex = 0;  // the player's index in the match
    int RN = 0;                  // room number
    std::uint8_t team = 0;
    HAS_FIELDS(REQ_GAME_CHAT_LOGIN)

    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetRoomNumber(int number) { RN = number; }
};

struct ANS_GAME_CHAT_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_GAME_CHAT_LOGIN)
};

// The player writes a message.
struct UPDATE_USER_CHAT : UPDATE_BASE {
    std::uint8_t CT = 0;  // receivers, a ChattingType
    std::string _msg;     // text
    std::string UN;       // nickname of the receiver, if the message is whispered
    HAS_FIELDS(UPDATE_USER_CHAT)

    std::uint8_t Type() const { return CT; }
    const std::string& Text() const { return _msg; }
    const std::string& ReceiverName() const { return UN; }
    void SetType(std::uint8_t type) { CT = type; }
    void SetText(const std::string& text) { _msg = text; }
    void SetReceiverName(const std::string& name) { UN = name; }
};

// A message from another player.
struct SYNC_USER_CHAT {
    std::uint8_t CT = 0;  // receivers, a ChattingType
    std::string NN;       // nickname of the sender
    std::string _msg;     // text
    HAS_FIELDS(SYNC_USER_CHAT)

    std::uint8_t Type() const { return CT; }
    const std::string& SenderName() const { return NN; }
    const std::string& Text() const { return _msg; }
    void SetType(std::uint8_t type) { CT = type; }
    void SetSenderName(const std::string& name) { NN = name; }
    void SetText(std::string text) { _msg = std::move(text); }
};

// An urgent notice that runs across the screen.
struct SYNC_EMERGENCY_NOTICE {
    std::string M;  // text
    int I = 0;      // seconds between two passes of the text
    HAS_FIELDS(SYNC_EMERGENCY_NOTICE)

    const std::string& Text() const { return M; }
    int PauseSeconds() const { return I; }
};

// The urgent notice ends.
struct SYNC_CANCEL_EMERGENCY_NOTICE {
    HAS_FIELDS(SYNC_CANCEL_EMERGENCY_NOTICE)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_ORDER_DISCONNECT {
    std::string M;
    HAS_FIELDS(SYNC_ORDER_DISCONNECT)
};

}  // namespace QivServerCommon::ChatProtocol
