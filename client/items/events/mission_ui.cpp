#include "client/items/events/mission_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/ui/page_buttons.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/alarm.h"
#include "client/items/events/mission_rows.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/service_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/reward_protocol.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(MissionUI, UiContents, _taps, _tapNews, _typeRoot, _pages, _tipText, _waitingPage, _signalBox)
METHODS(MissionUI, OnClickMissionType, OnClickCloseBtn)
REGISTER_COMPONENT(MissionUI)

namespace {

constexpr int kReceivedItem = 200021;   // "You received: {0}."
constexpr int kNewMissionsOn = 200023;  // "New missions on {1}"; {0}, the hours until then, isn't in the text

struct MissionPage {
    Ref<MissionUI> page;
};

// Returns the first tab that has a reward to claim, or the tab of the daily missions if no tab has one.
MissionUI::MissionType FirstTabWithReward() {
    for (const auto type : {MissionUI::Daily, MissionUI::Weekly, MissionUI::Special})
        if (MissionUI::IsRemainReward(type)) return type;
    return MissionUI::Daily;
}

}  // namespace

Ref<MissionUI> MissionUI::instance() { return GlobalObjects::Get<MissionPage>().page; }

void MissionUI::OnCreated() {
    GlobalObjects::Get<MissionPage>().page = this;
    _pages->onPage = {this, [this](int page) { UpdateView(_currentType, page); }};
}

void MissionUI::Exit() {
    UiContents::Exit();
    UpdateRewardIndicator();  // the player may have left a reward unclaimed
}

bool MissionUI::Show() {
    const bool wasHidden = UiContents::Show();
    _signalBox->Hide();
    OnClickMissionType(FirstTabWithReward());
    return wasHidden;
}

// Makes the tab open on the page that lists the first mission with a reward to claim, if there is one.
void MissionUI::SelectPageWithReward(MissionType type) {
    const MissionList& missions = DisplayedMissions(type);
    const auto withReward = std::ranges::find(missions, MissionInfo::RewardAvailable, &MissionInfo::_state);
    if (withReward == missions.end()) return;
    const auto rowsPerPage = static_cast<int>(RowsOfTab(type).size());
    const int missionIndex = static_cast<int>(withReward - missions.begin());
    _pageSave[type] = missionIndex / std::max(rowsPerPage, 1);  // the page that the tab opens on
}

void MissionUI::OnClickCloseBtn() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

// Shows the missions' current progress if the page is open.
void MissionUI::SyncMissionUI() {
    const auto page = instance();
    const bool isOpen = page && page->_currentType != Max && page->contentsRoot->Owner().IsLocallyActive();
    if (isOpen) page->UpdateView(page->_currentType, page->_pageSave[page->_currentType]);
}

// ---- tabs and rows ----

void MissionUI::OnClickMissionType(MissionType _type) {
    SelectPageWithReward(_type);
    for (std::size_t i = 0; i < _taps.size(); ++i) _taps[i]->SetSelect(i == std::size_t(_type));
    UpdateView(_type, _pageSave.at(_type));
}

// Shows one page of the missions of a type.
void MissionUI::UpdateView(MissionType _type, int _page) {
    _currentType = _type;
    ShowResetTime(_type);
    ShowTabs(_type);
    ShowPage(_type, _page);
}

// Says when the missions of a type are replaced by new ones. Special missions stay.
void MissionUI::ShowResetTime(MissionType type) {
    if (type == Special) {
        _tipText->text = "";
        return;
    }
    constexpr int kHoursPerDay = 24;
    const int periodDays = type == Weekly ? 7 : 1;
    const std::string resetTime =
        ServiceManager::Instance().localizing.FormatDateTime(Alarm::instance().NextResetTime(periodDays));
    _tipText->text = Format(UILabelEx::GetString(kNewMissionsOn), kHoursPerDay, resetTime);
}

// Shows the rows of the selected tab, and marks all tabs that have a reward to claim.
void MissionUI::ShowTabs(MissionType selected) {
    for (std::size_t i = 0; i < _typeRoot.size(); ++i) _typeRoot[i]->SetActive(i == std::size_t(selected));
    for (std::size_t i = 0; i < _tapNews.size(); ++i)
        _tapNews[i]->SetActive(IsRemainReward(static_cast<MissionType>(i)));
}

