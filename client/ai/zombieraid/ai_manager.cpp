#include "client/ai/zombieraid/ai_manager.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "client/ai/bots/strategic_point.h"
#include "client/ai/zombieraid/abr_supply.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivData::GameData;

FIELDS(AIManager, void, _SpawnList, PathRoot)
REGISTER_COMPONENT(AIManager)

namespace {

constexpr int kGroupZombieID = 3;  // the type of zombie that comes in groups: its id in the zombie table
constexpr int kFollowerCount = 2;  // in each group, besides the leader
constexpr float kNoTimeLimit = 0;

// The state of the manager's static functions.
struct SharedState {
    Ref<AIManager> manager;
    int round = 0;
    std::map<int, std::vector<Ref<ABRSupply>>> suppliesByWave;
    static SharedState& Instance() { return GlobalObjects::Get<SharedState>(); }
};

double RealTime() { return World::current->clock.realTime; }

const QivData::ZombieInfoTable::Info* FindZombieRow(int zombieTypeID) {
    const auto* const zombieTable = GameData::getZombieInfoTable();
    return zombieTable ? zombieTable->GetItem(zombieTypeID) : nullptr;
}

// Returns the variants of the room's map at the chosen difficulty. They differ in their waves, in how strong
// the zombies are, and in music.
std::vector<const QivData::ZombieRoundInfoTable::Info*> FindMapVariants() {
    const auto* const roundTable = GameData::getZombieRoundInfoTable();
    const auto& room = GameRoom::currentRoomInfo();
    if (!roundTable) return {};
    return roundTable->GetAllItemSameID(room.MapID(), room.Rules().Difficulty());
}

template <class T>
const T& RandomElement(const std::vector<T>& list) {
    const int index = Random::Instance().NextInt(0, static_cast<int>(list.size()));
    return list[static_cast<std::size_t>(index)];
}

}  // namespace

AIManager::AIManager() = default;
AIManager::~AIManager() = default;

Ref<AIManager> AIManager::Instance() { return SharedState::Instance().manager; }
int& AIManager::CurrentRound() { return SharedState::Instance().round; }
void AIManager::OnCreated() { SharedState::Instance().manager = this; }

// ---- start and end of the match ----

// Prepares the manager for a match.
void AIManager::Init() {
    ForgetZombies();
    CollectWayPointsAndSpawnPoints();
    ChooseMapVariant();
}

void AIManager::ForgetZombies() {
    constexpr int kNoLeader = -1;
    remainEnemy = 0;
    ZacoIDX = kNoLeader;
}

void AIManager::CollectWayPointsAndSpawnPoints() {
    Paths = PathRoot ? PathRoot->FindAllInDescendants<StrategicPoint>() : std::vector<Ref<StrategicPoint>>();
    Spawns.clear();
    for (std::size_t i = 0; i < _SpawnList.size(); ++i) Spawns[static_cast<int>(i)] = _SpawnList[i];
}

// Chooses by chance how strong the zombies are, and which music is played.
void AIManager::ChooseMapVariant() {
    const auto mapVariants = FindMapVariants();
    if (mapVariants.empty()) return;
    const auto& variant = *RandomElement(mapVariants);
    MultiZombieAttack = variant.Multi_ATT;
    MultiZombieHP = variant.Multi_HP;
    const bool hasMusic = !variant.BGM.empty() && variant.BGM != "NONE";
    if (hasMusic) Define::SoundMgr().PlayBgm(variant.BGM);
}

// Removes all zombies and everything else that the next match would find.
void AIManager::OnExitWorld() {
    for (const auto& [uid, zombie] : std::map(EnemyList))
        if (zombie) zombie->StopUpdate();
    RemoveAllZombie();
    StopCoroutines();
    CurrentRound() = 0;
    ForgetZombies();
    SharedState::Instance().suppliesByWave.clear();
}

// ---- waves ----

