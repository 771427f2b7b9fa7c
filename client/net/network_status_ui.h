// The network indicator: an icon, and the network's name and latency while the player holds it.
#pragma once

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
    void OnDestroyed() override;

    void OnReciveNetworkStatus(const std::string& networkName, int signalLevel, const std::string& latency);
    void OnStartReconnect() { isReconnecting = true; }
    void OnSucceseReconnect() { isReconnecting = false; }
    void OnPressOpenPopup();
    void OnReleseClosePopup();

private:
    void Show(const std::string& sprite, const struct NetworkColour& colour);

    bool isReconnecting = false;
};
