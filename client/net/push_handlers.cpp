#include "client/net/push_handlers.h"

#include <algorithm>
#include <vector>

namespace QivSignalR {

namespace {

struct PushHandler {
    const char* push;
    OnPush handler;
    std::vector<eHubType> hubs;

    static std::vector<PushHandler>& All() {  // some are added before this file's own statics exist
        static std::vector<PushHandler> all;
        return all;
    }
};

}  // namespace

bool RegisterPushHandler(const char* push, const OnPush& handler, std::initializer_list<eHubType> hubs) {
    PushHandler::All().push_back({push, handler, hubs});
    return true;
}

void BindPushHandlers(Hub& hub, eHubType type) {
    hub.OffAll();
    for (const auto& each : PushHandler::All())
        if (std::ranges::count(each.hubs, type) > 0) hub.OnSyncAdd(each.push, each.handler);
}

}  // namespace QivSignalR
