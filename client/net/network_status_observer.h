// Tells once a second what network the device is on and how good the connection is.
#pragma once

#include "engine/scene/component.h"

class NetworkStatusObserver : public engine::Component {
public:
    enum SignalLevel : int { Disconnect = -1, NotGood, Okay, VeryGood };
    using OnStatus = engine::Handler<const std::string& /*network type*/, int /*signal level*/,
                                     const std::string& /*latency*/>;

    static engine::Ref<NetworkStatusObserver> Instance();

    void Initialize();  // from then on it outlives the scenes
    void AddNetInfoCallBack(OnStatus listener);
    void RemoveNetInfoCallBack(const OnStatus& listener);
    void ReFreshNetworkStatus();

private:
    engine::Coroutine ObserveNetworkStatus();

    engine::Signal<const std::string&, int, const std::string&> NetworkInfomation;
    engine::CoroutineHandle coObserveNetworkStatus;
};
