// Pushes that are taken as long as a hub is connected. Whoever takes one says so beside his own code:
//
//     TAKES_PUSH("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, clan)
//
// Those of `game` are the waiting room's: a match has that hub for itself and binds its own.
#pragma once

#include <initializer_list>

#include "client/net/hub.h"
#include "engine/scene/class_info.h"

namespace QivSignalR {

bool AddStandingPush(const char* push, const OnPush& handler, std::initializer_list<eHubType> hubs);
void BindStandingPushes(Hub& hub, eHubType type);  // in place of all others

}  // namespace QivSignalR

#define TAKES_PUSH(push, handler, ...)                                      \
    ENGINE_AT_START([] {                                                    \
        using enum ::QivSignalR::eHubType;                                  \
        return ::QivSignalR::AddStandingPush(push, handler, {__VA_ARGS__}); \
    }())
