#include "host/match/raid_match.h"

#include <glm/geometric.hpp>
#include <limits>
#include <set>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/round_protocol.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using MapTool::eSpawnType;
using MapTool::eStageClearCondition;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr int kFirstId = 1000;  // first id of monsters and boxes; the indices of players are smaller
constexpr int kPlayersWin = 0, kMonstersWin = 1;

// Durations in seconds.
constexpr double kPreparationTime = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr int kRevivalDecisionTime = 60;       // a dead player's time to pay for his revival
constexpr double kMaxRevivalDelay = 15;        // how late his client can get the offer to pay
constexpr double kProtectionAfterRevival = 8;  // enough to get away from monsters

struct Difficulty {
    double monsterHealth, monsterDamage;  // factors
};
constexpr Difficulty kDifficulties[] = {{1, 1}, {1.5, 2}, {2.2, 3}};

enum RevivalDecision : int { kDeclines = 0, kPaysCoin = 1 };
constexpr int kRevived = 1;  // the decision in SYNC_PLAYER_REVIVAL; clients ignore all other values

// Returns how many of the map's monsters appear, so that each difficulty can be won by any number of players.
// The table has a percentage for each number of players. app/raid_matches.cpp simulates raids to check it.
double MonsterFraction(const std::vector<int>& percentages, std::size_t players) {
    if (percentages.empty()) return 1;
    const std::size_t index = std::min(players, percentages.size()) - 1;
    return std::clamp(percentages[index], 1, 100) / 100.0;
}

// Selects a fraction of the elements of a list, spread evenly over it. With the fraction 0.5, it is every
// second element, beginning with the first one.
class FractionSelector {
public:
    explicit FractionSelector(double fraction) : fraction_(fraction) {}
    // Called once for each element: returns whether it is selected.
    bool SelectNext() {
        const bool isSelected = due_ >= 1;
        due_ += isSelected ? fraction_ - 1 : fraction_;
        return isSelected;
    }

private:
    double fraction_;
    double due_ = 1;  // how many elements are due to be selected; each element adds the fraction
};

// Describes a monster for clients.
MonsterInfo MonsterDescription(int monsterId, int kind, int spawnPoint, int health) {
    MonsterInfo monster;
    monster.SetUid(monsterId);
    monster.SetType(kind);
    monster.SetSpawnPoint(spawnPoint);
    monster.SetHealth(health);
    return monster;
}

// Describes a box for clients. `spawnPoint` is -1 for a box that a killed monster leaves behind.
BoxInfo BoxDescription(int boxId, int item, int spawnPoint) {
    BoxInfo box;
    box.SetUid(boxId);
    box.SetItem(item);
    box.SetSpawnPoint(spawnPoint);
    return box;
}

glm::vec3 SpawnPosition(const MapTool::SpawnPointData& point) {
    return {point._pos.x, point._pos.y, point._pos.z};
}

}  // namespace

// ---- creating the stages ----

// In a raid, the players fight together against monsters, one stage of the map after the other. All stages
// are created before the raid starts, because clients load them at once.
RaidMatch::RaidMatch(ServerContext& server, Room& room) : Match(server, room), nextMonsterOrBoxId_(kFirstId) {
    const auto& maps = server_.tables.raidMaps._dataList;
    const auto map = std::ranges::find(maps, MapId(), &MapTool::DataV2::MapDataElement::_mapID);
    if (map == maps.end()) return;

    const int level = std::clamp<int>(room_.info.Rules().Difficulty(), 0, std::size(kDifficulties) - 1);
    const Difficulty& difficulty = kDifficulties[level];
    StageSetup setup;
    setup.supplies = BoxSupplies();
    setup.monsterHealthFactor = difficulty.monsterHealth;
    setup.monsterDamageFactor = difficulty.monsterDamage;
    setup.monsterFraction = MonsterFraction(map->_ratio, room_.seats.size());
    for (const int item : MainWeaponsNobodyHas()) {
        const bool isLauncher = FindWeaponData(item)->Class == WEAPON_CLASS_LAUNCHER;
        (isLauncher ? setup.launchers : setup.guns).push_back(item);
    }
    for (const auto& data : map->_stageDataList) AddStage(data, setup);
}

// Returns the supplies that boxes can contain: those that heal a player or refill his ammunition.
std::vector<const RaidMatch::Supply*> RaidMatch::BoxSupplies() const {
    std::vector<const Supply*> supplies;
    for (const Supply& supply : server_.tables.consumables.Infos.Info) {
        const auto effect = ItemFuncType{supply.FuncType};
        if (effect == ItemFuncType::HealPlayer_Absolute || effect == ItemFuncType::AllAmmoRefill)
            supplies.push_back(&supply);
    }
    return supplies;
}

// Returns the weapons for the boxes of the first stage: those that none of the players has brought.
std::vector<int> RaidMatch::MainWeaponsNobodyHas() const {
    std::set<int> equippedItems;
    for (const Seat& seat : room_.seats) {
        const UserEquipData loadout = LoadoutOf(*seat.player);
        const std::vector<int>& itemsBySlot = loadout.ItemsBySlot();
        equippedItems.insert(itemsBySlot.begin(), itemsBySlot.end());
    }
    const auto& allItems = server_.tables.items.Infos.Info;
    std::vector<int> mainWeapons;
    for (const auto& row : allItems) {
        const int item = row.ID;
        const WeaponData* weapon = FindWeaponData(item);
        const bool isMainWeapon = weapon && IsMainWeaponSlot(eEquipSlot{weapon->TargetSlot});
        if (isMainWeapon && !equippedItems.contains(item)) mainWeapons.push_back(item);
    }
    return mainWeapons;
}

// Fills the stage's spawn points with boxes and monsters. If there are few players, only a part of the
// monsters appears, spread evenly over the stage.
void RaidMatch::AddStage(const MapTool::DataV2::StageData& data, const StageSetup& setup) {
    Stage& stage = stages_.emplace_back();
    stage.data = &data;
    stage.info.SetStageId(data._id);
    FractionSelector monsterSelector(setup.monsterFraction);
    for (const auto& point : data._spawnPointDataList) {
        if (point._type == eSpawnType::staticItem) AddBoxAt(point, stage, setup);
        const MonsterData* monster = MonsterAt(point);
        if (monster && monsterSelector.SelectNext()) AddMonster(*monster, point, stage, setup);
    }
}

// Returns the kind of monster that appears at the spawn point, or null if it isn't for monsters.
const RaidMatch::MonsterData* RaidMatch::MonsterAt(const MapTool::SpawnPointData& point) const {
    if (point._type != eSpawnType::staticMonster || point._monsters.empty()) return nullptr;
    return server_.tables.monsters.GetItem(point._monsters.front());
}

// Adds a box of the map to the stage. The boxes of the first stage contain guns, and cost all of a player's
// points. Later ones contain supplies.
void RaidMatch::AddBoxAt(const MapTool::SpawnPointData& point, Stage& stage, const StageSetup& setup) {
    const bool isFirstStage = stage.data->_stageNumber == 0;
    if (isFirstStage && !setup.guns.empty())
        stage.info.AddInitialBox(AddGunBox(point._index, SpawnPosition(point), stage, setup));
    else if (!setup.supplies.empty())
        stage.info.AddInitialBox(AddSupplyBox(point._index, SpawnPosition(point), stage, setup));
}

// Adds a box with supplies to the stage, and returns its id. A box that a monster leaves behind has
// kNoSpawnPoint, and appears when the monster dies.
int RaidMatch::AddSupplyBox(int spawnPoint, const glm::vec3& position, Stage& stage,
                            const StageSetup& setup) {
    constexpr int kFirstConsumableItem = 1'000'000'000;  // item id = this + the row's id
    const int boxId = nextMonsterOrBoxId_++;
    const Supply* supply = setup.supplies[boxId % setup.supplies.size()];
    const int item = kFirstConsumableItem + supply->ID;
    stage.info.AddBox(BoxDescription(boxId, item, spawnPoint));
    boxes_[boxId] = {.supply = supply, .position = position, .isFull = spawnPoint != kNoSpawnPoint};
    return boxId;
}

