#include "client/items/events/open_event_manager.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/load_contents.h"
#include "client/items/events/attendance.h"
#include "client/items/events/reward_manager.h"
#include "client/items/shop/event_package_shop.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/reward_protocol.h"
#include "client/net/push_handlers.h"
#include "client/world/map/event_object_manager.h"
#include "engine/core/json_path.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

// ---- events ----

void ILobbyEvent::CloseEvent() {
    isOpen = true;
    OpenEventManager::Instance().CheckIsOpenEvent();
}

void ILobbyEvent::OpenPopup(eLoadContents page) {
    const auto lobby = LobbyScene::instance();
    const ContentsInfo* const info = LobbyScene::GetContentStaticInfo(page);
    if (!lobby || !info || !LobbyScene::HasPage(info->contentsKey) || DialogPopup::IsCloseContents(page))
        return CloseEvent();
    lobby->LoadContents_popup(page, "", {this, &ILobbyEvent::CloseEvent});
}

void ILobbyEvent::OpenPage(eLoadContents page) {
    if (const auto lobby = LobbyScene::instance())
        lobby->LoadContents(page, "", {this, [this] { isOpen = true; }});
}

namespace {

// What a new account begins with.
class AccountMakeEvent : public ILobbyEvent {
    void OpenEvent() override { OpenPopup(eLoadContents::firstLoginrewardPopup); }
};

class AttendanceEvent : public ILobbyEvent {
    void OpenEvent() override {
        auto& attendance = AttendanceEventDataHandler::Instance();
        const auto known = [this, &attendance] {
            if (attendance.HasUnseenReward())
                OpenPopup(eLoadContents::attendanceEventPopup);
            else
                CloseEvent();
        };
        attendance.SendEventList({this, known});
    }
};

class LevelUpEvent : public ILobbyEvent {
    void OpenEvent() override {
        const auto known = [this] {
            if (RewardManager::Instance().GetLevelUpRewardList().empty())
                CloseEvent();
            else
                OpenPage(eLoadContents::levelUpRewardPopup);
        };
        RewardManager::Instance().SendLevelUpReward({this, known});
    }
};

// What a growing player may buy, for accounts that are rewarded for being made.
class LevelUpPackageEvent : public ILobbyEvent {
    void OpenEvent() override {
        if (MyInfo::Instance().IsMakeAccountReward)
            OpenPage(eLoadContents::packageShop);
        else
            CloseEvent();
    }
};

// What monthly packages bring today. Nobody waits for the answers.
class DailyPackageEvent : public ILobbyEvent {
    void OpenEvent() override {
        EventPackageShop::Request_MonthlyPackageReward();
        CloseEvent();
    }
};

// The community's forum comes up over the lobby. It doesn't say when it closes.
class NaverPlugin : public ILobbyEvent {
    void OpenEvent() override {
        if (auto* forum = PlatformDependency::Elements::naverCafe()) forum->OnClickGlinkButton();
        CloseEvent();
    }
};

// Who has a SIM card of the partner's sees what the partner shows on maps.
class KTRewardPlugin : public ILobbyEvent {
    void OpenEvent() override {
        REQ_KT_REWARD request;
        if (const auto* device = PlatformDependency::Elements::nativeProxy()) {
            const std::string data = device->GetDeviceDataJson();
            request.modelID = ValueAt(data, {"deviceSpec", "MODEL"}).value_or("");
            request.simOP = ValueAt(data, {"deviceSpec", "UsimOperator"}).value_or("");
        }
        const auto answered = [this](const ANS_KT_REWARD& answer) {
            const bool isKnown = answer.RS == eRtn_Success || answer.RS == eRtn_KT_Already_Receive;
            if (isKnown && answer.receiveReward)
                EventObjectManager::SetShowEvent(EventObjectManager::eEventType::ktUser);
            CloseEvent();
        };
        Manager::Request<ANS_KT_REWARD>(eHubType::lobby, request, {this, answered}, true);
    }
};

template <class T>
Owned<ILobbyEvent> Make() {
    return Owned<ILobbyEvent>(new T);
}

}  // namespace

// ---- one after the other ----

