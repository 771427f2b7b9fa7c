// Missions and how far the player is with them.
#pragma once

#include <vector>

#include "client/match/mode_index.h"
#include "engine/net/hub_client.h"

namespace QivServerCommon::BaseProtocol {
struct MissionData;
}

class MissionUI {
public:
    static void FUNC_SYNC_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);

    static void UpdateMissionData(const std::vector<QivServerCommon::BaseProtocol::MissionData>& list);
    static void SortDisplayData();
    static void SyncMissionUI();
    static void GameStartSync(eModeIndex mode);
};
