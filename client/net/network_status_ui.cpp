/*
 * Turns each status report into texts, an icon and a colour. OnStart subscribes to the observer,
 * which from then on drives the display through OnReciveNetworkStatus. A running reconnect takes
 * precedence over the reported quality. The main icon is the source for the popup's icon, which is
 * copied from it when the popup opens and after reports while it is open.
 */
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

// Text numbers for UILabelEx::GetString, which supplies the network name to show.
constexpr int kWifi = 100801, kMobileData = 100802;

// Ignores case, and finds the word anywhere in the name. Whatever doesn't contain it is shown as
// mobile data.
bool IsWifi(const std::string& networkName) {
    return engine::ToLower(networkName).find("wifi") != std::string::npos;
}

}  // namespace

void NetworkStatusUi::OnStart() {
    // The observer has to be initialized earlier, since there is no second attempt to subscribe.
    if (const auto observer = NetworkStatusObserver::Instance())
        observer->AddNetInfoCallBack({this, &NetworkStatusUi::OnReciveNetworkStatus});
}

// Shows the network's name, the latency, and an icon for the quality of the connection.
void NetworkStatusUi::OnReciveNetworkStatus(const std::string& networkName, int connectionQuality,
                                            const std::string& latency) {
    const bool isWifi = IsWifi(networkName);
    if (networkNameLabel) networkNameLabel->text = UILabelEx::GetString(isWifi ? kWifi : kMobileData);
    // The network's name is already set at this point, so it stays current during a reconnect,
    // while latency and quality are ignored.
    if (isReconnecting) return ShowReconnecting();
    const bool isDisconnected = connectionQuality == NetworkStatusObserver::Disconnect;
    SetLatencyText(isDisconnected ? "disconnected" : latency);
    ShowQualityIcon(connectionQuality, isWifi);
    // Runs after ShowQualityIcon, because it copies the icon set there.
    if (popupRoot && popupRoot->IsActive()) CopyIconToPopup();
}

void NetworkStatusUi::ShowReconnecting() {
    SetLatencyText("Reconnecting");
    SetIcon("reconnect", NOT_GOOD_COLOR);
}

// Shows the icon for a NetworkStatusObserver::SignalLevel. Wi-Fi and mobile data have different icons.
void NetworkStatusUi::ShowQualityIcon(int signalLevel, bool isWifi) {
    const std::string iconPrefix = isWifi ? "icon_network_wifi_" : "icon_network_data_";
    // A level outside the enum matches no case and leaves icon and colours as they were. For
    // example, level 1 on mobile data is Okay and gives "icon_network_data_2".
    switch (signalLevel) {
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

// Changes the icon, and shows the texts beside it in `colour`, which matches the icon.
void NetworkStatusUi::SetIcon(const std::string& spriteName, const engine::Colour& colour) {
    // The sprite and both labels are optional, so each is checked by itself and a missing one
    // doesn't stop the others.
    if (signalLevelSprite) signalLevelSprite->name = spriteName;
    for (const auto& label : {networkNameLabel, networkSpeedLabel})
        if (label) label->colour = colour;
}

void NetworkStatusUi::CopyIconToPopup() {
    if (signalLevelSprite && popupSignalLevelSprite) popupSignalLevelSprite->name = signalLevelSprite->name;
}

void NetworkStatusUi::OnPressOpenPopup() {
    if (popupRoot) popupRoot->SetActive(true);
    // Fills in the current icon at once, rather than with the next report.
    CopyIconToPopup();
}

void NetworkStatusUi::OnReleseClosePopup() {
    if (popupRoot) popupRoot->SetActive(false);
}
