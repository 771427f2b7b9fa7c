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
SignalR::Reason ReasonByDevice() {
    const auto* device = PlatformDependency::Elements::nativeProxy();
    return device && !device->IsDeviceNetworkAvailable() ? SignalR::Reason::DeviceNetworkDisabled
                                                         : SignalR::Reason::UnknwonServerError;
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

void SignalR::Connect(const std::string& address, const std::vector<Hub*>& hubs,
                      const engine::HubTransport::Query& query) {
    if (IsAlive() && address == this->address) return;
    Disconnect();
    this->address = address;
    if (address.empty()) return;

    this->hubs = hubs;
    connection.reset(new engine::HubConnection(address, {hubs.begin(), hubs.end()}));
    connection->query = query;
    connection->stateChanged.Add({this, &SignalR::OnStateChanged});
    connection->connected.Add({this, &SignalR::OnConnected});
    connection->reconnected.Add({this, &SignalR::OnReconnected});
    connection->closed.Add({this, &SignalR::OnClosed});
    connection->error.Add({this, &SignalR::OnFailed});
    connection->Open();
    engine::World::current->onInput.Add({this, &SignalR::UpdateLoadingScreen});
}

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

// What the player does comes to nothing meanwhile. A match goes on without the lobby's server, and a training
// without any.
bool SignalR::IsBlockingPlayer() const {
    const auto client = ::Define::QivClient();
    if (!client || serverType > eConnectAddressType::game) return false;
    if (!connection || connection->CurrentState() != State::Reconnecting) return false;
    const bool plays =
        client->UserSceneStays == QivClient::eGame || client->UserSceneStays == QivClient::eLoading;
    return !plays || (serverType == eConnectAddressType::game && !::Define::AIBotLocalServer());
}

// In each frame: a match may begin or end meanwhile.
void SignalR::UpdateLoadingScreen() {
    const bool holds = IsBlockingPlayer();
    if (holds != bool(loadingScreen)) loadingScreen = holds ? SubLoading::ShowReconnecting() : nullptr;
}

void SignalR::OnStateChanged(State old, State now) {
    oldState = old;
    if (now == State::Reconnecting || old == State::Reconnecting)
        Manager::UpdateTimeouts(*this, now == State::Connected);
}

void SignalR::OnConnected() { onConnected(); }

void SignalR::OnReconnected() {
    if (serverType <= eConnectAddressType::game)
        if (const auto client = ::Define::QivClient()) client->SpawnSubLoading(false, "");
    onReConnected();
}

void SignalR::OnClosed() {
    const bool wasMade = oldState != State::Negotiating && oldState != State::Connecting;
    if (oldState != State::Reconnecting)
        return onClose(false, wasMade ? Reason::UnknwonServerError : ReasonByDevice());
    onClose(false, Reason::ReconnectFail);
    if (serverType > eConnectAddressType::game) LobbyScene::ConnectSocialHubs();
}

void SignalR::OnFailed(const std::string&) {
    onError(connection->CurrentState() == State::Reconnecting ? Reason::ReconnectFail : ReasonByDevice());
}

}  // namespace QivSignalR
