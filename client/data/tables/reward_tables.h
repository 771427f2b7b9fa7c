// What players earn: events, attendance, rewards, missions, levels.
#pragma once

#include "client/data/tables/item_tables.h"

namespace QivData::EventDataTable {

struct Info {
    int EventID = 0, SequenceID = 0, EventType = 0;
    std::string StartDate, EndDate;
    int RewardGroupID = 0;  // in the attendance table
    int EventTitleStringID = 0, EventDesStringID = 0, MailTitleStringID = 0, MailDesStringID = 0;
    std::string EventImage;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _itemCode) const { return byEventID.Find(*this, _itemCode); }

private:
    FirstBy<&Info::EventID> byEventID;
};

}  // namespace QivData::EventDataTable

namespace QivData::AttendanceRewardTable {

struct Info {
    int RewardGroupID = 0;
    int AttendanceTurn = 0;  // the day
    int RewardItemID = 0, RewardItemHour = 0, RewardItemCount = 0;
    int exteraattendaceItemID = 0, exteraattendacePrice = 0;  // what a missed day costs
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItemGroupID(int GroupID) const;
};

}  // namespace QivData::AttendanceRewardTable

// What boxes, raids and others point to.
namespace QivData::RewardInfoTable {

struct Info {
    int RewardID = 0, RewardItemID = 0, RewardItemHour = 0, RewardItemCount = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byRewardID.Find(*this, _id); }
    const ItemInfoTable::Info* GetRewardItem(int _id) const;

private:
    FirstBy<&Info::RewardID> byRewardID;
};

}  // namespace QivData::RewardInfoTable

namespace QivData::MissionInfoTable {

struct Info {
    int ID = 0, Class = 0;
    int Link = 0;  // to another mission
    int group = 0, Condition = 0, Data1 = 0, Data2 = 0, Value = 0;
    int TitleID = 0, SubTitleID = 0;
    std::string tmpTitle, tmpSubTitle;
    int RewardItem = 0, RewardValue = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::MissionInfoTable

namespace QivData::ExpInfoTable {

struct Info {
    int Level = 0, Step = 0, Value = 0;
    int Max_Value = 0;  // the experience at which the next level begins
    std::string Rank_Icon, Step_Icon;
    int RankStringID = 0, StepStringID = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int exp) const;   // the level one has with that experience; none beyond the last
    const Info* LevelOf(int exp) const {  // the same, but one never leaves the last
        const Info* level = GetItem(exp);
        return level || Infos.Info.empty() ? level : &Infos.Info.back();
    }
};

}  // namespace QivData::ExpInfoTable
