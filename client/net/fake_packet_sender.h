// Delivers pushes of the game hub after a delay, as if a server had sent them.
//
// Not used yet: bots call `Manager::PushFakeMessage` directly.
#pragma once

#include <map>
#include <string>

namespace Utils {

class FakePacketSender {
public:
    // Queues a message that the client receives as if a server had sent it. `key` is the message's name. The
    // message arrives after `waitTime` seconds of real time.
    void PacketSendTimer(float waitTime, std::string key, std::string json);

    // Delivers the messages whose time has come. To be called in each physics step.
    void Update();

private:
    struct SendEventInfo {
        std::string key, json;
    };
    std::multimap<double, SendEventInfo> sendEventList;  // by time of delivery
};

}  // namespace Utils
