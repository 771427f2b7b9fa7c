// Attendance events: daily login rewards. Holds what the server reports about the running events, and claims
// the reward of a day.
//
// A "turn" is one day of an event, counted from 0.
#pragma once

#include <optional>
#include <vector>

#include "client/core/account_state.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/core/signal.h"

enum class eAttendanceReqType : std::uint8_t {
    Normal_Attendance = 1,  // today's reward
    Extra_Attendance        // the reward of a missed day, which can cost something
};

enum class eAttendanceCheckType : int {
    // The event's days follow the calendar. The reward of a missed day can be claimed later.
    Day_Starting_Type = 1,
    // The event's next day begins only after the player has claimed the reward of the current one, so that no
    // reward can be missed.
    Day_Accumulate_Type
};

// The reward for one day of an event.
struct AttendanceProductInfo {
    eAttendanceCheckType type = eAttendanceCheckType::Day_Starting_Type;
    int eventID = 0;
    int turn = 0;  // the day of the event, from 0
    int ItemID = 0, ItemCount = 0;
    int ramainTime = -1;   // how long the item can be used, in seconds; -1: forever
    int demandItemID = 0;  // the currency in which a late claim is paid; 0: late claims are free
    int demandPrice = 0;   // what a late claim costs
};
using DailyReward = AttendanceProductInfo;

class AttendanceEventDataHandler : public AccountSingleton<AttendanceEventDataHandler> {
public:
    std::vector<QivServerCommon::LobbyProtocol::AttendanceData> dataList;        // running events
    std::vector<QivServerCommon::LobbyProtocol::CheckAttendanceData> checkList;  // days already claimed

    // Called when a new day has begun on the server while the attendance page still shows the day before.
    engine::Handler<> onNewDay;

    void Init() { ClearEvents(); }

    // Requests the events from the server, at most once per day. `onDone` always runs.
    void SendEventList(engine::Handler<> onDone) { RequestTodaysEvents(std::move(onDone)); }
    // Claims the reward of one day. `onClaimed` runs only if the server accepts the claim. If a new day has
    // begun on the server, the page is reloaded instead; after any other refusal, the player sees an error.
    void SendCheckEvent(eAttendanceReqType claimKind, int eventID, int day, engine::Handler<> onClaimed) {
        ClaimReward(claimKind, eventID, day, std::move(onClaimed));
    }

    bool isCollectibleEvent() const;  // whether any of today's rewards can still be claimed
    void MarkSeen() { _lastSeenDay = _requestedOnDay; }
    // Whether there is a reward for today, and the player hasn't opened the page today.
    bool HasUnseenReward() const { return isCollectibleEvent() && _lastSeenDay != _requestedOnDay; }
    bool IsClaimed(int eventID, int day) const;
    std::optional<int> CurrentDay(int eventID) const;  // counted from 0; null if the event doesn't run

    std::vector<DailyReward> GetweeklyEventData() const { return RewardsOfRunningEvent(0); }
    std::vector<DailyReward> GetAccumulateEventData() const { return RewardsOfRunningEvent(1); }
    static std::vector<DailyReward> MakeEventData(int eventId) { return DailyRewards(eventId); }

private:
    const std::vector<QivServerCommon::LobbyProtocol::AttendanceData>& RunningEvents() const {
        return dataList;
    }
    void ReplaceEvents(const std::vector<QivServerCommon::LobbyProtocol::AttendanceData>& runningEvents,
                       const std::vector<QivServerCommon::LobbyProtocol::CheckAttendanceData>& claimedDays);
    void ClearEvents();  // removes all events, so that the next SendEventList() requests them again
    void RequestTodaysEvents(engine::Handler<> onDone);
    void ClaimReward(eAttendanceReqType claimKind, int eventID, int day, engine::Handler<> onClaimed);
    void RequestEventList(engine::Handler<> onDone);
    void RequestEventsOfNewDay();
    void MarkAsClaimed(int eventID, int day);
    // `index` is the event's position among the running events.
    std::vector<DailyReward> RewardsOfRunningEvent(std::size_t index) const;
    static std::vector<DailyReward> DailyRewards(int eventID);

    // Days of the server's calendar, counted from the year 1.
    std::int64_t _requestedOnDay = -1;  // when the events were requested; -1: they have to be requested again
    std::int64_t _lastSeenDay = -1;     // the last day whose rewards the player has seen
};
