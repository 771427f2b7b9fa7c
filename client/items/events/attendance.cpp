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

void AttendanceEventDataHandler::Init() {
    dataList.clear();
    checkList.clear();
    _listDay = -1;
}

// Requests the attendance events, unless they were already requested today. "Today" is the server's day, so
// its time is requested first.
void AttendanceEventDataHandler::SendEventList(Handler<> callback) {
    const auto onServerTime = [this, callback](const ANS_SERVER_TIME& answer) {
        const auto serverTime = Date::Parse(answer.dt, "yyyy-MM-dd HH:mm:ss");
        if (answer.RS != eRtn_Success || !serverTime) return callback();  // result code
        const std::int64_t today = serverTime->ticks / Date::kDay;
        if (_listDay == today) return callback();
        _listDay = today;
        RequestEventList(callback);
    };
    Manager::Request<ANS_SERVER_TIME>(eHubType::lobby, REQ_SERVER_TIME(), {this, onServerTime},
                                      Manager::kBlockInput);
}

// Replaces the known events by those that the server sends, or by none if the request fails.
void AttendanceEventDataHandler::RequestEventList(Handler<> callback) {
    const auto onEventList = [this, callback](const ANS_ATTENDANCE_EVENT_LIST& answer) {
        const int resultCode = answer.RS;
        if (resultCode == eRtn_Success) {
            dataList = answer.al;    // running events
            checkList = answer.cal;  // days whose reward was claimed
        } else {
            Init();  // forgets all events
        }
        callback();
    };
    Manager::Request<ANS_ATTENDANCE_EVENT_LIST>(eHubType::lobby, REQ_ATTENDANCE_EVENT_LIST(),
                                                {this, onEventList}, Manager::kBlockInput);
}

// Claims the reward for one day of an event. If a new day has begun on the server since the events were
// fetched, they are fetched again instead, so that the page shows the new day.
void AttendanceEventDataHandler::SendCheckEvent(eAttendanceReqType type, int eventID, int attendanceTurn,
                                                Handler<> onClaimed) {
    REQ_CHECK_ATTENDANCE_EVENT request;
    request.ReqType = static_cast<std::uint8_t>(type);
    request.EventID = eventID;
    request.AttendanceTurn = attendanceTurn;
    const auto onAnswer = [this, eventID, attendanceTurn,
                           onClaimed](const ANS_CHECK_ATTENDANCE_EVENT& answer) {
        const int resultCode = answer.RS;
        if (resultCode == eRtn_User_AttendanceTurn_Not_Match) {  // the server's day has changed
            _listDay = -1;  // otherwise the old events would count as today's
            return SendEventList(onNewDay);
        }
        if (resultCode != eRtn_Success) {
            constexpr float kMessageSeconds = 2;
            QivLog::LogError("ANS_CHECK_ATTENDANCE_EVENT Error: " + std::to_string(resultCode));
            MessageManager::ShowError(QivSignalR::ErrorTextId(resultCode, text_id::kConnectionFailed),
                                      kMessageSeconds);
            return;
        }
        // The server only sends a currency (Point1: gold, Point2: cash) and its new balance if the player has
        // paid for a late claim.
        const int currency = answer.GI, balance = answer.C;
        const bool hasPaid = currency == static_cast<int>(eFixedItem::Point1) ||
                             currency == static_cast<int>(eFixedItem::Point2);
        if (hasPaid) ItemManager::Instance().SetFixedItemCountByIdx(currency, balance);
        checkList.push_back({.EventID = eventID, .AttendanceTurn = attendanceTurn});
        onClaimed();
    };
    Manager::Request<ANS_CHECK_ATTENDANCE_EVENT>(eHubType::lobby, request, {this, onAnswer},
                                                 Manager::kBlockInput);
}

// Tells whether today's reward of any event can still be claimed.
bool AttendanceEventDataHandler::isCollectibleEvent() const {
    return std::ranges::any_of(dataList, [this](const AttendanceData& event) {
        return !IsClaimed(event.EventID, event.CurAttendanceTurn);
    });
}

bool AttendanceEventDataHandler::IsClaimed(int eventID, int turn) const {
    return std::ranges::any_of(checkList, [=](const CheckAttendanceData& claimed) {
        return claimed.EventID == eventID && claimed.AttendanceTurn == turn;
    });
}

// Returns which day of the event is today, counted from 0, or null if the event doesn't run.
std::optional<int> AttendanceEventDataHandler::CurrentTurn(int eventID) const {
    const auto event = std::ranges::find(dataList, eventID, &AttendanceData::EventID);
    if (event == dataList.end()) return std::nullopt;
    return event->CurAttendanceTurn;
}

std::vector<AttendanceProductInfo> AttendanceEventDataHandler::RewardsOfEvent(std::size_t index) const {
    if (index >= dataList.size()) return {};
    return MakeEventData(dataList[index].EventID);
}

// Returns what the player can claim on each day (`turn`) of an event, as the data tables define it. The
// server only sends which events run. The list is empty if the tables don't have the event.
std::vector<AttendanceProductInfo> AttendanceEventDataHandler::MakeEventData(int eventId) {
    std::vector<AttendanceProductInfo> products;
    const auto* events = GameData::getEventDataTable();
    const auto* rewards = GameData::getAttendanceRewardTable();
    const auto* event = events ? events->GetItem(eventId) : nullptr;
    if (!event || !rewards) return products;
    for (const auto* reward : rewards->GetItemGroupID(event->RewardGroupID))
        products.push_back({.type = static_cast<eAttendanceCheckType>(event->EventType),
                            .eventID = eventId,
                            .turn = reward->AttendanceTurn,
                            .ItemID = reward->RewardItemID,
                            .ItemCount = reward->RewardItemCount,
                            .ramainTime = Utils::Etc::HourToSecond(reward->RewardItemHour),
                            .demandItemID = reward->exteraattendaceItemID,  // currency for a missed day
                            .demandPrice = reward->exteraattendacePrice});
    return products;
}
