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

using MissionsByType = std::array<MissionUI::MissionList, MissionUI::Max>;  // Max: the number of types

struct MissionLists {
    std::vector<Owned<MissionInfo>> _allInfo;  // a mission for each row of the mission table
    MissionsByType _displayInfo;               // what the page lists
    // The missions whose progress the client can count, by eMissionConditionType.
    std::map<int, MissionUI::MissionList> _syncInfo;

    static MissionLists& Instance() { return AccountState::Of<MissionLists>(); }
};

// Tells whether the client counts the progress of missions with this condition. The server counts
// eChangNickName and all conditions after it in eMissionConditionType.
bool CanClientCount(int condition) {
    return condition >= 0 && condition < static_cast<int>(eMissionConditionType::eChangNickName);
}

// Tells whether the game's configuration has switched missions off.
bool AreMissionsDisabled() { return DialogPopup::IsCloseContents(eLoadContents::mission); }

// Returns a MissionUI::MissionType, or another number if the mission table is wrong.
int MissionTypeOf(const MissionInfo& mission) { return mission._tableInfo.Class; }

void AddIfMissing(MissionUI::MissionList& list, const MissionUI::MissionRef& mission) {
    if (std::ranges::count(list, mission) == 0) list.push_back(mission);
}

// Returns the missions that count an event. `conditionType` is the event, for example a match (eMatchGame).
// The two details describe it further, for example "against bots" (eTraining); see
// eMissionConditionDetailType.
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
    mission._state = MissionInfo::InProgress;  // otherwise a completed mission would stay completed
    mission.SetProgress(progress);
}

// Sorts by the goal, the lowest first, and missions with the same goal by their id.
void SortByGoal(MissionUI::MissionList& missions) {
    std::ranges::sort(missions, {}, [](const MissionUI::MissionRef& mission) {
        const int goal = mission->_tableInfo.Value;
        return std::pair(goal, mission->_id);
    });
}

// Moves the completed missions to the end and sorts them by their id. The others keep their order.
void MoveCompletedToEnd(MissionUI::MissionList& missions) {
    const auto isCompleted = [](const MissionUI::MissionRef& mission) {
        return mission->_state == MissionInfo::Completed;
    };
    MissionUI::MissionList completed;
    std::ranges::copy_if(missions, std::back_inserter(completed), isCompleted);
    std::ranges::sort(completed, {}, [](const MissionUI::MissionRef& mission) { return mission->_id; });
    std::erase_if(missions, isCompleted);
    missions.insert(missions.end(), completed.begin(), completed.end());
}

}  // namespace

// Updates the mission's state from its progress. Once the reward is claimed, the mission stays completed, and
// its progress is shown as full.
void MissionInfo::SetState() {
    const int goal = _tableInfo.Value;
    const bool isRewardClaimed = _data.IsRewardClaimed() || _state == Completed;
    if (isRewardClaimed) {
        _data.SetRewardClaimed(true);
        _data.SetProgress(goal);
        _state = Completed;
    } else {
        _state = _data.Progress() >= goal ? RewardAvailable : InProgress;
    }
}

void MissionInfo::SetProgress(const MissionData& progress) {
    _data = progress;
    SetState();
}

void MissionInfo::AddProgress(int count) {
    const int goal = _tableInfo.Value;
    _data.SetProgress(std::min(_data.Progress() + count, goal));
    SetState();
}

// ---- progress that the server sends ----

