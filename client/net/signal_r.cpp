#include "client/net/signal_r.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/hub.h"
#include "client/net/manager.h"
#include "engine/scene/world.h"

namespace QivSignalR {

namespace {

// Returns why the server can't be reached: because the device has no network, or because of the server.
SignalR::Reason FindFailureReason() {
    const auto* device = PlatformDependency::Elements::nativeProxy();
    const bool hasNoNetwork = device && !device->IsDeviceNetworkAvailable();
    return hasNoNetwork ? SignalR::Reason::DeviceNetworkDisabled : SignalR::Reason::UnknwonServerError;
}

}  // namespace

bool SignalR::IsAlive() const { return connection && connection->CurrentState() != State::Closed; }

bool SignalR::HasHub(const Hub& hub) const { return std::find(hubs.begin(), hubs.end(), &hub) != hubs.end(); }

void SignalR::SetConnectCallback(engine::Handler<> onConnected, engine::Handler<> onReConnected,
                                 OnClose onClose, OnError onError) {
    this->onConnected = std::move(onConnected);
    this->onReConnected = std::move(onReConnected);
    this->onClose = std::move(onClose);
    this->onError = std::move(onError);
}

// Connects to a server, unless there is a connection to this address already. A connection to another address
// is closed first. An empty address only closes the connection.
void SignalR::Connect(const std::string& newAddress, const std::vector<Hub*>& newHubs,
                      const engine::HubTransport::Query& query) {
    if (IsAlive() && newAddress == address) return;
    Disconnect();
    address = newAddress;
    if (address.empty()) return;

    hubs = newHubs;
    connection.reset(new engine::HubConnection(address, {hubs.begin(), hubs.end()}));
    connection->query = query;
    SubscribeToEvents();
    connection->Open();
    StartWatchingForInterruptions();
}

// From now on, a loading screen covers the game while it needs this connection and the connection is broken.
void SignalR::StartWatchingForInterruptions() {
    // Add() ignores a handler that was added before.
    engine::World::current->onFrameStart.Add({this, &SignalR::UpdateLoadingScreen});
}

void SignalR::SubscribeToEvents() {
    connection->stateChanged.Add({this, &SignalR::OnStateChanged});
    connection->connected.Add({this, &SignalR::OnConnected});
    connection->reconnected.Add({this, &SignalR::OnReconnected});
    connection->closed.Add({this, &SignalR::OnClosed});
    connection->error.Add({this, &SignalR::OnFailed});
}

// Closes the connection, and drops its pending requests.
void SignalR::Disconnect() {
    if (!connection) return;
    connection->Close();
    connection.reset();
    Manager::DropRequests(*this);
    hubs.clear();
}

void SignalR::Close() {
    Disconnect();
    SetConnectCallback({}, {}, {}, {});
}

// Returns whether a match needs this connection. A match goes on without the lobby server, and a training
// match without any server.
bool SignalR::IsNeededInMatch() const {
    if (serverType != eConnectAddressType::game) return false;
    const bool isTraining = bool(::Define::AIBotLocalServer());
    return !isTraining;
}

// Returns whether the player can't do anything useful until the connection is restored. The social servers
// are never needed.
bool SignalR::IsBlockingPlayer() const {
    const auto client = ::Define::QivClient();
    if (!client || IsSocialServer()) return false;
    const bool isInterrupted = connection && connection->CurrentState() == State::Reconnecting;
    if (!isInterrupted) return false;
    const auto scene = client->UserSceneStays;
    const bool isInMatch = scene == QivClient::eGame || scene == QivClient::eLoading;
    return !isInMatch || IsNeededInMatch();  // the second check is slow, so it comes last
}

// Runs in each frame, because a match can start or end while the connection is being restored.
void SignalR::UpdateLoadingScreen() {
    const bool isNeeded = IsBlockingPlayer(), isShown = bool(loadingScreen);
    if (isNeeded != isShown) loadingScreen = isNeeded ? SubLoading::ShowReconnecting() : nullptr;
}

// Stops the timeouts of pending requests while the connection is being restored.
void SignalR::OnStateChanged(State oldState, State newState) {
    this->oldState = oldState;
    if (newState == State::Reconnecting || oldState == State::Reconnecting)
        Manager::UpdateTimeouts(*this, newState == State::Connected);
}

void SignalR::OnConnected() { onConnected(); }

void SignalR::OnReconnected() {
    if (!IsSocialServer())
        if (const auto client = ::Define::QivClient()) client->SpawnSubLoading(false, "");
    onReConnected();
}

// The connection is lost for good: reports the reason, which depends on the connection's last state. If a
// connection to a social server (friends, clan or chat) couldn't be restored, the lobby connects to these
// servers anew.
void SignalR::OnClosed() {
    if (oldState == State::Reconnecting) {
        onClose(false, Reason::ReconnectFail);
        if (IsSocialServer()) LobbyScene::ConnectSocialHubs();
        return;
    }
    const bool wasNeverOpen = oldState == State::Negotiating || oldState == State::Connecting;
    onClose(false, wasNeverOpen ? FindFailureReason() : Reason::UnknwonServerError);
}

// The server has sent something that can't be understood. The connection itself stays open.
void SignalR::OnFailed(const std::string&) {
    const bool isReconnecting = connection->CurrentState() == State::Reconnecting;
    onError(isReconnecting ? Reason::ReconnectFail : FindFailureReason());
}

}  // namespace QivSignalR
