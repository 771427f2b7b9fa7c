// Data that one scene leaves for the next.
#pragma once

#include "client/core/singleton.h"
#include "client/net/protocol/auth_protocol.h"

class Blackboard : public Singleton<Blackboard> {
public:
    QivServerCommon::AuthProtocol::eProviderType LastLoginType = {};  // account provider of the last login
    // Whether the session was ended on purpose, by logging out or by a login on another device. The login
    // scene doesn't log in automatically then.
    bool FromOption = false;
};
