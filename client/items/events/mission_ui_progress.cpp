// The player's progress with all missions. The server sends it. The client itself counts matches against
// bots, and reports them to the server.
#include <algorithm>

#include "client/core/account_state.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/dialog_popup.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/mission_ui.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/reward_protocol.h"
#include "client/net/push_handlers.h"

using namespace engine;
using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::ReadPush;

namespace {

struct MissionLists {
    std::vector<Owned<MissionInfo>> _allInfo;  // a mission for each row of the mission table
    // What the page lists, by MissionType.
    std::array<MissionUI::MissionList, MissionUI::Max> _displayInfo;
    // The missions whose progress the client can count, by eMissionConditionType.
    std::map<int, MissionUI::MissionList> _syncInfo;

    static MissionLists& Instance() { return AccountState::Of<MissionLists>(); }
};

// Tells whether the client can count the progress of missions with this condition. Those from eChangNickName
// on are left to the server.
bool CanClientCount(int condition) {
    return condition >= 0 && condition < static_cast<int>(eMissionConditionType::eChangNickName);
}

// Tells whether the game's configuration has switched missions off.
bool AreMissionsDisabled() { return DialogPopup::IsCloseContents(eLoadContents::mission); }

void AddIfMissing(MissionUI::MissionList& list, const MissionUI::MissionRef& mission) {
    if (std::ranges::count(list, mission) == 0) list.push_back(mission);
}

// Returns the missions whose progress grows with an event, for example playing a match (eMatchGame) against
// bots (eTraining). What the two details stand for depends on the condition; see eMissionConditionDetailType.
MissionUI::MissionList FindMissionsThatCount(eMissionConditionType conditionType, int detailType1,
                                             int detailType2) {
    auto missions = MissionUI::GetMissionDataByConditionType(conditionType);
    std::erase_if(missions, [=](const MissionUI::MissionRef& mission) {
        return mission->_tableInfo.Data1 != detailType1 || mission->_tableInfo.Data2 != detailType2;
    });
    return missions;
}

// Begins a mission anew. The player may have completed it on an earlier day, which doesn't count any more.
void RestartMission(MissionInfo& mission, const MissionData& progress) {
    mission._data = progress;
    // SetState() computes the state from the progress, but would keep a completed mission completed.
    mission._state = MissionInfo::InProgress;
    mission.SetState();
}

}  // namespace

// Updates the mission's state from its progress. Once the reward is claimed, the mission stays completed, and
// its progress is shown as full.
void MissionInfo::SetState() {
    const int goal = _tableInfo.Value;
    const bool isRewardClaimed = _data.IC || _state == Completed;
    if (isRewardClaimed) {
        _data.IC = true;  // reward claimed
        _data.V = goal;   // progress
        _state = Completed;
    } else {
        _state = _data.V >= goal ? RewardAvailable : InProgress;
    }
}

// ---- progress that the server sends ----

// Takes the progress that the server sends when the player enters the lobby. Completed missions come as ids
// only.
void MissionUI::Login(std::vector<MissionData> missionData, const std::vector<int>& completeMission) {
    for (const int id : completeMission) missionData.push_back({.ID = id, .IC = true});  // reward claimed
    InitDatas(missionData);
    UpdateRewardIndicator();
}

// Forgets all missions and their progress, and creates a mission for each row of the mission table.
void MissionUI::CreateMissionsFromTable() {
    MissionLists& lists = MissionLists::Instance();
    lists = {};
    const auto* table = QivData::GameData::GetMissionInfoTable();
    if (!table) return;
    for (const auto& row : table->Infos.Info) {
        auto& mission = lists._allInfo.emplace_back(new MissionInfo);
        mission->_id = row.ID;
        mission->_tableInfo = row;
    }
}

// Replaces all progress by what the server has sent. The page lists no other missions than those.
void MissionUI::ReplaceAllProgress(const std::vector<MissionData>& missions) {
    CreateMissionsFromTable();
    for (const MissionData& progress : missions) {
        const MissionRef mission = FindMissionInfoByID(progress.ID);
        if (!mission) continue;  // the server has another version of the table
        mission->_data = progress;
        mission->SetState();  // updates the state from the progress
        const bool isRewardClaimed = progress.IC;
        if (!isRewardClaimed) AddSyncInfo(mission);  // lets the client count its progress
        ListOnPage(mission);
    }
    SortDisplayData();
}

REGISTER_PUSH_HANDLER("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, chatLobby, chatGame,
                      buddy, clan)

