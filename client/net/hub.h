// One of the game's hubs: whoever wants to hear of a push binds it here.
//
//     hub.OnSyncAdd("SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST);
//
//     void PVEMode::FUNC_SYNC_CHANGE_HOST(engine::HubProxy&, const engine::HubMessage& push) {
//         const int host = QivSignalR::ReadPush<SYNC_CHANGE_HOST>(push).CI;
#pragma once

#include <unordered_map>

#include "client/net/hub_types.h"
#include "engine/core/fields.h"
#include "engine/net/hub_client.h"

namespace QivSignalR {

using OnPush = engine::HubProxy::OnMessage;

// Throws when the text can't be read. That ends the handler; the push's other handlers still run.
template <engine::HasFields Push>
Push ReadPush(const engine::HubMessage& push) {
    return engine::FromJson<Push>(push.arguments.empty() ? "" : push.arguments[0]);
}

class Hub : public engine::HubProxy {
public:
    explicit Hub(eHubType type) : HubProxy(Define::HubName(type)) {}

    // Makes the standing bindings anew. Called on each connect; the base has none and drops all others.
    virtual void SyncMethodOn() { OffAll(); }

    // One push reaches its handlers in the order of binding, each once.
    void OnSyncAdd(const std::string& push, OnPush handler);
    void OnSyncRemove(const std::string& push, const OnPush& handler);
    void OffAll();

    // As if the server had sent it, but at once.
    void PushFakeMessage(const std::string& push, std::string json);

private:
    void DispatchPush(engine::HubProxy& hub, const engine::HubMessage& push);

    std::unordered_map<std::string, engine::Signal<engine::HubProxy&, const engine::HubMessage&>>
        callBackFuncs;
};

}  // namespace QivSignalR
