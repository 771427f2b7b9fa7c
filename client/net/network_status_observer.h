// Reports once a second which network the device uses, and how good the connection to the server is.
#pragma once

#include "engine/scene/component.h"

class NetworkStatusObserver : public engine::Component {
public:
    enum SignalLevel : int { Disconnect = -1, NotGood, Okay, VeryGood };
    using OnStatus = engine::Handler<const std::string& /*network type*/, int /*signal level*/,
                                     const std::string& /*latency*/>;

    static engine::Ref<NetworkStatusObserver> Instance();  // null before Initialize

    void Initialize();  // makes this the only observer, and keeps it when the scene changes
    void AddNetInfoCallBack(OnStatus listener);
    void RemoveNetInfoCallBack(const OnStatus& listener);
    void ReFreshNetworkStatus();  // reports the status now

private:
    engine::Coroutine ObserveNetworkStatus();

    engine::Signal<const std::string&, int, const std::string&> NetworkInfomation;
    engine::CoroutineHandle coObserveNetworkStatus;
};
