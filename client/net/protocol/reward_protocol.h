// Missions, attendance and other rewards.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct SYNC_NEW_MISSION_DATA : SYNC_BASE {
    std::vector<MissionData> MD;
    HAS_FIELDS(SYNC_NEW_MISSION_DATA)
};

struct REQ_MISSION_REWARD : REQ_BASE {
    int MI = 0;
    HAS_FIELDS(REQ_MISSION_REWARD)
};

struct ANS_MISSION_REWARD : ANS_BASE {
    int RT = 0, GI = 0, C = 0;
    MissionData MI;
    HAS_FIELDS(ANS_MISSION_REWARD)
};

struct AttendanceData {
    int EventID = 0, CurAttendanceTurn = 0;
    HAS_FIELDS(AttendanceData)
};

struct CheckAttendanceData {
    int EventID = 0, AttendanceTurn = 0;
    HAS_FIELDS(CheckAttendanceData)
};

struct REQ_ATTENDANCE_EVENT_LIST : REQ_BASE {
    HAS_FIELDS(REQ_ATTENDANCE_EVENT_LIST)
};

struct ANS_ATTENDANCE_EVENT_LIST : ANS_BASE {
    std::vector<AttendanceData> al;
    std::vector<CheckAttendanceData> cal;
    HAS_FIELDS(ANS_ATTENDANCE_EVENT_LIST)
};

struct REQ_CHECK_ATTENDANCE_EVENT : REQ_BASE {
    std::uint8_t ReqType = 0;
    int EventID = 0, AttendanceTurn = 0;
    HAS_FIELDS(REQ_CHECK_ATTENDANCE_EVENT)
};

struct ANS_CHECK_ATTENDANCE_EVENT : ANS_BASE {
    int GI = 0, C = 0;
    HAS_FIELDS(ANS_CHECK_ATTENDANCE_EVENT)
};

struct LevelUp_Reward {
    int Level = 0;
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(LevelUp_Reward)
};

struct REQ_REFERRAL_REWARD : REQ_BASE {
    int ReferralType = 0;
    std::string ReferralStr;
    HAS_FIELDS(REQ_REFERRAL_REWARD)
};

struct ANS_REFERRAL_REWARD : ANS_BASE {
    int ReferralType = 0;
    std::uint8_t RewardType = 0;
    std::vector<LevelUp_Reward> LUR;
    HAS_FIELDS(ANS_REFERRAL_REWARD)
};

struct REQ_COUPON_REWARD : REQ_BASE {
    std::string couponNumber;
    HAS_FIELDS(REQ_COUPON_REWARD)
};

struct ANS_COUPON_REWARD : ANS_BASE {
    HAS_FIELDS(ANS_COUPON_REWARD)
};

struct REQ_KT_REWARD : REQ_BASE {
    std::string modelID, simOP;
    HAS_FIELDS(REQ_KT_REWARD)
};

struct ANS_KT_REWARD : ANS_BASE {
    bool receiveReward = false;
    HAS_FIELDS(ANS_KT_REWARD)
};

struct REQ_PRE_REGISTER_REWARD : REQ_BASE {
    HAS_FIELDS(REQ_PRE_REGISTER_REWARD)
};

struct ANS_PRE_REGISTER_REWARD : ANS_BASE {
    std::vector<InventoryItem> rewardList;
    HAS_FIELDS(ANS_PRE_REGISTER_REWARD)
};

}  // namespace QivServerCommon::LobbyProtocol
