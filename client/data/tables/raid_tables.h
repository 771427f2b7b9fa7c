// What the raid and the training room set against players.
#pragma once

#include "client/data/tables/records.h"

namespace QivData::ZombieInfoTable {

struct Info {
    int ID = 0;
    std::string BundleName, ThumbnailBundleName, ThumbNail;
    std::string ScriptName;  // the component that moves it
    std::string Sounds;      // all it needs, as a comma list
    std::string PartialEffe;
    int NameID = 0;
    int HP = 0, MoveSpeed = 0;
    std::string WalkAni;
    int Acceleration = 0, Attack_Range = 0, Serch_Range = 0, Damage = 0, Shild = 0;
    float Attack_rate = 0;
    int GetScore = 0;
    std::string RageDamageLimit;  // percent of HP
    int isBoss = 0;
    float SpawnDelay = 0;
    std::string AttackSound, DieSound, HitSound, JumpSound, SpawnSound, IdleSound;
    float AmmoDamage_AR = 0, AmmoDamage_SR = 0, AmmoDamage_MG = 0, AmmoDamage_SMG = 0, AmmoDamage_PS = 0,
          AmmoDamage_SG = 0, AmmoDamage_ML = 0, AmmoDamage_GN = 0;
    bool IsHaveShield = false;
    float Shiled_Time = 0;
    HAS_FIELDS(Info)

    // It lifts its arm for whom it has in its range, and goes on to him meanwhile: so far the arm gets.
    float StrikeRange() const { return static_cast<float>(Attack_Range) - 2; }
    float MaxHitDistance() const { return StrikeRange() + 0.7f; }  // a little farther: lines are slow

    // Of the boss while it whirls.
    static constexpr float kWhirlSpeedFactor = 1.5f;  // so many times as fast it goes
    static constexpr double kWhirlInterval = 1.5;     // seconds between its blows
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _idx) const { return byID.Find(*this, _idx); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::ZombieInfoTable

namespace QivData::ZombieRoundInfoTable {

struct Info {
    int UseMap = 0, Difficult = 0;
    std::string Round1, Round2, Round3, Round4, Round5, HiddenRound;  // comma lists of waves
    float Multi_HP = 0, Multi_ATT = 0;
    float Force_Start_RoundTime = 0;
    std::string BGM;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _MapIndex, int Difficult) const;
    std::vector<const Info*> GetAllItemSameID(int _MapIndex, int Difficult) const;
};

}  // namespace QivData::ZombieRoundInfoTable

namespace QivData::ZombieWaveInfoTable {

struct Info {
    int Index = 0;
    std::string RespawnPos, MobList, Counts;  // the n-th count belongs to the n-th monster
    HAS_FIELDS(Info)
};

struct MobSpawnInfo {
    int MobID = -1, MobCount = 0;
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _idx) const { return byIndex.Find(*this, _idx); }
    std::vector<MobSpawnInfo> GetSpawnList(int idx) const;  // of all rows of that number

private:
    FirstBy<&Info::Index> byIndex;
};

}  // namespace QivData::ZombieWaveInfoTable

namespace QivData::AiZombieRewordInfoTable {

struct Info {
    int Index = 0, MapID = 0, Mode_Level = 0, Mode_Rank = 0;
    int RewardID = 0;  // in the reward table
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItem(int _mapIndex) const;
};

}  // namespace QivData::AiZombieRewordInfoTable

namespace QivData::BotLevelInfo {

struct Info {
    int Level = 0, WalkSpeed = 0;
    float RunSpeed = 0;
    int AttackRange = 0;
    std::string ReactionRate, AttackSpeed, ShootCount;  // "least,most"
    int Accuracy = 0, ViewAngle = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetInfo(int level) const { return byLevel.Find(*this, level); }

private:
    FirstBy<&Info::Level> byLevel;
};

}  // namespace QivData::BotLevelInfo
