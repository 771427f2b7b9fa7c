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

std::string MethodOf(const std::string& push) { return "FUNC_" + push; }

}  // namespace

void Hub::OnSyncAdd(const std::string& push, OnPush handler) {
    const std::string method = MethodOf(push);
    callBackFuncs[method].Add(std::move(handler));
    On(method, {this, &Hub::DispatchPush});
}

void Hub::OnSyncRemove(const std::string& push, const OnPush& handler) {
    const std::string method = MethodOf(push);
    const auto bound = callBackFuncs.find(method);
    if (bound == callBackFuncs.end()) return;
    bound->second.Remove(handler);
    if (!bound->second.Empty()) return;
    Off(method);
    callBackFuncs.erase(bound);
}

void Hub::OffAll() {
    for (const auto& [method, handlers] : callBackFuncs) Off(method);
    callBackFuncs.clear();
}

void Hub::PushFakeMessage(const std::string& push, std::string json) {
    DispatchPush(*this, {MethodOf(push), {std::move(json)}});
}

void Hub::DispatchPush(engine::HubProxy& hub, const engine::HubMessage& push) {
    const auto bound = callBackFuncs.find(push.method);
    if (bound != callBackFuncs.end()) bound->second(hub, push);
}

}  // namespace QivSignalR
