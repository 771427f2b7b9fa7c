// Tables for the opponents that the computer plays: the monsters of raids, and the bots of the training room.
#pragma once

#include "client/data/tables/records.h"

// Kinds of monsters.
namespace QivData::ZombieInfoTable {

struct Info {
    int ID = 0;
    std::string BundleName;                      // asset of the model
    std::string ThumbnailBundleName, ThumbNail;  // picture beside a boss's health, and its bundle
    std::string ScriptName;                      // class of the component that controls the monster
    std::string Sounds;                          // comma list of all sounds that the monster needs
    std::string PartialEffe;                     // unused
    int NameID = 0;                              // text with the monster's name
    int HP = 0;                                  // health points
    int MoveSpeed = 0;                           // units per second; 2.25 units are a metre
    std::string WalkAni;                         // animation state for walking, if not the default
    int Acceleration = 0;                        // units per second, each second
    int Attack_Range = 0;                        // distance at which the monster attacks a player, in units
    int Serch_Range = 0;                         // distance at which the monster notices a player, in units
    int Damage = 0;                              // health points that an attack takes
    int Shild = 0;                               // damage points that the monster's shield absorbs
    float Attack_rate = 0;                       // seconds that an attack takes
    int GetScore = 0;                            // unused
    // Damage by one player that makes the monster angry, in percent of HP. The value has no effect yet.
    std::string RageDamageLimit;
    int isBoss = 0;        // above 0 for a boss
    float SpawnDelay = 0;  // seconds until the next monster of the wave appears
    // Comma lists of sounds. One is chosen each time.
    std::string AttackSound, DieSound, HitSound, JumpSound, SpawnSound, IdleSound;

    // Damage factors by weapon: rifle, sniper rifle, machine gun, submachine gun, pistol, shotgun, knife and
    // grenade.
    float AmmoDamage_AR = 0, AmmoDamage_SR = 0, AmmoDamage_MG = 0, AmmoDamage_SMG = 0, AmmoDamage_PS = 0,
          AmmoDamage_SG = 0, AmmoDamage_ML = 0, AmmoDamage_GN = 0;

    bool IsHaveShield = false;  // unused
    float Shiled_Time = 0;      // seconds that the shield lasts; 0: the shield lasts until it is broken
    HAS_FIELDS(Info)

    // How far the monster's arm reaches. Attack_Range is longer, because the monster still lunges at the
    // player while it raises its arm.
    float StrikeRange() const { return static_cast<float>(Attack_Range) - 2; }
    // Attacks hit players up to this distance. It is a little longer than the arm's reach, because the
    // positions of the players arrive late over the network.
    float MaxHitDistance() const { return StrikeRange() + 0.7f; }

    // The whirlwind attack of the boss.
    static constexpr float kWhirlSpeedFactor = 1.5f;  // by how much the boss is faster during the attack
    static constexpr double kWhirlInterval = 1.5;     // seconds between two hits
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::ZombieInfoTable

// Rounds of a raid, by map and difficulty.
namespace QivData::ZombieRoundInfoTable {

struct Info {
    int UseMap = 0;     // the map's ID
    int Difficult = 0;  // the difficulty that the room has chosen
    // Comma lists of waves, which are rows in ZombieWaveInfoTable.
    std::string Round1, Round2, Round3, Round4, Round5, HiddenRound;
    float Multi_HP = 0;   // factor for the monsters' health
    float Multi_ATT = 0;  // factor for the monsters' damage
    // Seconds after which the next wave starts even if monsters are left. 0 waits until all are dead.
    float Force_Start_RoundTime = 0;
    std::string BGM;  // background music; "NONE" for silence
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int mapID, int difficulty) const;
    std::vector<const Info*> GetAllItemSameID(int mapID, int difficulty) const;
};

}  // namespace QivData::ZombieRoundInfoTable

// Groups of monsters that appear together in a round.
namespace QivData::ZombieWaveInfoTable {

struct Info {
    int Index = 0;           // the wave's number; several rows can belong to one wave
    std::string RespawnPos;  // comma list of the map's spawn points, one is chosen for each monster
    std::string MobList;     // comma list of rows in ZombieInfoTable
    std::string Counts;      // comma list: how many monsters come of each row in MobList
    HAS_FIELDS(Info)
};

struct MobSpawnInfo {
    int MobID = -1;  // the row in ZombieInfoTable
    int MobCount = 0;
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int waveIndex) const { return byIndex.Find(*this, waveIndex); }
    std::vector<MobSpawnInfo> GetSpawnList(int waveIndex) const;  // from all rows of the wave

private:
    FirstRowBy<&Info::Index> byIndex;
};

}  // namespace QivData::ZombieWaveInfoTable

// What players get at the end of a raid.
namespace QivData::AiZombieRewordInfoTable {

struct Info {
    int Index = 0;
    int MapID = 0;
    int Mode_Level = 0;  // difficulty of the raid
    int Mode_Rank = 0;   // the player's place among all players of the raid, from 1
    int RewardID = 0;    // the row in RewardInfoTable
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItem(int mapID) const;
};

}  // namespace QivData::AiZombieRewordInfoTable

// How well the bots of each level play.
namespace QivData::BotLevelInfo {

struct Info {
    int Level = 0;
    int WalkSpeed = 0;         // units per second; 2.25 units are a metre
    float RunSpeed = 0;        // units per second
    int AttackRange = 0;       // distance at which a bot shoots, in units
    std::string ReactionRate;  // "least,most" seconds until a bot shoots at a new target
    std::string AttackSpeed;   // "least,most" seconds between two bursts
    std::string ShootCount;    // "2,5": bursts of 2 to 4 shots
    int Accuracy = 0;          // percent of the bursts whose first shot hits; the other shots miss
    int ViewAngle = 0;         // degrees to each side in which a bot notices enemies
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetInfo(int level) const { return byLevel.Find(*this, level); }

private:
    FirstRowBy<&Info::Level> byLevel;
};

}  // namespace QivData::BotLevelInfo
