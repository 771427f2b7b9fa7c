// Missions and how far the player is with them.
#pragma once

#include <vector>

#include "client/match/mode_index.h"
#include "client/net/protocol/base_protocol.h"
#include "engine/net/hub_client.h"

// Takes mission data from hub pushes or as a ready list and serves the mission display; everything
// is static, so callers need no instance.
class MissionUI {
public:
    using MissionData = QivServerCommon::BaseProtocol::MissionData;

    static void FUNC_SYNC_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);

    // Takes the protocol's own MissionData, so a decoded list needs no conversion first.
    static void UpdateMissionData(const std::vector<MissionData>& list);
    static void SortDisplayData();
    static void SyncMissionUI();
    static void GameStartSync(eModeIndex mode);
};