// Takes the progress that the server sends when the player enters the lobby. Of completed missions, the
// server only sends the ids.
void MissionUI::Login(std::vector<MissionData> missionData, const std::vector<int>& completeMission) {
    for (const int id : completeMission) {
        MissionData& completed = missionData.emplace_back();
        completed.SetId(id);
        completed.SetRewardClaimed(true);
    }
    InitDatas(missionData);  // replaces all progress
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

// Replaces the progress of all missions by what the server has sent. The page then lists only the missions
// that the server has sent.
void MissionUI::ReplaceAllProgress(const std::vector<MissionData>& missions) {
    CreateMissionsFromTable();
    for (const MissionData& progress : missions) {
        const MissionRef mission = FindMissionInfoByID(progress.Id());
        if (!mission) continue;  // the server has another version of the table
        mission->SetProgress(progress);
        if (!progress.IsRewardClaimed()) StartCounting(mission);
        ListOnPage(mission);
    }
    SortMissions();
}

REGISTER_PUSH_HANDLER("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, chatLobby, chatGame,
                      buddy, clan)

// Handles the server's message that the player has made progress.
void MissionUI::FUNC_SYNC_MISSION_DATA(HubProxy&, const HubMessage& push) {
    UpdateMissionData(ReadPush<SYNC_MISSION_DATA>(push).Missions());
    SortAndRedraw();
    UpdateRewardIndicator();
}

static void LogWrongMissionType(int type) {
    QivLog::LogError("미션 타입 에러, errerNum = " + std::to_string(type));  // "wrong type of mission"
}

REGISTER_PUSH_HANDLER("SYNC_NEW_MISSION_DATA", &MissionUI::FUNC_SYNC_NEW_MISSION_DATA, lobby)

// Handles the server's message that a new day or week has begun.
void MissionUI::FUNC_SYNC_NEW_MISSION_DATA(HubProxy&, const HubMessage& push) {
    StartNewMissions(ReadPush<SYNC_NEW_MISSION_DATA>(push).Missions());
}

// Begins the missions that the server has chosen. Returns those that this version of the game knows.
static MissionUI::MissionList RestartMissions(const std::vector<MissionData>& newMissions) {
    MissionUI::MissionList restarted;
    for (const MissionData& newMission : newMissions) {
        const MissionUI::MissionRef mission = MissionUI::FindMissionInfoByID(newMission.Id());
        if (!mission) continue;
        RestartMission(*mission, newMission);
        restarted.push_back(mission);
    }
    return restarted;
}

// Separates daily from weekly missions. Leaves out all others, because the server never replaces them.
static MissionsByType GroupByType(const MissionUI::MissionList& missions) {
    MissionsByType missionsByType;
    for (const MissionUI::MissionRef& mission : missions) {
        const int type = MissionTypeOf(*mission);
        if (type == MissionUI::Daily || type == MissionUI::Weekly)
            missionsByType[type].push_back(mission);
        else
            LogWrongMissionType(type);
    }
    return missionsByType;
}

// Replaces the daily missions on a new day, and the weekly missions in a new week.
void MissionUI::StartNewMissions(const std::vector<MissionData>& newMissions) {
    const MissionsByType missionsByType = GroupByType(RestartMissions(newMissions));
    for (const MissionType type : {Daily, Weekly}) {
        const bool hasNewMissions = !missionsByType[type].empty();
        if (hasNewMissions) ReplaceMissions(type, missionsByType[type]);
    }
    SortAndRedraw();
    UpdateRewardIndicator();
}

// Replaces all daily or all weekly missions, both on the page and in the lists of missions whose progress the
// client counts.
void MissionUI::ReplaceMissions(MissionType type, const MissionList& missions) {
    MissionLists& lists = MissionLists::Instance();
    for (auto& [condition, countedMissions] : lists._syncInfo)
        std::erase_if(countedMissions,
                      [type](const MissionRef& mission) { return MissionTypeOf(*mission) == type; });
    lists._displayInfo[type] = missions;
    for (const MissionRef& mission : missions) StartCounting(mission);
}

void MissionUI::UpdateMissionData(const std::vector<MissionData>& list) {
    for (const MissionData& data : list) UpdateMissionData(data);
}

// Sets the progress of one mission.
void MissionUI::UpdateMissionData(const MissionData& data) {
    if (const MissionRef mission = FindMissionInfoByID(data.Id())) mission->SetProgress(data);
}

void MissionUI::UpdateCompleteMission(int id) {
    if (const MissionRef mission = FindMissionInfoByID(id)) mission->_state = MissionInfo::Completed;
}

// ---- lists of missions ----

void MissionUI::AddDisplayData(const MissionData& data) {
    if (const MissionRef mission = FindMissionInfoByID(data.Id())) ListOnPage(mission);
}

void MissionUI::AddSyncData(const MissionData& data) {
    if (const MissionRef mission = FindMissionInfoByID(data.Id())) AddSyncInfo(mission);
}

void MissionUI::ListOnPage(const MissionRef& mission) {
    const int type = MissionTypeOf(*mission);
    if (type >= 0 && type < Max) AddIfMissing(MissionLists::Instance()._displayInfo[type], mission);
}

// Lets the client count the mission's progress, if it can count the mission's condition.
void MissionUI::StartCounting(const MissionRef& mission) {
    auto& missionsByCondition = MissionLists::Instance()._syncInfo;
    const int condition = mission->_tableInfo.Condition;
    if (CanClientCount(condition)) AddIfMissing(missionsByCondition[condition], mission);
}

// Puts the missions into the page's order, and redraws the page if it is open.
void MissionUI::SortAndRedraw() {
    SortDisplayData();
    SyncMissionUI();
}

// Puts the missions into the order in which the page lists them.
void MissionUI::SortMissions() {
    MissionsByType& missionsByType = MissionLists::Instance()._displayInfo;
    SortByGoal(missionsByType[Daily]);
    SortByGoal(missionsByType[Weekly]);
    MoveCompletedToEnd(missionsByType[Special]);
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

// Returns the missions that count this kind of event, such as won matches. Returns none while missions are
// disabled.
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

// Adds one match to the missions that count matches of this kind, such as "against bots" (an
// eMissionConditionDetailType), and reports it to the server.
void MissionUI::PlayGameSync(int missionDetailType) {
    IncreaseProgressValue(eMissionConditionType::eMatchGame, 1, missionDetailType, 0);
    SendMissionData(eMissionConditionType::eMatchGame, 1, missionDetailType, 0);
}

// Increases the progress of all missions that count this event, without notifying the server. `conditionType`
// is the event, such as a match; the details describe it further, such as "against bots" (0: no detail).
void MissionUI::IncreaseProgressValue(eMissionConditionType conditionType, int increase, int detailType1,
                                      int detailType2) {
    if (AreMissionsDisabled()) return;
    for (const MissionRef& mission : FindMissionsThatCount(conditionType, detailType1, detailType2))
        if (mission->_state == MissionInfo::InProgress) mission->AddProgress(increase);
    UpdateRewardIndicator();
    SyncMissionUI();
}

// Reports to the server the progress that the client has counted.
void MissionUI::SendMissionData(eMissionConditionType conditionType, int increase, int detailType1,
                                int detailType2) {
    std::vector<MissionData> missions;
    for (const MissionRef& mission : FindMissionsThatCount(conditionType, detailType1, detailType2)) {
        MissionData& counted = missions.emplace_back();
        counted.SetId(mission->_id);
        counted.SetProgress(increase);
    }
    if (missions.empty()) return;
    UPDATE_MISSION_DATA update;
    update.SetMissions(std::move(missions));
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
}