std::vector<Ref<MissionUIElement>> MissionUI::RowsOfTab(MissionType type) const {
    return _typeRoot[type]->FindAllInDescendants<MissionUIElement>();
}

// Fills the rows with one page of missions: the wanted one, or the last if there are fewer pages by now.
void MissionUI::ShowPage(MissionType type, int wantedPage) {
    const MissionList& missions = DisplayedMissions(type);
    const auto rows = RowsOfTab(type);
    const int rowsPerPage = static_cast<int>(rows.size());
    const int pageCount = PageButtons::PageCountFor(static_cast<int>(missions.size()), rowsPerPage);
    const int page = PageButtons::ClampPage(wantedPage, pageCount);
    _pageSave[type] = page;  // the tab opens on this page the next time
    _pages->Show(page, pageCount);

    const auto firstMissionIndex = static_cast<std::size_t>(page * rowsPerPage);
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const std::size_t index = firstMissionIndex + i;
        const bool hasMission = index < missions.size();
        if (hasMission)
            ShowMission(*rows[i], *missions[index]);
        else
            rows[i]->ShowEmpty();
    }
}

// Shows a mission in a row, with a button that claims its reward.
void MissionUI::ShowMission(MissionUIElement& row, const MissionInfo& mission) {
    const auto claimReward = [this, missionID = mission._id] { req_mission_reward(missionID); };
    row.UpdateInfo(mission, {this, claimReward});
}

// ---- rewards ----

// Claims the reward of a mission. Only one claim runs at a time, because the server's answer doesn't always
// say which mission was claimed.
void MissionUI::ClaimReward(int missionID) {
    _waitingPage->SetActive(true);
    const bool isClaimRunning = _req_mission_reward_sendinig;
    if (isClaimRunning) return;
    _req_mission_reward_sendinig = true;
    requestMissionNum = missionID;  // the answer can contain the next mission instead of the claimed one
    REQ_MISSION_REWARD request;
    request.SetMissionId(missionID);
    Manager::Request<ANS_MISSION_REWARD>(eHubType::lobby, request, {this, &MissionUI::ans_mission_reward},
                                         Manager::kBlockInput);
}

// Handles the server's answer to the claim of a reward.
void MissionUI::ans_mission_reward(const ANS_MISSION_REWARD& answer) {
    const int resultCode = answer.ResultCode();
    _waitingPage->SetActive(false);
    _req_mission_reward_sendinig = false;  // no claim runs any more
    if (resultCode == eRtn_Success)
        OnClaimAccepted(answer.Mission(), static_cast<eFixedItem>(answer.Currency()), answer.Balance());
    else
        OnClaimRefused(answer.Mission());
}

// Completes the claimed mission and gives the player the reward, which is an amount of a currency.
// `nextMission` is the mission that follows the completed one; its id is 0 if there is none.
void MissionUI::OnClaimAccepted(const MissionData& nextMission, eFixedItem currency, int newBalance) {
    CompleteClaimedMission();
    const bool hasNextMission = nextMission.Id() != 0;
    if (hasNextMission) StartNextMission(nextMission);
    SortAndRedraw();
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    UpdateRewardIndicator();
    UpdateReceiveItem(currency, newBalance);  // gives the player the reward
}

void MissionUI::StartNextMission(const MissionData& mission) {
    UpdateMissionData(mission);
    AddDisplayData(mission);  // lists the mission on the page
    AddSyncData(mission);     // lets the client count the mission's progress
}

// Shows the mission's real progress, which the server sends when it refuses a claim. An id of 0 means that
// the server has sent no mission.
void MissionUI::OnClaimRefused(const MissionData& mission) {
    const bool hasMission = mission.Id() != 0;
    if (hasMission) UpdateMissionData(mission);
    SortAndRedraw();
}

// Adds the reward to what the player has, and shows how much he has received. The server only sends the new
// balance, so the amount is the difference to the old one.
void MissionUI::ReceiveReward(eFixedItem currency, int newBalance) {
    const int oldBalance = ItemManager::Instance().GetBalance(currency);
    ItemManager::Instance().SetBalance(currency, newBalance);
    const int currencyItemID = ItemManager::GetFixedItemID(currency);
    const std::string received = ItemManager::FormatItemCount(currencyItemID, newBalance - oldBalance);
    const auto showTabAgain = [this] { OnClickMissionType(_currentType); };
    _signalBox->Show(Format(UILabelEx::GetString(kReceivedItem), received), {this, showTabAgain});
}
