#include "client/net/push_handlers.h"

#include <algorithm>
#include <vector>

namespace QivSignalR {

namespace {

struct RegisteredPushHandler {
    const char* pushName;
    OnPush handler;
    std::vector<eHubType> hubs;
};

// The list is inside a function, because other files register handlers before this file's variables exist.
std::vector<RegisteredPushHandler>& RegisteredPushHandlers() {
    static std::vector<RegisteredPushHandler> handlers;
    return handlers;
}

}  // namespace

bool RegisterPushHandler(const char* pushName, const OnPush& handler, std::initializer_list<eHubType> hubs) {
    RegisteredPushHandlers().push_back({pushName, handler, hubs});
    return true;
}

void BindPushHandlers(Hub& hub, eHubType type) {
    hub.OffAll();
    for (const auto& [pushName, handler, hubs] : RegisteredPushHandlers())
        if (std::ranges::count(hubs, type) > 0) hub.OnSyncAdd(pushName, handler);
}

}  // namespace QivSignalR
