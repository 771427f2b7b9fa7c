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

void AttendanceEventDataHandler::SendEventList(Handler<> callback) {
    const auto listed = [this, callback](const ANS_ATTENDANCE_EVENT_LIST& answer) {
        const bool good = answer.RS == 0;
        if (!good) _listDay = -1;
        dataList = good ? answer.al : std::vector<AttendanceData>();
        checkList = good ? answer.cal : std::vector<CheckAttendanceData>();
        callback();
    };
    const auto timeKnown = [this, callback, listed](const ANS_SERVER_TIME& answer) {
        const auto time = Date::Parse(answer.dt, "yyyy-MM-dd HH:mm:ss");
        if (answer.RS != 0 || !time) return callback();
        const std::int64_t day = time->ticks / Date::kDay;
        if (std::exchange(_listDay, day) == day) return callback();
        Manager::Request<ANS_ATTENDANCE_EVENT_LIST>(eHubType::lobby, REQ_ATTENDANCE_EVENT_LIST(),
                                                    {this, listed}, true);
    };
    Manager::Request<ANS_SERVER_TIME>(eHubType::lobby, REQ_SERVER_TIME(), {this, timeKnown}, true);
}

void AttendanceEventDataHandler::SendCheckEvent(eAttendanceReqType type, int eventID, int attendanceTurn,
                                                Handler<> ansEvent) {
    REQ_CHECK_ATTENDANCE_EVENT request;
    request.ReqType = static_cast<std::uint8_t>(type);
    request.EventID = eventID;
    request.AttendanceTurn = attendanceTurn;
    const auto answered = [this, eventID, attendanceTurn,
                           ansEvent](const ANS_CHECK_ATTENDANCE_EVENT& answer) {
        if (answer.RS == eRtn_User_AttendanceTurn_Not_Match) {
            _listDay = -1;
            return SendEventList(onNewDay);
        }
        if (answer.RS != 0) {
            QivLog::LogError("ANS_CHECK_ATTENDANCE_EVENT Error: " + std::to_string(answer.RS));
            MessageManager::ShowError(QivSignalR::ErrorTextId(answer.RS, text_id::kConnectionFailed), 2);
            return;
        }
        if (answer.GI == static_cast<int>(eFixedItem::Point1) ||
            answer.GI == static_cast<int>(eFixedItem::Point2))
            ItemManager::Instance().SetFixedItemCountByIdx(answer.GI, answer.C);
        checkList.push_back({.EventID = eventID, .AttendanceTurn = attendanceTurn});
        ansEvent();
    };
    Manager::Request<ANS_CHECK_ATTENDANCE_EVENT>(eHubType::lobby, request, {this, answered}, true);
}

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

std::optional<int> AttendanceEventDataHandler::CurrentTurn(int eventID) const {
    const auto event = std::ranges::find(dataList, eventID, &AttendanceData::EventID);
    if (event == dataList.end()) return std::nullopt;
    return event->CurAttendanceTurn;
}

std::vector<AttendanceProductInfo> AttendanceEventDataHandler::EventData(std::size_t place) const {
    return place < dataList.size() ? MakeEventData(dataList[place].EventID)
                                   : std::vector<AttendanceProductInfo>();
}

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
                            .demandItemID = reward->exteraattendaceItemID,
                            .demandPrice = reward->exteraattendacePrice});
    return products;
}
