// The network indicator: an icon for the quality of the connection. While the player holds it down, a popup
// shows the network's name and the latency.
#pragma once

#include <string>

#include "engine/core/colour.h"
#include "engine/scene/component.h"

class UILabelEx;
namespace engine {
class Sprite;
}

class NetworkStatusUi : public engine::Component {
public:
    engine::Ref<engine::Sprite> signalLevelSprite, popupSignalLevelSprite;
    engine::Ref<engine::SceneObject> popupRoot;
    engine::Ref<UILabelEx> networkNameLabel, networkSpeedLabel;
    HAS_FIELDS(NetworkStatusUi)

    void OnStart() override;

    void OnReciveNetworkStatus(const std::string& networkName, int connectionQuality,
                               const std::string& latency);
    void OnStartReconnect() { isReconnecting = true; }
    void OnSucceseReconnect() { isReconnecting = false; }
    void OnPressOpenPopup();
    void OnReleseClosePopup();

private:
    static constexpr engine::Colour VERY_GOOD_COLOR{0.27f, 0.67f, 0, 1}, OKAY_COLOR{0.85f, 0.63f, 0, 1},
        NOT_GOOD_COLOR{0.7f, 0.28f, 0, 1};

    void SetLatencyText(const std::string& text);
    void ShowReconnecting();
    void ShowQualityIcon(int signalLevel, bool isWifi);
    void SetIcon(const std::string& spriteName, const engine::Colour& colour);
    void CopyIconToPopup();

    bool isReconnecting = false;
};
