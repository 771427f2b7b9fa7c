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
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace QivSignalR {

namespace {

constexpr double kRequestTimeout = 30;                                  // seconds a request may take
constexpr double kNoTimeout = std::numeric_limits<double>::infinity();  // then they are counted

// Notices that are worth nothing a few seconds later: where somebody is, what he fires at, what he calls.
// All others arrive, even if the line breaks.
constexpr std::string_view kUnreliable[] = {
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

// What all answers begin with.
struct AnswerHead {
    int RS = 0;
    HAS_FIELDS(AnswerHead)
};
FIELDS(AnswerHead, void, RS)

}  // namespace

struct Manager::State : engine::Object {
    struct Call {
        eHubType type;
        engine::Ref<Hub> hub;
        AnswerHandler answered;
        IgnoreUiEventManager::InputBlock block;  // goes with the call
        long frame;                              // in which it was made
        double begin, timeoutAt;  // on the game clock, which stands still while the program does
    };

    std::map<eConnectAddressType, Define::ConnectAdrressInfo> dicSignalRAddressName;
    std::array<engine::Owned<Hub>, 8> dicHub;
    std::map<std::string, engine::Owned<SignalR>> dicSignalR;
    std::map<std::uint64_t, Call> pendingRequests;  // that have not ended
    std::uint64_t lastCall = 0;
    SubLoading::Handle loadingScreen;
    engine::HubProxy missingHub{""};  // whose answer it is when the hub was never made

    // While a request holds back the player's touches, or signs him in, he is told why nothing comes of them;
    // unless he is in a match, where he can do more than touch.
    void UpdateWaitingMessage() {
        constexpr double kNoticed = 1;  // seconds
        constexpr int kWaiting = 110004;
        const auto client = ::Define::QivClient();
        const double now = engine::World::current->clock.gameTime;
        const auto isMissed = [&](const auto& entry) {
            const Call& call = entry.second;
            return (call.block || call.type == eHubType::auth) && now > call.begin + kNoticed;
        };
        const bool waits = client && !client->IsStart && std::ranges::any_of(pendingRequests, isMissed);
        if (waits != bool(loadingScreen))
            loadingScreen = waits ? SubLoading::Show(UILabelEx::GetString(kWaiting)) : nullptr;
    }

    // Friends, clan and chat aren't needed to play: whoever waits for them for long goes on meanwhile. Their
    // pages show that an answer is still to come.
    void UnblockOptionalRequests() {
        constexpr double kLong = 4;  // seconds
        const double now = engine::World::current->clock.gameTime;
        for (auto& [number, call] : pendingRequests)
            if (call.type > eHubType::game && now > call.begin + kLong) call.block.Release();
    }

    // The one place where a request ends.
    void End(std::uint64_t number, const engine::HubMessage& sent, const std::string& text) {
        const auto ended = pendingRequests.extract(number);
        if (!ended) return;  // too late, or dropped
        const Call& call = ended.mapped();
        const int result = ReadAnswer<AnswerHead>(text).RS;
        if (result == eRtn_Server_Closed_For_Check) {
            if (const auto client = ::Define::QivClient()) client->MoveToServerCheckScene();
            return;
        }
        call.answered(call.hub ? *call.hub : missingHub, sent, result == kNoAnswer ? kNoAnswerText : text);
    }

    void UpdateRequests() {
        const auto& clock = engine::World::current->clock;
        std::vector<std::uint64_t> overdue;
        for (const auto& [number, call] : pendingRequests)
            if (call.frame < clock.frame && call.timeoutAt <= clock.gameTime) overdue.push_back(number);
        for (const auto number : overdue) End(number, {}, "");
        UnblockOptionalRequests();
        UpdateWaitingMessage();
    }
};

namespace {
Manager::State& ManagerState() { return engine::ProcessState::Of<Manager::State>(); }
}  // namespace

void Manager::Init() {
    CloseAll();
    State& state = ManagerState();
    const auto make = [&](eHubType type, Hub* hub) { state.dicHub[static_cast<int>(type)].reset(hub); };
    make(eHubType::auth, new AuthHub);
    make(eHubType::lobby, new LobbyHub);
    make(eHubType::game, new GameHub);
    make(eHubType::buddy, DialogPopup::IsCloseContents(eLoadContents::Friend) ? nullptr : new BuddyHub);
    make(eHubType::clan, DialogPopup::IsCloseContents(eLoadContents::clan) ? nullptr : new ClanHub);
    make(eHubType::chatLobby, new ChatLobbyHub);
    make(eHubType::chatGame, new ChatGameHub);
}

// ---- connections ----

void Manager::AddConnectAddress(eConnectAddressType slot, std::string serverName, std::string address) {
    ManagerState().dicSignalRAddressName[slot] = {std::move(serverName), std::move(address)};
}

const Define::ConnectAdrressInfo* Manager::GetConnectAddressInfo(eConnectAddressType slot) {
    const auto& all = ManagerState().dicSignalRAddressName;
    const auto info = all.find(slot);
    return info == all.end() ? nullptr : &info->second;
}

Hub* Manager::GetHub(eHubType type) {
    if (Hub* hub = ManagerState().dicHub.at(static_cast<std::size_t>(type)).get()) return hub;
    QivLog::LogError("not found hub : " + Define::HubName(type));
    return nullptr;
}

void Manager::Connect(eConnectAddressType slot, const std::vector<eHubType>& types,
                      engine::Handler<> onConnected, engine::Handler<> onReConnected,
                      SignalR::OnClose onClose, SignalR::OnError onError,
                      const engine::HubTransport::Query& query) {
    std::vector<Hub*> hubs;
    for (const eHubType type : types) {
        Hub* hub = GetHub(type);
        if (!hub) return;
        hubs.push_back(hub);
    }
    const auto* info = GetConnectAddressInfo(slot);
    if (!info || info->address.empty())
        QivLog::LogWarning("no address for " + Define::HubName(types.front()));
    if (!info) return;

    auto& connection = ManagerState().dicSignalR[info->serverName];
    if (!connection) connection.reset(new SignalR(slot));
    connection->SetConnectCallback(std::move(onConnected), std::move(onReConnected), std::move(onClose),
                                   std::move(onError));
    for (Hub* hub : hubs) hub->SyncMethodOn();
    connection->Connect(info->address, hubs, query);
}

SignalR* Manager::GetSignalR(eConnectAddressType slot) {
    if (slot == eConnectAddressType::chatLobby || slot == eConnectAddressType::chatGame) return nullptr;
    const auto* info = GetConnectAddressInfo(slot);
    if (!info) return nullptr;
    const auto& all = ManagerState().dicSignalR;
    const auto connection = all.find(info->serverName);
    return connection == all.end() ? nullptr : connection->second.get();
}

bool Manager::IsAlive(eConnectAddressType slot) {
    const SignalR* connection = GetSignalR(slot);
    return connection && connection->IsAlive();
}

void Manager::Close(eConnectAddressType slot) {
    if (SignalR* connection = GetSignalR(slot)) connection->Close();
}

void Manager::CloseAll() {
    State& state = ManagerState();
    for (const auto& [name, connection] : state.dicSignalR) connection->Close();
    for (const auto& hub : state.dicHub)
        if (hub) hub->OffAll();
    SubLoading::Clear();
}

// ---- messages ----

const std::string& Manager::UserKey() { return MyInfo::Instance().UKey; }

bool Manager::Send(eHubType type, std::string answerName, std::string json, std::string_view requestName,
                   AnswerHandler answered, bool ignoreUiEvent) {
    State& state = ManagerState();
    const auto& world = *engine::World::current;
    engine::World::current->onInput.Add({&state, &State::UpdateRequests});

    const auto number = ++state.lastCall;
    Hub* hub = GetHub(type);
    auto& call = state.pendingRequests[number];
    const double now = world.clock.gameTime;
    call = {type, hub, std::move(answered), {}, world.clock.frame, now, now + kRequestTimeout};
    if (ignoreUiEvent) call.block = IgnoreUiEventManager::BlockInput("request " + std::string(requestName));

    const auto onResult = [&state, number](engine::HubProxy&, const engine::HubMessage& sent,
                                           const std::string& text) { state.End(number, sent, text); };
    const auto onFailure = [&state, number](engine::HubProxy& hub, const engine::HubMessage& sent,
                                            const std::string& error) {
        QivLog::LogError("Hub Name : " + hub.Name() + " error : " + error);
        state.End(number, sent, "");
    };
    const bool sent =
        hub && hub->Call("FUNC_" + answerName, {std::move(json)}, {&state, onResult}, {&state, onFailure});
    if (!sent)
        call.timeoutAt = 0;
    else if (!hub->IsConnected())
        call.timeoutAt = kNoTimeout;
    return sent;
}

bool Manager::SendNotification(eHubType type, const std::string& name, std::string json) {
    Hub* hub = GetHub(type);
    const bool isUnreliable = std::ranges::find(kUnreliable, name) != std::end(kUnreliable);
    return hub && hub->Call("FUNC_" + name, {std::move(json)}, isUnreliable);
}

void Manager::DropRequests(const SignalR& connection) {
    std::erase_if(ManagerState().pendingRequests, [&](const auto& entry) {
        const auto& call = entry.second;
        return call.hub && connection.HasHub(*call.hub);
    });
}

void Manager::UpdateTimeouts(const SignalR& connection, bool isMended) {
    const double due = isMended ? engine::World::current->clock.gameTime + kRequestTimeout : kNoTimeout;
    for (auto& [number, call] : ManagerState().pendingRequests)
        if (call.hub && call.timeoutAt > 0 && connection.HasHub(*call.hub)) call.timeoutAt = due;
}

void Manager::OnSyncAdd(eHubType type, const std::string& push, OnPush handler) {
    if (Hub* hub = GetHub(type)) hub->OnSyncAdd(push, std::move(handler));
}

void Manager::OnSyncRemove(eHubType type, const std::string& push, const OnPush& handler) {
    if (Hub* hub = GetHub(type)) hub->OnSyncRemove(push, handler);
}

void Manager::OffAll(eHubType type) {
    if (Hub* hub = GetHub(type)) hub->OffAll();
}

void Manager::PushFakeMessage(eHubType type, const std::string& push, std::string json) {
    if (Hub* hub = GetHub(type)) hub->PushFakeMessage(push, std::move(json));
}

}  // namespace QivSignalR
