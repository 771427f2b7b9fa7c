// Handlers for pushes that a hub receives as long as it is connected. They are registered beside their
// function:
//
//     REGISTER_PUSH_HANDLER("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, clan)
//
// Handlers that are registered for `game` receive pushes only in the waiting room. A match replaces them with
// its own.
#pragma once

#include <initializer_list>

#include "client/net/hub.h"
#include "engine/scene/class_info.h"

namespace QivSignalR {

// Called at the start of the program, see REGISTER_PUSH_HANDLER. Returns true, because that macro
// initialises a variable with the call.
bool RegisterPushHandler(const char* pushName, const OnPush& handler, std::initializer_list<eHubType> hubs);

// Replaces all handlers of the hub by those that are registered for it.
void BindPushHandlers(Hub& hub, eHubType type);

}  // namespace QivSignalR

#define REGISTER_PUSH_HANDLER(push, handler, ...)                               \
    ENGINE_AT_START([] {                                                        \
        using enum ::QivSignalR::eHubType;                                      \
        return ::QivSignalR::RegisterPushHandler(push, handler, {__VA_ARGS__}); \
    }())
