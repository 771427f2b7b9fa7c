// The connection to one server. The object lives as long as the process, and can connect to other addresses.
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

    // The first argument is always false: the handler isn't called when the client closes the connection.
    using OnClose = engine::Handler<bool /*stoppedByClient*/, Reason>;
    using OnError = engine::Handler<Reason>;

    explicit SignalR(eConnectAddressType serverType) : serverType(serverType) {}

    // Opens a connection; `onConnected` is called when it is open. Does nothing if a connection to the same
    // address is already open, being opened or being restored.
    void Connect(const std::string& newAddress, const std::vector<Hub*>& newHubs,
                 const engine::HubTransport::Query& query);
    void SetConnectCallback(engine::Handler<> onConnected, engine::Handler<> onReConnected, OnClose onClose,
                            OnError onError);

    // Closes the connection without calling any callback, not even those of pending requests.
    void Close();

    bool IsAlive() const;
    bool IsClosed() const { return !IsAlive(); }
    bool HasHub(const Hub& hub) const;

private:
    using State = engine::HubConnection::State;

    void SubscribeToEvents();
    void Disconnect();
    bool IsSocialServer() const { return serverType > eConnectAddressType::game; }
    bool IsNeededInMatch() const;
    bool IsBlockingPlayer() const;
    void StartWatchingForInterruptions();
    void UpdateLoadingScreen();
    void OnStateChanged(State oldState, State newState);
    void OnConnected();
    void OnReconnected();
    void OnClosed();
    void OnFailed(const std::string& error);

    const eConnectAddressType serverType;
    std::string address;
    engine::Owned<engine::HubConnection> connection;  // null before Connect and after Close
    std::vector<Hub*> hubs;                           // hubs that use this connection
    State oldState = State::Initial;                  // the connection's state before the current one
    engine::Handler<> onConnected, onReConnected;
    OnClose onClose;
    OnError onError;
    SubLoading::Handle loadingScreen;  // shown while the player has to wait for the connection
};

}  // namespace QivSignalR
