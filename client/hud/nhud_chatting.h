// The chat of a match.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDChatting : public NHUDBase {
public:
    virtual void ShowChatting() = 0;
    virtual void HideChatting() = 0;
    virtual void AddMessage(const std::string& name, int chatType, const std::string& text) = 0;

    bool isChattingShow = false;
};