// Puts a random gun that none of the players has brought into a box of the first stage. Every other box
// contains a launcher. Returns the box's id.
int RaidMatch::AddGunBox(int spawnPoint, const glm::vec3& position, Stage& stage, const StageSetup& setup) {
    const int boxId = nextMonsterOrBoxId_++;
    const bool hasLauncher = boxId % 2 != 0 && !setup.launchers.empty();
    const std::vector<int>& choices = hasLauncher ? setup.launchers : setup.guns;
    const int item = choices[random_.NextInt(0, static_cast<int>(choices.size()))];
    stage.info.AddBox(BoxDescription(boxId, item, spawnPoint));
    droppedWeapons_[boxId] = DroppedWeaponWithFullAmmo(item, position);
    return boxId;
}

// Returns the health that a monster starts with in a room of this difficulty. The boss can't be left out like
// other monsters. If only a fraction of the monsters appears, the boss has only that fraction of its health.
int RaidMatch::FullHealthOf(const MonsterData& data, const StageSetup& setup) {
    const double bossFactor = data.isBoss ? setup.monsterFraction : 1;
    return static_cast<int>(data.HP * setup.monsterHealthFactor * bossFactor);
}

// Lets the monster leave a box with supplies behind if it is every third one of the stage. The box is empty
// and has no position until the monster dies: see PlaceDroppedBox().
void RaidMatch::GiveBoxIfThirdMonster(Monster& monster, Stage& stage, const StageSetup& setup) {
    constexpr std::size_t kMonstersPerBox = 3;
    constexpr glm::vec3 kUnknownPosition{};
    const bool leavesBox = stage.monsters.size() % kMonstersPerBox == 0 && !setup.supplies.empty();
    if (leavesBox) monster.droppedBoxId = AddSupplyBox(kNoSpawnPoint, kUnknownPosition, stage, setup);
}

// Adds a monster to the stage, with the health and damage for the room's difficulty.
void RaidMatch::AddMonster(const MonsterData& data, const MapTool::SpawnPointData& point, Stage& stage,
                           const StageSetup& setup) {
    const int monsterId = nextMonsterOrBoxId_++;
    const int health = FullHealthOf(data, setup);
    const int damage = static_cast<int>(data.Damage * setup.monsterDamageFactor);
    Monster& monster = stage.monsters[monsterId];
    monster = {.data = &data,
               .health = health,
               .damage = damage,
               .walkStart = SpawnPosition(point),  // the monster stands still at first
               .walkEnd = SpawnPosition(point)};
    stage.info.AddMonster(MonsterDescription(monsterId, data.ID, point._index, health));
    stage.info.AddInitialMonster(monsterId);  // all monsters are there when the stage begins
    GiveBoxIfThirdMonster(monster, stage, setup);
    ShowHealthBarIfObjective(monsterId, data, health, stage);
}

// Some stages end when a certain kind of monster is killed. If this monster is of that kind, lets clients
// show its health bar.
void RaidMatch::ShowHealthBarIfObjective(int monsterId, const MonsterData& data, int health, Stage& stage) {
    for (const auto& condition : stage.data->_stageClearCondList) {
        const eStageClearCondition kind = condition._scc;
        const int targetKind = condition._vbscc, monsterKind = data.ID;
        if (kind != eStageClearCondition::tagetMonsterKill || targetKind != monsterKind) continue;
        stage.info.SetTargetMonster(monsterId, health);
    }
}

// ---- start and end of the raid ----

void RaidMatch::SendPreloadInfo() {
    monsterControllerIndex_ = fighters_.front()->index;
    for (const auto& fighter : fighters_)
        fighter->player->Send(Hub::Game, StagesAndPlayersFor(*fighter->player));
}

// Lists all stages, with their monsters and boxes, and all players. Clients load all of that before the raid
// starts.
SYNC_STAGE_LIST_INFO RaidMatch::StagesAndPlayersFor(const Player& viewer) {
    SYNC_STAGE_LIST_INFO list;
    for (const Stage& stage : stages_) list.AddStage(stage.info);
    list.hostIndex = monsterControllerIndex_;  // the player whose client moves the monsters
    for (const auto& [accountId, fighter] : AllFighters()) {
        // The name comes from the database, because a disconnected fighter has no Player.
        const auto account = server_.accounts.FindById(accountId);
        const std::string name = account ? account->name : "";
        // Only the player himself gets his secret key; the others get a public one.
        AIGameUserData& player = list.Players().emplace_back();
        player.UKey = Player::KeyShownTo(viewer, accountId);
        player.SetPlayerIndex(fighter->index);
        player.equipWeaponInfos = StartingWeapons(*fighter);
        player.SetNickname(name);
    }
    return list;
}

// Places the players in the first stage, which starts after a short preparation time.
void RaidMatch::StartMatch() {
    if (stages_.empty()) return EndMatch(kMonstersWin);  // the map isn't made for raids
    phase_ = Phase::Ready;
    round_ = 1;
    matchStartedAt_ = Now();
    for (const auto& fighter : fighters_) SpawnAtStageStart(*fighter);
    SYNC_STAGE_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kPreparationTime);
    ready.StartStageID = stages_[0].info.StageId();
    Broadcast(ready);
    // Players who have lost their connection while loading are shown as dead.
    for (const auto& [account, fighter] : disconnectedFighters_) Broadcast(DeathMessage(*fighter));
    Schedule(kPreparationTime, [this] {
        if (phase_ != Phase::Ready) return;  // the raid is over, because all players have left
        phase_ = Phase::Playing;
        Broadcast(SYNC_STAGE_START());
        StartStage();
    });
}

int RaidMatch::Progress() const {
    return phase_ == Phase::Playing ? static_cast<int>(Now() - matchStartedAt_) : 0;
}

// The raid goes on as long as a player is alive, can still pay for his revival, or is disconnected and may
// return to play on. Otherwise the monsters win.
std::optional<Match::Winner> RaidMatch::WinnerWithoutOpponents() const {
    for (const auto& fighter : fighters_)
        if (fighter->isAlive || fighter->revivalDeadline > Now()) return std::nullopt;
    for (const auto& [account, fighter] : disconnectedFighters_) {
        const bool couldBeRevived = fighter->revivalDeadline > fighter->disconnectedAt;
        const bool canPlayOn = fighters_.empty() || fighter->health > 0 || couldBeRevived;
        if (IsRejoinExpected(*fighter) && canPlayOn) return std::nullopt;
    }
    return kMonstersWin;
}

// Ends the raid if nobody can go on. Called when a player dies, gives up or leaves, and when the time to
// decide about a revival is over.
void RaidMatch::CheckForWinner() {
    if (phase_ != Phase::Playing) return;
    if (const auto winner = WinnerWithoutOpponents()) return EndMatch(*winner);
    if (IsAnybodyAlive()) return;
    // When everybody is dead in a survival stage, a revival is possible only until the stage ends. So the
    // players are told the new deadline.
    for (const auto& fighter : fighters_)
        if (fighter->revivalDeadline > Now()) SendRevivalTime(*fighter);
}

// The farther the players have got, the more they are rewarded.
double RaidMatch::LoserRewardFraction() const {
    if (stages_.empty()) return 0;
    return static_cast<double>(stageIndex_) / static_cast<double>(stages_.size());
}

// Returns the players among whom the fighter is ranked. For a connected player, these are all connected ones.
// A disconnected player is ranked among all players, so that players who close their games can't all be the
// first.
std::vector<const Fighter*> RaidMatch::PlayersToRankAmong(const Fighter& fighter) const {
    std::vector<const Fighter*> players;
    for (const auto& other : fighters_) players.push_back(other.get());
    const bool isDisconnected = std::ranges::count(players, &fighter) == 0;
    if (isDisconnected)
        for (const auto& [account, other] : disconnectedFighters_) players.push_back(other.get());
    return players;
}

