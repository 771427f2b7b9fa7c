/*
 * Collects push handlers in one shared list as they are registered, then gives a hub those whose
 * hub types include its own.
 */
#include "client/net/standing_pushes.h"

#include <algorithm>
#include <vector>

namespace QivSignalR {

namespace {

struct StandingPush {
    const char* push;
    OnPush handler;
    std::vector<eHubType> hubs;

    static std::vector<StandingPush>& All() {  // some are added before this file's own statics exist
        static std::vector<StandingPush> all;
        return all;
    }
};

}  // namespace

bool AddStandingPush(const char* push, const OnPush& handler, std::initializer_list<eHubType> hubs) {
    StandingPush::All().push_back({push, handler, hubs});
    // Constant, so that the lambda in TAKES_PUSH has a value to return.
    return true;
}

void BindStandingPushes(Hub& hub, eHubType type) {
    // Clearing first keeps a repeated call from binding the same handler twice.
    hub.OffAll();
    for (const auto& each : StandingPush::All())
        if (std::ranges::count(each.hubs, type) > 0) hub.OnSyncAdd(each.push, each.handler);
}

}  // namespace QivSignalR
