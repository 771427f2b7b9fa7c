// Waits for callers; bots use `Manager::PushFakeMessage`.
//
// Pushes of the game hub that come after a while, without a server.
#pragma once

#include <map>
#include <string>

namespace Utils {

class FakePacketSender {
public:
    void PacketSendTimer(float waitTime, std::string key, std::string json);  // in seconds of real time
    void Update();  // in each physics step of its owner: delivers what is due, in time order

private:
    struct SendEventInfo {
        std::string key, json;
    };
    std::multimap<double, SendEventInfo> sendEventList;
};

}  // namespace Utils
