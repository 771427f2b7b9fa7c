// Missions: how far the player is with each, and the page that lists them and pays their rewards.
//
//     MissionUI::PlayGameSync(11);    // he has played a match against bots
#pragma once

#include <array>
#include <map>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/data/tables/reward_tables.h"
#include "client/net/protocol/base_protocol.h"
#include "client/net/protocol/mode_index.h"
#include "engine/net/hub_client.h"

class MailBoxUISignal;
class PageButtons;
namespace QivServerCommon::LobbyProtocol {
struct ANS_MISSION_REWARD;
}

struct MissionInfo : engine::Object {
    enum eState : int { InProgress, RewardAvailable, Completed };

    int _id = 0;
    eState _state = InProgress;
    QivData::MissionInfoTable::Info _tableInfo;
    QivServerCommon::BaseProtocol::MissionData _data;

    void SetState();  // as the data says; what is completed stays so
};

class MissionUI : public UiContents {
public:
    using MissionData = QivServerCommon::BaseProtocol::MissionData;
    using Mission = engine::Ref<MissionInfo>;
    using Missions = std::vector<Mission>;
    enum MissionType : int { Daily, Weekly, Special, Max };

    // ---- the page ----

    std::vector<engine::Ref<UIButtonContainer>> _taps;        // by MissionType
    std::vector<engine::Ref<engine::SceneObject>> _tapNews;   // the same: shown while a reward waits there
    std::vector<engine::Ref<engine::SceneObject>> _typeRoot;  // the same: as many rows as a page has
    engine::Ref<PageButtons> _pages;
    engine::Ref<engine::Label> _tipText;
    engine::Ref<engine::SceneObject> _waitingPage;
    engine::Ref<MailBoxUISignal> _signalBox;
    HAS_FIELDS(MissionUI)

    static engine::Ref<MissionUI> instance();

    bool Show() override;
    void Exit() override;
    void OnClickMissionType(MissionType _type);
    void OnClickCloseBtn();

    // ---- mission_ui_progress.cpp: what is known of all missions, whether the page is open or not ----

    // What the server says when the player comes into the lobby. Before it nothing is known.
    static void Login(std::vector<MissionData> missionData, const std::vector<int>& completeMission);
    static void InitDatas(const std::vector<MissionData>& data);

    static void FUNC_SYNC_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    static void UpdateMissionData(const std::vector<MissionData>& list);
    static void UpdateMissionData(const MissionData& data);
    static void UpdateCompleteMission(int id);
    static void AddDisplayData(const MissionData& data);
    static void AddSyncData(const MissionData& data);
    static void SortDisplayData();
    static void SyncMissionUI();  // draws the open page anew

    static Mission FindMissionInfoByID(int id);
    static const Missions& DisplayedMissions(MissionType type);  // in the order in which they are shown
    static Missions GetMissionDataByConditionType(eMissionConditionType conditionType);  // still to be done
    static bool IsRemainReward();
    static bool IsRemainReward(MissionType type);

    // What the client sees of matches. It counts those against bots, of which the server knows nothing.
    static void GameStartSync(eModeIndex modeIdx);
    static void GameEndSync(eModeIndex modeIdx);
    static void PlayGameSync(int misisonDetailType);
    static void IncreaseProgressValue(eMissionConditionType conditionType, int count, int detailType1,
                                      int detailType2);
    static void SendMissionData(eMissionConditionType conditionType, int count, int data1, int data2);

private:
    void OnCreated() override;
    void UpdateView(MissionType _type, int _page);
    void SelectPageWithReward(MissionType type);  // where something waits, one looks first
    void req_mission_reward(int missionNum);
    void ans_mission_reward(const QivServerCommon::LobbyProtocol::ANS_MISSION_REWARD& answer);
    void UpdateReceiveItem(int _fixedItemIdx, int _count);

    static void AddDisplayInfo(const Mission& mission);
    static void AddSyncInfo(const Mission& mission);
    static void ReplaceMissions(MissionType type, const Missions& missions);
    static void UpdateRewardIndicator();  // at the lobby's button, while one waits

    std::array<int, Max> _pageSave{};
    MissionType _currentType = Max;
    bool _req_mission_reward_sendinig = false;
    int requestMissionNum = 0;
};