// Returns the fighter's rank in the list of results, from 1.
int RaidMatch::RankOf(const Fighter& fighter) const {
    const auto isRankedBefore = [](const Fighter* a, const Fighter* b) { return a->IsRankedBefore(*b); };
    std::vector<const Fighter*> ranking;
    for (const Fighter* player : PlayersToRankAmong(fighter))  // players with equal results keep their order
        ranking.insert(std::ranges::upper_bound(ranking, player, isRankedBefore), player);
    const auto position = std::ranges::find(ranking, &fighter) - ranking.begin();
    return static_cast<int>(position) + 1;
}

// Whether the raid was shorter than is possible without cheating: four stages take 64 seconds even if every
// shot hits.
bool RaidMatch::WasImpossiblyFast() const {
    constexpr double kMinStageTime = 15;  // seconds
    return Duration() < kMinStageTime * static_cast<double>(stages_.size());
}

// Returns the prizes for the fighter's rank in a raid that the players have won.
std::vector<Gift> RaidMatch::PrizesFor(const Fighter& fighter, bool hasWon) const {
    if (!hasWon || WasImpossiblyFast()) return {};
    const int rank = RankOf(fighter), difficulty = room_.info.Rules().Difficulty();
    std::vector<Gift> prizes;
    for (const auto* row : server_.tables.raidRewards.GetItem(MapId())) {
        if (row->Mode_Level != difficulty || row->Mode_Rank != rank) continue;
        if (const auto* prize = server_.tables.rewards.GetItem(row->RewardID))
            prizes.push_back({prize->RewardItemID, prize->RewardItemCount, prize->RewardItemHour});
    }
    return prizes;
}

// ---- stages ----

void RaidMatch::StartStage() {
    stageKills_ = 0;
    for (const auto& fighter : fighters_) fighter->AllowTeleportTo(StartPosition(*fighter), Now());
    stageStartedAt_ = emptySince_ = Now();
    CheckTimeConditions();
}

// Returns the seconds since the stage began. The time stands still while nobody is in the match, so that
// players can't survive a stage by leaving.
double RaidMatch::ElapsedStageTime() const {
    return (IsStageClockPaused() ? emptySince_ : Now()) - stageStartedAt_;
}

// Ends the stage, or the raid, if the time of one of the stage's conditions is up. Otherwise starts timers
// that check again.
void RaidMatch::CheckTimeConditions() {
    constexpr double kRoundingError = 0.01;  // seconds
    if (IsStageClockPaused()) return;        // ResumeStageClock() checks again
    for (const auto& condition : CurrentStage().data->_stageClearCondList) {
        const bool mustSurvive = condition._scc == eStageClearCondition::outTime;
        const bool isTimeLimit = condition._scc == eStageClearCondition::limitTime;
        if (!mustSurvive && !isTimeLimit) continue;
        const int duration = condition._vbscc;  // seconds
        const double timeLeft = duration - ElapsedStageTime();
        const bool isTimeUp = timeLeft < kRoundingError;
        if (isTimeUp) return mustSurvive ? EndSurvivalStage() : EndMatch(kMonstersWin);
        // Only checks again, because the stage's clock may be paused meanwhile. So surplus timers do no harm.
        AddRoundTimer(timeLeft, [this] { CheckTimeConditions(); });
    }
}

// Called when the time of a survival stage is up. If one of the players is alive, they have won the stage. If
// all are dead, the raid isn't lost at once. The server waits for a moment, because the message of a player
// who has paid for his revival may still be on its way.
void RaidMatch::EndSurvivalStage() {
    constexpr double kRetryInterval = 0.5;  // seconds
    constexpr double kPaymentDelay = 1.5;   // seconds that the message about a payment can take
    if (IsAnybodyAlive()) return EndStage();
    if (TimeLeftToRevive() < -kPaymentDelay) return EndMatch(kMonstersWin);
    ScheduleInRound(kRetryInterval, [this] { CheckTimeConditions(); });
}

// Returns for how many seconds dead players can still be revived in a survival stage. That is longer than the
// stage itself, because a player who dies at its end needs time to read the offer.
double RaidMatch::TimeLeftToRevive() const {
    constexpr double kReadingTime = 5;
    for (const auto& condition : CurrentStage().data->_stageClearCondList) {
        const int duration = condition._vbscc;  // seconds
        const bool isSurvivalStage = condition._scc == eStageClearCondition::outTime;
        if (isSurvivalStage) return duration + kReadingTime - ElapsedStageTime();
    }
    return std::numeric_limits<double>::infinity();
}

// Starts the next stage, for which all living players are healed, or ends the match with a victory after the
// last one.
void RaidMatch::EndStage() {
    ++round_;  // cancels the timers of the stage
    const bool isLast = stageIndex_ + 1 == stages_.size();
    if (!isLast) ++stageIndex_;
    SYNC_STAGE_END end;
    end.NextStageID = isLast ? 0 : CurrentStage().info.StageId();
    Broadcast(end);
    if (isLast) return EndMatch(kPlayersWin);
    for (const auto& [accountId, fighter] : AllFighters()) HealAfterStage(*fighter);
    StartStage();
}

// Whether the kill of this monster meets one of the conditions for the end of the stage.
bool RaidMatch::IsMetByKill(const MapTool::StageClearConditionInfo& condition, int killedMonsterId) const {
    const Stage& stage = CurrentStage();
    const int targetMonsterId = stage.info.TargetMonsterUid();
    switch (condition._scc) {
        case eStageClearCondition::monsterKillCount:
            return stageKills_ >= stage.data->RequiredKills(condition, stage.monsters.size());
        case eStageClearCondition::tagetMonsterKill:
            return killedMonsterId == targetMonsterId;
        default:
            return false;  // the other conditions are about time: see CheckTimeConditions()
    }
}

// Whether the stage ends with this kill: all monsters, enough of them, or a certain one are dead.
bool RaidMatch::DoesKillClearStage(int killedMonsterId) const {
    const Stage& stage = CurrentStage();
    const auto isDead = [](const auto& entry) { return entry.second.health <= 0; };
    if (std::ranges::all_of(stage.monsters, isDead)) return true;
    return std::ranges::any_of(stage.data->_stageClearCondList, [&](const auto& condition) {
        return IsMetByKill(condition, killedMonsterId);
    });
}

// ---- health and positions of players ----

std::vector<std::pair<std::int64_t, Fighter*>> RaidMatch::AllFighters() const {
    std::vector<std::pair<std::int64_t, Fighter*>> all;
    for (const auto& fighter : fighters_) all.emplace_back(fighter->player->account.id, fighter.get());
    for (const auto& [account, fighter] : disconnectedFighters_) all.emplace_back(account, fighter.get());
    return all;
}

bool RaidMatch::IsAnybodyAlive() const {
    for (const auto& fighter : fighters_)
        if (fighter->isAlive) return true;
    for (const auto& [account, fighter] : disconnectedFighters_)
        if (IsRejoinExpected(*fighter) && fighter->health > 0) return true;
    return false;
}

void RaidMatch::RestoreHealth(Fighter& fighter) const {
    fighter.health = kFullHealth;
    fighter.armour = WearsArmour(fighter) ? kFullArmour : 0;
}

// Heals a living player at the end of a stage. Disconnected players are healed, too, and their clients get
// the new health when they return.
void RaidMatch::HealAfterStage(Fighter& fighter) {
    const bool isDead = fighter.health == 0;
    if (isDead) return;
    fighter.health = kFullHealth;
    if (fighter.isAlive) BroadcastStat(fighter, eUserReplicationInfoType::Health, fighter.health);
}

// Where clients place their player at the beginning of the current stage.
glm::vec3 RaidMatch::StartPosition(const Fighter& fighter) const {
    for (const auto& point : CurrentStage().data->_spawnPointDataList) {
        const int playerIndex = point._vbspt;  // if this is a player's spawn point: the index of that player
        if (point._type == eSpawnType::player && playerIndex == fighter.index) return SpawnPosition(point);
    }
    return fighter.position;
}

