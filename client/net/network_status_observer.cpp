#include "client/net/network_status_observer.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/login/native_bridge.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/latency_listener.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

REGISTER_COMPONENT(NetworkStatusObserver)

namespace {

struct TheObserver {
    engine::Ref<NetworkStatusObserver> observer;
};

}  // namespace

engine::Ref<NetworkStatusObserver> NetworkStatusObserver::Instance() {
    return engine::ProcessState::Of<TheObserver>().observer;
}

void NetworkStatusObserver::Initialize() {
    auto& now = engine::ProcessState::Of<TheObserver>().observer;
    if (now && now != this) engine::Destroy(&now->Owner());
    now = this;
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

void NetworkStatusObserver::ReFreshNetworkStatus() {
    const auto client = Define::QivClient();
    if (!client || !client->latencyListener) return;
    std::string network = "wifi";
    int level = Disconnect;
    const auto* device = PlatformDependency::Elements::nativeProxy();
    if (device) device->LoadNetworkState(network, level);
    if (level == Disconnect) level = client->latencyListener->GetSignalLevel();
    NetworkInfomation(network, level, client->latencyListener->GetLatencyTime());
}
