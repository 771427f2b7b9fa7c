// Tables of what players earn: events, rewards for attendance, missions and levels. Columns that end in
// StringID are texts.
#pragma once

#include "client/data/tables/item_tables.h"

// Events that reward players for every day on which they play.
namespace QivData::EventDataTable {

struct Info {
    int EventID = 0;
    int SequenceID = 0;  // unused
    // An eAttendanceCheckType. 1: the event's days follow the calendar, and the player can claim the reward
    // of a missed day later. 2: the event's next day begins only after the player has claimed the current
    // reward.
    int EventType = 0;
    std::string StartDate, EndDate;                  // local date and time, see ParseDateTime
    int RewardGroupID = 0;                           // the event's rows in AttendanceRewardTable
    int EventTitleStringID = 0;                      // text on the event's tab
    int EventDesStringID = 0;                        // unused
    int MailTitleStringID = 0, MailDesStringID = 0;  // unused
    std::string EventImage;                          // texture above the list of daily rewards
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int eventID) const { return byEventID.Find(*this, eventID); }

private:
    FirstRowBy<&Info::EventID> byEventID;
};

}  // namespace QivData::EventDataTable

// What each day of an event brings.
namespace QivData::AttendanceRewardTable {

struct Info {
    int RewardGroupID = 0;   // the event's RewardGroupID
    int AttendanceTurn = 0;  // the day, from 0
    int RewardItemID = 0;
    int RewardItemHour = 0;  // hours that the player may keep the item, -1 for ever
    int RewardItemCount = 0;
    int exteraattendaceItemID = 0;  // the currency that a player pays with for a missed day
    int exteraattendacePrice = 0;   // the price of a missed day
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItemGroupID(int groupID) const;
};

}  // namespace QivData::AttendanceRewardTable

// Rewards of crates and raids, whose tables refer to these rows.
namespace QivData::RewardInfoTable {

struct Info {
    int RewardID = 0;
    int RewardItemID = 0;
    int RewardItemHour = 0;  // hours that the player may keep the item, -1 for ever
    int RewardItemCount = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byRewardID.Find(*this, id); }
    const ItemInfoTable::Info* GetRewardItem(
        int rewardID) const;  // null if the reward or its item is unknown

private:
    FirstRowBy<&Info::RewardID> byRewardID;
};

}  // namespace QivData::RewardInfoTable

// What a mission asks for.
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

// What exactly a mission counts, for example which kind of match, kill or item. The meaning of a number
// depends on the mission's condition, so a number can have several names.
enum class eMissionConditionDetailType : int {
    // for eMatchGame, eMatchWin, eNoDeathWin and eLoseCount
    eTeamDeath = 0,
    eTeamMatch = 1,
    eDeathMatch = 2,
    eEliminate = 13,
    eTraining = 11,
    eAllGame = 20,
    // for eItemIncrease
    eCharacter = 0,
    eMainWeapon,
    eSubWeapon,
    eMeleeWeapon,
    eThrowWeapon,
    eAllItem = 15,
    // for eAIRaidProceed
    eNormalGame = 0,
    eHiddenGame,
    eGainScore,
    // for eArmorEquip
    eEquipArmorOne = 0,
    // for eKillCount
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
    // for eUsingMoney, eClan, eBagpack, eBuddy
    eGoldPoint = 0,
    eClanCreateOrJoin = 0,
    eUsingAllBagPack = 0,
    eFriendCount = 0,
    // for ePlayTime, in minutes
    eTotalPlayTime = 0,
    eTotalCombatTime,
    // for eMission, eAttend
    eCompleteMissionCount = 0,
    eContinueAttend = 0
};

// Missions: tasks that players are rewarded for.
namespace QivData::MissionInfoTable {

struct Info {
    int ID = 0;
    int Class = 0;  // 0: new every day, 1: new every week, 2: only once
    int Link = 0;   // the mission that follows this one; 0 for none
    // Daily and weekly missions of group 0 are there every time. The other groups alternate from day to day,
    // or from week to week.
    int group = 0;
    int Condition = 0;                  // an eMissionConditionType
    int Data1 = 0;                      // an eMissionConditionDetailType
    int Data2 = 0;                      // a second eMissionConditionDetailType; no mission has one yet
    int Value = 0;                      // how often the condition has to be met
    int TitleID = 0, SubTitleID = 0;    // texts that describe the mission
    std::string tmpTitle, tmpSubTitle;  // unused
    int RewardItem = 0;                 // the item that the player gets as a reward
    int RewardValue = 0;                // how many reward items the player gets
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    // The mission that leads to the one with this id. Null if none does.
    const Info* GetRinkItem(int id) const { return byLink.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
    FirstRowBy<&Info::Link> byLink;
};

}  // namespace QivData::MissionInfoTable

// Levels, in ascending order. Experience is counted over the whole life of an account.
namespace QivData::ExpInfoTable {

struct Info {
    int Level = 0;
    int Step = 0;                      // the level's number within its rank
    int Value = 0;                     // experience between this level and the next; 0 for the highest level
    int Max_Value = 0;                 // total experience at which the next level begins
    std::string Rank_Icon, Step_Icon;  // sprites of the rank and of the step
    int RankStringID = 0, StepStringID = 0;
    HAS_FIELDS(Info)

    bool IsMaxLevel() const { return Value <= 0; }
    // How much of `exp` was earned since this level began.
    int ExpWithinLevel(int exp) const { return IsMaxLevel() ? 0 : std::min(exp + Value - Max_Value, Value); }
};

class RootObject : public Records<Info> {
public:
    // The level of a player with that much experience. Null beyond the end of the highest level.
    const Info* GetItem(int exp) const;
    // The level of a player with that much experience. Players with more than the highest level needs stay at
    // that level. Null only if the table is empty.
    const Info* FindLevelByExp(int exp) const {
        const Info* level = GetItem(exp);
        return level || Infos.Info.empty() ? level : &Infos.Info.back();
    }
    const Info* FindLevel(int level) const { return byLevel.Find(*this, level); }

private:
    FirstRowBy<&Info::Level> byLevel;
};

}  // namespace QivData::ExpInfoTable