namespace {

// Returns after how many seconds the next wave begins at the latest, or nothing if the map has no waves. All
// variants of the map use the time limit of the first one.
std::optional<float> FindWaveTimeLimit() {
    const auto mapVariants = FindMapVariants();
    if (mapVariants.empty()) return std::nullopt;
    return mapVariants.front()->Force_Start_RoundTime;
}

}  // namespace

// Spawns the zombies that the server has announced for the current round, wave by wave. A wave begins when
// all zombies of the last one are dead, or after a time limit.
Coroutine AIManager::DoOneRound(std::vector<Monster_Info> announcedZombies) {
    constexpr double kSecondsUntilFirstWave = 2;
    remainEnemy += static_cast<int>(announcedZombies.size());
    const std::optional<float> timeLimit = FindWaveTimeLimit();
    if (!timeLimit) co_return;
    const int round = CurrentRound();
    const bool isRepeatedAnnouncement = !AddToWaves(round, announcedZombies);
    if (isRepeatedAnnouncement) co_return;

    co_await Seconds(kSecondsUntilFirstWave);
    for (const auto& [waveIndex, zombies] : RoundInfomation[round]) {
        const int waveNumber = waveIndex + 1;
        ShowSupplies(waveNumber);
        SpawnWave(zombies);
        co_await WaitForEndOfWave(*timeLimit);
    }
}

void AIManager::SpawnWave(std::vector<Monster_Info> zombies) {
    for (const Monster_Info& zombie : zombies) {
        const int zombieTypeID = zombie.TypeId(), spawnPoint = zombie.SpawnPoint();
        SpawnAI(zombie.Uid(), zombieTypeID, spawnPoint, zombie.TargetIndex());
    }
}

// Adds each monster to its wave. Stops and returns false at a monster that has been announced before.
bool AIManager::AddToWaves(int round, const std::vector<Monster_Info>& monsters) {
    for (const Monster_Info& monster : monsters) {
        std::vector<Monster_Info>& wave = RoundInfomation[round][monster.Wave()];
        if (std::ranges::count(wave, monster.Uid(), &Monster_Info::Uid) > 0) {
            QivLog::LogError(Format("monster {0} has been announced twice", monster.Uid()));
            return false;
        }
        wave.push_back(monster);
    }
    return true;
}

// Waits until all zombies are dead, but no longer than `timeLimit` seconds, unless that is kNoTimeLimit.
Coroutine AIManager::WaitForEndOfWave(float timeLimit) {
    constexpr double kInterval = 1;  // seconds
    const double start = RealTime();
    const auto isTimeOver = [=] { return timeLimit != kNoTimeLimit && RealTime() - start > timeLimit; };
    while (!EnemyList.empty() && !isTimeOver()) co_await Seconds(kInterval);
}

// Shows the supplies of a wave and hides those of all others. The first wave has the number 1.
void AIManager::ShowSupplies(int waveNumber) {
    for (const auto& [number, supplies] : std::map(SharedState::Instance().suppliesByWave)) {
        const bool isCurrentWave = number == waveNumber;
        if (isCurrentWave) MatchEvents::Instance().promptShown("Special Weapon Dropped", 3);
        for (const auto& supply : supplies)
            if (supply) supply->Active(isCurrentWave);
    }
}

