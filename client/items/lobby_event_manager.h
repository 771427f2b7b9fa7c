// The game events that run now.
#pragma once

#include <string>
#include <vector>

namespace QivServerCommon::BaseProtocol {
struct EventInfo;
}

class LobbyEventManager {
public:
    enum class eEventType : int { None, Burnning };

    static void SetGameEventInfo(const std::vector<QivServerCommon::BaseProtocol::EventInfo>& infos);
    static void SetEventInfo(std::vector<QivServerCommon::BaseProtocol::EventInfo>& list);  // adds what runs
    static bool CheckBurningEvent(eEventType type);
};
