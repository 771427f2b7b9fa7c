// The chat of a match.
#pragma once

#include "client/hud/nhud_base.h"

enum class ChattingType : int;

class NHUDChatting : public NHUDBase {
public:
    virtual void ShowChatting() = 0;
    virtual void HideChatting() = 0;
    virtual void AddMessage(const std::string& line, ChattingType type) = 0;  // with its mark-up

    bool isChattingShow = false;
};
