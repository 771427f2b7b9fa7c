#include "client/items/events/attendance.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/core/date.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivData::GameData;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

// Shows why the server has refused to hand out a reward.
void ShowClaimError(int resultCode) {
    constexpr float kMessageSeconds = 2;
    QivLog::LogError("ANS_CHECK_ATTENDANCE_EVENT Error: " + std::to_string(resultCode));
    MessageManager::ShowError(QivSignalR::ErrorTextId(resultCode, text_id::kConnectionFailed),
                              kMessageSeconds);
}

constexpr int kNewDayHasBegun = eRtn_User_AttendanceTurn_Not_Match;

// Stores the new balance after the player has paid gold or cash for the reward of a missed day. After free
// claims, `currency` has another value, and nothing changes.
void UpdateBalanceAfterClaim(const ANS_CHECK_ATTENDANCE_EVENT& answer) {
    const auto currency = static_cast<eFixedItem>(answer.GI);
    const int balance = answer.C;
    if (currency == ItemManager::kGold || currency == ItemManager::kCash)
        ItemManager::Instance().SetBalance(currency, balance);
}

}  // namespace

void AttendanceEventDataHandler::ForgetEvents() {
    dataList.clear();
    checkList.clear();
    _requestedOnDay = -1;
}

// Requests the attendance events (daily login rewards), unless the client has already requested them today.
// "Today" is the server's day, so the server's time is requested first. `onDone` runs in any case, also if a
// request fails or the events are known.
void AttendanceEventDataHandler::RequestTodaysEvents(Handler<> onDone) {
    const auto onServerTime = [this, onDone](const ANS_SERVER_TIME& answer) {
        const int resultCode = answer.RS;
        const auto serverTime = Date::Parse(answer.dt, "yyyy-MM-dd HH:mm:ss");
        if (resultCode != eRtn_Success || !serverTime) return onDone();
        const std::int64_t today = serverTime->ticks / Date::kDay;
        const bool areEventsKnown = _requestedOnDay == today;
        if (areEventsKnown) return onDone();
        _requestedOnDay = today;  // RequestEventList() resets the day if it fails
        RequestEventList(onDone);
    };
    Manager::Request<ANS_SERVER_TIME>(eHubType::lobby, REQ_SERVER_TIME(), {this, onServerTime},
                                      Manager::kBlockInput);
}

void AttendanceEventDataHandler::StoreEvents(const std::vector<AttendanceData>& runningEvents,
                                             const std::vector<CheckAttendanceData>& claimedDays) {
    dataList = runningEvents;
    checkList = claimedDays;
}

// Replaces the known events by those that the server sends, or by none if the request fails.
void AttendanceEventDataHandler::RequestEventList(Handler<> onDone) {
    const auto onEventList = [this, onDone](const ANS_ATTENDANCE_EVENT_LIST& answer) {
        const int resultCode = answer.RS;
        const auto& runningEvents = answer.al;
        const auto& claimedDays = answer.cal;
        if (resultCode == eRtn_Success)
            StoreEvents(runningEvents, claimedDays);
        else
            ForgetEvents();
        onDone();
    };
    Manager::Request<ANS_ATTENDANCE_EVENT_LIST>(eHubType::lobby, REQ_ATTENDANCE_EVENT_LIST(),
                                                {this, onEventList}, Manager::kBlockInput);
}

// Requests the events again because the server's day has changed, so that the page shows the new day.
void AttendanceEventDataHandler::RequestEventsOfNewDay() {
    _requestedOnDay = -1;  // otherwise the known events would count as today's
    SendEventList(onNewDay);
}

// Claims the login reward for one day of an event; days are counted from 0. `claimKind` tells the server
// whether it is today's reward or that of a missed day. `onClaimed` only runs if the player gets the reward.
void AttendanceEventDataHandler::ClaimReward(eAttendanceReqType claimKind, int eventID, int day,
                                             Handler<> onClaimed) {
    REQ_CHECK_ATTENDANCE_EVENT request;
    request.ReqType = static_cast<std::uint8_t>(claimKind);
    request.EventID = eventID;
    request.AttendanceTurn = day;
    const auto onAnswer = [this, eventID, day, onClaimed](const ANS_CHECK_ATTENDANCE_EVENT& answer) {
        const int resultCode = answer.RS;
        if (resultCode == kNewDayHasBegun) return RequestEventsOfNewDay();
        if (resultCode != eRtn_Success) return ShowClaimError(resultCode);
        UpdateBalanceAfterClaim(answer);
        MarkAsClaimed(eventID, day);
        onClaimed();
    };
    Manager::Request<ANS_CHECK_ATTENDANCE_EVENT>(eHubType::lobby, request, {this, onAnswer},
                                                 Manager::kBlockInput);
}

void AttendanceEventDataHandler::MarkAsClaimed(int eventID, int day) {
    auto& claimedDays = checkList;
    claimedDays.push_back({.EventID = eventID, .AttendanceTurn = day});
}

// Tells whether today's reward of any event can still be claimed.
bool AttendanceEventDataHandler::isCollectibleEvent() const {
    return std::ranges::any_of(RunningEvents(), [this](const AttendanceData& event) {
        return !IsClaimed(event.EventID, event.CurAttendanceTurn);
    });
}

bool AttendanceEventDataHandler::IsClaimed(int eventID, int day) const {
    const auto& claimedDays = checkList;
    return std::ranges::any_of(claimedDays, [=](const CheckAttendanceData& claimed) {
        return claimed.EventID == eventID && claimed.AttendanceTurn == day;
    });
}

// Returns which day of the event is today, counted from 0, or null if the event doesn't run.
std::optional<int> AttendanceEventDataHandler::CurrentDay(int eventID) const {
    const auto event = std::ranges::find(RunningEvents(), eventID, &AttendanceData::EventID);
    if (event == RunningEvents().end()) return std::nullopt;
    return event->CurAttendanceTurn;
}

std::vector<DailyReward> AttendanceEventDataHandler::RewardsOfRunningEvent(std::size_t index) const {
    if (index >= RunningEvents().size()) return {};
    return DailyRewards(RunningEvents()[index].EventID);
}

// Returns the login reward for each day of an event. It comes from the data tables, because the server only
// sends which events run. The list is empty if the tables don't have the event.
std::vector<DailyReward> AttendanceEventDataHandler::DailyRewards(int eventID) {
    std::vector<DailyReward> dailyRewards;
    const auto* events = GameData::getEventDataTable();
    const auto* rewardTable = GameData::getAttendanceRewardTable();
    const auto* event = events ? events->GetItem(eventID) : nullptr;
    if (!event || !rewardTable) return dailyRewards;
    const auto rewardRows = rewardTable->GetItemGroupID(event->RewardGroupID);  // a row for each day
    for (const auto* row : rewardRows) {
        const int day = row->AttendanceTurn;
        const int usableSeconds = Utils::Etc::HourToSecond(row->RewardItemHour);
        const int lateClaimCurrency = row->exteraattendaceItemID, lateClaimPrice = row->exteraattendacePrice;
        dailyRewards.push_back({.type = static_cast<eAttendanceCheckType>(event->EventType),
                                .eventID = eventID,
                                .turn = day,
                                .ItemID = row->RewardItemID,
                                .ItemCount = row->RewardItemCount,
                                .ramainTime = usableSeconds,
                                .demandItemID = lateClaimCurrency,
                                .demandPrice = lateClaimPrice});
    }
    return dailyRewards;
}