// Handles the server's message that the player has made progress.
void MissionUI::FUNC_SYNC_MISSION_DATA(HubProxy&, const HubMessage& push) {
    const std::vector<MissionData> missions = ReadPush<SYNC_MISSION_DATA>(push).MD;
    UpdateMissionData(missions);
    SortAndRedraw();
    UpdateRewardIndicator();
}

REGISTER_PUSH_HANDLER("SYNC_NEW_MISSION_DATA", &MissionUI::FUNC_SYNC_NEW_MISSION_DATA, lobby)

// Handles the server's message that a new day or week has begun.
void MissionUI::FUNC_SYNC_NEW_MISSION_DATA(HubProxy&, const HubMessage& push) {
    StartNewMissions(ReadPush<SYNC_NEW_MISSION_DATA>(push).MD);
}

// Replaces the daily missions, the weekly missions or both by new ones.
void MissionUI::StartNewMissions(const std::vector<MissionData>& newMissions) {
    std::array<MissionList, Max> missionsByType;
    for (const MissionData& progress : newMissions) {
        const MissionRef mission = FindMissionInfoByID(progress.ID);
        if (!mission) continue;
        RestartMission(*mission, progress);
        const int type = mission->_tableInfo.Class;  // a MissionType
        if (type == Daily || type == Weekly)
            missionsByType[type].push_back(mission);
        else  // "Wrong type of mission"
            QivLog::LogError("미션 타입 에러, errerNum = " + std::to_string(type));
    }
    for (const MissionType type : {Daily, Weekly})
        if (!missionsByType[type].empty()) ReplaceMissions(type, missionsByType[type]);
    SortAndRedraw();
    UpdateRewardIndicator();
}

// Replaces all daily or all weekly missions, on the page and among those that the client counts.
void MissionUI::ReplaceMissions(MissionType type, const MissionList& missions) {
    MissionLists& lists = MissionLists::Instance();
    for (auto& [condition, countedMissions] : lists._syncInfo)
        std::erase_if(countedMissions,
                      [type](const MissionRef& mission) { return mission->_tableInfo.Class == type; });
    lists._displayInfo[type] = missions;
    for (const MissionRef& mission : missions) AddSyncInfo(mission);
}

void MissionUI::UpdateMissionData(const std::vector<MissionData>& list) {
    for (const MissionData& data : list) UpdateMissionData(data);
}

// Sets the progress of one mission.
void MissionUI::UpdateMissionData(const MissionData& data) {
    const MissionRef mission = FindMissionInfoByID(data.ID);
    if (!mission) return;
    mission->_data = data;
    mission->SetState();
}

void MissionUI::UpdateCompleteMission(int id) {
    if (const MissionRef mission = FindMissionInfoByID(id)) mission->_state = MissionInfo::Completed;
}

// ---- lists of missions ----

void MissionUI::AddDisplayData(const MissionData& data) {
    if (const MissionRef mission = FindMissionInfoByID(data.ID)) ListOnPage(mission);
}

void MissionUI::AddSyncData(const MissionData& data) {
    if (const MissionRef mission = FindMissionInfoByID(data.ID)) AddSyncInfo(mission);
}

void MissionUI::ListOnPage(const MissionRef& mission) {
    const int type = mission->_tableInfo.Class;  // a MissionType
    if (type >= 0 && type < Max) AddIfMissing(MissionLists::Instance()._displayInfo[type], mission);
}

// Lets the client count the mission's progress, if it can count the mission's condition.
void MissionUI::AddSyncInfo(const MissionRef& mission) {
    auto& missionsByCondition = MissionLists::Instance()._syncInfo;
    const int condition = mission->_tableInfo.Condition;
    if (CanClientCount(condition)) AddIfMissing(missionsByCondition[condition], mission);
}

// Puts the missions into the page's order, and redraws the page if it is open.
void MissionUI::SortAndRedraw() {
    SortDisplayData();
    SyncMissionUI();
}

// Sorts the missions as the page shows them. Daily and weekly missions begin with the lowest goal. Special
// missions keep their order, but completed ones move to the end.
void MissionUI::SortDisplayData() {
    auto& missionsByType = MissionLists::Instance()._displayInfo;
    for (const MissionType type : {Daily, Weekly})
        std::ranges::sort(missionsByType[type], {}, [](const MissionRef& mission) {
            const int goal = mission->_tableInfo.Value;
            return std::pair(goal, mission->_id);
        });

    const auto isCompleted = [](const MissionRef& mission) {
        return mission->_state == MissionInfo::Completed;
    };
    MissionList& special = missionsByType[Special];
    MissionList completed;
    std::ranges::copy_if(special, std::back_inserter(completed), isCompleted);
    std::ranges::sort(completed, {}, [](const MissionRef& mission) { return mission->_id; });
    std::erase_if(special, isCompleted);
    special.insert(special.end(), completed.begin(), completed.end());
}