namespace {

struct ZombieCount {
    int zombieTypeID = 0;
    int count = 0;
};

// A wave as the table describes it.
struct WaveInfo {
    std::vector<int> spawnPoints;
    std::vector<ZombieCount> zombies;     // empty if there are no spawn points
    bool hasWrongNumberOfCounts = false;  // The table doesn't have one count for each type of zombie.
    bool isIncomplete = false;            // Some types are left out, because the table lacks their counts.
};

std::vector<int> SplitUniqueInts(const std::string& list) {
    std::vector<int> values;
    AIManager::StringToUniqueIntList(list, values, /*isUnique=*/true);
    return values;
}

// Reads a row of the wave table. The result is empty if there is no such row.
WaveInfo ReadWave(int waveID) {
    const auto* const waveTable = GameData::getZombieWaveInfoTable();
    const auto* const row = waveTable ? waveTable->GetItem(waveID) : nullptr;
    if (!row) {
        QivLog::LogError("Inff is null");  // The table has no such wave.
        return {};
    }
    const std::vector<int> zombieTypeIDs = DataUtil::SplitValueBy(row->MobList);
    const std::vector<int> counts = DataUtil::SplitValueBy(row->Counts);
    WaveInfo wave;
    wave.hasWrongNumberOfCounts = counts.size() != zombieTypeIDs.size();
    wave.spawnPoints = SplitUniqueInts(row->RespawnPos);
    if (wave.spawnPoints.empty()) return wave;  // No zombies can appear.
    wave.isIncomplete = counts.size() < zombieTypeIDs.size();
    for (std::size_t i = 0; i < std::min(zombieTypeIDs.size(), counts.size()); ++i)
        wave.zombies.push_back({zombieTypeIDs[i], counts[i]});
    return wave;
}

// Returns the seconds between a zombie of this type and the next one.
double SpawnDelay(int zombieTypeID) {
    const auto* const row = FindZombieRow(zombieTypeID);
    return row ? row->SpawnDelay : 0;
}

}  // namespace

// Spawns a wave of the wave table, and waits until its zombies are dead or the time is over. In the last wave
// of the match, the players have to kill all zombies.
Coroutine AIManager::RunWave(int waveID, float timeLimit, bool isLastWaveOfRound) {
    constexpr int kLastRound = 5;
    const bool isLastWaveOfMatch = CurrentRound() == kLastRound && isLastWaveOfRound;
    const WaveInfo wave = ReadWave(waveID);
    if (wave.hasWrongNumberOfCounts) co_await NextFrame();  // The wave mustn't end in its first frame.
    for (const auto& [zombieTypeID, count] : wave.zombies)
        co_await SpawnZombies(zombieTypeID, count, wave.spawnPoints);
    if (wave.isIncomplete) co_return;  // without waiting for the death of the others
    co_await WaitForEndOfWave(isLastWaveOfMatch ? kNoTimeLimit : timeLimit);
    co_await NextFrame();  // The next wave begins a frame later.
}

// Spawns zombies of one type at random spawn points, with a pause after each of them.
Coroutine AIManager::SpawnZombies(int zombieTypeID, int count, std::vector<int> spawnPoints) {
    for (int spawned = 0; spawned < count; ++spawned) {
        SpawnZombieOrGroup(zombieTypeID, RandomElement(spawnPoints));
        co_await Seconds(SpawnDelay(zombieTypeID));
    }
}

// Spawns a zombie, or a leader with its followers if this type of zombie comes in groups.
void AIManager::SpawnZombieOrGroup(int zombieTypeID, int spawnPoint) {
    const int zombieCount = zombieTypeID == kGroupZombieID ? 1 + kFollowerCount : 1;
    for (int i = 0; i < zombieCount; ++i) AnnounceAndSpawn(zombieTypeID, spawnPoint);
}

// Spawns a zombie, and tells the server so that the other clients spawn it, too.
void AIManager::AnnounceAndSpawn(int zombieTypeID, int spawnPoint) {
    const int uid = udx++;  // uid of the next zombie
    UPDATE_TEST_AI announcement;
    announcement.SetCommand(Format("AISpawn,{0},{1},{2}", uid, zombieTypeID, spawnPoint));
    QivSignalR::Manager::Notify(QivSignalR::eHubType::game, announcement);
    SpawnAI(uid, zombieTypeID, spawnPoint);
}

// ---- creating zombies ----

