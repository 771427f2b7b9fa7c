// Missions: goals with a reward, such as playing three matches in a day. This class keeps the player's
// progress, and is the page that lists the missions and hands out the rewards.
//
//     MissionUI::PlayGameSync(11);    // counts a match against bots
#pragma once

#include <array>
#include <map>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/data/tables/fixed_items.h"
#include "client/data/tables/reward_tables.h"
#include "client/net/protocol/base_protocol.h"
#include "client/net/protocol/mode_index.h"
#include "engine/net/hub_client.h"

class MailBoxUISignal;
class MissionUIElement;
class PageButtons;
namespace QivServerCommon::LobbyProtocol {
struct ANS_MISSION_REWARD;
}

struct MissionInfo : engine::Object {
    enum eState : int { InProgress, RewardAvailable, Completed };  // Completed: the reward has been claimed

    int _id = 0;
    eState _state = InProgress;
    QivData::MissionInfoTable::Info _tableInfo;        // the mission's goal, reward and texts
    QivServerCommon::BaseProtocol::MissionData _data;  // the player's progress

    // Both functions also update the mission's state.
    void SetProgress(const QivServerCommon::BaseProtocol::MissionData& progress);
    void AddProgress(int count);  // stops at the mission's goal

    void SetState();  // updates the state after the progress has changed
};

class MissionUI : public UiContents {
public:
    using MissionData = QivServerCommon::BaseProtocol::MissionData;
    using MissionRef = engine::Ref<MissionInfo>;
    using MissionList = std::vector<MissionRef>;
    enum MissionType : int { Daily, Weekly, Special, Max };  // Special: can be completed once

    // ---- the page (mission_ui.cpp) ----

    std::vector<engine::Ref<UIButtonContainer>> _taps;        // the tab of each MissionType
    std::vector<engine::Ref<engine::SceneObject>> _tapNews;   // the mark on each tab while it has a reward
    std::vector<engine::Ref<engine::SceneObject>> _typeRoot;  // the rows of each MissionType
    engine::Ref<PageButtons> _pages;
    engine::Ref<engine::Label> _tipText;            // when new missions come
    engine::Ref<engine::SceneObject> _waitingPage;  // shown until the server has answered a claim
    engine::Ref<MailBoxUISignal> _signalBox;        // shows the received reward
    HAS_FIELDS(MissionUI)

    static engine::Ref<MissionUI> instance();  // null until the page is opened for the first time

    bool Show() override;
    void Exit() override;
    void OnClickMissionType(MissionType _type);
    void OnClickCloseBtn();

    // ---- the player's progress, also while the page is closed (mission_ui_progress.cpp) ----

    // Takes the progress that the server sends when the player enters the lobby. `completeMission` has the
    // ids of missions whose reward has been claimed.
    static void Login(std::vector<MissionData> missionData, const std::vector<int>& completeMission);
    static void InitDatas(const std::vector<MissionData>& data) { ReplaceAllProgress(data); }

    static void FUNC_SYNC_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void UpdateMissionData(const std::vector<MissionData>& list);
    static void UpdateMissionData(const MissionData& data);
    static void UpdateCompleteMission(int id);
    static void AddDisplayData(const MissionData& data);  // lists the mission on the page
    static void AddSyncData(const MissionData& data);     // lets the client count the mission's progress
    static void SortDisplayData() { SortMissions(); }
    static void SyncMissionUI();  // updates the page if it is open

    static MissionRef FindMissionInfoByID(int id);
    static const MissionList& DisplayedMissions(MissionType type);  // in the order on the page
    // The missions that count this kind of event, such as kills or won matches. Also contains missions that
    // the player has completed since he logged in.
    static MissionList GetMissionDataByConditionType(eMissionConditionType conditionType);
    static bool IsRemainReward();  // whether the player can claim a reward
    static bool IsRemainReward(MissionType type);

    // Called when a match starts and ends. The server doesn't see matches against bots, so the client counts
    // them for the missions. The server counts all other matches.
    static void GameStartSync(eModeIndex modeIdx);
    static void GameEndSync(eModeIndex modeIdx);
    static void PlayGameSync(int missionDetailType);
    static void IncreaseProgressValue(eMissionConditionType conditionType, int increase, int detailType1,
                                      int detailType2);
    static void SendMissionData(eMissionConditionType conditionType, int increase, int detailType1,
                                int detailType2);

private:
    void OnCreated() override;
    void UpdateView(MissionType _type, int _page);
    void ShowResetTime(MissionType type);
    void ShowTabs(MissionType selected);
    std::vector<engine::Ref<MissionUIElement>> RowsOfTab(MissionType type) const;
    void ShowPage(MissionType type, int wantedPage);
    void ShowMission(MissionUIElement& row, const MissionInfo& mission);
    void SelectPageWithReward(MissionType type);
    void req_mission_reward(int missionID) { ClaimReward(missionID); }
    void ClaimReward(int missionID);
    void ans_mission_reward(const QivServerCommon::LobbyProtocol::ANS_MISSION_REWARD& answer);
    void OnClaimAccepted(const MissionData& nextMission, eFixedItem currency, int newBalance);
    void CompleteClaimedMission() { UpdateCompleteMission(requestMissionNum); }
    static void StartNextMission(const MissionData& mission);
    static void OnClaimRefused(const MissionData& mission);
    void UpdateReceiveItem(eFixedItem currency, int newBalance) { ReceiveReward(currency, newBalance); }
    void ReceiveReward(eFixedItem currency, int newBalance);

    static void ReplaceAllProgress(const std::vector<MissionData>& missions);
    static void CreateMissionsFromTable();
    static void StartNewMissions(const std::vector<MissionData>& newMissions);
    static void SortAndRedraw();
    static void ListOnPage(const MissionRef& mission);
    static void AddSyncInfo(const MissionRef& mission) { StartCounting(mission); }
    static void StartCounting(const MissionRef& mission);
    static void SortMissions();
    static void ReplaceMissions(MissionType type, const MissionList& missions);
    static void UpdateRewardIndicator();  // the mark on the lobby's mission button while there is a reward

    std::array<int, Max> _pageSave{};  // the page last shown, by MissionType
    MissionType _currentType = Max;    // Max until the page is shown for the first time
    bool _req_mission_reward_sendinig = false;
    int requestMissionNum = 0;  // the id of the mission whose reward is being claimed
};
