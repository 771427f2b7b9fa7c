#include "client/net/network_status_observer.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/login/native_bridge.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/latency_listener.h"
#include "engine/core/global_objects.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

REGISTER_COMPONENT(NetworkStatusObserver)

namespace {

struct CurrentObserver {
    engine::Ref<NetworkStatusObserver> observer;
};

}  // namespace

engine::Ref<NetworkStatusObserver> NetworkStatusObserver::Instance() {
    return engine::GlobalObjects::Get<CurrentObserver>().observer;
}

// Makes this the only observer, keeps it when the scene changes, and starts to report the status each second
// and whenever the device changes the network.
void NetworkStatusObserver::Initialize() {
    auto& current = engine::GlobalObjects::Get<CurrentObserver>().observer;
    if (current && current != this) engine::Destroy(&current->Owner());
    current = this;
    engine::KeepAcrossScenes(&Owner());
    RunCoroutine(ObserveNetworkStatus());
    if (const auto phone = engine::World::current->Find<NativeMessageReceiver>())
        phone->onNetworkChanged = {this, [this](const std::string&) { ReFreshNetworkStatus(); }};
}

engine::Coroutine NetworkStatusObserver::ObserveNetworkStatus() {
    while (true) {
        ReFreshNetworkStatus();
        co_await engine::Seconds(1);
    }
}

void NetworkStatusObserver::AddNetInfoCallBack(OnStatus listener) {
    NetworkInfomation.Add(std::move(listener));
}

void NetworkStatusObserver::RemoveNetInfoCallBack(const OnStatus& listener) {
    NetworkInfomation.Remove(listener);
}

// Reports the network's type, the quality of the connection and the latency to all listeners. If the device
// doesn't know the quality, it follows from the latency.
void NetworkStatusObserver::ReFreshNetworkStatus() {
    const auto client = Define::QivClient();
    if (!client || !client->latencyListener) return;
    std::string networkType = "wifi";
    int signalLevel = Disconnect;  // stands for an unknown quality here
    const auto* device = PlatformDependency::Elements::nativeProxy();
    if (device) device->LoadNetworkState(networkType, signalLevel);
    if (signalLevel == Disconnect) signalLevel = client->latencyListener->GetSignalLevel();
    // Calls all listeners.
    NetworkInfomation(networkType, signalLevel, client->latencyListener->GetLatencyTime());
}