// Places a player in the current stage with full health and all his weapons.
void RaidMatch::SpawnAtStageStart(Fighter& fighter) {
    fighter.isAlive = true;
    RestoreHealth(fighter);
    fighter.invulnerableUntil = Now() + GameDefine::RESAWN_SUPERMODE_TIME_SEC;
    fighter.revivalDeadline = 0;
    fighter.Teleport(StartPosition(fighter), Now());
    GiveStartingWeapons(fighter);  // clients do the same
}

// ---- the monster controller ----

// Makes this player the monster controller, whose client moves the monsters for everybody. The protocol calls
// him the host.
void RaidMatch::SetMonsterController(const Fighter& fighter) {
    monsterControllerIndex_ = fighter.index;
    SYNC_CHANGE_HOST change;
    change.SetHostIndex(monsterControllerIndex_);
    Broadcast(change);
}

void RaidMatch::OnFighterRemoved(int index) {
    if (fighters_.empty())
        emptySince_ = Now();
    else if (index == monsterControllerIndex_)
        SetMonsterController(*fighters_.front());
}

// Handles UPDATE_GAME_FRAME, which all clients send regularly. While the monster controller's client is
// silent, for example because his phone rings, the monsters stand still. So after some seconds, another
// player becomes the monster controller. The client's answer to the ping shows how long messages take to it
// and back: see HandlePong().
void RaidMatch::HandleClientFrame(Fighter& fighter, const UPDATE_GAME_FRAME&) {
    constexpr double kMaxSilence = 10;  // seconds
    fighter.lastGameFrameAt = Now();
    fighter.player->Send(Hub::Game, SYNC_PING(), Connection::Delivery::Unreliable);
    const Fighter* monsterController = FindByIndex(monsterControllerIndex_);
    const bool isControllerSilent =
        monsterController && Now() - monsterController->lastGameFrameAt > kMaxSilence;
    if (phase_ == Phase::Playing && isControllerSilent) SetMonsterController(fighter);
}

void RaidMatch::HandlePong(Fighter& fighter, const UPDATE_PONG&) {
    fighter.roundTripTime = Now() - fighter.lastGameFrameAt;
}

// ---- monsters ----

RaidMatch::Monster* RaidMatch::FindLivingMonster(int monsterId) {
    if (phase_ != Phase::Playing) return nullptr;
    auto& monsters = stages_[stageIndex_].monsters;
    const auto found = monsters.find(monsterId);
    const bool isAlive = found != monsters.end() && found->second.health > 0;
    return isAlive ? &found->second : nullptr;
}

// Returns where a monster is now, between the two positions of its last report.
glm::vec3 RaidMatch::PositionOf(const Monster& monster) const {
    const float pathLength = glm::distance(monster.walkStart, monster.walkEnd);
    const double speed = monster.data->MoveSpeed * (monster.isWhirling ? MonsterData::kWhirlSpeedFactor : 1);
    const float walked = static_cast<float>((Now() - monster.walkStartedAt) * speed);
    if (walked >= pathLength) return monster.walkEnd;
    return monster.walkStart + (monster.walkEnd - monster.walkStart) * (walked / pathLength);
}

void RaidMatch::BroadcastMonsterWalk(int monsterId, const Monster& monster) {
    SYNC_MONSTER_VELOCITY_ROTATION message;
    message.SetMonsterUid(monsterId);
    message.vFromPos = monster.walkStart;
    message.vToPos = monster.walkEnd;
    Broadcast(message);
}

// Handles a monster's new walk. Only the monster controller may report it: that is the player whose client
// decides where the monsters walk.
void RaidMatch::MoveMonster(Fighter& sender, const UPDATE_MONSTER_VELOCITY_ROTATION& report) {
    const int monsterId = report.MonsterUid();
    Monster* const monster = FindLivingMonster(monsterId);
    if (!monster || sender.index != monsterControllerIndex_) return;
    monster->walkStart = report.vFromPos;
    monster->walkEnd = report.vToPos;
    monster->walkStartedAt = Now();
    // Also to the sender, whose client moves the monster only when this arrives.
    BroadcastMonsterWalk(monsterId, *monster);
}

// Passes on what a monster does. A boss can whirl around, which hurts everybody near it.
void RaidMatch::ChangeMonsterState(Fighter& sender, const UPDATE_MONSTER_CHANGE_STATE& report) {
    const int monsterId = report.MonsterUid(), action = report.State;
    Monster* const monster = FindLivingMonster(monsterId);
    if (!monster || sender.index != monsterControllerIndex_) return;
    const bool isStrike = action == MonsterAction::kStrike;  // a boss goes on whirling after it
    if (!isStrike) monster->isWhirling = monster->data->isBoss && action == MonsterAction::kWhirl;
    SYNC_MONSTER_CHANGE_STATE push;
    push.SetMonsterUid(monsterId);
    push.State = report.State;
    Broadcast(push, sender.player);
}

// Returns the seconds for which the victim can still step back from an attack. His client shows the attack
// later than the monster controller's, so that he gets the time that messages take to his client and back.
double RaidMatch::SecondsToDodge(const Fighter& victim) const {
    // The monster controller's client reports most hits only after this delay, in seconds. That part of the
    // victim's time to dodge is over when the report arrives.
    constexpr double kReportDelay = 0.1;
    constexpr double kMaxDelay = 0.5;
    const bool isController = victim.index == monsterControllerIndex_;  // controllers see attacks at once
    return isController ? 0 : std::clamp(victim.roundTripTime - kReportDelay, 0.0, kMaxDelay);
}

// Handles the report that a monster hits a player. Only the monster controller may report it: that is the
// player whose client moves the monsters for everybody. The damage is delayed: if the victim has stepped back
// on his own screen by then, he isn't hurt.
void RaidMatch::HandleMonsterAttack(Fighter& sender, const UPDATE_MONSTER_ATTACK_PLAYER& report) {
    const int monsterId = report.MonsterUid(), victimIndex = report.VictimIndex();
    const Monster* monster = FindLivingMonster(monsterId);
    Fighter* const victim = FindByIndex(victimIndex);
    if (!monster || !victim || sender.index != monsterControllerIndex_) return;
    ScheduleIfAlive(SecondsToDodge(*victim), *victim,
                    [this, monsterId, position = PositionOf(*monster)](Fighter& fighter) {
                        TryDamagePlayer(monsterId, position, fighter);
                    });
}

// Whether a monster at that position can hit the victim: he is near enough, and not behind a wall.
bool RaidMatch::CanReach(const Monster& monster, const glm::vec3& monsterPosition,
                         const Fighter& victim) const {
    glm::vec3 horizontalOffset = victim.position - monsterPosition;
    horizontalOffset.y = 0;  // monsters can reach up to a victim who stands higher
    const bool isTooFar = glm::length(horizontalOffset) > monster.data->MaxHitDistance();
    return !isTooFar && HasClearPath(monsterPosition, victim.position);
}

// Whether no wall is between a monster, which can reach up, and its victim.
bool RaidMatch::HasClearPath(const glm::vec3& monster, const glm::vec3& victim) const {
    const glm::vec3 raisedArm(monster.x, std::max(monster.y, victim.y), monster.z);
    return server_.tables.walls.HasLineOfSight(MapId(), raisedArm, {&victim, 1});
}

