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

// Stores the new balance after the player has paid gold or cash for the reward of a missed day. After a free
// claim, `currency` is neither of them, and the balance stays as it is.
void UpdateBalanceAfterClaim(const ANS_CHECK_ATTENDANCE_EVENT& answer) {
    const auto currency = static_cast<eFixedItem>(answer.Currency());
    if (currency == ItemManager::kGold || currency == ItemManager::kCash)
        ItemManager::Instance().SetBalance(currency, answer.Balance());
}

// Returns the server's current day, counted from the year 1, or null if the request for its time has failed.
std::optional<std::int64_t> ServerDay(const ANS_SERVER_TIME& answer) {
    const auto serverTime = Date::Parse(answer.TimeText(), "yyyy-MM-dd HH:mm:ss");
    const bool hasSucceeded = answer.ResultCode() == eRtn_Success && serverTime;
    return hasSucceeded ? std::optional(serverTime->ticks / Date::kDay) : std::nullopt;
}

}  // namespace

void AttendanceEventDataHandler::ClearEvents() {
    dataList.clear();
    checkList.clear();
    _requestedOnDay = -1;
}

// Requests the attendance events (daily login rewards), unless the client has already done so on this day of
// the server's calendar. `onDone` runs in any case.
void AttendanceEventDataHandler::RequestTodaysEvents(Handler<> onDone) {
    const auto onServerTime = [this, onDone](const ANS_SERVER_TIME& answer) {
        const std::optional<std::int64_t> today = ServerDay(answer);
        if (!today || today == _requestedOnDay) return onDone();
        _requestedOnDay = *today;
        RequestEventList(onDone);
    };
    Manager::Request<ANS_SERVER_TIME>(eHubType::lobby, REQ_SERVER_TIME(), {this, onServerTime},
                                      Manager::kBlockInput);
}

void AttendanceEventDataHandler::ReplaceEvents(const std::vector<AttendanceData>& runningEvents,
                                               const std::vector<CheckAttendanceData>& claimedDays) {
    dataList = runningEvents;
    checkList = claimedDays;
}

// Asks the server for the attendance events that run now. If the request fails, the client forgets the events
// that it knows.
void AttendanceEventDataHandler::RequestEventList(Handler<> onDone) {
    const auto onEventList = [this, onDone](const ANS_ATTENDANCE_EVENT_LIST& answer) {
        const bool hasSucceeded = answer.ResultCode() == eRtn_Success;
        if (hasSucceeded)
            ReplaceEvents(answer.RunningEvents(), answer.ClaimedDays());
        else
            ClearEvents();
        onDone();
    };
    Manager::Request<ANS_ATTENDANCE_EVENT_LIST>(eHubType::lobby, REQ_ATTENDANCE_EVENT_LIST(),
                                                {this, onEventList}, Manager::kBlockInput);
}

// A new day has begun on the server: requests the events again, so that the attendance page shows that day.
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
        const int resultCode = answer.ResultCode();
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

namespace {

DailyReward ToDailyReward(const QivData::EventDataTable::Info& event,
                          const QivData::AttendanceRewardTable::Info& row) {
    return {.type = static_cast<eAttendanceCheckType>(event.EventType),
            .eventID = event.EventID,
            .turn = row.AttendanceTurn,
            .ItemID = row.RewardItemID,
            .ItemCount = row.RewardItemCount,
            .ramainTime = Utils::Etc::HourToSecond(row.RewardItemHour),
            .demandItemID = row.exteraattendaceItemID,
            .demandPrice = row.exteraattendacePrice};
}

}  // namespace

// Looks up the login rewards of an event, one for each day. The list is empty for unknown events.
std::vector<DailyReward> AttendanceEventDataHandler::DailyRewards(int eventID) {
    const auto* events = GameData::getEventDataTable();
    const auto* rewardTable = GameData::getAttendanceRewardTable();
    const auto* event = events ? events->GetItem(eventID) : nullptr;
    if (!event || !rewardTable) return {};
    std::vector<DailyReward> dailyRewards;
    for (const auto* row : rewardTable->GetItemGroupID(event->RewardGroupID))
        dailyRewards.push_back(ToDailyReward(*event, *row));
    return dailyRewards;
}
