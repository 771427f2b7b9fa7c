#include "client/data/tables/reward_tables.h"

namespace QivData::EventDataTable {
FIELDS(Info, void, EventID, SequenceID, EventType, StartDate, EndDate, RewardGroupID, EventTitleStringID,
       EventDesStringID, MailTitleStringID, MailDesStringID, EventImage)
}

namespace QivData::AttendanceRewardTable {

FIELDS(Info, void, RewardGroupID, AttendanceTurn, RewardItemID, RewardItemHour, RewardItemCount,
       exteraattendaceItemID, exteraattendacePrice)

std::vector<const Info*> RootObject::GetItemGroupID(int groupID) const {
    return FindAll([&](const Info& row) { return row.RewardGroupID == groupID; });
}

}  // namespace QivData::AttendanceRewardTable

namespace QivData::RewardInfoTable {
FIELDS(Info, void, RewardID, RewardItemID, RewardItemHour, RewardItemCount)
}

namespace QivData::MissionInfoTable {
FIELDS(Info, void, ID, Class, Link, group, Condition, Data1, Data2, Value, TitleID, SubTitleID, tmpTitle,
       tmpSubTitle, RewardItem, RewardValue)
}

namespace QivData::ExpInfoTable {

FIELDS(Info, void, Level, Step, Value, Max_Value, Rank_Icon, Step_Icon, RankStringID, StepStringID)

// The level of a player with that much experience: the first level whose end (Max_Value) is above `exp`.
const Info* RootObject::GetItem(int exp) const {
    return FindFirst([&](const Info& row) { return row.Max_Value > exp; });
}

}  // namespace QivData::ExpInfoTable
