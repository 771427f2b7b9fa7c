#include "client/net/network_status_ui.h"

#include "client/core/ui/ui_label_ex.h"
#include "client/net/network_status_observer.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

FIELDS(NetworkStatusUi, void, signalLevelSprite, popupSignalLevelSprite, popupRoot, networkNameLabel,
       networkSpeedLabel)
METHODS(NetworkStatusUi, OnPressOpenPopup, OnReleseClosePopup)
REGISTER_COMPONENT(NetworkStatusUi)

namespace {

bool IsWifi(const std::string& network) { return engine::ToLower(network).find("wifi") != std::string::npos; }

}  // namespace

void NetworkStatusUi::OnStart() {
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
    say(latency);
    if (isReconnecting) {
        say("Reconnecting");
        return Show("reconnect", NOT_GOOD_COLOR);
    }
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
    if (popupRoot && popupRoot->IsActive()) CopyToPopup();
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
    CopyToPopup();
}

void NetworkStatusUi::OnReleseClosePopup() {
    if (popupRoot) popupRoot->SetActive(false);
}
