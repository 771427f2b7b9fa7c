// What players say, in the lobby, in rooms and in matches.
#pragma once

#include <string>

#include "client/core/singleton.h"

class ChattingManager : public Singleton<ChattingManager> {
public:
    void ConnectChat_Lobby();
    void CloseConnect_Lobby();
    void CloseConnect_Game();

    void OnGetChatting_Lobby(const std::string& name, int chatType, const std::string& text);
    void OnGetChatting_Game(const std::string& name, int chatType, const std::string& text);
};
