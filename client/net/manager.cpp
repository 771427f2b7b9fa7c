#include "client/net/manager.h"

#include <limits>
#include <map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/login/my_info.h"
#include "client/net/auth_hub.h"
#include "client/net/buddy_hub.h"
#include "client/net/chat_hubs.h"
#include "client/net/clan_hub.h"
#include "client/net/game_hub.h"
#include "client/net/lobby_hub.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/global_objects.h"
#include "engine/scene/world.h"

namespace QivSignalR {

namespace {

constexpr double kRequestTimeout = 30;  // seconds until a request without an answer has failed
constexpr double kNoTimeout = std::numeric_limits<double>::infinity();

// Notifications that mean nothing a few seconds later, for example a player's movement. They are lost while
// the connection is broken; all others arrive once it is restored.
constexpr std::string_view kUnreliableNotifications[] = {
    "UPDATE_VELOCITY_ROTATION",
    "UPDATE_FIRE",
    "UPDATE_KNIFE_ATTACK",
    "UPDATE_THROW_GRENADE",
    "UPDATE_HIT_GRENADE",
    "UPDATE_FIRE_LAUNCHER",
    "UPDATE_EXPLOSION_LAUNCHER",
    "UPDATE_RADIO_MESSAGE",
    "UPDATE_GAME_FRAME",
    "UPDATE_MONSTER_ATTACK_PLAYER",
    "UPDATE_PLAYER_ATTACK_MONSTER",
    "UPDATE_PONG",
};

// The result code, which all answers have.
struct AnswerHead {
    int RS = 0;
    HAS_FIELDS(AnswerHead)
};
FIELDS(AnswerHead, void, RS)

// Returns whether a match can go on without this hub: it serves friends, clans or chat.
bool IsSocialHub(eHubType type) { return type > eHubType::game; }

}  // namespace

struct Manager::State : engine::Object {
    // Times are those of the game clock, which stops while the application doesn't run.
    struct PendingRequest {
        eHubType hubType;
        engine::Ref<Hub> hub;  // null if the game has no hub of this type
        AnswerHandler onAnswer;
        IgnoreUiEventManager::InputBlock inputBlock;  // blocks the player's input until the request has ended
        long startFrame;                              // the request ends in a later frame at the earliest
        double startTime, timeoutAt;

        // Whether the player can't go on before the answer.
        bool BlocksPlayer() const {
            const bool belongsToLogin = hubType == eHubType::auth;
            return inputBlock || belongsToLogin;
        }
        void FailInNextFrame() { timeoutAt = 0; }
        void StopTimeout() { timeoutAt = kNoTimeout; }  // until UpdateTimeouts() starts it again
    };

    std::map<eConnectAddressType, Define::ConnectAdrressInfo> dicSignalRAddressName;
    std::array<engine::Owned<Hub>, 8> dicHub;                  // by eHubType
    std::map<std::string, engine::Owned<SignalR>> dicSignalR;  // connections by the server's name
    std::map<std::uint64_t, PendingRequest> pendingRequests;   // by id, so in the order of sending
    std::uint64_t lastRequestId = 0;
    SubLoading::Handle loadingScreen;  // shows that the player has to wait for the server
    engine::HubProxy missingHub{""};   // passed to the handler of a request whose hub doesn't exist

    // Returns the connection to a server. The object is created at the first call, and then used again.
    SignalR& FindOrCreateConnection(eConnectAddressType server, const std::string& serverName) {
        auto& connection = dicSignalR[serverName];
        if (!connection) connection.reset(new SignalR(server));
        return *connection;
    }

    // Lets UpdateRequests() run in each frame. `Add` ignores a handler that it already has.
    void StartUpdatingRequests() { engine::World::current->onFrameStart.Add({this, &State::UpdateRequests}); }

    // Remembers a request that is about to be sent, until it is answered, fails or times out.
    PendingRequest& AddRequest(std::uint64_t id, eHubType hubType, Hub* hub, AnswerHandler onAnswer,
                               IgnoreUiEventManager::InputBlock inputBlock) {
        StartUpdatingRequests();
        const auto& clock = engine::World::current->clock;
        PendingRequest& request = pendingRequests[id];
        request = {.hubType = hubType,
                   .hub = hub,
                   .onAnswer = std::move(onAnswer),
                   .inputBlock = std::move(inputBlock),
                   .startFrame = clock.frameNumber,
                   .startTime = clock.gameTime,
                   .timeoutAt = clock.gameTime + kRequestTimeout};
        return request;
    }

