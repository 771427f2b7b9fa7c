/*
 * Keeps pushes sorted by due time, so Update() can stop at the first that isn't due.
 */
#include "client/net/fake_packet_sender.h"

#include "client/net/manager.h"
#include "engine/scene/world.h"

namespace Utils {

void FakePacketSender::PacketSendTimer(float waitTime, std::string key, std::string json) {
    const double deliveryTime = engine::World::current->clock.realTime + waitTime;
    // Pushes with equal times keep their queuing order.
    sendEventList.insert({deliveryTime, {std::move(key), std::move(json)}});
}

void FakePacketSender::Update() {
    while (!sendEventList.empty() && sendEventList.begin()->first <= engine::World::current->clock.realTime) {
        // Removed before its handlers run, so a nested Update() can't deliver it twice.
        SendEventInfo push = sendEventList.extract(sendEventList.begin()).mapped();
        QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, push.key, std::move(push.json));
    }
}

}  // namespace Utils
