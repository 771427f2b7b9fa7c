// Who finds out how good the network is, and who shows it.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/login/native_edge.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/latency_listener.h"
#include "client/net/network_status_observer.h"
#include "client/net/network_status_ui.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"

namespace {

// Initialize writes this reference and Instance reads it, so both must ask ProcessState for the
// same type.
struct TheObserver {
    engine::Ref<NetworkStatusObserver> observer;
};

// The name is put in lower case first, so "WiFi" matches as well as "wifi". A name without that
// text, even an empty one, counts as mobile data.
bool IsWifi(const std::string& network) { return engine::ToLower(network).find("wifi") != std::string::npos; }

}  // namespace

// ---- NetworkStatusObserver ----

REGISTER_COMPONENT(NetworkStatusObserver)

engine::Ref<NetworkStatusObserver> NetworkStatusObserver::Instance() {
    return engine::ProcessState::Of<TheObserver>().observer;
}

void NetworkStatusObserver::Initialize() {
    auto& now = engine::ProcessState::Of<TheObserver>().observer;
    // Without the comparison with `this`, a repeated call on the current observer would destroy
    // its own object.
    if (now && now != this) engine::Destroy(&now->Owner());
    // `now` is a reference into the shared state, so this assignment changes what Instance returns
    // from here on.
    now = this;
    engine::Keep(&Owner());
    StartRoutine(ObserveNetworkStatus());
    // The receiver is looked up once, here. If the world has none at this moment, changes of the
    // network show up with the next report of the routine instead.
    if (const auto phone = engine::World::now->Find<NativeMessageReceiver>())
        phone->onNetworkChanged = {this, [this](const std::string&) { ReFreshNetworkStatus(); }};
}

// Reports before it waits, so listeners needn't wait a second for the first status. The loop has
// no end of its own.
engine::Routine NetworkStatusObserver::ObserveNetworkStatus() {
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

// Without a client or its latency listener nothing is reported, and listeners keep showing the
// last status.
void NetworkStatusObserver::ReFreshNetworkStatus() {
    const auto client = Define::QivClient();
    if (!client || !client->latencyListener) return;
    // These values stand if there is no device proxy: the network then counts as Wi-Fi, and the
    // level comes from the latency listener.
    std::string network = "wifi";
    int level = Disconnect;
    const auto* device = PlatformDependency::Elements::nativeProxy();
    if (device) device->LoadNetworkState(network, level);
    // Disconnect also means "not known" here. If the device leaves -1 and the latency listener
    // says 1, listeners get Okay. They get Disconnect when the latency listener returns it too.
    if (level == Disconnect) level = client->latencyListener->GetSignalLevel();
    NetworkInfomation(network, level, client->latencyListener->GetLatencyTime());
}

// ---- NetworkStatusUi ----

FIELDS(NetworkStatusUi, void, signalLevelSprite, popupSignalLevelSprite, popupRoot, networkNameLabel,
       networkSpeedLabel)
METHODS(NetworkStatusUi, OnPressOpenPopup, OnReleseClosePopup)
REGISTER_COMPONENT(NetworkStatusUi)

void NetworkStatusUi::OnStart() {
    // Initialize must have run on an observer before this, or the indicator isn't registered and
    // gets no reports.
    if (const auto observer = NetworkStatusObserver::Instance())
        observer->AddNetInfoCallBack({this, &NetworkStatusUi::OnReciveNetworkStatus});
}

void NetworkStatusUi::OnReciveNetworkStatus(const std::string& networkName, int signalLevel,
                                            const std::string& latency) {
    const bool wifi = IsWifi(networkName);
    if (networkNameLabel) networkNameLabel->text = UILabelEx::GetString(wifi ? 100801 : 100802);
    const auto say = [&](const std::string& text) {
        if (networkSpeedLabel) networkSpeedLabel->text = text;
    };
    // Comes first because the cases below may replace the latency with a word.
    say(latency);
    if (isReconnecting) {
        say("Reconnecting");
        return Show("reconnect", NOT_GOOD_COLOR);
    }
    // The number in the icon's name rises as the quality falls: on Wi-Fi, VeryGood gives
    // "icon_network_wifi_1" and NotGood "icon_network_wifi_3".
    const std::string icon = wifi ? "icon_network_wifi_" : "icon_network_data_";
    switch (signalLevel) {
        case NetworkStatusObserver::VeryGood:
            Show(icon + "1", VERY_GOOD_COLOR);
            break;
        case NetworkStatusObserver::Okay:
            Show(icon + "2", OKAY_COLOR);
            break;
        case NetworkStatusObserver::NotGood:
            Show(icon + "3", NOT_GOOD_COLOR);
            break;
        case NetworkStatusObserver::Disconnect:
            say("disconnected");
            Show("icon_network_X", NOT_GOOD_COLOR);
            break;
    }
    // Must follow the switch, so that an open popup gets the new icon.
    if (popupRoot && popupRoot->Active()) CopyToPopup();
}

void NetworkStatusUi::Show(const std::string& sprite, const engine::Colour& colour) {
    if (signalLevelSprite) signalLevelSprite->name = sprite;
    for (const auto& label : {networkNameLabel, networkSpeedLabel})
        if (label) label->colour = colour;
}

void NetworkStatusUi::CopyToPopup() {
    if (signalLevelSprite && popupSignalLevelSprite) popupSignalLevelSprite->name = signalLevelSprite->name;
}

void NetworkStatusUi::OnPressOpenPopup() {
    if (popupRoot) popupRoot->SetActive(true);
    // Reports skip a closed popup, so its icon may be old until this copy.
    CopyToPopup();
}

void NetworkStatusUi::OnReleseClosePopup() {
    if (popupRoot) popupRoot->SetActive(false);
}