// Returns the mission of that id. If the mission table doesn't have it, logs an error and returns null.
MissionUI::MissionRef MissionUI::FindMissionInfoByID(int id) {
    const auto& missions = MissionLists::Instance()._allInfo;
    const auto found = std::ranges::find(missions, id, [](const auto& mission) { return mission->_id; });
    if (found != missions.end()) return found->get();
    QivLog::LogError("Find missionData is null, missionID = " + std::to_string(id));
    return {};
}

const MissionUI::MissionList& MissionUI::DisplayedMissions(MissionType type) {
    return MissionLists::Instance()._displayInfo.at(type);
}

// Returns the missions whose progress grows with this condition, such as winning a match. The list is empty
// while missions are disabled.
MissionUI::MissionList MissionUI::GetMissionDataByConditionType(eMissionConditionType conditionType) {
    if (AreMissionsDisabled()) return {};
    const auto& missionsByCondition = MissionLists::Instance()._syncInfo;
    const auto found = missionsByCondition.find(static_cast<int>(conditionType));
    return found == missionsByCondition.end() ? MissionList() : found->second;
}

// ---- rewards ----

bool MissionUI::IsRemainReward() {
    return IsRemainReward(Daily) || IsRemainReward(Weekly) || IsRemainReward(Special);
}

// Tells whether the player can claim the reward of any mission of that type.
bool MissionUI::IsRemainReward(MissionType type) {
    return std::ranges::any_of(DisplayedMissions(type), [](const MissionRef& mission) {
        return mission->_state == MissionInfo::RewardAvailable;
    });
}

// Marks the lobby's mission button while the player can claim a reward.
void MissionUI::UpdateRewardIndicator() {
    constexpr const char* kLobbyButton = "mission";
    if (IsRemainReward())
        LobbyScene::AddNewEventIndicator(kLobbyButton);
    else
        LobbyScene::RemoveNewEventIndicator(kLobbyButton);
}

// ---- progress that the client counts ----

void MissionUI::GameStartSync(eModeIndex modeIdx) {
    if (!AreMissionsDisabled()) GameRoom::update_training_mode(eStartType::eGameStart, modeIdx);
}

// Called when the player has finished a match. Only matches against bots count here: the server counts the
// others.
void MissionUI::GameEndSync(eModeIndex modeIdx) {
    if (AreMissionsDisabled()) return;
    GameRoom::update_training_mode(eStartType::eGameEnd, modeIdx);
    const bool isAgainstBots = modeIdx == ModeIndex_BotMode_TD || modeIdx == ModeIndex_BotMode_DM ||
                               modeIdx == ModeIndex_BotMode_Server_TD;
    if (isAgainstBots) PlayGameSync(static_cast<int>(eMissionConditionDetailType::eTraining));
}

// Counts one match of a kind (an eMissionConditionDetailType), and reports it to the server.
void MissionUI::PlayGameSync(int misisonDetailType) {
    IncreaseProgressValue(eMissionConditionType::eMatchGame, 1, misisonDetailType, 0);
    SendMissionData(eMissionConditionType::eMatchGame, 1, misisonDetailType, 0);
}

// Adds `count` to the progress of all missions for an event, for example a match (the condition) against bots
// (the first detail; there is no second one, so it is 0). Progress stops at the mission's goal. The server
// isn't notified; SendMissionData() does that.
void MissionUI::IncreaseProgressValue(eMissionConditionType conditionType, int count, int detailType1,
                                      int detailType2) {
    if (AreMissionsDisabled()) return;
    for (const MissionRef& mission : FindMissionsThatCount(conditionType, detailType1, detailType2)) {
        if (mission->_state != MissionInfo::InProgress) continue;
        const int goal = mission->_tableInfo.Value;
        int& progress = mission->_data.V;
        progress = std::min(progress + count, goal);
        mission->SetState();
    }
    UpdateRewardIndicator();
    SyncMissionUI();
}

// Reports to the server the progress that the client has counted.
void MissionUI::SendMissionData(eMissionConditionType conditionType, int count, int detailType1,
                                int detailType2) {
    UPDATE_MISSION_DATA update;
    std::vector<MissionData>& missions = update.MD;
    for (const MissionRef& mission : FindMissionsThatCount(conditionType, detailType1, detailType2))
        missions.push_back({.ID = mission->_id, .V = count});  // V: progress
    if (!missions.empty()) QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
}
