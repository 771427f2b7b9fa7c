// Pushes that are taken as long as a hub is connected. Whoever takes one says so beside his own code:
//
//     REGISTER_PUSH_HANDLER("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, clan)
//
// Those of `game` are the waiting room's: a match has that hub for itself and binds its own.
#pragma once

#include <initializer_list>

#include "client/net/hub.h"
#include "engine/scene/class_info.h"

namespace QivSignalR {

bool RegisterPushHandler(const char* push, const OnPush& handler, std::initializer_list<eHubType> hubs);
void BindPushHandlers(Hub& hub, eHubType type);  // in place of all others

}  // namespace QivSignalR

#define REGISTER_PUSH_HANDLER(push, handler, ...)                               \
    ENGINE_AT_START([] {                                                        \
        using enum ::QivSignalR::eHubType;                                      \
        return ::QivSignalR::RegisterPushHandler(push, handler, {__VA_ARGS__}); \
    }())