namespace {

using Info = AIZombieBase::ZombieInfomation;

// Returns how much damage a player has to do before the zombie forgets who has hurt it. The zombie table
// contains a percentage of the zombie's health, as text. Returns nothing if that isn't a number.
std::optional<float> ReadRageDamageLimit(const QivData::ZombieInfoTable::Info& row) {
    float percent = 0;
    const char* const begin = row.RageDamageLimit.data();
    const char* const end = begin + row.RageDamageLimit.size();
    const auto result = std::from_chars(begin, end, percent);
    const bool isNumber = result.ec == std::errc() && result.ptr == end;
    if (!isNumber) return std::nullopt;
    return percent * static_cast<float>(row.HP) / 100;
}

std::map<AIZombieBase::ZSoundType, std::vector<std::string>> ReadSounds(
    const QivData::ZombieInfoTable::Info& row) {
    using enum AIZombieBase::ZSoundType;
    const auto split = &AIManager::StringToStringList;
    return {{Attack, split(row.AttackSound)}, {Die, split(row.DieSound)},   {Hit, split(row.HitSound)},
            {Idle, split(row.IdleSound)},     {Jump, split(row.JumpSound)}, {Spawn, split(row.SpawnSound)}};
}

// Reads how strongly each class of weapons hurts a type of zombie.
std::map<eWeaponClass, float> ReadDamageFactors(const QivData::ZombieInfoTable::Info& row) {
    return {{WEAPON_CLASS_RIFLE, row.AmmoDamage_AR},          {WEAPON_CLASS_SNIPER, row.AmmoDamage_SR},
            {WEAPON_CLASS_MACHINEGUN, row.AmmoDamage_MG},     {WEAPON_CLASS_PISTOL, row.AmmoDamage_PS},
            {WEAPON_CLASS_SHOTGUN, row.AmmoDamage_SG},        {WEAPON_CLASS_STRIKE, row.AmmoDamage_ML},
            {WEAPON_CLASS_SUBMACHINEGUN, row.AmmoDamage_SMG}, {WEAPON_CLASS_THROWN, row.AmmoDamage_GN}};
}

// Copies the values of a type of zombie from its row in the zombie table.
Info ReadZombieInfo(const QivData::ZombieInfoTable::Info& row, float rageDamageLimit) {
    Info info;
    info.RageDamageLimit = rageDamageLimit;
    info.NameIndex = row.NameID;
    info.ReseultScore = row.GetScore;
    info.isBoss = row.isBoss > 0;
    info.MoveSpeed = static_cast<float>(row.MoveSpeed);
    info.Accelration = static_cast<float>(row.Acceleration);
    info.SerchRange = static_cast<float>(row.Serch_Range);
    info.AttackNum = row.Attack_rate;
    info.AttackRange = static_cast<float>(row.Attack_Range);
    info.SplashRange = info.AttackRange;  // The table has no splash range.
    info.isHaveShiled = row.IsHaveShield;
    info.Shild = row.Shild;
    info.ShiledTime = row.Shiled_Time;
    info.SoundDict = ReadSounds(row);
    info.DamageMult = ReadDamageFactors(row);
    return info;
}

int MultiplyAndRoundUp(int value, float factor) {
    return static_cast<int>(std::ceil(factor * static_cast<float>(value)));
}

// Sets a zombie's health, and the damage of each of its hits. The factors depend on the difficulty.
void SetStrength(Info& info, const QivData::ZombieInfoTable::Info& row, float healthFactor,
                 float damageFactor) {
    const int health = MultiplyAndRoundUp(row.HP, healthFactor);
    const int damage = MultiplyAndRoundUp(row.Damage, damageFactor);
    info.MaxHp = info.CurHp = health;
    info.DamagePerAmmo = damage;
}

// Takes an unused zombie from the model factory. Returns null if there is no such model, or if it lacks the
// component that controls the zombie.
Ref<AIZombieBase> TakeZombieFromPool(const std::string& modelName) {
    auto& models = Define::QivGVModelFactory();
    const auto model = models.CreateAndGetZombie(modelName);
    if (!model) return nullptr;
    const auto zombie = model->Get<AIZombieBase>();
    if (zombie)
        model->SetActive(false);
    else
        models.RemoveZombie(model, modelName);  // gives it back
    return zombie;
}

}  // namespace