    // Returns whether the player has been waiting for an answer for more than a second.
    bool IsPlayerWaiting() const {
        constexpr double kMinWait = 1;  // seconds
        const double now = engine::World::current->clock.gameTime;
        return std::ranges::any_of(pendingRequests, [now](const auto& entry) {
            const PendingRequest& request = entry.second;
            return request.BlocksPlayer() && now > request.startTime + kMinWait;
        });
    }

    // Shows a loading screen while the player waits for the server. In a match it isn't shown, because the
    // player can go on playing there.
    void UpdateLoadingScreen() {
        constexpr int kWaitingForServer = 110004;
        const auto client = ::Define::QivClient();
        const bool isOutsideMatch = client && !client->IsStart;
        const bool isNeeded = isOutsideMatch && IsPlayerWaiting();
        const bool isShown = bool(loadingScreen);
        if (isNeeded && !isShown) loadingScreen = SubLoading::Show(UILabelEx::GetString(kWaitingForServer));
        if (!isNeeded) loadingScreen.reset();  // hides it
    }

    // Lets the player go on when a server for friends, clans or chat takes long to answer. The pages of these
    // servers have their own waiting signs.
    void UnblockSocialRequests() {
        constexpr double kLongestBlock = 4;  // seconds
        const double now = engine::World::current->clock.gameTime;
        for (auto& [id, request] : pendingRequests)
            if (IsSocialHub(request.hubType) && now > request.startTime + kLongestBlock)
                request.inputBlock.Release();
    }

    // Ends a request and calls its handler with the answer, or with kNoAnswerText if `answer` can't be read.
    // Ignores answers to requests that have timed out or were dropped. If the servers have closed for
    // maintenance, the handler isn't called: the client opens the scene that tells the player about it.
    void EndRequest(std::uint64_t id, const engine::HubMessage& sentMessage, const std::string& answer) {
        const auto endedRequest = pendingRequests.extract(id);
        if (!endedRequest) return;
        const PendingRequest& request = endedRequest.mapped();
        const int resultCode = ReadAnswer<AnswerHead>(answer).RS;
        if (resultCode == eRtn_Server_Closed_For_Check) {
            if (const auto client = ::Define::QivClient()) client->MoveToServerCheckScene();
            return;
        }
        engine::HubProxy& hub = request.hub ? *request.hub : missingHub;
        request.onAnswer(hub, sentMessage, resultCode == kNoAnswer ? kNoAnswerText : answer);
    }

    // Calls the method of the server that belongs to a request. EndRequest() receives the answer, which is
    // empty if the call fails. Returns false if the call can't be sent.
    bool CallServer(Hub& server, std::uint64_t requestId, const std::string& method, std::string json) {
        const auto onResult = [this, requestId](engine::HubProxy&, const engine::HubMessage& sentMessage,
                                                const std::string& answer) {
            EndRequest(requestId, sentMessage, answer);
        };
        const auto onFailure = [this, requestId](engine::HubProxy& hub, const engine::HubMessage& sentMessage,
                                                 const std::string& error) {
            QivLog::LogError("Hub Name : " + hub.Name() + " error : " + error);
            EndRequest(requestId, sentMessage, "");
        };
        return server.Call(method, {std::move(json)}, {this, onResult}, {this, onFailure});
    }

    // Ends requests that have timed out. A request always lasts until the next frame, also if it couldn't be
    // sent, because callers don't expect their handler to be called at once.
    void EndOverdueRequests() {
        const auto& clock = engine::World::current->clock;
        std::vector<std::uint64_t> overdueIds;
        for (const auto& [id, request] : pendingRequests)
            if (request.startFrame < clock.frameNumber && request.timeoutAt <= clock.gameTime)
                overdueIds.push_back(id);
        for (const auto id : overdueIds) EndRequest(id, {}, "");
    }

