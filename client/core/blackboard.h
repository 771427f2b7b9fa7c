// Data that one scene leaves for the next.
#pragma once

#include "client/core/singleton.h"
#include "client/net/protocol/auth_protocol.h"

class Blackboard : public Singleton<Blackboard> {
public:
    QivServerCommon::AuthProtocol::eProviderType LastLoginType = {};  // account provider of the last login
    // Whether the player has logged out, or the account has logged in on another device. If so, the login
    // scene doesn't log in automatically.
    bool FromOption = false;
};