// Prepares an inactive zombie, which StartZombie() then adds to the match. Returns null if its uid is already
// in use, if its type or its model is missing or faulty, or if the map has no spawn points.
AIManager::Zombie AIManager::PrepareZombie(int uid, int zombieTypeID) {
    const bool isUidInUse = EnemyList.contains(uid);
    if (isUidInUse || Spawns.empty()) return nullptr;
    const auto* const row = FindZombieRow(zombieTypeID);
    if (!row) return nullptr;
    const std::optional<float> rageDamageLimit = ReadRageDamageLimit(*row);
    if (!rageDamageLimit) return nullptr;
    const Zombie zombie = TakeZombieFromPool(row->BundleName);
    if (!zombie) return nullptr;

    Info info = ReadZombieInfo(*row, *rageDamageLimit);
    info.Index = uid;
    info.ZombieID = zombieTypeID;
    SetStrength(info, *row, MultiZombieHP, MultiZombieAttack);
    zombie->ZombieType = zombieTypeID;
    zombie->InitZombieInfo(info);
    return zombie;
}

// Places a zombie at a spawn point, or at the first one if there is no such point, and lets it move.
void AIManager::StartZombie(const Zombie& zombie, int spawnIndex) {
    const auto spawnPoint = Spawns.contains(spawnIndex) ? Spawns[spawnIndex] : Spawns[0];
    if (spawnPoint) zombie->Owner().SetPosition(spawnPoint->Pos());
    zombie->SetTarget(spawnPoint);
    EnemyList[zombie->Index()] = zombie;
    zombie->Init();
}

// Spawns a zombie that attacks the player whom the server has chosen.
void AIManager::SpawnAI(int uid, int zombieTypeID, int spawnIndex, int targetPlayer) {
    const Zombie zombie = PrepareZombie(uid, zombieTypeID);
    if (!zombie) return;
    StartZombie(zombie, spawnIndex);
    zombie->TargetIdx = targetPlayer;
}

// Spawns a zombie without a target.
void AIManager::SpawnAI(int uid, int zombieTypeID, int spawnIndex) {
    const Zombie zombie = PrepareZombie(uid, zombieTypeID);
    if (!zombie) return;
    if (auto* const groupZombie = dynamic_cast<ABRSamZacoZombie*>(zombie.Get()))
        JoinOrStartGroup(*groupZombie);
    StartZombie(zombie, spawnIndex);
}

// Lets a zombie join the newest group. If that group is complete or its leader is dead, the zombie becomes
// the leader of a new group.
void AIManager::JoinOrStartGroup(ABRSamZacoZombie& zombie) {
    const int lastLeaderUid = ZacoIDX;
    const auto& groups = ABRSamZacoZombie::Groups();
    const auto lastGroup = groups.find(lastLeaderUid);
    const bool hasRoom = lastGroup != groups.end() && lastGroup->second.size() < kFollowerCount;
    if (hasRoom) return zombie.SetLeader(lastLeaderUid);
    zombie.StartGroup();
    ZacoIDX = zombie.Index();  // uid of the last leader
}

// ---- decisions of the server ----

AIManager::Zombie AIManager::GetZombieByUID(int UID) const {
    const auto found = EnemyList.find(UID);
    return found == EnemyList.end() ? nullptr : found->second;
}

void AIManager::OnZombieGotDamage(int ZombieUID, int Attacker, int Damage, int RemainHP, int WeaponIndex) {
    if (const Zombie zombie = GetZombieByUID(ZombieUID))
        zombie->OnHit(WeaponIndex, Attacker, eHitBoxType::Body, Damage, RemainHP);
}

void AIManager::OnDieZombie(int ZombieUID) {
    const Zombie zombie = GetZombieByUID(ZombieUID);
    if (!zombie || zombie->IsDead()) return;
    zombie->StopUpdate();
    zombie->SwitchTo("Die");
}

namespace {

// Changes the target of a zombie in the list of all announced zombies, which are sorted by round and wave.
void ChangeAnnouncedTarget(std::map<int, std::map<int, std::vector<Monster_Info>>>& rounds, int zombieUid,
                           int newTarget) {
    for (auto& [round, waves] : rounds)
        for (auto& [wave, monsters] : waves)
            for (Monster_Info& monster : monsters)
                if (monster.Uid() == zombieUid) monster.SetTargetIndex(newTarget);
}

}  // namespace

