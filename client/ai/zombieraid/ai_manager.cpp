#include "client/ai/zombieraid/ai_manager.h"

#include <algorithm>
#include <charconv>
#include <cmath>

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
#include "engine/core/process_state.h"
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

constexpr int kGroupKind = 3;  // a row of the zombie table

struct Shared {
    Ref<AIManager> manager;
    int round = 0;
    std::map<int, std::vector<Ref<ABRSupply>>> supplies;  // by the wave that brings them
    static Shared& Now() { return ProcessState::Of<Shared>(); }
};

double Now() { return World::current->clock.realTime; }

const QivData::ZombieInfoTable::Info* RowOf(int kind) {
    const auto* const rows = GameData::getZombieInfoTable();
    return rows ? rows->GetItem(kind) : nullptr;
}

std::vector<const QivData::ZombieRoundInfoTable::Info*> RoundsHere() {
    const auto* const rows = GameData::getZombieRoundInfoTable();
    const auto& room = GameRoom::currentRoomInfo();
    if (!rows) return {};
    return rows->GetAllItemSameID(room.MI, room.RO.D);
}

template <class T>
const T& OneOf(const std::vector<T>& list) {
    return list[static_cast<std::size_t>(Random::Instance().NextInt(0, static_cast<int>(list.size())))];
}

}  // namespace

AIManager::AIManager() = default;
AIManager::~AIManager() = default;

Ref<AIManager> AIManager::Instance() { return Shared::Now().manager; }
int& AIManager::CurrentRound() { return Shared::Now().round; }
void AIManager::OnCreated() { Shared::Now().manager = this; }

// ---- into the world and out ----

void AIManager::Init() {
    remainEnemy = 0;
    Paths = PathRoot ? PathRoot->FindAllInDescendants<StrategicPoint>() : std::vector<Ref<StrategicPoint>>();
    Spawns.clear();
    for (std::size_t i = 0; i < _SpawnList.size(); ++i) Spawns[static_cast<int>(i)] = _SpawnList[i];
    ZacoIDX = -1;
    const auto rounds = RoundsHere();
    if (rounds.empty()) return;
    const auto& round = *OneOf(rounds);
    MultiZombieAttack = round.Multi_ATT;
    MultiZombieHP = round.Multi_HP;
    if (!round.BGM.empty() && round.BGM != "NONE") Define::SoundMgr().PlayBgm(round.BGM);
}

void AIManager::OnExitWorld() {
    for (const auto& [uid, zombie] : std::map(EnemyList))
        if (zombie) zombie->StopUpdate();
    RemoveAllZombie();
    StopCoroutines();
    CurrentRound() = remainEnemy = 0;
    ZacoIDX = -1;
    Shared::Now().supplies.clear();
}

// ---- waves ----

Coroutine AIManager::DoOneRound(std::vector<Monster_Info> MobList) {
    remainEnemy += static_cast<int>(MobList.size());
    const auto rounds = RoundsHere();
    if (rounds.empty()) co_return;
    const float ForceTime = rounds.front()->Force_Start_RoundTime;
    const int round = CurrentRound();
    for (const Monster_Info& monster : MobList) {
        auto& wave = RoundInfomation[round][monster.WC];
        if (std::ranges::count(wave, monster.UID, &Monster_Info::UID) > 0) {
            QivLog::LogError(Format("monster {0} comes twice", monster.UID));
            co_return;
        }
        wave.push_back(monster);
    }
    co_await Seconds(2);
    auto& waves = RoundInfomation[round];
    for (auto wave = waves.begin(); wave != waves.end(); ++wave) {
        ShowSupplies(wave->first + 1);
        for (const Monster_Info& monster : std::vector(wave->second))
            SpawnAI(monster.UID, monster.ID, monster.RP, monster.CI);
        co_await WaitForEnd(ForceTime);
    }
}

// Until all have fallen, or for so many seconds; 0: however long it takes.
Coroutine AIManager::WaitForEnd(float ForceTime) {
    for (const double start = Now(); !EnemyList.empty() && (ForceTime == 0 || Now() - start <= ForceTime);)
        co_await Seconds(1);
}

void AIManager::ShowSupplies(int wave) {
    for (const auto& [number, supplies] : std::map(Shared::Now().supplies)) {
        if (number == wave) MatchEvents::Instance().promptShown("Special Weapon Dropped", 3);
        for (const auto& supply : supplies)
            if (supply) supply->Active(number == wave);
    }
}

