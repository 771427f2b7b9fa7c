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
void NetworkStatusUi::OnReciveNetworkStatus(const std::string& networkName, int connectionQuality,
                                            const std::string& latency) {
    const bool isWifi = IsWifi(networkName);
    if (networkNameLabel) networkNameLabel->text = UILabelEx::GetString(isWifi ? kWifi : kMobileData);
    if (isReconnecting) {
        SetLatencyText("Reconnecting");
        return SetIcon("reconnect", NOT_GOOD_COLOR);
    }
    const bool isDisconnected = connectionQuality == NetworkStatusObserver::Disconnect;
    SetLatencyText(isDisconnected ? "disconnected" : latency);
    ShowQualityIcon(connectionQuality, isWifi ? "icon_network_wifi_" : "icon_network_data_");
    if (popupRoot && popupRoot->IsActive()) CopyIconToPopup();  // the popup shows the same icon
}

// Shows the icon for the quality of the connection, one of the values of NetworkStatusObserver. The icon's
// name begins with `networkIcon`, which stands for Wi-Fi or mobile data, and ends with the quality: 1 is the
// best. Without a connection, both kinds of network have the same icon.
void NetworkStatusUi::ShowQualityIcon(int quality, const std::string& networkIcon) {
    switch (quality) {
        case NetworkStatusObserver::VeryGood:
            SetIcon(networkIcon + "1", VERY_GOOD_COLOR);
            break;
        case NetworkStatusObserver::Okay:
            SetIcon(networkIcon + "2", OKAY_COLOR);
            break;
        case NetworkStatusObserver::NotGood:
            SetIcon(networkIcon + "3", NOT_GOOD_COLOR);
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
