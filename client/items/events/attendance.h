// Rewards for coming every day: what the server says of the events that run, and how a day is claimed.
#pragma once

#include <optional>
#include <vector>

#include "client/core/account_state.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/core/signal.h"

enum class eAttendanceReqType : std::uint8_t {
    Normal_Attendance = 1,
    Extra_Attendance
};                                                                                     // later, for a price
enum class eAttendanceCheckType : int { Day_Starting_Type = 1, Day_Accumulate_Type };  // waits for the player

// What one day brings.
struct AttendanceProductInfo {
    eAttendanceCheckType type = eAttendanceCheckType::Day_Starting_Type;
    int eventID = 0, turn = 0;  // turns count from 0
    int ItemID = 0, ItemCount = 0;
    int ramainTime = -1;                    // seconds; -1 lasts
    int demandItemID = 0, demandPrice = 0;  // to claim it late; no item: it costs nothing
};

class AttendanceEventDataHandler : public AccountSingleton<AttendanceEventDataHandler> {
public:
    std::vector<QivServerCommon::LobbyProtocol::AttendanceData> dataList;        // with the turn of today
    std::vector<QivServerCommon::LobbyProtocol::CheckAttendanceData> checkList;  // claimed

    engine::Handler<> onNewDay;  // has begun while the player looked at the last one

    void Init();  // forgets all

    // Called in any case. The list is asked for once a day.
    void SendEventList(engine::Handler<> callback);
    // Called once the server has agreed; otherwise the player is told, or sees the new day.
    void SendCheckEvent(eAttendanceReqType type, int eventID, int attendanceTurn, engine::Handler<> ansEvent);

    bool isCollectibleEvent() const;  // whether there is something to claim today
    void MarkSeen() { _lastSeenDay = _listDay; }
    bool HasUnseenReward() const {
        return isCollectibleEvent() && _lastSeenDay != _listDay;
    }  // which he hasn't looked at yet
    bool IsClaimed(int eventID, int turn) const;
    std::optional<int> CurrentTurn(int eventID) const;

    std::vector<AttendanceProductInfo> GetweeklyEventData() const { return EventData(0); }
    std::vector<AttendanceProductInfo> GetAccumulateEventData() const { return EventData(1); }
    static std::vector<AttendanceProductInfo> MakeEventData(int eventId);

private:
    std::vector<AttendanceProductInfo> EventData(std::size_t place) const;

    std::int64_t _listDay = -1;   // of the list
    std::int64_t _lastSeenDay = -1;  // the last one that he has looked at
};