// Damages a player whom a monster has attacked. One player's client moves the monsters and reports their
// attacks. The server ignores an attack if the monster can't reach the victim, or attacks him too soon again.
// `monsterPosition` is where the monster was, by the server's estimate, when the attack was reported.
void RaidMatch::TryDamagePlayer(int monsterId, const glm::vec3& monsterPosition, Fighter& victim) {
    Monster* const monster = FindLivingMonster(monsterId);
    if (!monster || !victim.isAlive || Now() < victim.invulnerableUntil) return;
    double& nextAttackAllowedAt = monster->nextAttackAllowedAt[victim.index];
    if (Now() < nextAttackAllowedAt || !CanReach(*monster, monsterPosition, victim)) return;

    const double normalInterval = monster->data->Attack_rate;  // seconds between two attacks
    const double attackInterval = monster->isWhirling ? MonsterData::kWhirlInterval : normalInterval;
    // The network can bring two attacks closer together.
    constexpr double kMinFractionOfInterval = 0.7;
    nextAttackAllowedAt = Now() + attackInterval * kMinFractionOfInterval;
    DamagePlayer(monsterId, monster->damage, victim);
}

// Takes a monster's damage off the victim's armour and health, and tells all clients.
void RaidMatch::DamagePlayer(int monsterId, int monsterDamage, Fighter& victim) {
    BroadcastMonsterAttack(monsterId, victim);
    const int lostHealth = ReduceArmourAndHealth(victim, kBodyHitBox, monsterDamage);
    // Clients can tell monsters from players here, because the ids of monsters start at kFirstId.
    constexpr int kNoWeapon = 0;
    BroadcastDamage(victim, monsterId, kNoWeapon, kBodyHitBox, lostHealth);
    BroadcastStat(victim, eUserReplicationInfoType::Health, victim.health);
    if (victim.health == 0) DieWithoutKiller(victim);
}

// Lets clients show how a monster strikes.
void RaidMatch::BroadcastMonsterAttack(int monsterId, const Fighter& victim) {
    SYNC_MONSTER_ATTACK_PLAYER attack;
    attack.SetMonsterUid(monsterId);
    attack.SetVictimIndex(victim.index);
    Broadcast(attack);
}

// ---- death and revival ----

// Called when a player has fallen or was killed by a monster. Players can't kill each other in a raid.
void RaidMatch::DieWithoutKiller(Fighter& victim) {
    victim.isAlive = false;
    victim.health = 0;
    ++victim.deaths;
    OfferRevival(victim);
    Broadcast(DeathMessage(victim));
    BroadcastStat(victim, Death, victim.deaths);
    CheckForWinner();
}

// Lets a dead player decide whether he pays a coin for his revival, if he has one. When the time to decide is
// over, the raid ends if nobody can play on.
void RaidMatch::OfferRevival(Fighter& fighter) {
    constexpr double kOfferDuration = kRevivalDecisionTime + kMaxRevivalDelay;
    const bool hasCoin = fighter.player->account.Balance(eFixedItem::Revival_coin) > 0;
    fighter.revivalDeadline = hasCoin ? Now() + kOfferDuration : 0;
    Schedule(kOfferDuration, [this] { CheckForWinner(); });
    if (hasCoin) RepeatRevivalTime(fighter);
}

// Tells a dead player again and again how much time he has left to decide, because his phone may be offline
// when he dies.
void RaidMatch::RepeatRevivalTime(const Fighter& fighter) {
    constexpr double kInterval = 2;
    Schedule(kInterval, [this, index = fighter.index, deadline = fighter.revivalDeadline] {
        const Fighter* current = FindByIndex(index);
        const bool isSameOffer = current && current->revivalDeadline == deadline;
        if (isSameOffer && SendRevivalTime(*current) > 0) RepeatRevivalTime(*current);
    });
}

// Tells a dead player how long he can still be revived, and returns the seconds that he has left to decide.
// When everybody is dead in a survival stage, a revival is only possible until the stage ends.
double RaidMatch::SendRevivalTime(const Fighter& fighter) const {
    const double decisionTime = fighter.revivalDeadline - kMaxRevivalDelay - Now();
    const double timeLeft = IsAnybodyAlive() ? decisionTime : std::min(decisionTime, TimeLeftToRevive());
    const bool isLastMessage = decisionTime <= 0;  // has to arrive, because it isn't repeated
    SYNC_GAME_REPLICATION_INFO time;
    time.type = eRevivalRemainTime;
    time.value1 = std::max(static_cast<int>(std::ceil(timeLeft)), 0);
    fighter.player->Send(Hub::Game, time,
                         isLastMessage ? Connection::Delivery::Reliable : Connection::Delivery::Unreliable);
    return decisionTime;
}

// Creates the message about a player's death. Clients then offer the player a revival, for which he has some
// time to decide.
SYNC_DIE RaidMatch::DeathMessage(const Fighter& fighter) {
    SYNC_DIE push;
    push.charIndex = push.killerIndex = push.assistCharIndex = static_cast<std::int16_t>(fighter.index);
    push.hitNode = kBodyHitBox;
    push.DroppedWeapon().pos = FallPathFrom(fighter.position);
    push.SetRevivalDecisionTime(kRevivalDecisionTime);
    return push;
}

// Revives a dead player for one of his revival coins. Returns false if he has none, or if it is too late.
bool RaidMatch::TryPayForRevival(Fighter& fighter) {
    int& revivalCoins = fighter.player->account.Balance(eFixedItem::Revival_coin);
    if (!IsRevivalPossible(fighter) || revivalCoins <= 0) return false;
    server_.ChangeAccount(*fighter.player, [&] { --revivalCoins; });
    Revive(fighter);
    return true;
}

void RaidMatch::GiveUpRevival(Fighter& fighter) {
    fighter.revivalDeadline = 0;
    CheckForWinner();  // the raid ends if he was the last one who could play on
}

// Handles a dead player's decision to pay a revival coin and play on, or to stay dead.
ANS_PLAYER_REVIVAL RaidMatch::HandleRevivalDecision(Fighter& fighter, const REQ_PLAYER_REVIVAL& request) {
    const int decision = request.Decision();
    ANS_PLAYER_REVIVAL answer;
    answer.SetDecision(decision);
    if (decision == kDeclines) GiveUpRevival(fighter);
    const bool isRevived = decision == kPaysCoin && TryPayForRevival(fighter);
    const bool isRefused = decision != kDeclines && !isRevived;
    if (isRefused) answer.SetResultCode(eRtn_ShopItem_Not_Enough_Goods);
    answer.RaidCoin = fighter.player->account.Balance(eFixedItem::Revival_coin);  // coins that are left
    return answer;
}

bool RaidMatch::IsRevivalPossible(const Fighter& fighter) const {
    return phase_ == Phase::Playing && !fighter.isAlive && fighter.revivalDeadline > Now();
}

// Gives a dead player his full health and all weapons back, and places him at the start of the stage, or
// farther away if monsters are near it.
void RaidMatch::Revive(Fighter& fighter) {
    SpawnAtStageStart(fighter);
    PlaceAtSafePosition(fighter);
}

// Lets a living player play on after his revival or return. He is placed where he is safe, and protected for
// some seconds, because monsters could kill him again at once. The client of `excluded` gets no message: see
// BroadcastRevival().
void RaidMatch::PlaceAtSafePosition(Fighter& fighter, const Player* excluded) {
    fighter.isAlive = true;
    fighter.invulnerableUntil = Now() + kProtectionAfterRevival;
    fighter.Teleport(RevivalPosition(fighter), Now());
    BroadcastRevival(fighter, excluded);
}

// Tells the clients that a player is back, and where. They need a message for each. `excluded` is a player
// who has just returned, or null: his client gets the same in the answer to his request to join.
void RaidMatch::BroadcastRevival(const Fighter& fighter, const Player* excluded) {
    SYNC_PLAYER_REVIVAL revival;    // lets the others read that the player is back
    revival.SetDecision(kRevived);  // the only value that clients don't ignore
    revival.SetPlayerIndex(fighter.index);
    Broadcast(revival, excluded);
    SYNC_RESPAWN respawn;  // places the player
    respawn.charIndex = static_cast<std::int16_t>(fighter.index);
    respawn.vPos = fighter.position;
    respawn.superModeTime = kProtectionAfterRevival;  // seconds without damage
    Broadcast(respawn, excluded);
}