Coroutine AIManager::Round(int waveIndex, float ForceTime, bool isLastWave) {
    constexpr int kLastRound = 5;
    if (CurrentRound() == kLastRound && isLastWave) ForceTime = 0;
    const auto* const waves = GameData::getZombieWaveInfoTable();
    const auto* const wave = waves ? waves->GetItem(waveIndex) : nullptr;
    if (!wave) QivLog::LogError("Inff is null");
    std::vector<int> places, kinds, counts;
    if (wave) {
        StringToUniqueIntList(wave->RespawnPos, places, true);
        StringToUniqueIntList(wave->MobList, kinds, false);
        StringToUniqueIntList(wave->Counts, counts, false);
    }
    if (kinds.size() != counts.size()) co_await NextFrame();
    for (std::size_t i = 0; i < kinds.size() && !places.empty(); ++i) {
        if (i >= counts.size()) co_return;
        const int kind = kinds[i];
        const auto* const row = RowOf(kind);
        for (int count = 0; count < counts[i]; ++count) {
            const int place = OneOf(places);
            for (int member = 0; member < (kind == kGroupKind ? 3 : 1); ++member)
                AnnounceAndSpawn(kind, place);
            co_await Seconds(row ? row->SpawnDelay : 0);
        }
    }
    co_await WaitForEnd(ForceTime);
    co_await NextFrame();
}

void AIManager::AnnounceAndSpawn(int kind, int place) {
    UPDATE_TEST_AI spawn;
    spawn.M = Format("AISpawn,{0},{1},{2}", udx, kind, place);
    QivSignalR::Manager::Notify(QivSignalR::eHubType::game, spawn);
    SpawnAI(udx++, kind, place);
}

// ---- one zombie ----

namespace {

using Info = AIZombieBase::ZombieInfomation;

// False if the table's row can't be understood.
bool Describe(const QivData::ZombieInfoTable::Info& row, Info& info) {
    using enum AIZombieBase::ZSoundType;
    info.MoveSpeed = static_cast<float>(row.MoveSpeed);
    info.Accelration = static_cast<float>(row.Acceleration);
    info.AttackNum = row.Attack_rate;
    info.AttackRange = static_cast<float>(row.Attack_Range);
    info.SplashRange = info.AttackRange;  // the table has no other reach
    info.SerchRange = static_cast<float>(row.Serch_Range);
    info.ReseultScore = row.GetScore;
    info.Shild = row.Shild;
    info.NameIndex = row.NameID;
    info.isBoss = row.isBoss > 0;
    info.isHaveShiled = row.IsHaveShield;
    info.ShiledTime = row.Shiled_Time;
    for (const auto& [type, names] : {std::pair(Attack, &row.AttackSound), std::pair(Die, &row.DieSound),
                                      std::pair(Hit, &row.HitSound), std::pair(Idle, &row.IdleSound),
                                      std::pair(Jump, &row.JumpSound), std::pair(Spawn, &row.SpawnSound)})
        info.SoundDict[type] = AIManager::StringToStringList(*names);
    info.DamageMult = {
        {WEAPON_CLASS_RIFLE, row.AmmoDamage_AR},          {WEAPON_CLASS_SNIPER, row.AmmoDamage_SR},
        {WEAPON_CLASS_MACHINEGUN, row.AmmoDamage_MG},     {WEAPON_CLASS_PISTOL, row.AmmoDamage_PS},
        {WEAPON_CLASS_SHOTGUN, row.AmmoDamage_SG},        {WEAPON_CLASS_STRIKE, row.AmmoDamage_ML},
        {WEAPON_CLASS_SUBMACHINEGUN, row.AmmoDamage_SMG}, {WEAPON_CLASS_THROWN, row.AmmoDamage_GN}};
    float percent = 0;
    const char* const end = row.RageDamageLimit.data() + row.RageDamageLimit.size();
    const auto read = std::from_chars(row.RageDamageLimit.data(), end, percent);
    info.RageDamageLimit = percent * static_cast<float>(row.HP) / 100;
    return read.ec == std::errc() && read.ptr == end;
}

}  // namespace