    void UpdateRequests() {
        EndOverdueRequests();
        UnblockSocialRequests();
        UpdateLoadingScreen();
    }
};

namespace {
Manager::State& ManagerState() { return engine::GlobalObjects::Get<Manager::State>(); }
}  // namespace

// Creates the hubs, through which the client talks to the servers: there is one for each of their services,
// for example for matches or for friends. Services whose pages are closed in this version of the game get
// none.
void Manager::Init() {
    CloseAll();
    State& state = ManagerState();
    const auto setHub = [&](eHubType type, Hub* hub) { state.dicHub[static_cast<int>(type)].reset(hub); };
    setHub(eHubType::auth, new AuthHub);
    setHub(eHubType::lobby, new LobbyHub);
    setHub(eHubType::game, new GameHub);
    setHub(eHubType::buddy, DialogPopup::IsCloseContents(eLoadContents::Friend) ? nullptr : new BuddyHub);
    setHub(eHubType::clan, DialogPopup::IsCloseContents(eLoadContents::clan) ? nullptr : new ClanHub);
    setHub(eHubType::chatLobby, new ChatLobbyHub);
    setHub(eHubType::chatGame, new ChatGameHub);
}

// ---- connections ----

void Manager::AddConnectAddress(eConnectAddressType server, std::string serverName, std::string address) {
    ManagerState().dicSignalRAddressName[server] = {std::move(serverName), std::move(address)};
}

const Define::ConnectAdrressInfo* Manager::GetConnectAddressInfo(eConnectAddressType server) {
    const auto& addresses = ManagerState().dicSignalRAddressName;
    const auto found = addresses.find(server);
    return found == addresses.end() ? nullptr : &found->second;
}

Hub* Manager::GetHub(eHubType type) {
    if (Hub* hub = ManagerState().dicHub.at(static_cast<std::size_t>(type)).get()) return hub;
    QivLog::LogError("not found hub : " + Define::HubName(type));
    return nullptr;
}

// Returns the hubs of these types, or none at all if one of them doesn't exist.
std::vector<Hub*> Manager::FindHubs(const std::vector<eHubType>& types) {
    std::vector<Hub*> hubs;
    for (const eHubType type : types) {
        Hub* hub = GetHub(type);
        if (!hub) return {};
        hubs.push_back(hub);
    }
    return hubs;
}

// Connects hubs to a server. If there is a connection to its address already, only the callbacks and push
// handlers are replaced.
void Manager::Connect(eConnectAddressType server, const std::vector<eHubType>& hubTypes,
                      engine::Handler<> onConnected, engine::Handler<> onReConnected,
                      SignalR::OnClose onClose, SignalR::OnError onError,
                      const engine::HubTransport::Query& query) {
    const std::vector<Hub*> hubs = FindHubs(hubTypes);
    if (hubs.empty()) return;
    const auto* serverInfo = GetConnectAddressInfo(server);
    const bool hasAddress = serverInfo && !serverInfo->address.empty();
    if (!hasAddress) QivLog::LogWarning("no address for " + Define::HubName(hubTypes.front()));
    if (!serverInfo) return;

    SignalR& connection = ManagerState().FindOrCreateConnection(server, serverInfo->serverName);
    connection.SetConnectCallback(std::move(onConnected), std::move(onReConnected), std::move(onClose),
                                  std::move(onError));
    for (Hub* hub : hubs) hub->SyncMethodOn();             // renews the push handlers
    connection.Connect(serverInfo->address, hubs, query);  // an empty address closes the old connection
}

// Returns the connection to a server, or null if there was none yet. Chat servers always count as not
// connected.
SignalR* Manager::GetSignalR(eConnectAddressType server) {
    if (server == eConnectAddressType::chatLobby || server == eConnectAddressType::chatGame) return nullptr;
    const auto* info = GetConnectAddressInfo(server);
    if (!info) return nullptr;
    const auto& connections = ManagerState().dicSignalR;
    const auto found = connections.find(info->serverName);
    return found == connections.end() ? nullptr : found->second.get();
}

bool Manager::IsAlive(eConnectAddressType server) {
    const SignalR* connection = GetSignalR(server);
    return connection && connection->IsAlive();
}

void Manager::Close(eConnectAddressType server) {
    if (SignalR* connection = GetSignalR(server)) connection->Close();
}

// Closes all connections, and removes all push handlers and loading screens.
void Manager::CloseAll() {
    State& state = ManagerState();
    for (const auto& [serverName, connection] : state.dicSignalR) connection->Close();
    for (const auto& hub : state.dicHub)
        if (hub) hub->OffAll();
    SubLoading::ClearReasons();
}

// ---- messages ----

const std::string& Manager::UserKey() { return MyInfo::Instance().UKey; }

namespace {

// Returns the name of the server's function for a message. `messageName` is the name of the notification or,
// for a request, the name of its answer.
std::string ServerFunctionOf(const std::string& messageName) { return "FUNC_" + messageName; }

}  // namespace

// Sends a request, or keeps it until the connection is restored. `onAnswer` receives the server's answer, or
// a failure if there is none in time. If the request can't be sent, returns false, and `onAnswer` receives a
// failure in the next frame.
bool Manager::Send(eHubType hubType, std::string methodName, std::string json, std::string_view requestName,
                   AnswerHandler onAnswer, bool blocksInput) {
    State& state = ManagerState();
    const std::uint64_t id = ++state.lastRequestId;
    Hub* hub = GetHub(hubType);
    IgnoreUiEventManager::InputBlock inputBlock;
    if (blocksInput) inputBlock = IgnoreUiEventManager::BlockInput("request " + std::string(requestName));
    State::PendingRequest& request =
        state.AddRequest(id, hubType, hub, std::move(onAnswer), std::move(inputBlock));

    const bool isSentOrQueued =
        hub && state.CallServer(*hub, id, ServerFunctionOf(methodName), std::move(json));
    if (!isSentOrQueued) {
        request.FailInNextFrame();
        return false;
    }
    if (!hub->IsConnected()) request.StopTimeout();  // the hub sends the request once it is connected again
    return true;
}

// Sends a message that has no answer. Returns whether it was sent.
bool Manager::SendNotification(eHubType hubType, const std::string& name, std::string json) {
    Hub* hub = GetHub(hubType);
    const bool isUnreliable =
        std::ranges::find(kUnreliableNotifications, name) != std::end(kUnreliableNotifications);
    return hub && hub->Call(ServerFunctionOf(name), {std::move(json)}, isUnreliable);
}

// Forgets the connection's pending requests without calling their handlers.
void Manager::DropRequests(const SignalR& connection) {
    std::erase_if(ManagerState().pendingRequests, [&](const auto& entry) {
        const State::PendingRequest& request = entry.second;
        return request.hub && connection.HasHub(*request.hub);
    });
}

// Stops the timeouts of the connection's requests while it is being restored, and starts them anew
// afterwards. The server may have carried out a request already, so a player who saw it time out would repeat
// it, for example buy an item twice.
void Manager::UpdateTimeouts(const SignalR& connection, bool isConnected) {
    const double timeoutAt =
        isConnected ? engine::World::current->clock.gameTime + kRequestTimeout : kNoTimeout;
    for (auto& [id, request] : ManagerState().pendingRequests) {
        const bool wasSent = request.timeoutAt > 0;
        if (wasSent && request.hub && connection.HasHub(*request.hub)) request.timeoutAt = timeoutAt;
    }
}

void Manager::OnSyncAdd(eHubType type, const std::string& pushName, OnPush handler) {
    if (Hub* hub = GetHub(type)) hub->OnSyncAdd(pushName, std::move(handler));
}

void Manager::OnSyncRemove(eHubType type, const std::string& pushName, const OnPush& handler) {
    if (Hub* hub = GetHub(type)) hub->OnSyncRemove(pushName, handler);
}

void Manager::OffAll(eHubType type) {
    if (Hub* hub = GetHub(type)) hub->OffAll();
}

void Manager::PushFakeMessage(eHubType type, const std::string& pushName, std::string json) {
    if (Hub* hub = GetHub(type)) hub->PushFakeMessage(pushName, std::move(json));
}

}  // namespace QivSignalR