// Whether another living player stands so near that there is no space for the fighter.
bool RaidMatch::IsOccupied(const glm::vec3& position, const Fighter& fighter) const {
    constexpr float kPlayerSpace = 3;
    return std::ranges::any_of(fighters_, [&](const auto& other) {
        return other.get() != &fighter && other->isAlive &&
               glm::distance(position, other->position) < kPlayerSpace;
    });
}

float RaidMatch::DistanceToNearestMonster(const glm::vec3& position) const {
    constexpr float kMaxDistance = 600;
    float nearest = kMaxDistance;
    for (const auto& [monsterId, monster] : CurrentStage().monsters)
        if (monster.health > 0) nearest = std::min(nearest, glm::distance(position, PositionOf(monster)));
    return nearest;
}

// Returns where a player can be revived, in order of preference: at his own position, or at a spawn point of
// the stage.
std::vector<glm::vec3> RaidMatch::PossibleRevivalPositions(const Fighter& fighter) const {
    std::vector<glm::vec3> positions{fighter.position};
    for (const auto& point : CurrentStage().data->_spawnPointDataList) {
        const bool isForBox = point._type == eSpawnType::staticItem;  // not for players or monsters
        if (!isForBox) positions.push_back(SpawnPosition(point));
    }
    return positions;
}

// Returns the first possible position that is far enough from all monsters. If there is none, returns the one
// that is farthest from them. Avoids positions where another player stands.
glm::vec3 RaidMatch::RevivalPosition(const Fighter& fighter) const {
    constexpr float kSafeDistance = 60;  // monsters need some seconds to walk that far
    glm::vec3 best = fighter.position;   // if all positions are occupied
    float bestMonsterDistance = 0;       // between `best` and the nearest monster
    for (const glm::vec3& position : PossibleRevivalPositions(fighter)) {
        if (IsOccupied(position, fighter)) continue;
        const float distance = DistanceToNearestMonster(position);
        if (distance >= kSafeDistance) return position;
        if (distance <= bestMonsterDistance) continue;
        best = position;
        bestMonsterDistance = distance;
    }
    return best;
}

// ---- disconnected players ----

// Shows a disconnected player as dead on the other clients until he returns.
void RaidMatch::BroadcastDisconnect(const Fighter& fighter) {
    if (fighter.isAlive) Broadcast(DeathMessage(fighter), fighter.player);
}

void RaidMatch::DeclineRejoin(Player& player) {
    const auto entry = disconnectedFighters_.find(player.account.id);
    if (entry != disconnectedFighters_.end()) BroadcastPlayerLeft(*entry->second);
    Match::DeclineRejoin(player);
}

// A player who returns keeps the weapons and ammunition that he had.
void RaidMatch::Equip(Fighter& fighter) {
    const bool hasReturned = !fighter.weapons.empty();
    if (hasReturned) return;
    Match::Equip(fighter);
    RestoreHealth(fighter);
}

// Returns the loadouts of all players, and sends the list of stages before them.
std::vector<PlayerLoadingInfo> RaidMatch::LoadingInfoFor(Player& joiner) {
    joiner.Send(Hub::Game, StagesAndPlayersFor(joiner), Connection::Delivery::BeforeAnswer);
    std::vector<PlayerLoadingInfo> infos;
    for (const auto& [accountId, fighter] : AllFighters())
        infos.push_back({Player::KeyShownTo(joiner, accountId), fighter->loadout.CharacterId(),
                         fighter->loadout.ItemsBySlot()});
    return infos;
}

// Adds a player who has returned. If nobody was in the match before, the time of the stage goes on.
Fighter& RaidMatch::AddReturningFighter(Player& player, int team) {
    const bool wasPaused = IsStageClockPaused();
    Fighter& fighter = AddFighter(player, team);  // ends the pause
    if (wasPaused) ResumeStageClock();
    return fighter;
}

// Lets a player return to the raid after he has lost his connection. New players can't join a raid. The
// answer contains the state of the raid.
ANS_INTRUSION_LOADING_END RaidMatch::Join(Player& player, int team) {
    if (const int error = JoinError(player)) throw RequestError{error};
    if (phase_ == Phase::Ready) throw RetryLater();  // the first stage starts in a moment
    Fighter& fighter = AddReturningFighter(player, team);
    const bool hasMonsterController = FindByIndex(monsterControllerIndex_) != nullptr;
    if (!hasMonsterController) SetMonsterController(fighter);  // the player's client moves the monsters
    ReviveOrOfferRevival(fighter);
    SendOpenedBoxes(player);
    ANS_INTRUSION_LOADING_END answer;
    answer.MatchState() = MatchSnapshot();
    answer.RaidState() = RaidSnapshot();
    AddOwnPointsAndWeapons(fighter, answer.RaidState());
    return answer;
}

// Lets the time of the stage go on after a pause in which nobody was in the match.
void RaidMatch::ResumeStageClock() {
    stageStartedAt_ += Now() - emptySince_;
    CheckTimeConditions();
}

// Tells a returning player's client which boxes of the map were opened before and are full again. In the
// first stage, the client shows a price on every box until it knows that the box was opened.
void RaidMatch::SendOpenedBoxes(Player& player) const {
    for (const int boxId : openedBoxes_)
        if (IsBoxOfMap(boxId) && IsBoxFull(boxId)) player.Send(Hub::Game, RefillMessage(boxId));
}

// Adds what only the returning player himself needs to know: his protection or revival, his points and his
// ammunition.
void RaidMatch::AddOwnPointsAndWeapons(Fighter& fighter, RaidSnapshotInfo& snapshot) {
    snapshot.SetProtectionTime(fighter.isAlive ? kProtectionAfterRevival : 0);
    snapshot.SetRevivalDecisionTime(fighter.revivalDeadline > 0 ? kRevivalDecisionTime : 0);
    snapshot.SetHasPaidForBox(fighter.hasSpentPointsOnBox);
    for (const EquipWeaponInfo& weapon : fighter.weapons) {
        const int item = weapon.WeaponId(), rounds = fighter.ammo[item];
        const int magazine = std::min(fighter.magazineAmmo[item], rounds);
        const int reserve = rounds - magazine;
        snapshot.AddWeapon(WeaponMessage(weapon, magazine, reserve));
    }
}

// Lets a player play on after his return. If he was dead when he lost his connection, he still is, and can
// decide about his revival again.
void RaidMatch::ReviveOrOfferRevival(Fighter& fighter) {
    // In seconds. If nobody can play on, the returning player sees the raid for this long before it ends.
    constexpr double kTimeToSeeRaid = 2;
    const bool isDead = fighter.health == 0;
    if (isDead) {
        OfferRevival(fighter);
        return Schedule(kTimeToSeeRaid, [this] { CheckForWinner(); });
    }
    PlaceAtSafePosition(fighter, fighter.player);
    BroadcastStat(fighter, eUserReplicationInfoType::Health, fighter.health);
}

// Returns the current state of a fighter, for the client of a player who returns to the raid.
RaiderSnapshotInfo RaidMatch::RaiderSnapshot(const Fighter& fighter) {
    // A disconnected fighter is shown as dead, but keeps the health with which he will return.
    const int shownHealth = fighter.isAlive ? fighter.health : 0;
    RaiderSnapshotInfo raider;
    raider.SetPlayerIndex(fighter.index);
    raider.SetHealth(shownHealth);
    raider.SetKills(fighter.kills);
    raider.SetDeaths(fighter.deaths);
    raider.SetScore(fighter.Score());
    raider.SetActiveWeapon(fighter.ActiveWeaponId(), fighter.activeSlot);
    raider.vPos = fighter.position;
    raider.SetArmour(fighter.armour);
    return raider;
}

// The current state of a monster, for the client of a player who returns: it has missed the messages about
// the monster's movement.
MonsterSnapshotInfo RaidMatch::MonsterSnapshot(int monsterId, const Monster& monster) const {
    const int action = monster.isWhirling ? MonsterAction::kWhirl : MonsterAction::kEndWhirl;
    MonsterSnapshotInfo snapshot;
    snapshot.SetMonsterId(monsterId);
    snapshot.SetHealth(monster.health);
    snapshot.SetAction(action);
    snapshot.vPos = PositionOf(monster);
    snapshot.vToPos = monster.walkEnd;
    return snapshot;
}

