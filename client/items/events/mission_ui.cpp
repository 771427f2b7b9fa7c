#include "client/items/events/mission_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/ui/page_buttons.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/alarm.h"
#include "client/items/events/mission_rows.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/net/manager.h"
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

constexpr int kReceived = 200021, kRenewed = 200023;

struct Page {
    Ref<MissionUI> open;
};

}  // namespace

Ref<MissionUI> MissionUI::instance() { return ProcessState::Of<Page>().open; }

void MissionUI::OnCreated() {
    ProcessState::Of<Page>().open = this;
    _pages->onPage = {this, [this](int page) { UpdateView(_currentType, page); }};
}

void MissionUI::Exit() {
    UiContents::Exit();
    UpdateRewardIndicator();  // what he has left there still waits
}

bool MissionUI::Show() {
    const bool begins = UiContents::Show();
    _signalBox->Hide();
    constexpr MissionType kAll[] = {Daily, Weekly, Special};
    const auto waits = std::ranges::find_if(kAll, [](MissionType type) { return IsRemainReward(type); });
    OnClickMissionType(waits == std::end(kAll) ? Daily : *waits);
    return begins;
}

void MissionUI::SelectPageWithReward(MissionType type) {
    const Missions& missions = DisplayedMissions(type);
    const auto waits = std::ranges::find(missions, MissionInfo::RewardAvailable, &MissionInfo::_state);
    const auto rows = static_cast<int>(_typeRoot[type]->FindAllInDescendants<MissionUIElement>().size());
    if (waits != missions.end())
        _pageSave[type] = static_cast<int>(waits - missions.begin()) / std::max(rows, 1);
}

void MissionUI::OnClickCloseBtn() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

void MissionUI::SyncMissionUI() {
    const auto page = instance();
    if (page && page->_currentType != Max && page->contentsRoot->Owner().IsLocallyActive())
        page->UpdateView(page->_currentType, page->_pageSave[page->_currentType]);
}

// ---- lists and pages ----

void MissionUI::OnClickMissionType(MissionType _type) {
    SelectPageWithReward(_type);
    for (std::size_t i = 0; i < _taps.size(); ++i) _taps[i]->SetSelect(i == std::size_t(_type));
    UpdateView(_type, _pageSave.at(_type));
}

void MissionUI::UpdateView(MissionType _type, int _page) {
    constexpr int kHours = 24;
    _currentType = _type;
    const std::string end = ServiceManager::Instance().localizing.FormatDateTime(
        Alarm::instance().NextResetTime(_type == Weekly ? 7 : 1));
    _tipText->text = _type == Special ? "" : Format(UILabelEx::GetString(kRenewed), kHours, end);
    for (std::size_t i = 0; i < _typeRoot.size(); ++i) _typeRoot[i]->SetActive(i == std::size_t(_type));
    for (std::size_t i = 0; i < _tapNews.size(); ++i)
        _tapNews[i]->SetActive(IsRemainReward(static_cast<MissionType>(i)));
    const Missions& missions = DisplayedMissions(_type);
    const auto rows = _typeRoot[_type]->FindAllInDescendants<MissionUIElement>();
    const int perPage = static_cast<int>(rows.size());
    const int pages = PageButtons::PageCountFor(static_cast<int>(missions.size()), perPage);
    const int page = _pageSave[_type] = std::clamp(_page, 0, std::max(pages - 1, 0));
    _pages->Show(page, pages);

    auto next = static_cast<std::size_t>(page * perPage);
    for (const auto& row : rows) {
        const Mission mission = next < missions.size() ? missions[next] : nullptr;
        ++next;
        if (mission)
            row->UpdateInfo(*mission, {this, [this, id = mission->_id] { req_mission_reward(id); }});
        else
            row->SetEnable(false);
    }
}

// ---- rewards ----

void MissionUI::req_mission_reward(int missionNum) {
    _waitingPage->SetActive(true);
    if (std::exchange(_req_mission_reward_sendinig, true)) return;
    requestMissionNum = missionNum;
    REQ_MISSION_REWARD request;
    request.MI = missionNum;
    Manager::Request<ANS_MISSION_REWARD>(eHubType::lobby, request, {this, &MissionUI::ans_mission_reward},
                                         true);
}

// It brings the mission as it is now, or the one that follows it.
void MissionUI::ans_mission_reward(const ANS_MISSION_REWARD& answer) {
    _waitingPage->SetActive(false);
    _req_mission_reward_sendinig = false;
    if (answer.RS == 0) UpdateCompleteMission(requestMissionNum);
    if (answer.MI.ID != 0) UpdateMissionData(answer.MI);
    if (answer.RS == 0 && answer.MI.ID != 0) {
        AddDisplayData(answer.MI);
        AddSyncData(answer.MI);
    }
    SortDisplayData();
    SyncMissionUI();
    if (answer.RS != 0) return;
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    UpdateRewardIndicator();
    UpdateReceiveItem(answer.GI, answer.C);
}

void MissionUI::UpdateReceiveItem(int _fixedItemIdx, int _count) {
    const int before = ItemManager::Instance().GetFixedItemCountByIdx(_fixedItemIdx);
    MyInfo::Instance().SetFixedItemByIdx(_fixedItemIdx, _count);
    const int id = ItemManager::GetFixedItemID(static_cast<eFixedItem>(_fixedItemIdx));
    _signalBox->Show(
        Format(UILabelEx::GetString(kReceived), ItemManager::FormatItemCount(id, _count - before)),
        {this, [this] { OnClickMissionType(_currentType); }});
}
