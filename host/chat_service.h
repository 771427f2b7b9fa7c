// Talk in the lobby and in waiting rooms.
#pragma once

#include "client/net/protocol/chat_protocol.h"
#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace chat = QivServerCommon::ChatProtocol;

class ChatService {
public:
    ChatService(Realm& realm, Methods& methods);

private:
    chat::ANS_LOBBY_CHAT_LOGIN LogIn(Connection& from, const chat::REQ_LOBBY_CHAT_LOGIN& asked);
    chat::ANS_JOIN_WATING_ROOM JoinRoom(Player& player, const chat::REQ_JOIN_WATING_ROOM& asked);
    void Say(Player& player, const chat::UPDATE_USER_CHAT& line);
    std::vector<PlayerPtr> Listeners(const Player& player, const chat::UPDATE_USER_CHAT& line);
    std::string Place(const Player& player, const chat::UPDATE_USER_CHAT& line) const;
    void Explain(Player& player, int text, const std::string& about = "");

    Realm& realm_;
};

}  // namespace host