// Returns the current state of the raid, for the client of a player who returns. The client has loaded the
// stage as it was at the beginning, and must be told which monsters are alive and which boxes are full.
RaidSnapshotInfo RaidMatch::RaidSnapshot() const {
    const Stage& stage = CurrentStage();
    RaidSnapshotInfo snapshot;
    snapshot.SetStage(stage.info.StageId(), static_cast<int>(ElapsedStageTime()));
    snapshot.SetMonsterControllerIndex(monsterControllerIndex_);
    snapshot.SetKills(stageKills_, TotalKills());
    for (const auto& [accountId, fighter] : AllFighters()) snapshot.AddPlayer(RaiderSnapshot(*fighter));
    for (const auto& [monsterId, monster] : stage.monsters)
        if (monster.health > 0) snapshot.AddLivingMonster(MonsterSnapshot(monsterId, monster));
    const std::vector<int>& boxesOfMap = stage.info.InitialBoxUids();
    std::ranges::copy_if(boxesOfMap, std::back_inserter(snapshot.FullBoxes()),
                         [this](int boxId) { return IsBoxFull(boxId); });
    return snapshot;
}

// ---- attacks on monsters ----

// Shows a shot on the other clients. Whom it has hit is in a second report: see HitMonsters().
void RaidMatch::Fire(Fighter& shooter, const UPDATE_FIRE& report) {
    if (IsValidShot(report) && shooter.isAlive) BroadcastShot(shooter, report);
}

// Handles the report that a player's attack has hit monsters.
void RaidMatch::HitMonsters(Fighter& attacker, const UPDATE_PLAYER_ATTACK_MONSTER& report) {
    constexpr int kExplosion = 0;  // clients report explosions without a weapon
    if (phase_ != Phase::Playing) return;
    const std::vector<std::int16_t>& hitMonsters = report.HitMonsters();
    if (report.weaponIndex == kExplosion)
        DamageMonstersByExplosion(attacker, hitMonsters);
    else
        DamageMonstersByWeapon(attacker, report);
}

// Damages the monsters that an explosion has hit, as long as their stage goes on.
void RaidMatch::DamageMonstersByExplosion(Fighter& thrower, const std::vector<std::int16_t>& hitMonsters) {
    const int round = round_;  // EndStage() changes it
    for (const std::int16_t monsterId : hitMonsters)
        if (round_ == round) DamageMonsterByExplosion(thrower, monsterId);
}

// Damages the monsters that a shot or a melee attack has hit. The hits are checked at once, because the
// monsters can move on before the attack takes effect.
void RaidMatch::DamageMonstersByWeapon(Fighter& attacker, const UPDATE_PLAYER_ATTACK_MONSTER& report) {
    const int weaponId = report.weaponIndex;
    const WeaponData* weapon = FindWeaponData(weaponId);
    if (!weapon) return;
    const int pelletsPerShot = std::max(weapon->ShotsPerAmmo, 1);
    const auto reportedHitCount = std::ssize(report.HitMonsters());
    if (reportedHitCount > pelletsPerShot) return;  // a manipulated client
    if (!TrySpendAmmo(attacker, weaponId)) return;
    const auto attackTime = ReserveAttackTime(attacker, weaponId);
    if (!attackTime) return;  // too many attacks have arrived at once
    const std::map<int, MonsterHit> hitsByMonster = SumValidHitsByMonster(attacker, *weapon, report);
    RunAtAttackTime(*attackTime, attacker, [this, hitsByMonster, weaponId](Fighter& currentAttacker) {
        for (const auto& [monsterId, hit] : hitsByMonster)
            DamageMonster(currentAttacker, monsterId, weaponId, hit);
    });
}

// Returns the damage of a melee attack, or of a single pellet of a shot.
double RaidMatch::DamageOfHit(const Fighter& attacker, const WeaponData& weapon, float distance, int hitBox) {
    const bool isMelee = weapon.Class == WEAPON_CLASS_STRIKE;
    return isMelee ? weapon.MeleeDamage(attacker.lastMeleeAttack, hitBox)
                   : weapon.BulletDamage(distance, hitBox);
}

// Returns where a pellet has hit. Melee attacks are reported without bullets, and hit the body.
int RaidMatch::HitBoxOfPellet(const UPDATE_PLAYER_ATTACK_MONSTER& report, std::size_t pellet) {
    const bool hasBullet = pellet < report.bulletList.size();
    return hasBullet ? report.bulletList[pellet].hitNodeType : kBodyHitBox;
}

// Adds up the damage of an attack for each monster that is in range. The report has an entry for each pellet
// of a shotgun, but clients get only one message for each monster. Returns the sums by the monster's id.
std::map<int, RaidMatch::MonsterHit> RaidMatch::SumValidHitsByMonster(
    const Fighter& attacker, const WeaponData& weapon, const UPDATE_PLAYER_ATTACK_MONSTER& report) {
    constexpr float kRangeTolerance = 20;  // the server estimates positions from the monsters' reported walks
    const std::vector<std::int16_t>& monsterOfEachPellet = report.HitMonsters();
    std::map<int, MonsterHit> hitsByMonster;
    for (std::size_t i = 0; i < monsterOfEachPellet.size(); ++i) {
        const int monsterId = monsterOfEachPellet[i];
        const Monster* monster = FindLivingMonster(monsterId);
        if (!monster) continue;
        const float distance = glm::distance(attacker.position, PositionOf(*monster));
        if (distance > weapon.Range + kRangeTolerance) continue;
        const int hitBox = HitBoxOfPellet(report, i);
        const double damage = DamageOfHit(attacker, weapon, distance, hitBox);
        MonsterHit& hit = hitsByMonster[monsterId];
        hit.damage = static_cast<std::int16_t>(hit.damage + damage);
        hit.hitBoxes.push_back(static_cast<std::uint8_t>(hitBox));
    }
    return hitsByMonster;
}

// Checks reported damage again when the thrower's next projectile explodes. A monster waits only once for
// each projectile, so that this comes to an end.
void RaidMatch::RetryDamageAtNextExplosion(Fighter& thrower, int monsterId) {
    RunAtNextExplosionOf(thrower, monsterId, [this, monsterId](Fighter& currentThrower) {
        DamageMonsterByExplosion(currentThrower, monsterId);
    });
}

// Damages a monster that an explosion has hit on the thrower's client. The report can arrive before the
// projectile explodes on the server. Then it is checked again at the explosion.
void RaidMatch::DamageMonsterByExplosion(Fighter& thrower, int monsterId) {
    const Monster* monster = FindLivingMonster(monsterId);
    if (!monster) return;
    Projectile* const projectile =
        thrower.FindProjectileThatCanDamage(PositionOf(*monster), monsterId, Now());
    if (!projectile) return RetryDamageAtNextExplosion(thrower, monsterId);
    projectile->damagedVictims.insert(monsterId);  // the same explosion can't damage it twice
    const int damage = FindWeaponData(projectile->weaponId)->AmmoDamage;  // damage of the explosion
    DamageMonster(thrower, monsterId, projectile->weaponId,
                  {.damage = static_cast<std::int16_t>(damage), .hitBoxes = {kBodyHitBox}});
}

// Tells all clients that a monster was damaged, and how much health it has left.
void RaidMatch::BroadcastMonsterDamage(const Fighter& attacker, int monsterId, int weaponId,
                                       const MonsterHit& hit, int remainingHealth) {
    SYNC_MONSTER_DAMAGE damageMessage;
    damageMessage.SetMonsterUid(monsterId);
    damageMessage.SetAttackerIndex(attacker.index);
    damageMessage.SetDamage(hit.damage);
    damageMessage.SetRemainingHealth(remainingHealth);
    damageMessage.SetWeapon(weaponId);
    damageMessage.SetHitBoxes(hit.hitBoxes);
    Broadcast(damageMessage);
}