// Gives zombies new targets: the server has picked other players. Zombies of later waves get theirs when
// they spawn.
void AIManager::ChangeTargets(const std::vector<Monster_Pick_Info>& newTargets) {
    for (const Monster_Pick_Info& pick : newTargets) {
        const int zombieUid = pick.Uid(), playerIndex = pick.TargetIndex();
        ChangeAnnouncedTarget(RoundInfomation, zombieUid, playerIndex);
        const Zombie zombie = GetZombieByUID(zombieUid);
        if (!zombie) continue;
        zombie->TargetIdx = playerIndex;
        zombie->OnChangeTarget();
        zombie->QueueState("Move");
    }
}

// Sends a zombie to a position that the room master's client has chosen.
void AIManager::SetPos(int UID, float x, float y, float z, float /*_time*/) {
    if (GameRoom::IsMaster()) return;
    const Zombie zombie = GetZombieByUID(UID);
    if (zombie && !zombie->IsDead()) zombie->SetTarget(glm::vec3(x, y, z));
}

// ---- removing zombies ----

// Returns a zombie's model to the factory, which uses it again for later zombies.
void AIManager::RemoveZombie(int UID, int ZombieType) {
    const auto* const row = FindZombieRow(ZombieType);
    const auto found = EnemyList.find(UID);
    if (!row || found == EnemyList.end()) return;
    const Zombie zombie = found->second;
    EnemyList.erase(found);
    if (zombie) Define::QivGVModelFactory().RemoveZombie(&zombie->Owner(), row->BundleName);
}

void AIManager::RemoveAllZombie() {
    for (const auto& [uid, zombie] : std::map(EnemyList)) {
        if (!zombie) continue;
        zombie->StopCoroutines();
        zombie->OnDie();
    }
}

// ---- way points ----

Ref<StrategicPoint> AIManager::GetMostShortPosition(const glm::vec3& pos) const {
    return FindNearestWayPoint(pos);
}

// Returns the way point nearest to a position, or null if the map has none.
Ref<StrategicPoint> AIManager::FindNearestWayPoint(const glm::vec3& position) const {
    constexpr float kLongerThanAnyMap = 9999;  // metres
    float shortestDistance = kLongerThanAnyMap;
    Ref<StrategicPoint> nearest = Paths.empty() ? nullptr : Paths[0];
    for (const auto& point : Paths) {
        if (!point) continue;
        const float distance = glm::distance(point->Pos(), position);
        if (distance >= shortestDistance) continue;
        shortestDistance = distance;
        nearest = point;
    }
    return nearest;
}

Ref<StrategicPoint> AIManager::GetRandomPos() const { return Paths.empty() ? nullptr : RandomElement(Paths); }

// ---- supplies ----

void AIManager::AddRoundStartObject(int showRound, const Ref<ABRSupply>& target) {
    SharedState::Instance().suppliesByWave[showRound].push_back(target);
}

// Removes a supply whose content a player has taken.
void AIManager::RemoveSupply(int index) {
    for (const auto& [wave, supplies] : std::map(SharedState::Instance().suppliesByWave))
        for (const auto& supply : supplies)
            if (supply && supply->SupplyIndex == index) return supply->OnGetEnd();
}

// ---- comma-separated lists ----

// Appends the numbers in the text `st` to `res`. If `isUnique` is true, numbers that `res` already contains
// are skipped.
void AIManager::StringToUniqueIntList(const std::string& st, std::vector<int>& res, bool isUnique) {
    for (const int value : DataUtil::SplitValueBy(st))
        if (!isUnique || std::ranges::count(res, value) == 0) res.push_back(value);
}

std::vector<std::string> AIManager::StringToStringList(const std::string& st) {
    return DataUtil::StringToList(st);
}

void AIManager::IntListToString(const std::vector<int>& Lis, std::string& res) {
    res.clear();
    for (const int value : Lis) res += std::to_string(value) + ",";
}
