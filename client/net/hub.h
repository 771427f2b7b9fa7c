// A hub of the game's servers. Its pushes are messages that the server sends without a request. Any class can
// receive them:
//
//     hub.OnSyncAdd("SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST);
//
//     void PVEMode::FUNC_SYNC_CHANGE_HOST(engine::HubProxy&, const engine::HubMessage& push) {
//         const int host = QivSignalR::ReadPush<SYNC_CHANGE_HOST>(push).HostIndex();
#pragma once

#include <unordered_map>

#include "client/net/hub_types.h"
#include "engine/core/fields.h"
#include "engine/net/hub_client.h"

namespace QivSignalR {

using OnPush = engine::HubProxy::OnMessage;

// Reads the record that a push contains. Throws an exception if the text is invalid. The exception only ends
// the handler that reads the push; the other handlers are still called.
template <engine::HasFields Push>
Push ReadPush(const engine::HubMessage& push) {
    return engine::FromJson<Push>(push.arguments.empty() ? "" : push.arguments[0]);
}

class Hub : public engine::HubProxy {
public:
    explicit Hub(eHubType type) : HubProxy(Define::HubName(type)) {}

    // Removes all push handlers, and adds those that the hub always has. Called on each connect.
    virtual void SyncMethodOn() { OffAll(); }

    // A push can have several handlers. They are called in the order in which they were added.
    void OnSyncAdd(const std::string& pushName, OnPush handler);
    void OnSyncRemove(const std::string& pushName, const OnPush& handler);
    void OffAll();  // removes all handlers

    // Calls the push's handlers at once, as if the server had sent it.
    void PushFakeMessage(const std::string& pushName, std::string json);

private:
    void DispatchPush(engine::HubProxy& hub, const engine::HubMessage& push);

    // Handlers by the method that the server calls, for example "FUNC_SYNC_CHANGE_HOST".
    std::unordered_map<std::string, engine::Signal<engine::HubProxy&, const engine::HubMessage&>>
        callBackFuncs;
};

}  // namespace QivSignalR
