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

// What a mission counts.
enum class eMissionConditionType : int {
    eMatchGame,
    eMatchWin,
    eNoDeathWin,
    eWinAverage,
    eLoseCount,
    eItemIncrease,
    eAIRaidProceed,
    eArmorEquip,
    eKillCount,
    eUsingMoney,
    eClan,
    eBagpack,
    eBuddy,
    ePlayTime,
    eMission,
    eQuickPlay,
    eAttend,
    eChangNickName
};

// And of which kind: each condition has its own.
enum class eMissionConditionDetailType : int {
    // eMatchGame, eMatchWin, eNoDeathWin and eLoseCount
    eTeamDeath = 0,
    eTeamMatch = 1,
    eDeathMatch = 2,
    eEliminate = 13,
    eTraining = 11,
    eAllGame = 20,
    // eItemIncrease
    eCharacter = 0,
    eMainWeapon,
    eSubWeapon,
    eMeleeWeapon,
    eThrowWeapon,
    eAllItem = 15,
    // eAIRaidProceed
    eNormalGame = 0,
    eHiddenGame,
    eGainScore,
    // eArmorEquip
    eEquipArmorOne = 0,
    // eKillCount
    eTotalKill = 0,
    eHeadShot,
    eCrazyHeadShot,
    eFirstKill,
    eDoubleKill,
    eTrippleKill,
    eHighKill,
    eBigKill,
    eWonderfulKill,
    eUnbeiliveKill,
    eAllKill,
    eManKill,
    eWomanKill,
    eSubWeaponKill,
    eThrowKill,
    eKnifeKill,
    // eUsingMoney, eClan, eBagpack, eBuddy
    eGoldPoint = 0,
    eClanCreateOrJoin = 0,
    eUsingAllBagPack = 0,
    eFriendCount = 0,
    // ePlayTime, in minutes
    eTotalPlayTime = 0,
    eTotalCombatTime,
    // eMission, eAttend
    eCompleteMissionCount = 0,
    eContinueAttend = 0
};

namespace QivData::MissionInfoTable {

struct Info {
    int ID = 0;
    int Class = 0;  // daily, weekly, or once
    int Link = 0;   // the mission that follows it
    int group = 0;  // groups take turns day by day, or week by week; 0 is always there
    int Condition = 0, Data1 = 0, Data2 = 0;
    int Value = 0;  // how much it takes
    int TitleID = 0, SubTitleID = 0;
    std::string tmpTitle, tmpSubTitle;
    int RewardItem = 0, RewardValue = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
    const Info* GetRinkItem(int id) const { return byLink.Find(*this, id); }  // the one that leads to it

private:
    FirstBy<&Info::ID> byID;
    FirstBy<&Info::Link> byLink;
};

}  // namespace QivData::MissionInfoTable

namespace QivData::ExpInfoTable {

struct Info {
    int Level = 0, Step = 0;
    int Value = 0;      // the experience from this level to the next; 0 if this is the highest
    int Max_Value = 0;  // all of it with which the next one begins
    std::string Rank_Icon, Step_Icon;
    int RankStringID = 0, StepStringID = 0;
    HAS_FIELDS(Info)

    bool IsMaxLevel() const { return Value <= 0; }
    int ExpWithinLevel(int exp) const { return IsMaxLevel() ? 0 : std::min(exp + Value - Max_Value, Value); }
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int exp) const;   // the level one has with that experience; none beyond the last
    const Info* LevelOf(int exp) const {  // the same, but one never leaves the last
        const Info* level = GetItem(exp);
        return level || Infos.Info.empty() ? level : &Infos.Info.back();
    }
    const Info* Level(int level) const { return byLevel.Find(*this, level); }

private:
    FirstBy<&Info::Level> byLevel;
};

}  // namespace QivData::ExpInfoTable
