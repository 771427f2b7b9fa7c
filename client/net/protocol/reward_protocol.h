// Messages about missions, attendance events and other rewards.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// The player has new missions, because a new day has begun.
struct SYNC_NEW_MISSION_DATA : SYNC_BASE {
    std::vector<MissionData> MD;  // the missions
    HAS_FIELDS(SYNC_NEW_MISSION_DATA)

    const std::vector<MissionData>& Missions() const { return MD; }
    void SetMissions(std::vector<MissionData> missions) { MD = std::move(missions); }
};

// The player collects the reward of a completed mission.
struct REQ_MISSION_REWARD : REQ_BASE {
    int MI = 0;  // mission id
    HAS_FIELDS(REQ_MISSION_REWARD)

    int MissionId() const { return MI; }
    void SetMissionId(int missionId) { MI = missionId; }
};

struct ANS_MISSION_REWARD : ANS_BASE {
    int RT = 0;      // unused
    int GI = 0;      // eFixedItem that the player has won
    int C = 0;       // how much of GI the player has now
    MissionData MI;  // the mission that follows, or the completed one if none follows
    HAS_FIELDS(ANS_MISSION_REWARD)

    int Currency() const { return GI; }
    int Balance() const { return C; }
    const MissionData& Mission() const { return MI; }

    void SetBalance(int currency, int newBalance) {
        GI = currency;
        C = newBalance;
    }
    void SetMission(const MissionData& mission) { MI = mission; }
};

// How far the player is in an attendance event.
struct AttendanceData {
    int EventID = 0;
    int CurAttendanceTurn = 0;  // the event's current day
    HAS_FIELDS(AttendanceData)
};

// A day of an attendance event whose reward was collected.
struct CheckAttendanceData {
    int EventID = 0;
    int AttendanceTurn = 0;  // day of the event
    HAS_FIELDS(CheckAttendanceData)
};

// The client asks for the running attendance events.
struct REQ_ATTENDANCE_EVENT_LIST : REQ_BASE {
    HAS_FIELDS(REQ_ATTENDANCE_EVENT_LIST)
};

struct ANS_ATTENDANCE_EVENT_LIST : ANS_BASE {
    std::vector<AttendanceData> al;        // the events
    std::vector<CheckAttendanceData> cal;  // the days whose rewards were collected
    HAS_FIELDS(ANS_ATTENDANCE_EVENT_LIST)

    const std::vector<AttendanceData>& RunningEvents() const { return al; }
    const std::vector<CheckAttendanceData>& ClaimedDays() const { return cal; }

    void AddRunningEvent(const AttendanceData& event) { al.push_back(event); }
    void AddClaimedDay(const CheckAttendanceData& day) { cal.push_back(day); }
};

// The player collects the reward for a day of an attendance event.
struct REQ_CHECK_ATTENDANCE_EVENT : REQ_BASE {
    std::uint8_t ReqType = 0;  // eAttendanceReqType: on the same day, or later for a price
    int EventID = 0;
    int AttendanceTurn = 0;  // day of the event
    HAS_FIELDS(REQ_CHECK_ATTENDANCE_EVENT)
};

struct ANS_CHECK_ATTENDANCE_EVENT : ANS_BASE {
    int GI = 0;  // eFixedItem whose count has changed
    int C = 0;   // how much of GI the player has now
    HAS_FIELDS(ANS_CHECK_ATTENDANCE_EVENT)

    int Currency() const { return GI; }
    int Balance() const { return C; }

    void SetBalance(int currency, int newBalance) {
        GI = currency;
        C = newBalance;
    }
};

// The reward for reaching a level.
struct LevelUp_Reward {
    int Level = 0;
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(LevelUp_Reward)
};

// The client asks for the rewards of newly reached levels, or for the reward for opening a push message on
// the phone.
struct REQ_REFERRAL_REWARD : REQ_BASE {
    int ReferralType = 0;     // 0: levels, 1: a push message
    std::string ReferralStr;  // text that came with the push message
    HAS_FIELDS(REQ_REFERRAL_REWARD)
};

struct ANS_REFERRAL_REWARD : ANS_BASE {
    int ReferralType = 0;             // as in the request
    std::uint8_t RewardType = 0;      // unused
    std::vector<LevelUp_Reward> LUR;  // rewards of the reached levels
    HAS_FIELDS(ANS_REFERRAL_REWARD)

    const std::vector<LevelUp_Reward>& LevelRewards() const { return LUR; }
    void AddLevelReward(LevelUp_Reward reward) { LUR.push_back(std::move(reward)); }
};

// The player redeems a coupon.
struct REQ_COUPON_REWARD : REQ_BASE {
    std::string couponNumber;
    HAS_FIELDS(REQ_COUPON_REWARD)
};

struct ANS_COUPON_REWARD : ANS_BASE {
    HAS_FIELDS(ANS_COUPON_REWARD)
};

// The client asks for the reward that the customers of a certain phone company get.
struct REQ_KT_REWARD : REQ_BASE {
    std::string modelID;  // model of the device
    std::string simOP;    // the SIM card's operator
    HAS_FIELDS(REQ_KT_REWARD)
};

struct ANS_KT_REWARD : ANS_BASE {
    bool receiveReward = false;  // whether there is a reward
    HAS_FIELDS(ANS_KT_REWARD)
};

// The client asks for the gift that new players get.
struct REQ_PRE_REGISTER_REWARD : REQ_BASE {
    HAS_FIELDS(REQ_PRE_REGISTER_REWARD)
};

struct ANS_PRE_REGISTER_REWARD : ANS_BASE {
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(ANS_PRE_REGISTER_REWARD)
};

}  // namespace QivServerCommon::LobbyProtocol
