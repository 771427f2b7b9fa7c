// The game events that run now, in the server's order.
#pragma once

#include <string>
#include <vector>

#include "client/net/protocol/base_protocol.h"

class LobbyEventManager {
public:
    using EventInfo = QivServerCommon::BaseProtocol::EventInfo;
    enum class eEventType : int { None, Burnning };

    static void SetGameEventInfo(const std::vector<EventInfo>& infos);  // in place of the ones before
    static const std::vector<EventInfo>& GameEvents();

    static void SetEventInfo(std::vector<EventInfo>& list);  // adds those it lacks
    static bool CheckBurningEvent(eEventType type);
};