// One that is ready to begin; none if it can't be had, or lives already.
AIManager::Zombie AIManager::CreateZombie(int AIIndex, int AiType) {
    const auto* const row = EnemyList.contains(AIIndex) || Spawns.empty() ? nullptr : RowOf(AiType);
    Info info;
    if (!row || !Describe(*row, info)) return nullptr;
    info.ZombieID = AiType;
    info.Index = AIIndex;
    info.MaxHp = info.CurHp = static_cast<int>(std::ceil(MultiZombieHP * static_cast<float>(row->HP)));
    info.DamagePerAmmo = static_cast<int>(std::ceil(MultiZombieAttack * static_cast<float>(row->Damage)));

    auto& models = Define::QivGVModelFactory();
    const auto model = models.CreateAndGetZombie(row->BundleName);
    const Zombie zombie = model ? model->Get<AIZombieBase>() : nullptr;
    if (!zombie) {
        models.RemoveZombie(model, row->BundleName);
        return nullptr;
    }
    model->SetActive(false);
    zombie->ZombieType = row->ID;
    zombie->InitZombieInfo(info);
    return zombie;
}

void AIManager::StartZombie(const Zombie& zombie, int SpawnPos) {
    const auto place = Spawns.contains(SpawnPos) ? Spawns[SpawnPos] : Spawns[0];
    if (place) zombie->Owner().SetPosition(place->Pos());
    zombie->SetTarget(place);
    EnemyList[zombie->Index()] = zombie;
    zombie->Init();
}

void AIManager::SpawnAI(int AIIndex, int AiType, int SpawnPos, int TargetPlayerIDX) {
    const Zombie zombie = CreateZombie(AIIndex, AiType);
    if (!zombie) return;
    StartZombie(zombie, SpawnPos);
    zombie->TargetIdx = TargetPlayerIDX;
}

// Each leader takes the next two of its kind. When he has fallen meanwhile, the next one leads.
void AIManager::SpawnAI(int AIIndex, int AiType, int SpawnPos) {
    const Zombie zombie = CreateZombie(AIIndex, AiType);
    if (!zombie) return;
    if (auto* const grouped = dynamic_cast<ABRSamZacoZombie*>(zombie.Get())) {
        constexpr std::size_t kMembers = 2;
        const auto& groups = ABRSamZacoZombie::Groups();
        const auto open = groups.find(ZacoIDX);
        if (open != groups.end() && open->second.size() < kMembers) {
            grouped->SetLeader(ZacoIDX);
        } else {
            grouped->StartGroup();
            ZacoIDX = AIIndex;
        }
    }
    StartZombie(zombie, SpawnPos);
}

// ---- what the server tells ----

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
    zombie->SetState("Die", true);
}

void AIManager::ChangeMonsterPic(const std::vector<Monster_Pick_Info>& infs) {
    for (const Monster_Pick_Info& pick : infs) {
        for (auto& [round, waves] : RoundInfomation)
            for (auto& [wave, monsters] : waves)
                for (Monster_Info& monster : monsters)
                    if (monster.UID == pick.UID) monster.CI = pick.CI;
        const Zombie zombie = GetZombieByUID(pick.UID);
        if (!zombie) continue;
        zombie->TargetIdx = pick.CI;
        zombie->OnChangeTarget();
        zombie->SetState("Move", false);
    }
}

void AIManager::SetPos(int UID, float x, float y, float z, float /*_time*/) {
    const Zombie zombie = GameRoom::IsMaster() ? nullptr : GetZombieByUID(UID);
    if (zombie && !zombie->IsDead()) zombie->SetTarget(glm::vec3(x, y, z));
}

// ---- removal ----

void AIManager::RemoveZombie(int UID, int ZombieType) {
    const auto* const row = RowOf(ZombieType);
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

// ---- places ----

Ref<StrategicPoint> AIManager::GetMostShortPosition(const glm::vec3& pos) const {
    float best = 9999;
    Ref<StrategicPoint> nearest = Paths.empty() ? nullptr : Paths[0];
    for (const auto& point : Paths) {
        const float distance = point ? glm::distance(point->Pos(), pos) : best;
        if (distance >= best) continue;
        best = distance;
        nearest = point;
    }
    return nearest;
}

Ref<StrategicPoint> AIManager::GetRandomPos() const { return Paths.empty() ? nullptr : OneOf(Paths); }

// ---- supplies ----

void AIManager::AddRoundStartObject(int showRound, const Ref<ABRSupply>& target) {
    Shared::Now().supplies[showRound].push_back(target);
}

void AIManager::RemoveSupply(int index) {
    for (const auto& [wave, supplies] : std::map(Shared::Now().supplies))
        for (const auto& supply : supplies)
            if (supply && supply->SupplyIndex == index) return supply->OnGetEnd();
}

// ---- lists in texts ----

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
