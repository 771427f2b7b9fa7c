// What is known of all missions. Servers say how far the player is; matches against bots are counted here
// first, and then reported.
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
    std::vector<Owned<MissionInfo>> _allInfo;                      // one for each row of the table
    std::array<MissionUI::Missions, MissionUI::Max> _displayInfo;  // by kind
    std::map<int, MissionUI::Missions> _syncInfo;                  // to be done, by what they count

    static MissionLists& Instance() { return AccountState::Of<MissionLists>(); }
};

constexpr int kConditions = 17;  // those that can be counted

bool IsClosed() { return DialogPopup::IsCloseContents(eLoadContents::mission); }

void AddOnce(MissionUI::Missions& list, const MissionUI::Mission& mission) {
    if (std::ranges::count(list, mission) == 0) list.push_back(mission);
}

}  // namespace

void MissionInfo::SetState() {
    if (_data.IC || _state == Completed) {
        _data.IC = true;
        _data.V = _tableInfo.Value;
        _state = Completed;
    } else {
        _state = _data.V >= _tableInfo.Value ? RewardAvailable : InProgress;
    }
}

// ---- what the server says ----

void MissionUI::Login(std::vector<MissionData> missionData, const std::vector<int>& completeMission) {
    for (const int id : completeMission) missionData.push_back({.ID = id, .IC = true});
    InitDatas(missionData);
    UpdateRewardIndicator();
}

void MissionUI::InitDatas(const std::vector<MissionData>& data) {
    MissionLists& known = MissionLists::Instance() = {};
    if (const auto* table = QivData::GameData::GetMissionInfoTable())
        for (const auto& row : table->Infos.Info) {
            auto& mission = known._allInfo.emplace_back(new MissionInfo);
            mission->_id = row.ID;
            mission->_tableInfo = row;
        }
    for (int condition = 0; condition < kConditions; ++condition) known._syncInfo[condition];
    for (const MissionData& each : data) {
        const Mission mission = FindMissionInfoByID(each.ID);
        if (!mission) continue;  // it belongs to another version of the tables
        mission->_data = each;
        mission->SetState();
        if (!each.IC) AddSyncInfo(mission);
        AddDisplayInfo(mission);
    }
    SortDisplayData();
}

REGISTER_PUSH_HANDLER("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA, lobby, chatLobby, chatGame,
                      buddy, clan)
void MissionUI::FUNC_SYNC_MISSION_DATA(HubProxy&, const HubMessage& push) {
    UpdateMissionData(ReadPush<SYNC_MISSION_DATA>(push).MD);
    SortDisplayData();
    SyncMissionUI();
    UpdateRewardIndicator();
}

REGISTER_PUSH_HANDLER("SYNC_NEW_MISSION_DATA", &MissionUI::FUNC_SYNC_NEW_MISSION_DATA, lobby)
// A new day or week has begun: its missions take the place of the ones before.
void MissionUI::FUNC_SYNC_NEW_MISSION_DATA(HubProxy&, const HubMessage& push) {
    std::array<Missions, Max> renewed;
    for (const MissionData& data : ReadPush<SYNC_NEW_MISSION_DATA>(push).MD) {
        const Mission mission = FindMissionInfoByID(data.ID);
        if (!mission) continue;
        mission->_data = data;
        mission->_state = MissionInfo::InProgress;  // it may have been completed the last time
        mission->SetState();
        const int kind = mission->_tableInfo.Class;
        if (kind == Daily || kind == Weekly)
            renewed[kind].push_back(mission);
        else
            QivLog::LogError("미션 타입 에러, errerNum = " + std::to_string(kind));
    }
    for (const MissionType type : {Daily, Weekly})
        if (!renewed[type].empty()) ReplaceMissions(type, renewed[type]);
    SortDisplayData();
    SyncMissionUI();
    UpdateRewardIndicator();
}

void MissionUI::ReplaceMissions(MissionType type, const Missions& missions) {
    MissionLists& known = MissionLists::Instance();
    for (auto& [condition, list] : known._syncInfo)
        std::erase_if(list, [&](const Mission& old) { return old->_tableInfo.Class == type; });
    known._displayInfo[type] = missions;
    for (const Mission& mission : missions) AddSyncInfo(mission);
}

void MissionUI::UpdateMissionData(const std::vector<MissionData>& list) {
    for (const MissionData& data : list) UpdateMissionData(data);
}

void MissionUI::UpdateMissionData(const MissionData& data) {
    const Mission mission = FindMissionInfoByID(data.ID);
    if (!mission) return;
    mission->_data = data;
    mission->SetState();
}

void MissionUI::UpdateCompleteMission(int id) {
    if (const Mission mission = FindMissionInfoByID(id)) mission->_state = MissionInfo::Completed;
}

void MissionUI::AddDisplayData(const MissionData& data) {
    if (const Mission mission = FindMissionInfoByID(data.ID)) AddDisplayInfo(mission);
}
void MissionUI::AddSyncData(const MissionData& data) {
    if (const Mission mission = FindMissionInfoByID(data.ID)) AddSyncInfo(mission);
}

