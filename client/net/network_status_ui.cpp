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

constexpr int kWifi = 100801, kMobileData = 100802;

bool IsWifi(const std::string& networkName) {
    return engine::ToLower(networkName).find("wifi") != std::string::npos;
}

}  // namespace

void NetworkStatusUi::OnStart() {
    if (const auto observer = NetworkStatusObserver::Instance())
        observer->AddNetInfoCallBack({this, &NetworkStatusUi::OnReciveNetworkStatus});
}

// Shows the network's name, the latency, and an icon for the quality of the connection. While the connection
// is being restored, the text "Reconnecting" replaces the latency. The popup that OnPressOpenPopup() opens
// keeps its icon meanwhile.
void NetworkStatusUi::OnReciveNetworkStatus(const std::string& networkName, int signalLevel,
                                            const std::string& latency) {
    const bool isWifi = IsWifi(networkName);
    if (networkNameLabel) networkNameLabel->text = UILabelEx::GetString(isWifi ? kWifi : kMobileData);
    if (isReconnecting) {
        SetLatencyText("Reconnecting");
        return SetIcon("reconnect", NOT_GOOD_COLOR);
    }
    const bool isDisconnected = signalLevel == NetworkStatusObserver::Disconnect;
    SetLatencyText(isDisconnected ? "disconnected" : latency);
    ShowQualityIcon(signalLevel, isWifi ? "icon_network_wifi_" : "icon_network_data_");
    if (popupRoot && popupRoot->IsActive()) CopyIconToPopup();  // the popup shows the same icon
}

// Shows the icon for a quality, one of the values of NetworkStatusObserver. 1 at the end of an icon's name
// stands for the best quality.
void NetworkStatusUi::ShowQualityIcon(int quality, const std::string& iconPrefix) {
    switch (quality) {
        case NetworkStatusObserver::VeryGood:
            SetIcon(iconPrefix + "1", VERY_GOOD_COLOR);
            break;
        case NetworkStatusObserver::Okay:
            SetIcon(iconPrefix + "2", OKAY_COLOR);
            break;
        case NetworkStatusObserver::NotGood:
            SetIcon(iconPrefix + "3", NOT_GOOD_COLOR);
            break;
        case NetworkStatusObserver::Disconnect:
            SetIcon("icon_network_X", NOT_GOOD_COLOR);
            break;
    }
}

void NetworkStatusUi::SetLatencyText(const std::string& text) {
    if (networkSpeedLabel) networkSpeedLabel->text = text;
}

// Changes the icon, and gives the texts its colour.
void NetworkStatusUi::SetIcon(const std::string& spriteName, const engine::Colour& colour) {
    if (signalLevelSprite) signalLevelSprite->name = spriteName;
    for (const auto& label : {networkNameLabel, networkSpeedLabel})
        if (label) label->colour = colour;
}

void NetworkStatusUi::CopyIconToPopup() {
    if (signalLevelSprite && popupSignalLevelSprite) popupSignalLevelSprite->name = signalLevelSprite->name;
}

void NetworkStatusUi::OnPressOpenPopup() {
    if (popupRoot) popupRoot->SetActive(true);
    CopyIconToPopup();
}

void NetworkStatusUi::OnReleseClosePopup() {
    if (popupRoot) popupRoot->SetActive(false);
}
