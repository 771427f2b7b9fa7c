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

// ---- ILobbyEvent ----

void ILobbyEvent::CloseEvent() {
    isOpen = true;
    OpenEventManager::Instance().CheckIsOpenEvent();
}

// Opens a popup over the lobby. This lobby event is finished when the player closes the popup, or at once if
// the game doesn't have the popup or its configuration has switched the popup off.
void ILobbyEvent::OpenPopup(eLoadContents page) {
    const auto lobby = LobbyScene::instance();
    const ContentsInfo* const info = LobbyScene::GetContentStaticInfo(page);
    const bool isAvailable =
        lobby && info && LobbyScene::HasPage(info->contentsKey) && !DialogPopup::IsCloseContents(page);
    if (!isAvailable) return CloseEvent();
    lobby->LoadContents_popup(page, "", {this, &ILobbyEvent::CloseEvent});
}

void ILobbyEvent::OpenPage(eLoadContents page) {
    const auto onClosed = [this] { isOpen = true; };
    if (const auto lobby = LobbyScene::instance()) lobby->LoadContents(page, "", {this, onClosed});
}

// ---- the events ----

namespace {

constexpr eLobbyEvent kFirstGift = eLobbyEvent::accountMake;
constexpr eLobbyEvent kPartnerReward = eLobbyEvent::ktReward;  // see KTRewardPlugin

// Shows the first items of a new account.
class AccountMakeEvent : public ILobbyEvent {
    void OpenEvent() override { OpenPopup(eLoadContents::firstLoginrewardPopup); }
};

// Shows today's attendance rewards, unless the player has claimed or seen them.
class AttendanceEvent : public ILobbyEvent {
    void OpenEvent() override {
        auto& attendance = AttendanceEventDataHandler::Instance();
        const auto onEventList = [this, &attendance] {
            if (attendance.HasUnseenReward())
                OpenPopup(eLoadContents::attendanceEventPopup);
            else
                CloseEvent();
        };
        attendance.SendEventList({this, onEventList});
    }
};

// Shows the levels that the player has reached, with their rewards.
class LevelUpEvent : public ILobbyEvent {
    void OpenEvent() override {
        const auto onRewards = [this] {
            if (RewardManager::Instance().GetLevelUpRewardList().empty())
                CloseEvent();
            else
                OpenPage(eLoadContents::levelUpRewardPopup);
        };
        RewardManager::Instance().SendLevelUpReward({this, onRewards});
    }
};

// Offers packages to buy, to accounts that got a reward when they were created.
class LevelUpPackageEvent : public ILobbyEvent {
    void OpenEvent() override {
        if (MyInfo::Instance().IsMakeAccountReward)
            OpenPage(eLoadContents::packageShop);
        else
            CloseEvent();
    }
};

// Claims today's rewards of the monthly packages that the player has bought. Doesn't wait for the answers.
class DailyPackageEvent : public ILobbyEvent {
    void OpenEvent() override {
        EventPackageShop::Request_MonthlyPackageReward();
        CloseEvent();
    }
};

// Opens the community's forum over the lobby. The forum doesn't report when the player closes it, so the
// event finishes at once.
class NaverPlugin : public ILobbyEvent {
    void OpenEvent() override {
        if (auto* forum = PlatformDependency::Elements::naverCafe()) forum->OnClickGlinkButton();
        CloseEvent();
    }
};

// Rewards players whose phone uses the mobile network of a partner company: they see additional objects in
// the maps.
class KTRewardPlugin : public ILobbyEvent {
    // Asks the server whether this phone gets the reward.
    void OpenEvent() override {
        Manager::Request<ANS_KT_REWARD>(eHubType::lobby, DescribePhone(), {this, &KTRewardPlugin::OnAnswer},
                                        Manager::kBlockInput);
    }

    static REQ_KT_REWARD DescribePhone() {
        REQ_KT_REWARD request;
        if (const auto* device = PlatformDependency::Elements::nativeProxy()) {
            const std::string deviceData = device->GetDeviceDataJson();
            const auto phoneModel = FindJsonValue(deviceData, {"deviceSpec", "MODEL"});
            const auto mobileNetwork = FindJsonValue(deviceData, {"deviceSpec", "UsimOperator"});
            request.modelID = phoneModel.value_or("");
            request.simOP = mobileNetwork.value_or("");
        }
        return request;
    }

    void OnAnswer(const ANS_KT_REWARD& answer) {
        const int resultCode = answer.ResultCode();
        const bool wasRewardedEarlier = resultCode == eRtn_KT_Already_Receive;
        const bool isAccepted = resultCode == eRtn_Success || wasRewardedEarlier;
        const bool isRewarded = isAccepted && answer.receiveReward;
        if (isRewarded) EventObjectManager::SetShowEvent(EventObjectManager::eEventType::ktUser);
        CloseEvent();
    }
};

template <class Event>
Owned<ILobbyEvent> CreateEvent() {
    return Owned<ILobbyEvent>(new Event);
}

}  // namespace

// ---- OpenEventManager ----

// Lists everything that can open by itself when the player enters the lobby. The last value of an entry
// limits how often it opens: the first items of a new account are shown once.
OpenEventManager::OpenEventManager() {
    openEventInfoList.push_back({kFirstGift, CreateEvent<AccountMakeEvent>(), 1});
    openEventInfoList.push_back({eLobbyEvent::attendanceEvent, CreateEvent<AttendanceEvent>()});
    openEventInfoList.push_back({eLobbyEvent::levelup, CreateEvent<LevelUpEvent>()});
    openEventInfoList.push_back({eLobbyEvent::levelupPackage, CreateEvent<LevelUpPackageEvent>()});
    openEventInfoList.push_back({eLobbyEvent::dailyPackage, CreateEvent<DailyPackageEvent>()});
    openEventInfoList.push_back({eLobbyEvent::naverPlugin, CreateEvent<NaverPlugin>()});
    openEventInfoList.push_back({kPartnerReward, CreateEvent<KTRewardPlugin>()});
}