OpenEventManager::OpenEventManager() {
    openEventInfoList.push_back({eLobbyEvent::accountMake, Make<AccountMakeEvent>(), 1});
    openEventInfoList.push_back({eLobbyEvent::attendanceEvent, Make<AttendanceEvent>()});
    openEventInfoList.push_back({eLobbyEvent::levelup, Make<LevelUpEvent>()});
    openEventInfoList.push_back({eLobbyEvent::levelupPackage, Make<LevelUpPackageEvent>()});
    openEventInfoList.push_back({eLobbyEvent::dailyPackage, Make<DailyPackageEvent>()});
    openEventInfoList.push_back({eLobbyEvent::naverPlugin, Make<NaverPlugin>()});
    openEventInfoList.push_back({eLobbyEvent::ktReward, Make<KTRewardPlugin>()});
}

// The servers' days count, whatever the clock says here: new missions come when one begins.
REGISTER_PUSH_HANDLER("SYNC_NEW_MISSION_DATA", &OpenEventManager::FUNC_SYNC_NEW_MISSION_DATA, lobby)
void OpenEventManager::FUNC_SYNC_NEW_MISSION_DATA(HubProxy&, const HubMessage&) {
    Instance().isNewDay = true;
}

void OpenEventManager::InitOpenEvent() {
    while (!openEventList.empty() && openEventList.front()->isOpen) openEventList.pop_front();
    if (std::exchange(isNewDay, false)) isLobbyFirst = true;
    if (isLobbyFirst) return RequestUserBlobData();
    AddEvent(eLobbyEvent::levelup);
    StartOpenEvent();
}

void OpenEventManager::RequestUserBlobData() {
    const auto answered = [this](const ANS_USER_BLOB_DATA& answer) {
        if (answer.RS != 0) return;  // asked again when the page shows the next time
        isLobbyFirst = false;
        ParseEventBlobData(answer.BSB, answer.BPB);
        StartOpenEvent();
    };
    Manager::Request<ANS_USER_BLOB_DATA>(eHubType::lobby, REQ_USER_BLOB_DATA(), {this, answered}, true);
}

void OpenEventManager::ParseEventBlobData(std::span<const std::uint8_t> state,
                                          std::span<const std::uint8_t> event) {
    using Utils::GetBinaryStatusBlob;
    if (!GetBinaryStatusBlob(0, state)) AddEvent(eLobbyEvent::accountMake);
    if (GetBinaryStatusBlob(2, state)) AddEvent(eLobbyEvent::ktReward);
    if (GetBinaryStatusBlob(1, event)) {
        RewardManager::Instance().LevelUpRewardExist();
        AddEvent(eLobbyEvent::levelup);
    }
    if (GetBinaryStatusBlob(0, event))
        AddEvent(eLobbyEvent::attendanceEvent);
    else
        UpdateAttendanceIndicator();
    if (GetBinaryStatusBlob(3, event)) AddEvent(eLobbyEvent::dailyPackage);
}

// They don't open by themselves today, but their button tells of them.
void OpenEventManager::UpdateAttendanceIndicator() {
    auto& attendance = AttendanceEventDataHandler::Instance();
    attendance.SendEventList({this, [&attendance] {
                                  if (attendance.isCollectibleEvent())
                                      LobbyScene::AddNewEventIndicator("attendanceeventui");
                              }});
}

void OpenEventManager::AddEvent(eLobbyEvent lobbyEvent) {
    const auto found = std::ranges::find(openEventInfoList, lobbyEvent, &OpenEventInfo::lobbyEvent);
    if (found == openEventInfoList.end() || found->openCount == 0) return;
    ILobbyEvent* const event = found->OpenCallBackEvent.get();
    if (std::ranges::count(openEventList, event) > 0) return;
    if (found->openCount > 0) --found->openCount;
    event->isOpen = false;
    openEventList.push_back(event);
}

void OpenEventManager::AddAndOpenEvent(eLobbyEvent lobbyEvent) {
    const bool isFree = openEventList.empty();
    AddEvent(lobbyEvent);
    if (isFree) StartOpenEvent();
}

void OpenEventManager::StartOpenEvent() {
    if (!openEventList.empty()) openEventList.front()->OpenEvent();
}

void OpenEventManager::CheckIsOpenEvent() {
    if (openEventList.empty() || !openEventList.front()->isOpen) return;
    openEventList.pop_front();
    StartOpenEvent();
}