// Damages a monster, and tells all clients. The stage can end with the monster's death.
void RaidMatch::DamageMonster(Fighter& attacker, int monsterId, int weaponId, const MonsterHit& hit) {
    Monster* const monster = FindLivingMonster(monsterId);  // null if its stage has ended
    if (!monster) return;
    monster->health = std::max(monster->health - hit.damage, 0);
    BroadcastMonsterDamage(attacker, monsterId, weaponId, hit, monster->health);
    if (monster->health > 0) return;
    ++stageKills_;
    const glm::vec3 boxPosition = PlaceDroppedBox(*monster);
    BroadcastMonsterDeath(monsterId, monster->droppedBoxId, boxPosition);
    CountMonsterKill(attacker);
    if (DoesKillClearStage(monsterId)) EndStage();
}

// Places the box that a dead monster leaves behind, and returns the box's position, or zeros if there is
// none.
glm::vec3 RaidMatch::PlaceDroppedBox(const Monster& monster) {
    const auto found = boxes_.find(monster.droppedBoxId);
    if (found == boxes_.end()) return glm::vec3(0);
    SupplyBox& box = found->second;
    box.position = PositionOf(monster);
    box.isFull = true;
    return box.position;
}

// Shows a monster's death on all clients, with the box that it leaves behind.
void RaidMatch::BroadcastMonsterDeath(int monsterId, int droppedBoxId, const glm::vec3& boxPosition) {
    SYNC_MONSTER_DIE death;
    death.SetMonsterUid(monsterId);
    death.DropItemUID = droppedBoxId;  // id of the box; 0 if the monster leaves none
    death.SetBoxPosition(boxPosition);
    death.SetKillsInStage(stageKills_);
    Broadcast(death);
}

// Counts a killed monster for the attacker and for the score, which is the number of all killed monsters.
void RaidMatch::CountMonsterKill(Fighter& attacker) {
    ++attacker.kills;
    BroadcastStat(attacker, eUserReplicationInfoType::Kill, attacker.kills);
    BroadcastStat(attacker, eUserReplicationInfoType::Score, attacker.Score());
    ++score_[0];
    SYNC_GAME_REPLICATION_INFO newScore;
    newScore.value1 = TotalKills();
    Broadcast(newScore);
}

// ---- boxes ----

// Heals the player, or refills his ammunition. Returns the value that clients show: his new health, or how
// much was refilled.
int RaidMatch::ApplySupply(const Supply& supply, Fighter& fighter) {
    const auto effect = ItemFuncType{supply.FuncType};
    const int amount = supply.FuncValue;
    if (effect == ItemFuncType::AllAmmoRefill) fighter.RefillAmmo();
    if (effect != ItemFuncType::HealPlayer_Absolute) return amount;
    fighter.health = std::min(fighter.health + amount, kFullHealth);
    return fighter.health;
}

// Returns the box with supplies if it is full and the fighter can reach it, otherwise null.
RaidMatch::SupplyBox* RaidMatch::FindFullBoxInReach(int boxId, const Fighter& fighter) {
    const auto found = boxes_.find(boxId);
    if (phase_ != Phase::Playing || !fighter.isAlive || found == boxes_.end()) return nullptr;
    SupplyBox& box = found->second;
    const bool isTooFar = glm::distance(box.position, fighter.position) > kItemReach;
    return box.isFull && !isTooFar ? &box : nullptr;
}

// Shows on all clients that a player has taken a supply. `shownValue` is his new health, or how much was
// refilled.
void RaidMatch::BroadcastPickUp(int boxId, const Fighter& fighter, const Supply& supply, int shownValue) {
    SYNC_STAGE_GET_ITEM message;
    message.SetBoxUid(boxId);
    message.SetPlayerIndex(fighter.index);
    message.SetEffect(supply.FuncType, shownValue);
    Broadcast(message);
}

// A player takes a supply out of a box, which heals him or refills his ammunition at once. A box of the map
// is full again some time later.
void RaidMatch::PickUpSupply(Fighter& fighter, const UPDATE_STAGE_GET_ITEM& report) {
    const int boxId = report.BoxUid();
    SupplyBox* const box = FindFullBoxInReach(boxId, fighter);
    if (!box) return RejectPickUp(fighter, boxId);

    box->isFull = false;
    const int shownValue = ApplySupply(*box->supply, fighter);
    BroadcastPickUp(boxId, fighter, *box->supply, shownValue);
    if (!IsBoxOfMap(boxId)) return;  // a box that a monster has left behind stays empty
    SpendPointsOnFirstOpening(boxId, fighter);
    ScheduleRefill(boxId, [box] { box->isFull = true; });  // boxes are never removed
}

// Tells a client whether the box that its player couldn't open is still there, because the client waits for
// an answer. Boxes of earlier stages are gone.
void RaidMatch::RejectPickUp(const Fighter& fighter, int boxId) const {
    const bool isInStage = std::ranges::count(CurrentStage().info.Boxes(), boxId, &BoxInfo::Uid) > 0;
    if (isInStage && IsBoxFull(boxId)) return fighter.player->Send(Hub::Game, RefillMessage(boxId));
    fighter.player->Send(Hub::Game, DropRemovedMessage(boxId));
}

// Lets a player take a weapon from the ground or out of a box. The boxes of the map are filled again later.
ANS_GET_DROP_ITEM RaidMatch::PickUpWeapon(Fighter& fighter, const REQ_GET_DROP_ITEM& request) {
    const int boxId = request.ItemUid();
    const auto found = droppedWeapons_.find(boxId);
    // A copy for the refill, because Match::PickUpWeapon() removes the weapon from the box.
    const DroppedWeapon weapon = found == droppedWeapons_.end() ? DroppedWeapon() : found->second;
    const ANS_GET_DROP_ITEM answer = Match::PickUpWeapon(fighter, request);  // throws if he can't take it
    if (IsBoxOfMap(boxId)) {
        SpendPointsOnFirstOpening(boxId, fighter);
        ScheduleRefill(boxId, [this, boxId, weapon] { droppedWeapons_[boxId] = weapon; });
    }
    return answer;
}

// Takes the price for a box of the map: in the first stage, the player who opens a box first pays all of his
// points for it. Later openings, and boxes of later stages, are free.
void RaidMatch::SpendPointsOnFirstOpening(int boxId, Fighter& finder) {
    const bool isFirstOpening = openedBoxes_.insert(boxId).second;
    const bool isFirstStage = CurrentStage().data->_stageNumber == 0;
    if (isFirstOpening && isFirstStage) finder.hasSpentPointsOnBox = true;
}

// Refills a box of the map after a while, and tells all clients. `refill` puts the content back, because
// boxes with supplies and boxes with guns are stored differently.
void RaidMatch::ScheduleRefill(int boxId, std::function<void()> refill) {
    constexpr double kRefillTime = 30;  // seconds
    ScheduleInRound(kRefillTime, [this, boxId, refill = std::move(refill)] {
        refill();
        if (IsBoxOfMap(boxId)) Broadcast(RefillMessage(boxId));
    });
}

bool RaidMatch::IsBoxOfMap(int boxId) const {
    return std::ranges::count(CurrentStage().info.InitialBoxUids(), boxId) > 0;
}

bool RaidMatch::IsBoxFull(int boxId) const {
    const auto supplyBox = boxes_.find(boxId);
    return supplyBox == boxes_.end() ? droppedWeapons_.contains(boxId) : supplyBox->second.isFull;
}

// Tells clients that a box of the current stage is full.
SYNC_ITEM_RESPAWN RaidMatch::RefillMessage(int boxId) const {
    SYNC_ITEM_RESPAWN push;
    push.SetBoxUid(boxId);
    push.stageID = CurrentStage().info.StageId();
    return push;
}

}  // namespace host