void MissionUI::AddDisplayInfo(const Mission& mission) {
    const int kind = mission->_tableInfo.Class;
    if (kind >= 0 && kind < Max) AddOnce(MissionLists::Instance()._displayInfo[kind], mission);
}
void MissionUI::AddSyncInfo(const Mission& mission) {
    const auto list = MissionLists::Instance()._syncInfo.find(mission->_tableInfo.Condition);
    if (list != MissionLists::Instance()._syncInfo.end()) AddOnce(list->second, mission);
}

// What is easiest comes first, and what was done once and for all comes last.
void MissionUI::SortDisplayData() {
    auto& shown = MissionLists::Instance()._displayInfo;
    for (const MissionType type : {Daily, Weekly})
        std::ranges::sort(shown[type], {},
                          [](const Mission& one) { return std::pair(one->_tableInfo.Value, one->_id); });
    Missions open, completed;
    for (const Mission& mission : shown[Special])
        (mission->_state == MissionInfo::Completed ? completed : open).push_back(mission);
    std::ranges::sort(completed, {}, [](const Mission& one) { return one->_id; });
    open.insert(open.end(), completed.begin(), completed.end());
    shown[Special] = std::move(open);
}

// ---- who asks ----

MissionUI::Mission MissionUI::FindMissionInfoByID(int id) {
    const auto& all = MissionLists::Instance()._allInfo;
    const auto found = std::ranges::find(all, id, [](const auto& mission) { return mission->_id; });
    if (found != all.end()) return found->get();
    QivLog::LogError("Find missionData is null, missionID = " + std::to_string(id));
    return {};
}

const MissionUI::Missions& MissionUI::DisplayedMissions(MissionType type) {
    return MissionLists::Instance()._displayInfo.at(type);
}

MissionUI::Missions MissionUI::GetMissionDataByConditionType(eMissionConditionType conditionType) {
    const auto& lists = MissionLists::Instance()._syncInfo;
    const auto found = lists.find(static_cast<int>(conditionType));
    return IsClosed() || found == lists.end() ? Missions() : found->second;
}

bool MissionUI::IsRemainReward() {
    return IsRemainReward(Daily) || IsRemainReward(Weekly) || IsRemainReward(Special);
}

bool MissionUI::IsRemainReward(MissionType type) {
    return std::ranges::any_of(MissionLists::Instance()._displayInfo.at(type), [](const Mission& one) {
        return one->_state == MissionInfo::RewardAvailable;
    });
}

void MissionUI::UpdateRewardIndicator() {
    IsRemainReward() ? LobbyScene::AddNewEventIndicator("mission")
                     : LobbyScene::RemoveNewEventIndicator("mission");
}

// ---- matches ----

void MissionUI::GameStartSync(eModeIndex modeIdx) {
    if (!IsClosed()) GameRoom::update_training_mode(eStartType::eGameStart, modeIdx);
}

void MissionUI::GameEndSync(eModeIndex modeIdx) {
    if (IsClosed()) return;
    GameRoom::update_training_mode(eStartType::eGameEnd, modeIdx);
    if (modeIdx == ModeIndex_BotMode_TD || modeIdx == ModeIndex_BotMode_DM ||
        modeIdx == ModeIndex_BotMode_Server_TD)
        PlayGameSync(static_cast<int>(eMissionConditionDetailType::eTraining));
}

void MissionUI::PlayGameSync(int misisonDetailType) {
    IncreaseProgressValue(eMissionConditionType::eMatchGame, 1, misisonDetailType, 0);
    SendMissionData(eMissionConditionType::eMatchGame, 1, misisonDetailType, 0);
}

namespace {

MissionUI::Missions Counting(eMissionConditionType conditionType, int data1, int data2) {
    auto missions = MissionUI::GetMissionDataByConditionType(conditionType);
    std::erase_if(missions, [=](const MissionUI::Mission& mission) {
        return mission->_tableInfo.Data1 != data1 || mission->_tableInfo.Data2 != data2;
    });
    return missions;
}

}  // namespace

void MissionUI::IncreaseProgressValue(eMissionConditionType conditionType, int count, int detailType1,
                                      int detailType2) {
    if (IsClosed()) return;
    for (const Mission& mission : Counting(conditionType, detailType1, detailType2)) {
        if (mission->_state != MissionInfo::InProgress) continue;
        mission->_data.V = std::min(mission->_data.V + count, mission->_tableInfo.Value);
        mission->SetState();
    }
    UpdateRewardIndicator();
    SyncMissionUI();
}

void MissionUI::SendMissionData(eMissionConditionType conditionType, int count, int data1, int data2) {
    UPDATE_MISSION_DATA news;
    for (const Mission& mission : Counting(conditionType, data1, data2))
        news.MD.push_back({.ID = mission->_id, .V = count});
    if (!news.MD.empty()) QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, news);
}
