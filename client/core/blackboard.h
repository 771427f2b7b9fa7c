// What one scene leaves for the next.
#pragma once

#include "client/core/singleton.h"
#include "client/net/protocol/auth_protocol.h"

class Blackboard : public Singleton<Blackboard> {
public:
    QivServerCommon::AuthProtocol::eProviderType LastLoginType = {};
    bool FromOption = false;  // the player logged out: the login scene waits for him to choose
};
