#include "client/data/tables/raid_tables.h"

#include "client/data/tables/data_util.h"

namespace QivData::ZombieInfoTable {
FIELDS(Info, void, ID, BundleName, ThumbnailBundleName, ThumbNail, ScriptName, Sounds, PartialEffe, NameID,
       HP, MoveSpeed, WalkAni, Acceleration, Attack_Range, Serch_Range, Damage, Shild, Attack_rate, GetScore,
       RageDamageLimit, isBoss, SpawnDelay, AttackSound, DieSound, HitSound, JumpSound, SpawnSound, IdleSound,
       AmmoDamage_AR, AmmoDamage_SR, AmmoDamage_MG, AmmoDamage_SMG, AmmoDamage_PS, AmmoDamage_SG,
       AmmoDamage_ML, AmmoDamage_GN, IsHaveShield, Shiled_Time)
}

namespace QivData::ZombieRoundInfoTable {

FIELDS(Info, void, UseMap, Difficult, Round1, Round2, Round3, Round4, Round5, HiddenRound, Multi_HP,
       Multi_ATT, Force_Start_RoundTime, BGM)

const Info* RootObject::GetItem(int mapID, int difficulty) const {
    return FindFirst([&](const Info& row) { return row.UseMap == mapID && row.Difficult == difficulty; });
}

std::vector<const Info*> RootObject::GetAllItemSameID(int mapID, int difficulty) const {
    return FindAll([&](const Info& row) { return row.UseMap == mapID && row.Difficult == difficulty; });
}

}  // namespace QivData::ZombieRoundInfoTable

namespace QivData::ZombieWaveInfoTable {

FIELDS(Info, void, Index, RespawnPos, MobList, Counts)

namespace {

// Adds the monsters of one row, which lists their ids and, in the same order, how many of each there are.
// Entries that aren't whole numbers, or have no count, are left out.
void AddMobs(const Info& row, std::vector<MobSpawnInfo>& mobs) {
    const auto ids = DataUtil::StringToList(row.MobList), counts = DataUtil::StringToList(row.Counts);
    for (std::size_t i = 0; i < std::min(ids.size(), counts.size()); ++i) {
        const auto id = DataUtil::SplitValueBy(ids[i]), count = DataUtil::SplitValueBy(counts[i]);
        if (!id.empty() && !count.empty()) mobs.push_back({id[0], count[0]});
    }
}

}  // namespace

// Lists the monsters of a wave, which can have several rows.
std::vector<MobSpawnInfo> RootObject::GetSpawnList(int waveIndex) const {
    std::vector<MobSpawnInfo> mobs;
    for (const Info* row : FindAll([&](const Info& row) { return row.Index == waveIndex; }))
        AddMobs(*row, mobs);
    return mobs;
}

}  // namespace QivData::ZombieWaveInfoTable

namespace QivData::AiZombieRewordInfoTable {

FIELDS(Info, void, Index, MapID, Mode_Level, Mode_Rank, RewardID)

std::vector<const Info*> RootObject::GetItem(int mapID) const {
    return FindAll([&](const Info& row) { return row.MapID == mapID; });
}

}  // namespace QivData::AiZombieRewordInfoTable

namespace QivData::BotLevelInfo {
FIELDS(Info, void, Level, WalkSpeed, RunSpeed, AttackRange, ReactionRate, AttackSpeed, ShootCount, Accuracy,
       ViewAngle)
}
