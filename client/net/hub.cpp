#include "client/net/hub.h"

#include "client/net/protocol/game_define.h"

namespace QivSignalR {

using QivServerCommon::Protocol::Define::GameDefine;

const std::array<std::string, 8> Define::hubNames{
    std::string(GameDefine::AuthHubName),      std::string(GameDefine::LobbyHubName),
    std::string(GameDefine::GameHubName),      std::string(GameDefine::BuddyHubName),
    std::string(GameDefine::ClanHubName),      std::string(GameDefine::RaidHubName),
    std::string(GameDefine::LobbyChatHubName), std::string(GameDefine::GameChatHubName)};

namespace {

// A push is a message that the server sends without a request. Returns the name of the client's method that
// the server calls for it.
std::string PushMethod(const std::string& pushName) { return "FUNC_" + pushName; }

}  // namespace

void Hub::OnSyncAdd(const std::string& pushName, OnPush handler) {
    const std::string method = PushMethod(pushName);
    callBackFuncs[method].Add(std::move(handler));
    On(method, {this, &Hub::DispatchPush});
}

// Removes one handler of a push. Once the last one is gone, the hub ignores the push.
void Hub::OnSyncRemove(const std::string& pushName, const OnPush& handler) {
    const std::string method = PushMethod(pushName);
    const auto found = callBackFuncs.find(method);
    if (found == callBackFuncs.end()) return;
    auto& handlers = found->second;
    handlers.Remove(handler);
    if (!handlers.IsEmpty()) return;
    Off(method);
    callBackFuncs.erase(found);
}

void Hub::OffAll() {
    for (const auto& [method, handlers] : callBackFuncs) Off(method);
    callBackFuncs.clear();
}

void Hub::PushFakeMessage(const std::string& pushName, std::string json) {
    DispatchPush(*this, {PushMethod(pushName), {std::move(json)}});
}

// Calls all handlers that were added for the push.
void Hub::DispatchPush(engine::HubProxy& hub, const engine::HubMessage& push) {
    const auto handlers = callBackFuncs.find(push.method);
    if (handlers != callBackFuncs.end()) handlers->second(hub, push);
}

}  // namespace QivSignalR
