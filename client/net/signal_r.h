// The connection to one server. It lives as long as the process; what it connects to can change.
#pragma once

#include <vector>

#include "client/core/ui/sub_loading.h"
#include "client/net/hub_types.h"
#include "engine/net/hub_client.h"

namespace QivSignalR {

class Hub;

class SignalR : public engine::Object {
public:
    // Why a connection is lost.
    enum class Reason : int { None, ReconnectFail, DeviceNetworkDisabled, UnknwonServerError };

    using OnClose = engine::Handler<bool /*stopped by the client*/, Reason>;
    using OnError = engine::Handler<Reason>;

    explicit SignalR(eConnectAddressType serverType) : serverType(serverType) {}

    // An open connection to the same address stays, and `onConnected` is not called. One that is still
    // being made to it goes on, and the callbacks set last are called.
    void Connect(const std::string& address, const std::vector<Hub*>& hubs,
                 const engine::HubTransport::Query& query);
    void SetConnectCallback(engine::Handler<> onConnected, engine::Handler<> onReConnected, OnClose onClose,
                            OnError onError);

    // In every state. Nobody hears of it, and requests under way are dropped in silence.
    void Close();

    bool IsAlive() const;
    bool IsClosed() const { return !IsAlive(); }
    bool HasHub(const Hub& hub) const;

private:
    using State = engine::HubConnection::State;

    void Disconnect();
    bool IsBlockingPlayer() const;
    void UpdateLoadingScreen();
    void OnStateChanged(State old, State now);
    void OnConnected();
    void OnReconnected();
    void OnClosed();
    void OnFailed(const std::string& error);

    const eConnectAddressType serverType;
    std::string address;
    engine::Owned<engine::HubConnection> connection;
    std::vector<Hub*> hubs;
    State oldState = State::Initial;
    engine::Handler<> onConnected, onReConnected;
    OnClose onClose;
    OnError onError;
    SubLoading::Handle loadingScreen;
};

}  // namespace QivSignalR