REGISTER_PUSH_HANDLER("SYNC_NEW_MISSION_DATA", &OpenEventManager::FUNC_SYNC_NEW_MISSION_DATA, lobby)

// Notices that a new day has begun: the server sends new missions at its midnight. This device's clock
// doesn't matter.
void OpenEventManager::FUNC_SYNC_NEW_MISSION_DATA(HubProxy&, const HubMessage&) {
    Instance().isNewDay = true;
}

// Opens the pending events, one after the other. On the first visit of the day, asks the server which events
// are pending. On later visits, only checks whether the player has reached a new level.
void OpenEventManager::InitOpenEvent() {
    while (!openEventList.empty() && openEventList.front()->isOpen) openEventList.pop_front();
    if (isNewDay) isLobbyFirst = true;
    isNewDay = false;
    if (isLobbyFirst) return RequestUserBlobData();  // asks which events are pending
    AddEvent(eLobbyEvent::levelup);
    StartOpenEvent();
}

// Asks the server which events are pending, and opens the first one. If the request fails, it is repeated
// when the main page is shown the next time.
void OpenEventManager::RequestPendingEvents() {
    const auto onAnswer = [this](const ANS_USER_BLOB_DATA& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode != eRtn_Success) return;
        isLobbyFirst = false;
        ParseEventBlobData(answer.AccountFlags(), answer.PendingEvents());
        StartOpenEvent();
    };
    Manager::Request<ANS_USER_BLOB_DATA>(eHubType::lobby, REQ_USER_BLOB_DATA(), {this, onAnswer},
                                         Manager::kBlockInput);
}

// Marks the rewards for new levels as available. Otherwise the level-up event wouldn't request them.
static void MarkLevelUpRewardsAvailable() {
    auto& rewardManager = RewardManager::Instance();
    rewardManager.LevelUpRewardExist();  // sets the mark
}

static bool IsBitSet(std::span<const std::uint8_t> bits, int bit) {
    return Utils::GetBinaryStatusBlob(bit, bits);
}

// Bits of `pendingEvents`. Those of `accountState` are kFirstGiftClaimedBit and kPartnerRewardBit.
static constexpr int kAttendanceBit = 0, kLevelUpBit = 1, kDailyPackageBit = 3;

// Queues the popups and pages that the server's bits name as pending, and updates the marks for rewards that
// the player can claim.
void OpenEventManager::ParseEventBlobData(std::span<const std::uint8_t> accountState,
                                          std::span<const std::uint8_t> pendingEvents) {
    QueuePendingEvents(accountState, pendingEvents);
    if (IsBitSet(pendingEvents, kLevelUpBit)) MarkLevelUpRewardsAvailable();
    const bool opensAttendancePage = IsBitSet(pendingEvents, kAttendanceBit);
    if (!opensAttendancePage) UpdateAttendanceIndicator();  // the page updates the indicator when it closes
}

// Queues the popups and pages that the player has to see, in the order in which they open.
void OpenEventManager::QueuePendingEvents(std::span<const std::uint8_t> accountState,
                                          std::span<const std::uint8_t> pendingEvents) {
    if (!IsBitSet(accountState, kFirstGiftClaimedBit)) AddEvent(kFirstGift);
    if (IsBitSet(accountState, kPartnerRewardBit)) AddEvent(kPartnerReward);
    if (IsBitSet(pendingEvents, kLevelUpBit)) AddEvent(eLobbyEvent::levelup);
    if (IsBitSet(pendingEvents, kAttendanceBit)) AddEvent(eLobbyEvent::attendanceEvent);
    if (IsBitSet(pendingEvents, kDailyPackageBit)) AddEvent(eLobbyEvent::dailyPackage);
}

// Marks the lobby's attendance button if the player can claim a reward.
void OpenEventManager::UpdateAttendanceIndicator() {
    auto& attendance = AttendanceEventDataHandler::Instance();
    const auto onEventList = [&attendance] {
        if (attendance.isCollectibleEvent()) LobbyScene::AddNewEventIndicator("attendanceeventui");
    };
    attendance.SendEventList({this, onEventList});
}

// Queues an event, unless it is queued already or has been queued as often as allowed.
void OpenEventManager::AddEvent(eLobbyEvent lobbyEvent) {
    const auto info = std::ranges::find(openEventInfoList, lobbyEvent, &OpenEventInfo::lobbyEvent);
    if (info == openEventInfoList.end()) return;
    int& remainingOpenings = info->openCount;  // -1: without limit
    if (remainingOpenings == 0) return;
    ILobbyEvent* const event = info->OpenCallBackEvent.get();
    if (std::ranges::count(openEventList, event) > 0) return;
    if (remainingOpenings > 0) --remainingOpenings;
    event->isOpen = false;  // the event hasn't finished yet
    openEventList.push_back(event);
}

void OpenEventManager::AddAndOpenEvent(eLobbyEvent lobbyEvent) {
    const bool wasQueueEmpty = openEventList.empty();
    AddEvent(lobbyEvent);
    if (wasQueueEmpty) StartOpenEvent();
}

// Opens the first event of the queue.
void OpenEventManager::StartOpenEvent() {
    if (!openEventList.empty()) openEventList.front()->OpenEvent();
}

// Opens the next event if the first one of the queue has finished.
void OpenEventManager::CheckIsOpenEvent() {
    const bool hasFinished = !openEventList.empty() && openEventList.front()->isOpen;
    if (!hasFinished) return;
    openEventList.pop_front();
    StartOpenEvent();
}
